/*
 * Turns a route into a list of camera points and plays it as one forced and locked camera
 * animation per point. buildPathFromRoute fills the points and leaves the index at ready, so that
 * the next step() flies to the first of them. From then on step() counts the time down and begins
 * the next leg when none is left, until the path ends or starts over.
 */
#include "vectormovingmap/camera/VMMScriptedCamera.h"

#include "aeronautics/routes/Route.h"
#include "aeronautics/routes/RouteManager.h"
#include "core/notifications/NotificationCenter.h"
#include "graphics/context/DynamicFPS.h"
#include "vectormovingmap/VectorMovingMapController.h"
#include "vectormovingmap/camera/VMMCamera.h"

VMMScriptedCamera::VMMScriptedCamera(VMMCamera* camera, VectorMovingMapController* controller)
    : camera_(camera), controller_(controller) {
    NotificationCenter::subscribeLambda(this, notification::sceneImported, {}, NotifyMainThread);
}

VMMScriptedCamera::~VMMScriptedCamera() = default;

void VMMScriptedCamera::receiveMessage(BaseString*, BaseKeyPathStorageObject* info, BaseObject*) {
    if (auto* route = cast<Route>(info->valueForKey("1"_S))) buildPathFromRoute(route, true);
}

// Options that are absent, too short or without a finite number leave the value as it was, which
// is the one of the waypoint before.
void VMMScriptedCamera::CamPoint::applyOptions(BaseString* group) {
    for (BaseString* token : *orEmpty(group)->componentsSeparatedByString(","_S)) {
        if (token->length() < 2) continue;
        const double number = BaseString::doubleValue(str(token->view().substr(1)), NAN);
        if (!std::isfinite(number)) continue;
        if (token->hasPrefix("r"_S)) rotation = number;
        if (token->hasPrefix("t"_S)) time = number;
    }
}

void VMMScriptedCamera::buildPathFromRoute(Route* route, bool loop) {
    const auto lock = route->scopedLock();
    if (route->getLegCount() == 0) return;
    const std::string_view name = route->getName()->view();
    auto* groups = str(name.substr(0, name.find('&')))->componentsSeparatedByString("-"_S);

    points_.clear();
    // Declared outside the loop, so that distance, rotation and time carry over to the next
    // waypoint.
    CamPoint point;
    double totalTime = dwellTime;
    for (auto* waypoint = route->getFirstWaypoint(); waypoint; waypoint = waypoint->getNextWaypoint()) {
        constexpr double altitudeOfGround = 10000, lowestAltitude = 10001;
        const double altitude = points_.empty() ? waypoint->getPlannedAltitudeAfter() : waypoint->getPlannedAltitude();
        point.location = waypoint->getLocation();
        // 10001 gives 1000 m; anything lower keeps the distance of the waypoint before.
        if (altitude >= lowestAltitude) point.distance = (altitude - altitudeOfGround) * 1000;
        point.applyOptions(groups->objectAtIndex(static_cast<uint32_t>(points_.size())));
        points_.push_back(point);
        totalTime += point.time;
    }
    loop_ = loop;
    index_ = ready;
    remaining_ = 0;
    // Three waypoints of 3 seconds each block the input for 2 + 9 = 11 seconds.
    blockInput(loop ? 1e9 : totalTime);
}

void VMMScriptedCamera::toggle() {
    if (index_ >= 0 && camera_->isAnimating()) {
        camera_->adoptAnimatedState();
        blockInput(0);
        index_ = idle;
    } else if (Route* route = RouteManager::sharedCurrentRoute()) {
        buildPathFromRoute(route, false);
    }
}

void VMMScriptedCamera::step() {
    if (index_ == idle) return;
    DynamicFPS::sharedInstance()->notifyInteraction();
    // In the ready state nothing is counted down, so the first leg begins at once.
    if (index_ >= 0) remaining_ -= frameDelta();
    if (remaining_ > 0) return;

    if (++index_ == std::ssize(points_)) index_ = loop_ ? 0 : idle;
    if (index_ == idle) return;
    // What the last frame reached beyond the end of its leg counts for this one, so that the flight keeps its time.
    constexpr double shortest = 0.001, exponent = 1.25;
    const CamPoint& point = points_[static_cast<std::size_t>(index_)];
    // A leg of 3 seconds that begins 0.02 seconds late gets 2.98 seconds.
    remaining_ = std::max(remaining_ + point.time, shortest);
    camera_->animateTo(point.distance, point.location, point.rotation, remaining_, exponent, true, true);
    // Added after animateTo, so that the rest prolongs the stay at the first point and not the
    // flight to it.
    if (index_ == 0) remaining_ += dwellTime;
}

void VMMScriptedCamera::blockInput(double seconds) {
    if (auto* controller = controller_.get()) controller->setInputBlockingTime(seconds);
}
