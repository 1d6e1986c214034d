/*
 * Computes where the camera stands and hands it to the scene. Two poses are kept: user_ is what
 * has been asked for, shown_ is what is drawn. An immediate change sets both, while an animation
 * lets shown_ glide to user_ over the frames. Fingers work on user_ from a recorded starting view;
 * meanwhile update samples the motion, and after the release its slope lets the camera coast. A
 * flight takes precedence over coasting, and both advance only through update.
 */
#include "vectormovingmap/camera/VMMCamera.h"

#include <algorithm>

#include "core/text/Format.h"
#include "geography/geodesy/GeoCalculus.h"
#include "graphics/context/DynamicFPS.h"
#include "vectorengine/debug/VEConsole.h"
#include "vectorengine/scene/VEScene.h"

namespace {

constexpr double maxDistance = 8'000'000;

VEVector3d eastAt(const BaseGeoPoint& location) {
    const double longitude = location.longitude * degreesToRadians;
    return {-std::sin(longitude), std::cos(longitude), 0};
}

/// The new value within 0 .. most, or the old one in place of NaN.
void storeLimited(double& stored, double value, double most) {
    if (!std::isnan(value)) stored = std::clamp(value, 0.0, most);
}

}  // namespace

VMMCamera::VMMCamera(VEScene* scene) : scene_(scene), user_{.location = {}, .distance = 7'000'000} {
    storeLocation(BaseGeoPoint::fromString("N47 E8"_S));
}

VMMCamera::~VMMCamera() = default;

VEVector2 VMMCamera::viewportSize() const { return {scene_->viewport().width, scene_->viewport().height}; }

double VMMCamera::metersPerPixelAt(double distance) const {
    const VEVector2 size = viewportSize();
    // The field of view spans the shorter side of the viewport. The result grows in proportion to
    // the distance, which setMetersPerPixel relies on.
    return 2 * distance * std::tan(VEScene::fieldOfView * degreesToRadians / 2) / std::min(size.x, size.y);
}

VMMCamera::View VMMCamera::view() const { return {user_, metersPerPixelAt(user_.distance)}; }

// NaN passes through unchanged, so callers have to catch it: storeDistance tests beforehand, and
// setDistanceAnimated refuses it by its negated comparison.
double VMMCamera::limitedDistance(double distance) const {
    return distance > maxDistance ? maxDistance : std::max(distance, minDistance_);
}

// Requests that show at once

void VMMCamera::storeDistance(double distance) {
    if (std::isnan(distance)) return;
    user_.distance = limitedDistance(distance);
    snapToUserState();
}

void VMMCamera::storeLocation(const BaseGeoPoint& location) {
    constexpr double highestLatitude = 89.9;
    if (!std::isfinite(location.longitude) || std::isnan(location.latitude)) return;
    user_.location = {degreesFrom(0, location.longitude),
                      std::clamp(location.latitude, -highestLatitude, highestLatitude)};
    snapToUserState();
}

void VMMCamera::storeRotation(double degrees) {
    if (!std::isfinite(degrees)) return;
    user_.rotation = degreesFrom(0, degrees);
    snapToUserState();
}

// The store methods ignore the script lock, while this one keeps it. True says only that the
// camera was not locked: NaN is ignored, yet gives true.
bool VMMCamera::setDistance(double distance) {
    if (!scriptLock_) storeDistance(distance);
    return !scriptLock_;
}

bool VMMCamera::setLocation(const BaseGeoPoint& location) {
    if (!scriptLock_) storeLocation(location);
    return !scriptLock_;
}

bool VMMCamera::setMetersPerPixel(double size, bool animated) {
    const double distance = size / metersPerPixelAt(1);
    return animated ? setDistanceAnimated(distance) : setDistance(distance);
}

void VMMCamera::setMinimumDistance(double distance) {
    if (!std::isfinite(distance)) return;
    minDistance_ = distance;
    // A flight goes on unless it leads too near. A scripted one knows no limits.
    if (!scriptLock_ && limitedDistance(user_.distance) != user_.distance) storeDistance(user_.distance);
}

void VMMCamera::setAnimationParameters(const AnimationParameters& parameters) {
    // A duration of 0 is allowed: gestures then end without coasting, and animations that bring no
    // duration of their own jump to the target.
    storeLimited(parameters_.duration, parameters.duration, 10);
    storeLimited(parameters_.exponent, parameters.exponent, 10);
    using Parameters = AnimationParameters;
    for (const auto part : {&Parameters::location, &Parameters::rotation, &Parameters::distance}) {
        storeLimited((parameters_.*part).speedMultiplier, (parameters.*part).speedMultiplier, 1);
        storeLimited((parameters_.*part).dampingExponent, (parameters.*part).dampingExponent, 10);
    }
}

