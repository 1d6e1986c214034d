/*
 * Follows a gesture of one, two or three fingers and tells its handler what the movement means. A
 * state finds its fingers by identifier in later reports; one and two fingers are measured against
 * where they began, three against their last mean position. For one and two fingers a timer runs
 * alongside, whose message comes back through the notification center as a long press, unless
 * movement or the end cancels it first. The manager finishes a state even if the state has already
 * done so itself, so finish must bear being repeated.
 */
#include "graphics/touch/OGLTouchStates.h"

#include "core/geometry/Angles.h"
#include "core/notifications/NotificationCenter.h"
#include "core/threads/BaseTimer.h"
#include "core/values/BaseScreen.h"

namespace {

constexpr uint8_t longPressTimer = 0;

LayerPoint wayBetween(const OGLTouchEvent* from, const OGLTouchEvent* to) {
    return {to->point.x - from->point.x, to->point.y - from->point.y};
}

/// Whether a finger has gone further than it does when it is held still.
bool isBeyondSlop(const LayerPoint& way) {
    // Comparing squares saves the root, and the limit itself counts as beyond: with a slop of 5, a
    // way of 3 and 4 pixels gives 25 >= 25.
    const double slop = BaseScreen::sharedInstance()->dragThresholdInPixels();
    return way.x * way.x + way.y * way.y >= slop * slop;
}

/// Where the finger of an earlier touch is now; null where it isn't there.
OGLTouchEvent* sameFinger(Touches touches, const OGLTouchEvent* earlier) {
    for (OGLTouchEvent* touch : touches)
        if (touch->isOfSameFinger(earlier)) return touch;
    return nullptr;
}

}  // namespace

// The timer is the state's own, so that one that is overdue when the gesture ends can't reach the next gesture.
void OGLTouchStateHandler::scheduleLongPress(BaseString* name, BaseDictionary* data, double delay) {
    // The lambda runs after this call has returned, so it holds its own references to both.
    const auto post = [name = Retained(name), data = Retained(data)] { NotificationCenter::notify(name, data); };
    BaseTimer::startTimer(delay, this, post, longPressTimer, BaseTimer::OnMainThread | BaseTimer::OneShot);
}

void OGLTouchStateHandler::cancelLongPress() { BaseTimer::cancelTimer(this, longPressTimer); }

// One finger

OGLOneFingerState::OGLOneFingerState(OGLTouchHandler* handler, OGLTouchEvent* touch, bool isAfterTwoFingers)
    : Object(handler), start_(touch), isAfterTwoFingers_(isAfterTwoFingers) {
    NotificationCenter::subscribeLambda(this, "click_long_press"_S, {});
    scheduleLongPress("click_long_press"_S, Dict("x"_S, touch->point.x, "y"_S, touch->point.y), longPressDelay);
    handler->oneFingerBegan(touch->point);
}

void OGLOneFingerState::receiveMessage(BaseString* name, BaseKeyPathStorageObject*, BaseObject*) {
    // The handler is asked when the time is up, not at the press. If it declines, the gesture goes
    // on and can still become a tap.
    if (!objectsAreEqual(name, "click_long_press"_S) || !handler_->acceptsLongPress()) return;
    finish(false);
    handler_->longPressBegan(start_->point);
    isEndedByLongPress_ = !continueAfterLongPress;
}

void OGLOneFingerState::touchesMoved(Touches touches) {
    const OGLTouchEvent* touch = sameFinger(touches, start_);
    if (isEndedByLongPress_ || !touch) return;
    const LayerPoint back = wayBetween(touch, start_);
    // Once the finger has left the slop, shorter ways are reported too, so that a drag can return
    // to its start. From (100, 100) to (110, 95) the way back is (-10, 5).
    if (!hasMoved_ && !isBeyondSlop(back)) return;
    hasMoved_ = true;
    handler_->oneFingerMoved(back.x, back.y);
    cancelLongPress();
}

void OGLOneFingerState::touchesEnded(Touches lifted) {
    // The handler hears of the end even after a long press. A tap comes last, with the point of
    // the press rather than that of the lift.
    handler_->gestureEnded();
    if (isEndedByLongPress_) return;
    finish(false);
    if (!lifted.empty() && !hasMoved_ && !isAfterTwoFingers_) handler_->tapWithLogging(start_->point);
}

void OGLOneFingerState::finish(bool) {
    handler_->oneFingerStateFinished(false);
    cancelLongPress();
    NotificationCenter::unsubscribe(this, "click_long_press"_S);
}

// Two fingers

OGLTwoFingersState::OGLTwoFingersState(OGLTouchHandler* handler, OGLTouchEvent* a, OGLTouchEvent* b) : Object(handler) {
    NotificationCenter::subscribeLambda(this, "click_long_press_two"_S, {});
    reset(a, b);
    handler->twoFingersBegan(a->point, b->point);
}

