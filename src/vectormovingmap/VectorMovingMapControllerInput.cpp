/*
 * Takes the gestures that the map's layer reports and leads each to a listener or to the camera.
 * When fingers come down, the listeners are offered the gesture in turn; the first to accept owns
 * it, and its moves and end go to that owner alone. Touches that nobody accepts move the camera
 * for as long as isUserInteracting_ holds. Long presses are recorded apart from other touches, so
 * both can have an owner at once. Changes of the camera are only noted in cameraChanged_ here.
 */
#include "core/notifications/NotificationCenter.h"
#include "vectormovingmap/VMMAPI.h"
#include "vectormovingmap/VectorMovingMapController.h"
#include "vectormovingmap/camera/VMMCamera.h"

using Controller = VectorMovingMapController;

// The listeners. They are walked as copies, since one may add another.

void Controller::addInputListener(VMMInputListener* listener) { inputListeners_.emplace_back(listener); }

void Controller::broadcast(void (Listener::*message)()) {
    // A listener that dies during an earlier call is skipped, as each reference is tested just
    // before use. One added meanwhile hears only the next message.
    for (const WeakListener& reference : std::vector(inputListeners_))
        if (Listener* listener = reference.get()) (listener->*message)();
}

BaseGeoPoint Controller::positionAt(VEVector2 point) const {
    VMMAPI* api = apiObject();
    return api ? api->pixelToGeo(point) : BaseGeoPoint();
}

VMMInputListener* Controller::dispatchPointEvent(VEVector2 point,
                                                 bool (Listener::*offer)(Listener::Position, Listener::Hits*)) {
    BaseGeoPoint position;
    VMMAPI* api = apiObject();
    // One ray serves all listeners and also fills in the position. Without hits nobody is asked,
    // and the caller treats the gesture as untaken.
    Listener::Hits* hits = api ? api->raycast(point, position) : nullptr;
    if (!hits) return nullptr;
    for (const WeakListener& reference : std::vector(inputListeners_)) {
        Listener* listener = reference.get();
        if (listener && listener->acceptsHits(hits) && (listener->*offer)(position, hits)) return listener;
    }
    return nullptr;
}

VMMInputListener* Controller::dispatchTwoPointEvent(VEVector2 a, VEVector2 b,
                                                    bool (Listener::*offer)(Listener::Position, Listener::Position)) {
    const BaseGeoPoint first = positionAt(a), second = positionAt(b);
    // Both fingers need a valid position, or no listener is asked. As no ray is cast, only
    // listeners that accept events without hits come into question.
    if (!first.isValid() || !second.isValid()) return nullptr;
    for (const WeakListener& reference : std::vector(inputListeners_)) {
        Listener* listener = reference.get();
        if (listener && listener->acceptsEventsWithoutHits() && (listener->*offer)(first, second)) return listener;
    }
    return nullptr;
}

// Gestures that a listener has taken

void Controller::moveFinger(TakenGesture& gesture, VEVector2 point,
                            void (Listener::*tell)(VEVector2, Listener::Position)) {
    Listener* owner = gesture.owner.get();
    const BaseGeoPoint position = positionAt(point);
    if (!owner || !position.isValid()) return;
    // Stored only after the checks, so the end is reported from the last point that had a valid
    // position.
    gesture.a = point;
    (owner->*tell)(point, position);
}

void Controller::moveFingers(TakenGesture& gesture, VEVector2 a, VEVector2 b,
                             void (Listener::*tell)(VEVector2, Listener::Position, VEVector2, Listener::Position)) {
    Listener* owner = gesture.owner.get();
    const BaseGeoPoint first = positionAt(a), second = positionAt(b);
    if (!owner || !first.isValid() || !second.isValid()) return;
    gesture.a = a;
    gesture.b = b;
    (owner->*tell)(a, first, b, second);
}

void Controller::endGesture(bool interrupted) {
    // The record is emptied before the owner hears of it, so an owner that blocks the input from
    // within the call does not get a second end.
    const auto [reference, a, b, hasTwoFingers] = std::exchange(gesture_, {});
    Listener* owner = reference.get();
    if (owner && hasTwoFingers)
        owner->twoFingerEnded(a, positionAt(a), b, positionAt(b), interrupted);
    else if (owner)
        owner->touchEnded(a, positionAt(a), interrupted);
}

void Controller::endLongPress(bool interrupted) {
    const auto [reference, a, b, hasTwoFingers] = std::exchange(longPress_, {});
    Listener* owner = reference.get();
    // The two-finger call has no argument for an interruption, so its owner hears a press that was
    // cut off end like any other.
    if (owner && hasTwoFingers)
        owner->twoFingerLongPressEnded(a, positionAt(a), b, positionAt(b));
    else if (owner)
        owner->longPressEnded(a, positionAt(a), interrupted);
}

// Gestures that move the camera