void VMMCamera::snapToUserState() {
    shown_ = user_;
    animation_.reset();
    applyToScene();
}

// Timed animations

bool VMMCamera::setDistanceAnimated(double distance) {
    const double limited = limitedDistance(distance);
    if (scriptLock_ || !(std::abs(limited - user_.distance) > 1)) return false;
    user_.distance = limited;
    startRequestedAnimation();
    return true;
}

bool VMMCamera::setLocationAnimated(const BaseGeoPoint& location) {
    if (scriptLock_ || !Pose{location}.isFinite() || location.isEqual(user_.location)) return false;
    user_.location = {degreesFrom(0, location.longitude), location.latitude};
    startRequestedAnimation();
    return true;
}

bool VMMCamera::setRotationAnimated(double degrees) {
    const double rotation = degreesFrom(0, degrees);
    if (scriptLock_ || !(std::abs(rotation - user_.rotation) > 0.05)) return false;
    user_.rotation = rotation;
    startRequestedAnimation();
    return true;
}

void VMMCamera::startRequestedAnimation() {
    followsRequest_ = true;
    DynamicFPS::sharedInstance()->notifyAnimation(1);
    startAnimation();
}

bool VMMCamera::animateTo(double distance, const BaseGeoPoint& location, double rotation, double duration,
                          double exponent, bool force, bool lock) {
    const Pose pose{{degreesFrom(0, location.longitude), location.latitude}, degreesFrom(0, rotation), distance};
    // Force gets past the lock of a running script. Everything is checked before user_ changes, so
    // a refused call leaves no trace.
    if ((scriptLock_ && !force) || !pose.isFinite()) return false;
    user_ = pose;
    followsRequest_ = false;
    startAnimation(duration, exponent, force, lock);
    DynamicFPS::sharedInstance()->notifyInteraction();
    return true;
}

void VMMCamera::startAnimation(double duration, double exponent, bool force, bool lock) {
    // A flight that has already moved is not cut short unless forced. user_ holds the new target
    // by now, so advanceAnimation starts the next flight on arrival, and several requests made
    // meanwhile become one. Before its first frame a flight is simply replaced, so requests made
    // together run together.
    restartPending_ = animation_ && animation_->elapsed > 0 && !force;
    if (restartPending_) return;

    scriptLock_ = lock;
    // Shifts the start by whole turns to within half a turn of the target, so that the camera
    // takes the shorter way: from 350 to 10 degrees it starts at -10 and turns 20, not 340.
    shown_.location.longitude = degreesFrom(user_.location.longitude - 180, shown_.location.longitude);
    shown_.rotation = degreesFrom(user_.rotation - 180, shown_.rotation);
    animation_ = {shown_, user_, duration > 0 ? duration : parameters_.duration,
                  exponent > 0 ? exponent : parameters_.exponent};
    // A duration of 0 must not reach currentPose, which divides by it.
    if (!(animation_->duration > 0)) snapToUserState();
}

void VMMCamera::adoptAnimatedState() {
    if (!animation_) return;
    user_ = shown_;
    snapToUserState();
}

VMMCamera::Pose VMMCamera::Animation::currentPose() const {
    const double progress = elapsed / duration;
    if (progress >= 1) return target;
    // Eases in and out, with the second half mirroring the first. For an exponent of 2, a progress
    // of 0.25 gives a share of 0.125 and 0.75 gives 0.875; an exponent of 1 is linear.
    const double fromEnd = std::min(0.5 * std::pow(2 * std::min(progress, 1 - progress), exponent), 0.5);
    const double share = progress < 0.5 ? fromEnd : 1 - fromEnd;
    return {{std::lerp(start.location.longitude, target.location.longitude, share),
             std::lerp(start.location.latitude, target.location.latitude, share)},
            std::lerp(start.rotation, target.rotation, share),
            std::lerp(start.distance, target.distance, share)};
}

void VMMCamera::advanceAnimation(double seconds) {
    animation_->elapsed += seconds;
    shown_ = animation_->currentPose();
    if (animation_->elapsed < animation_->duration) return;
    // Cleared first, or startAnimation would find a flight under way and put the new one off
    // again.
    animation_.reset();
    if (restartPending_) startAnimation();
}

