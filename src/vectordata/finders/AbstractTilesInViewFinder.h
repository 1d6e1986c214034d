#pragma once

#include <optional>

#include "core/containers/BaseSet.h"
#include "core/geometry/CartesianGeoPointT.h"
#include "core/text/BaseString.h"
#include "geography/tiles/TileAbstract.h"

namespace notification {
/// The sender is the finder, or a source that is used for the first time.
inline constexpr BaseString* tilesInViewChanged = "kMsgTilesInViewChanged"_S;
}  // namespace notification

/// Turns the camera into the tiles in view, each at the level at which a texel is about a unit of the screen, and into
/// the tiles that will be needed when the camera turns a little, moves out or moves in.
///
/// The background loader owns it, and only its thread sets the camera and updates. Any thread may read what was
/// published; each change is announced with `notification::tilesInViewChanged`.
class AbstractTilesInViewFinder : public BaseObject {
public:
    using Vector = CartesianGeoPointT<double>;

    /// Half of the angle under which the camera sees the view's diagonal.
    struct ViewCone {
        double halfAngle = std::numeric_limits<double>::quiet_NaN();  ///< degrees
        double tangent = std::numeric_limits<double>::quiet_NaN();
    };
    struct CameraState {
        Vector groundPoint;                                          ///< under the camera
        double distance = std::numeric_limits<double>::quiet_NaN();  ///< metres above the ground point
        Vector backwardAxis;                                         ///< against the viewing direction
        ViewCone cone;
        double resolution = 1024;  ///< the longer side of the view, in screen units
    };

    /// Tiles in ascending order of their identifiers, and the MD5 of these.
    struct TileList {
        Retained<BaseTypedArray<TileAbstract>> tiles;
        Retained<BaseString> digest;
    };
    /// Before the first update no tile is in view, and all else is null.
    struct Published {
        TileList inView;
        TileList prefetch;  ///< has no tile that is in view
    };

    void setCameraPose(const Vector& groundPoint, double distance, const Vector& backwardAxis);
    /// The full angle, in degrees.
    void setViewAngle(double degrees);
    void setResolution(double screenUnits) { camera_.resolution = screenUnits; }
    /// Searches, unless the camera is where it was at the last search.
    void updateTilesInView();

    /// Both lists of one and the same update.
    Published published();
    BaseTypedArray<TileAbstract>* tilesInView();
    BaseTypedArray<TileAbstract>* prefetchTiles();
    BaseString* inViewDigest();

    /// The camera's distance in metres at which the tiles under it have that level.
    virtual double distanceForLevel(double level) const = 0;
    /// Empty while a part of the state is NaN.
    virtual BaseSet* findTiles(const CameraState& camera) const = 0;

protected:
    explicit AbstractTilesInViewFinder(uint32_t tileResolution);

    const CameraState& camera() const { return camera_; }

    const uint32_t tileResolution_;  ///< texels along a tile's edge

private:
    BaseSet* findPrefetchTiles() const;

    CameraState camera_;
    std::optional<CameraState> searched_;

    LightMutex lock_;
    Published published_;
};