void OGLTwoFingersState::reset(OGLTouchEvent* a, OGLTouchEvent* b) {
    startA_ = a;
    startB_ = b;
    const LayerPoint span = wayBetween(a, b);
    startDistance_ = static_cast<float>(std::hypot(span.x, span.y));
    // Scale and rotation are read from the handler at the start, so that later reports can be
    // absolute values that continue from there.
    startScale_ = static_cast<float>(handler_->currentScale(startDistance_));
    startRotation_ = handler_->currentRotation();
    scheduleLongPress("click_long_press_two"_S, nullptr, longPressDelay);
}

void OGLTwoFingersState::receiveMessage(BaseString* name, BaseKeyPathStorageObject*, BaseObject*) {
    if (!objectsAreEqual(name, "click_long_press_two"_S)) return;
    // This stops the timer and the messages, not the gesture: pinches and turns are still reported
    // after a long press.
    finish(false);
    handler_->twoFingersLongPress(startA_->point, startB_->point);
}

void OGLTwoFingersState::touchesMoved(Touches touches) {
    OGLTouchEvent *a = sameFinger(touches, startA_), *b = sameFinger(touches, startB_);
    if (!a || !b) return;
    const LayerPoint wayOfA = wayBetween(startA_, a), wayOfB = wayBetween(startB_, b);
    // Fingers that came down on one spot have no distance or direction to compare with.
    if (startDistance_ == 0) reset(a, b);
    // The distance is still 0 if the fingers share one spot, and then nothing is reported. Right
    // after a successful reset the span equals the start, so the ways are reported but no pinch or
    // turn.
    if (startDistance_ != 0) {
        reportPinch(wayBetween(a, b));
        reportRotation(wayBetween(a, b));
        handler_->twoFingersMoved(wayOfA.x, wayOfA.y, wayOfB.x, wayOfB.y);
    }
    if (isBeyondSlop(wayOfA) || isBeyondSlop(wayOfB)) cancelLongPress();
}

void OGLTwoFingersState::reportPinch(const LayerPoint& span) {
    constexpr double leastPinch = 20;  // pixels
    const double distance = std::hypot(span.x, span.y);
    // A small change is held back until the first one above the threshold; from then on smaller
    // ones count too, so that a pinch can be undone. With a start distance of 100, 115 is ignored
    // at first, and 125 gives 1.25 times the start scale. A distance of 0 would make the scale 0
    // and is left out.
    if (!(distance > 0 && (isPinching_ || std::abs(startDistance_ - distance) > leastPinch))) return;
    isPinching_ = true;
    handler_->scaleChanged(static_cast<float>(distance / startDistance_) * startScale_);
}

void OGLTwoFingersState::reportRotation(const LayerPoint& span) {
    constexpr double leastTurn = 0.75;  // degrees
    const LayerPoint start = wayBetween(startA_, startB_);
    // The plain difference of two directions can exceed half a turn: from 170 to -170 degrees it
    // is -340, although the fingers turned by 20.
    const double turn =
        degreesFrom(-180, (std::atan2(span.y, span.x) - std::atan2(start.y, start.x)) * radiansToDegrees);
    // With a start rotation of 30, a turn of 2 is reported as 32.
    if (std::abs(turn) > leastTurn) handler_->rotationChanged(turn + startRotation_);
}

void OGLTwoFingersState::touchesEnded(Touches touches) {
    // After a single lift the other finger may carry on, so the end is reported when both are
    // lifted together or when the list is empty because they were lost.
    if (touches.size() == 1)
        handler_->oneFingerLifted(touches.front()->point);
    else
        handler_->gestureEnded();
    cancelLongPress();
}

void OGLTwoFingersState::finish(bool) {
    cancelLongPress();
    NotificationCenter::unsubscribe(this, "click_long_press_two"_S);
}

// Three fingers

OGLThreeFingersState::OGLThreeFingersState(OGLTouchHandler* handler, OGLTouchEvent* a, OGLTouchEvent* b,
                                           OGLTouchEvent* c)
    : Object(handler), fingers_{a, b, c}, startMeanX_(meanX()), lastMeanX_(startMeanX_) {}

// The constructor calls this while it initialises the means, so fingers_ must stay declared before
// them.
float OGLThreeFingersState::meanX() const {
    return static_cast<float>((fingers_[0]->point.x + fingers_[1]->point.x + fingers_[2]->point.x) / 3);
}

void OGLThreeFingersState::touchesMoved(Touches touches) {
    // A copy is updated first, so that a missing finger leaves the last complete set untouched.
    auto moved = fingers_;
    for (Retained<OGLTouchEvent>& finger : moved) {
        finger = sameFinger(touches, finger);
        if (!finger) return;
    }
    fingers_ = moved;
    // A mean of 0 counts as not yet known. The first other mean becomes the start, and the delta
    // of that report is 0.
    if (startMeanX_ == 0) startMeanX_ = lastMeanX_ = meanX();
    if (startMeanX_ == 0) return;
    // Fingers at 100, 200 and 300 that go to 110, 210 and 310 shift the mean from 200 to 210, a
    // delta of 10.
    const float delta = meanX() - std::exchange(lastMeanX_, meanX());
    if (std::exchange(lastDelta_, delta) != delta) handler_->threeFingersSwiped(delta);
}
