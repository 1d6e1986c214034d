/*
 * Publishes the camera to remote callers as a table of signatures, each bound to a function that
 * runs through onMainThread, because the camera belongs to that thread. The getters report the
 * user's pose, not the animated one on the screen. The manual setters make animated requests,
 * while the tuning entries write straight into the camera's parameters.
 */
#include "core/remote/onMainThread.h"
#include "vectormovingmap/camera/VMMCamera.h"

namespace {

using rpc::onMainThread;
using Parameters = VMMCamera::AnimationParameters;
using Inertia = VMMCamera::Inertia;

/// A missing number changes nothing.
auto request(bool (VMMCamera::*setter)(double)) {
    return onMainThread([setter](VMMCamera* camera, BaseNumber* number) {
        // The setter's result is dropped, so a caller doesn't learn that a request was refused
        // during a locked animation.
        if (number) (camera->*setter)(number->doubleValue());
    });
}

/// Stores a finite number at the end of a path of members.
template <class... Members>
auto parameter(Members... path) {
    // The members are folded with .* from the camera's parameters on: location and speedMultiplier
    // give parameters.location.speedMultiplier, and duration alone gives parameters.duration.
    return onMainThread([path...](VMMCamera* camera, BaseNumber* number) {
        // This way bypasses the limits of setAnimationParameters, so NaN and infinity have to be
        // stopped here.
        if (number && std::isfinite(number->doubleValue()))
            (camera->animationParameters().*....*path) = number->doubleValue();
    });
}

BaseNumber* getCameraDistance(VMMCamera* camera) {
    return BaseNumber::numberWithDouble(camera->userDistance(), unitKind::Distance);
}

BaseDictionary* getCameraLocation(VMMCamera* camera) { return camera->userLocation().toDictionary(); }

void setManualCameraLocation(VMMCamera* camera, BaseDictionary* location) {
    camera->setLocationAnimated(BaseGeoPoint::fromDictionary(location));
}

const RemoteClass<VMMCamera> remote{
    {"Distance getCameraDistance()", onMainThread(getCameraDistance)},
    {"BaseGeoPoint getCameraLocation()", onMainThread(getCameraLocation)},
    {"void setManualCameraDistance(Distance aDistance)", request(&VMMCamera::setDistanceAnimated)},
    {"void setManualCameraLocation(BaseGeoPoint aLocation)", onMainThread(setManualCameraLocation)},
    {"void setManualCameraOrientation(Float::Angle anOrientation)", request(&VMMCamera::setRotationAnimated)},
    {"void setAnimDuration(float aDuration)", parameter(&Parameters::duration)},
    {"void setAnimExponent(float anExponent)", parameter(&Parameters::exponent)},
    {"void setInertiaLocSpdMul(float aMul)", parameter(&Parameters::location, &Inertia::speedMultiplier)},
    {"void setInertiaRotSpdMul(float aMul)", parameter(&Parameters::rotation, &Inertia::speedMultiplier)},
    {"void setInertiaDstSpdMul(float aMul)", parameter(&Parameters::distance, &Inertia::speedMultiplier)},
    {"void setInertiaLocDmpExp(float anExp)", parameter(&Parameters::location, &Inertia::dampingExponent)},
    {"void setInertiaRotDmpExp(float anExp)", parameter(&Parameters::rotation, &Inertia::dampingExponent)},
    {"void setInertiaDstDmpExp(float anExp)", parameter(&Parameters::distance, &Inertia::dampingExponent)},
};

}  // namespace
