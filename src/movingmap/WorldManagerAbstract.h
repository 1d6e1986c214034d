#pragma once

#include "core/containers/BaseDictionary.h"
#include "core/geometry/BasePolygonT.h"
#include "core/text/BaseString.h"

namespace notification {
/// The sender of the first three is the manager.
inline constexpr BaseString* visibleAreaChanged = "ogl_world_manager_visual_area_changed"_S;
/// Posted after `visibleAreaChanged`, and also while the map zooms.
inline constexpr BaseString* worldMoved = "OGL_WORLD_MOVED_SIGNIFICANTLY"_S;
inline constexpr BaseString* worldZoomed = "OGL_WORLD_ZOOMED_SIGNIFICANTLY"_S;
/// The map stays where the user has moved it.
inline constexpr BaseString* freeModeEntered = "map_view_panned_mode_free"_S;
/// It follows the vehicle, north up.
inline constexpr BaseString* northUpModeEntered = "map_view_panned_mode_vehicle_north"_S;
/// It follows the vehicle, course up.
inline constexpr BaseString* courseUpModeEntered = "map_view_panned_mode_vehicle"_S;
/// The host wants an area in view: "area_min_long", "area_min_lat", "area_max_long", "area_max_lat", for a display of
/// "display_w" by "display_h" pixels.
inline constexpr BaseString* panAndZoom = "ogl_wm_pan_and_zoom"_S;
/// The host wants this point in the middle.
inline constexpr BaseString* panToLocation = "map_view_pan_to_location"_S;
/// The host has gone into the background.
inline constexpr BaseString* enteredBackground = "APP_DID_ENTER_BG"_S;
/// The host is coming back to the foreground.
inline constexpr BaseString* enteringForeground = "APP_WILL_ENTER_FG"_S;
/// The host has got or lost good positions.
inline constexpr BaseString* positionAccuracyChanged = "GPS_AVAILABLE"_S;
}  // namespace notification

class LocationFile;

/// The state of a flat map view: its centre, rotation and scale, and whether it follows the own vehicle. It hears of
/// the vehicle and of requests to pan by notifications, posts its own when the view changes noticeably, and keeps its
/// state in the settings.
///
/// Angles are degrees, lengths metres. Pixels count rightwards and upwards. Belongs to the main thread.
class WorldManagerAbstract : public Object<"WorldManagerAbstract"> {
public:
    using Pixel = BasePointT<double>;
    enum class Mode : int32_t {
        Free = 0,     ///< panned away from the vehicle
        NorthUp = 1,  ///< the vehicle is in the middle
        TrackUp = 2,  ///< the vehicle is a third of the way up, and heads for the top
    };

    ~WorldManagerAbstract() override;

    BaseGeoPoint centre() const { return centre_; }
    double rotation() const { return rotation_; }  ///< the compass direction at the top, from 0 up to 360
    double scale() const { return scale_; }        ///< pixels for each metre
    Mode mode() const { return mode_; }
    int32_t gpsAccuracyLevel() const { return gpsAccuracyLevel_; }  ///< from 0, no fix, to 4

    // The projection. Pixels count from the view's lower left corner, or else from the anchor, where the centre is

    virtual BaseGeoPoint geographicPointForPixel(const Pixel& pixel, bool centredOnBottomLeft);
    virtual Pixel pixelForGeographicPoint(const BaseGeoPoint& point, bool centredOnBottomLeft);
    /// Between 50 m and the Earth's diameter across the view.
    virtual double scaleForMetersPerPixel(double metresPerPixel);
    virtual double clampScale(double scale);
    /// How far a click reaches on the ground.
    double hitRadius() const;
    BaseGeoRect hitRect(const BaseGeoPoint& point) const { return BaseGeoRect::aroundPoint(point, hitRadius()); }
    /// The view and a margin around it, as a closed ring.
    BasePolygonT<BaseGeoPoint>* visibleAreaPolygon();

    // Moving the view

    /// Leaves the mode as it is. Ignores an invalid point.
    void centreOn(const BaseGeoPoint& point, bool isAnimated = false);
    /// NaN is north.
    void setRotation(double rotation, bool isAnimated = false);
    void setMode(Mode mode, bool saves);
    /// Follows the vehicle again, north up.
    void resetWorldMode();
    /// A step that ends near the vehicle, or nearly north up, snaps to that.
    virtual void zoomIn();
    virtual void zoomOut();
    virtual void longPressAt(const Pixel&) {}

    /// A view that followed the vehicle goes to where that is by now.
    virtual void restoreState();
    virtual void saveState();

protected:
    WorldManagerAbstract();

    // What a subclass hears, once it is constructed

    virtual void modeChanged() {}
    virtual void centreChanged() {}
    virtual void vehicleChanged() {}
    virtual void rotationChanged() {}
    virtual void snappedBack() {}
    virtual void gpsAccuracyChanged() {}
    virtual void movedSignificantly() {}
    virtual void zoomedSignificantly() {}
    virtual void relayPointPair(const Pixel&, const Pixel&) {}
    /// Keeps the view from following the vehicle to that point.
    virtual bool vetoFollowing(const BaseGeoPoint&) { return false; }
    /// Whether changes that the vehicle causes call the two functions below in place of the plain ones.
    virtual bool animatesVehicle() { return false; }
    virtual void centreChangedAnimated() {}
    virtual void rotationChangedAnimated() {}

private:
    /// The state at the last significant change, with which later states are compared.
    struct Significant {
        BaseGeoPoint centre{0, 0};
        double rotation = 0, altitude = 0, speed = 0;
    };
    static constexpr double viewportWidth = 320, viewportHeight = 480;

    /// How far up the view the anchor is, from 0 to 1.
    double anchorFraction() const { return lastVehicleMode_ == Mode::TrackUp ? 1.0 / 3 : 0.5; }
    Pixel anchor() const { return {viewportWidth / 2, anchorFraction() * viewportHeight}; }

    void listen();
    void setScale(double scale);
    void zoomTo(double scale);
    /// True when the view follows the vehicle again.
    bool snap();
    void panTo(const BaseGeoPoint& point);
    void panAndZoom(BaseDictionary* request);
    void postMode();
    void significantChange();

    void vehicleUpdated(BaseDictionary* values);
    void refreshGPSAccuracy(double horizontal, double vertical);
    void setCourse(double course);
    void moveVehicle(const BaseGeoPoint& point);
    void saveStateAndVehicle();
    void restoreVehicleLocation();

    BaseGeoPoint centre_;
    double rotation_ = 0;
    double scale_ = 1e-5;
    Mode mode_ = Mode::NorthUp;
    Mode lastVehicleMode_ = Mode::NorthUp;  ///< to return to
    bool isZooming_ = false;
    Significant lastSignificant_;

    BaseGeoPoint vehiclePosition_;
    double vehicleCourse_ = 0, altitude_ = 0, speed_ = 0;
    int32_t gpsAccuracyLevel_ = 0;
    const Retained<LocationFile> vehicleFile_, homeFile_;
};
