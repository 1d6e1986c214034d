#pragma once

#include <vector>

#include "core/geometry/BaseGeoPoint.h"
#include "core/objects/WeakRefObject.h"
#include "core/text/BaseString.h"

namespace notification {
/// The host wants the route under "1" to be flown over and over.
inline constexpr BaseString* sceneImported = "vsksceneImported"_S;
}  // namespace notification

class Route;
class VectorMovingMapController;
class VMMCamera;

/// Flies the camera along a route, for demonstrations and recordings: to its start, where it rests for two seconds,
/// then from waypoint to waypoint. The user's input is blocked meanwhile. The controller owns it; main thread.
///
/// The route's name tells how, up to its first "&": a group of options for each waypoint, parted by "-", of which "r90"
/// turns the map and "t5" flies there in so many seconds, from that waypoint on. A planned altitude of 10,050 m puts
/// the camera 50 km above the ground.
class VMMScriptedCamera final : public Object<"VMMScriptedCamera"> {
public:
    VMMScriptedCamera(VMMCamera* camera, VectorMovingMapController* controller);
    ~VMMScriptedCamera() override;

    /// Takes the place of the path before, unless the route has no leg.
    void buildPathFromRoute(Route* route, bool loop);
    /// Stops a flight where it is; at any other time it starts one along the current route.
    void toggle();
    /// Once a frame.
    void step();

    /// `notification::sceneImported` brings a route under the key "1", which is then flown over and over.
    void receiveMessage(BaseString* name, BaseKeyPathStorageObject* info, BaseObject* sender) override;

private:
    struct CamPoint {
        BaseGeoPoint location;
        double distance = 1000;  ///< metres
        double rotation = 0;
        double time = 3;  ///< seconds of the flight to this point

        void applyOptions(BaseString* group);
    };
    static constexpr int32_t idle = -2, ready = -1;
    static constexpr double dwellTime = 2;

    void blockInput(double seconds);

    const Retained<VMMCamera> camera_;
    const Weak<VectorMovingMapController> controller_;
    std::vector<CamPoint> points_;
    int32_t index_ = idle;  ///< from 0 on, of the point that the camera flies to or rests at
    bool loop_ = false;
    double remaining_ = 0;  ///< seconds until the next leg begins; after a late frame less than none
};