// Gestures and coasting

void VMMCamera::beginGesture(VEVector2 point) {
    adoptAnimatedState();
    // Two fingers are lifted one after the other, and what they did together still counts for the one that is left.
    const bool hadTwoFingers = gesture_.angle != 0 || gesture_.scale != 1;
    // The full time is left only if no frame has coasted since the release.
    const bool hasJustLetGo = isCoasting() && inertiaRemaining_ == inertiaDuration_;
    if (!hadTwoFingers || !hasJustLetGo) motions_.emplace();
    inertiaRemaining_ = 0;
    gesture_ = {};
    gesture_.point = point;
    countGestureFromHere();
}

void VMMCamera::countGestureFromHere() {
    gesture_.startPoint = gesture_.point;
    gesture_.start = gesture_.outcome = view();
    // Reports count from the start of the gesture, so what has been done already is taken out. At
    // rotation 50 after a turn of 30 the start is 20, and a report of 31 leads to 51. Likewise 100
    // m per pixel at scale 2 gives a start of 200.
    gesture_.start.pose.rotation -= gesture_.angle;
    gesture_.start.metersPerPixel *= gesture_.scale;
}

void VMMCamera::followOtherChanges() {
    // Anything else that changed user_ or the pixel size, such as a setter or a resized viewport,
    // makes the gesture start over from the new view. Fresh samples keep that jump out of the
    // coasting speed.
    if (view() == gesture_.outcome) return;
    adoptAnimatedState();
    motions_.emplace();
    countGestureFromHere();
}

template <class Step>
bool VMMCamera::moveWithFingers(Step step) {
    followOtherChanges();
    step();
    // Recorded after the step, so that the next call does not take the gesture's own change for a
    // foreign one.
    gesture_.outcome = view();
    return true;
}

bool VMMCamera::panTo(VEVector2 point) {
    return moveWithFingers([&] {
        gesture_.point = point;
        const double right = point.x - gesture_.startPoint.x, down = gesture_.startPoint.y - point.y;
        // The way is measured on the equator and stretched for the latitude, though not without end towards a pole.
        constexpr double highestStretchedLatitude = 80;
        BaseGeoPoint way;
        GeoCalculus::directGeodetic({0, 0}, std::hypot(right, down) * view().metersPerPixel,
                                    user_.rotation - bearingOf(right, down), &way);
        const BaseGeoPoint& start = gesture_.start.pose.location;
        // At latitude 60 the cosine is 0.5 and the way in longitude doubles. Above 80 the factor
        // stays at about 5.76.
        const double latitude = std::min(std::abs(start.latitude), highestStretchedLatitude) * degreesToRadians;
        storeLocation({start.longitude + way.longitude / std::cos(latitude), start.latitude + way.latitude});
    });
}

bool VMMCamera::rotateBy(double degrees) {
    return moveWithFingers([&] {
        gesture_.angle = degrees;
        storeRotation(gesture_.start.pose.rotation + degrees);
    });
}

bool VMMCamera::pinch(double scale) {
    return moveWithFingers([&] {
        gesture_.scale = scale;
        setMetersPerPixel(gesture_.start.metersPerPixel / scale, false);
    });
}

bool VMMCamera::zoomBy(double amount) {
    constexpr double notch = 150, shareOfNotch = 0.075;
    // An amount of 150 multiplies the distance by 0.925, and -150 by 1.075. An amount of 600 is 4
    // notches and gives 0.925 to the fourth power, about 0.73.
    const double notches = std::abs(amount) / notch;
    adoptAnimatedState();
    // Many notches in one message are so many steps: a straight line would lead to the ground.
    const double factor =
        notches > 2 ? std::pow(1 - std::copysign(shareOfNotch, amount), notches) : 1 - amount / notch * shareOfNotch;
    storeDistance(factor * user_.distance);
    return true;
}

void VMMCamera::endGesture() {
    if (!motions_ || !(parameters_.duration > 0)) return stopTracking();
    for (Motion* motion : {&motions_->longitude, &motions_->latitude, &motions_->rotation, &motions_->logDistance})
        motion->velocity = motion->sampler.slope();
    inertiaRemaining_ = inertiaDuration_ = parameters_.duration;
}

