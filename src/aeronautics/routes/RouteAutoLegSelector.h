#pragma once

#include "core/geometry/BasePolygonT.h"
#include "core/objects/WeakRefObject.h"

class BaseDictionary;
class NotificationMessage;
class Route;
class RouteManager;

/// Keeps the selected leg of the route in use in step with the flight. Also warns of a departure point that is far
/// away, and asks the map to zoom in towards the destination.
///
/// Where a flight begins, the position picks the leg. From then on it stays, whatever happens to the position, the
/// route or the program, until the aircraft enters a zone just behind its waypoint, has flown past beside that, or has
/// turned back towards a later one.
///
/// The route manager owns it; main thread. It rests while the route is edited and while a recorded flight is replayed.
class RouteAutoLegSelector final : public Object<"RouteAutoLegSelector"> {
public:
    explicit RouteAutoLegSelector(RouteManager* manager);
    ~RouteAutoLegSelector() override;

    bool isEnabled() const { return isEnabled_; }
    void setEnabled(bool isEnabled);

    /// The index of the nearest waypoint, or of the next when that one has been passed; -1 for none. A route that ends
    /// where it began is at its beginning there.
    static int32_t legForPosition(const BaseGeoPoint& position, Route* route);
    /// Begins a flight where the aircraft is, if that is known.
    void selectLegForPosition();

private:
    static constexpr double widestZoomBand = 50;

    struct Aircraft {
        BaseGeoPoint position;             ///< the last that was known
        double speed = NAN, course = NAN;  ///< over ground, in metres a second and degrees
        bool isSimulated = false;

        bool isStanding() const { return speed < 3; }
        bool isFlying() const { return speed > 15; }
        /// NaN for a slow aircraft: its course tells nothing of its way.
        double courseOfFlight() const { return isFlying() ? course : NAN; }
    };
    /// Whether the user has chosen the active waypoint.
    enum class Choice {
        None,
        Made,      ///< yes, but the aircraft has yet to turn there
        Followed,  ///< yes, so a detour doesn't end it
    };

    void vehicleMoved(BaseDictionary* values);
    void legSelected();
    void followRoute();
    void beginRoute();

    bool isFlightBeginning(bool wasUnseen) const;
    /// Notes the way to the active waypoint. False as long as the user's choice of it lies behind.
    bool isBoundFor(const BaseGeoPoint& waypoint);
    bool hasFlownPast(const BaseGeoPoint& waypoint, const BaseGeoPoint& next) const;
    /// The active leg, or the one that has taken its place. The way to the position may have been flown unseen.
    int32_t legFlown(bool wasUnseen);
    BaseGeoPoint waypointAt(int32_t index) const;
    bool isEndOfRoundTrip() const;
    void pick(int32_t leg);

    void buildSwitchZone();
    bool isInSwitchZone(const BaseGeoPoint& place) const { return switchZone_ && switchZone_->containsPoint(place); }
    void requestAutoZoom();
    void checkDeparturePoint();

    const Weak<RouteManager> manager_;
    Retained<Route> route_;
    Retained<BasePolygonT<BaseGeoPoint>> switchZone_;  ///< null on the last leg
    Aircraft aircraft_;
    BaseGeoPoint nearest_;  ///< the flown place that was nearest to the active waypoint; none before the first position
    Choice choice_ = Choice::None;
    double zoomBand_ = widestZoomBand;  ///< nautical miles from the destination at which the map last zoomed in
    bool isEnabled_ = true;
};