void Controller::beginUserInteraction(VEVector2 point) {
    camera_->beginGesture(point);
    isUserInteracting_ = true;
    broadcast(&Listener::userInteractionStarted);
    NotificationCenter::notify(notification::userInteractionStarted, nullptr, this);
}

void Controller::endUserInteraction() {
    // Several paths lead here, and the flag lets only the first of them announce the end.
    if (!std::exchange(isUserInteracting_, false)) return;
    broadcast(&Listener::userInteractionEnded);
    NotificationCenter::notify(notification::userInteractionEnded, nullptr, this);
    if (!camera_->isCoasting()) return;
    broadcast(&Listener::cameraCoastingAfterInteraction);
    awaitCameraRest_ = true;
}

void Controller::setInputBlockingTime(double seconds) {
    inputBlockingTime_ = seconds;
    if (!isInputBlocked()) return;
    // A finger that is down now must not count as a tap when it lifts.
    tapPossible_ = false;
    endGesture(true);
    endLongPress(true);
    // The camera's gesture ends as if the fingers had left, so the map may still coast while the
    // input is blocked.
    touchesEnded();
}

// What the layer reports. A gesture that began while the input was blocked has no owner, and so moves nothing.

bool Controller::tap(const VEVector2& point) {
    // Holds only after a oneFingerBegan that was not blocked, and no longer once a listener has
    // taken a one-finger long press.
    if (tapPossible_) dispatchPointEvent(point, &Listener::tapAt);
    return true;
}

bool Controller::oneFingerBegan(const VEVector2& point) {
    tapPossible_ = !isInputBlocked();
    if (isInputBlocked()) return true;
    Listener* taker = dispatchPointEvent(point, &Listener::touchBeganAt);
    gesture_ = {taker, point, {}};
    if (taker)
        endUserInteraction();
    else
        beginUserInteraction(point);
    return true;
}

void Controller::oneFingerMoved(const VEVector2& point, const VEVector2&) {
    if (isUserInteracting_)
        cameraChanged_ |= camera_->panTo(point);
    else
        moveFinger(gesture_, point, &Listener::touchMoved);
}

void Controller::oneFingerEnded(bool interrupted) { endGesture(interrupted); }

bool Controller::longPressBegan(const VEVector2& point) {
    if (isInputBlocked()) return true;
    Listener* taker = dispatchPointEvent(point, &Listener::longPressBeganAt);
    // An untaken press changes nothing, and a pan that is under way goes on.
    if (!taker) return false;
    longPress_ = {taker, point, {}};
    tapPossible_ = false;
    endUserInteraction();
    return true;
}

void Controller::longPressMoved(const VEVector2& point, const VEVector2&) {
    moveFinger(longPress_, point, &Listener::longPressMoved);
}

void Controller::longPressEnded(bool interrupted) { endLongPress(interrupted); }

bool Controller::twoFingersBegan(const VEVector2& a, const VEVector2& b) {
    if (isInputBlocked()) return true;
    Listener* taker = dispatchTwoPointEvent(a, b, &Listener::twoFingerBeganAt);
    gesture_ = {taker, a, b, true};
    if (taker)
        endUserInteraction();
    else if (!isUserInteracting_)
        beginUserInteraction(a);
    return taker != nullptr;
}

void Controller::twoFingersMoved(const VEVector2& a, const VEVector2&, const VEVector2& b, const VEVector2&) {
    moveFingers(gesture_, a, b, &Listener::twoFingerMoved);
}

void Controller::twoFingersEnded(bool interrupted) { endGesture(interrupted); }

bool Controller::twoFingersLongPressBegan(const VEVector2& a, const VEVector2& b) {
    if (isInputBlocked()) return true;
    Listener* taker = dispatchTwoPointEvent(a, b, &Listener::twoFingerLongPressBeganAt);
    if (!taker) return false;
    longPress_ = {taker, a, b, true};
    endUserInteraction();
    return true;
}

void Controller::twoFingersLongPressMoved(const VEVector2& a, const VEVector2&, const VEVector2& b, const VEVector2&) {
    moveFingers(longPress_, a, b, &Listener::twoFingerLongPressMoved);
}

void Controller::twoFingersLongPressEnded() { endLongPress(false); }

bool Controller::rotationChanged(float degrees) {
    // The angle counts from the start of the gesture, not from the last report; so does the factor
    // of a pinch.
    if (isUserInteracting_) cameraChanged_ |= camera_->rotateBy(degrees);
    return true;
}

bool Controller::scaleChanged(float factor) {
    if (isUserInteracting_) cameraChanged_ |= camera_->pinch(factor);
    return true;
}

bool Controller::scrollWheel(float amount) {
    if (!isInputBlocked()) cameraChanged_ |= camera_->zoomBy(amount);
    return true;
}

void Controller::touchesEnded() {
    // This comes first because only the camera's endGesture starts the coasting, and
    // endUserInteraction asks whether the camera coasts.
    if (isUserInteracting_) camera_->endGesture();
    endUserInteraction();
}