void VMMCamera::sampleGesture() {
    followOtherChanges();
    motions_->longitude.sampler.addSample(user_.location.longitude);
    motions_->latitude.sampler.addSample(user_.location.latitude);
    motions_->rotation.sampler.addSample(user_.rotation);
    // Sampled as a logarithm because zooming multiplies: a steady speed of 0.3 makes the distance
    // about twice as large in a second, near the ground as well as high up.
    motions_->logDistance.sampler.addSample(std::log10(user_.distance));
}

void VMMCamera::coast(double seconds) {
    const auto travel = [&](const Motion& motion, const Inertia& inertia) {
        // For an exponent above 0 this falls towards 0 as the time runs out; with half of it left
        // and an exponent of 2, a quarter of the speed remains. The caller passes no more seconds
        // than remain, so the base does not turn negative.
        const double share = std::pow(inertiaRemaining_ / inertiaDuration_, inertia.dampingExponent);
        return motion.velocity * share * inertia.speedMultiplier * seconds;
    };
    storeLocation({user_.location.longitude + travel(motions_->longitude, parameters_.location),
                   user_.location.latitude + travel(motions_->latitude, parameters_.location)});
    storeRotation(user_.rotation + travel(motions_->rotation, parameters_.rotation));
    storeDistance(user_.distance * std::pow(10.0, travel(motions_->logDistance, parameters_.distance)));
    inertiaRemaining_ -= seconds;
    if (!isCoasting()) stopTracking();
}

void VMMCamera::stopTracking() {
    motions_.reset();
    inertiaRemaining_ = 0;
}

// The frame

void VMMCamera::update() {
    if (animation_) {
        stopTracking();
        advanceAnimation(frameDelta());
    } else {
        followsRequest_ = false;
        // Released by the first update that finds no flight, so after a landing the setters stay
        // barred until the next frame.
        scriptLock_ = false;
        // After a long frame the camera coasts for what was left of its time, not for the whole frame.
        if (isCoasting())
            coast(std::min(frameDelta(), inertiaRemaining_));
        else if (motions_)
            sampleGesture();
    }
    applyToScene();
    if (VEConsole::isShowing()) writeConsoleLines();
}

VEMatrix4d VMMCamera::cameraMatrix(double distance, const BaseGeoPoint& location, double rotation) {
    const VEVector3d backward = location.toCartesian();
    const VEVector3d right = eastAt(location).rotatedAroundAxis(backward, -rotation);
    // In radii of the Earth: at a distance of 0 the eye is on the surface, and at one radius it is
    // 2 from the centre.
    return VEMatrix4d::fromAxes(right, backward.cross(right), backward, backward * (1 + distance / earthRadius));
}

void VMMCamera::applyToScene() {
    // All in radii of the Earth, from the eye.
    const double toGround = shown_.distance / earthRadius, toCentre = toGround + 1;
    // The plane through the horizon circle lies 1 / toCentre from the Earth's centre. One radius
    // up, toCentre is 2 and the plane is 1.5 from the eye; the fade depths are then 1.375 and 1.5.
    const double toHorizonPlane = toCentre - 1 / toCentre;
    // Keeps the near plane between the eye and the ground. From 1000 m up it lies at 350 + 650 /
    // 10 = 415 m; from 100 m up, at 90 + 1 = 91 m.
    const double leastNear = std::min(350 / earthRadius, 0.9 * toGround);
    scene_->setNearFar(leastNear + (toGround - leastNear) / 10, toCentre);
    scene_->setPixelSizeAtDistance(toGround);
    scene_->focusPoint = toFloat(shown_.location.toCartesian());
    scene_->setFadeDepths(0.75 * toHorizonPlane + 0.25 * toGround, toHorizonPlane);
    scene_->setCameraMatrix(cameraMatrix(shown_.distance, shown_.location, shown_.rotation));
}

void VMMCamera::writeConsoleLines() const {
    // This line shows the pose asked for and the next one the pose drawn; they part while a flight
    // is under way.
    VEConsole::setLine("Cam1"_S, formatted("Camera user pos: %s, rot: %.1f, look ahead: %s",
                                           user_.location.description(), user_.rotation, "OFF"));
    VEConsole::setLine("Cam2"_S, formatted("Camera anim pos: %s, rot: %.1f (always screen center)",
                                           shown_.location.description(), shown_.rotation));
    VEConsole::setLine("Cam3"_S, formatted("Camera dist: %.5g km, 1pix dist: %.0f m", user_.distance * 0.001,
                                           metersPerPixelAt(user_.distance)));
}
