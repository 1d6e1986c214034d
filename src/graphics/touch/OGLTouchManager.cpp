/*
 * Keeps the list of fingers that are down and, when one is added or lifted, replaces the gesture
 * state by one for the new number. Presses and lifts update the list before the state is told or
 * replaced; a move goes the other way round, so the state sees the positions of the report before.
 * The layer under the first finger decides which handler gets the gesture.
 */
#include "graphics/touch/OGLTouchManager.h"

#include <algorithm>

#include "graphics/context/DynamicFPS.h"

namespace {

/// By identifier.
std::vector<Retained<OGLTouchEvent>> touchesOf(BaseDictionary* report) {
    std::vector<Retained<OGLTouchEvent>> touches;
    // A null report counts as an empty one, and entries that aren't touches are skipped.
    for (const auto& entry : BaseDictionaryKeyIterator(orEmpty(report)))
        if (auto* touch = cast<OGLTouchEvent>(entry.value)) touches.emplace_back(touch);
    return touches;
}

bool hasFingerOf(Touches touches, const OGLTouchEvent* wanted) {
    return std::ranges::any_of(touches, [&](const OGLTouchEvent* touch) { return touch->isOfSameFinger(wanted); });
}

}  // namespace

void OGLTouchManager::touchesBegan(BaseDictionary* report) {
    DynamicFPS::sharedInstance()->notifyInteraction();
    const std::size_t before = activeTouches_.size();
    track(touchesOf(report));
    previousMode_ = mode_;
    // New fingers are taken one at a time, even from one report: if two come down at once, a
    // one-finger state starts, is told of the second finger and gives way to a two-finger state. A
    // finger that was already down isn't counted again.
    for (std::size_t fingers = before + 1; fingers <= activeTouches_.size(); ++fingers) {
        if (fingers == 2 && state_) Retained(state_)->willAddFinger();
        startState(fingers);
    }
}

void OGLTouchManager::touchesMoved(BaseDictionary* report) {
    DynamicFPS::sharedInstance()->notifyInteraction();
    if (state_) Retained(state_)->touchesMoved(activeTouches_);
    const auto moved = touchesOf(report);
    // A finger that the report lacks is forgotten, but the state stays: it skips moves in which
    // one of its fingers is missing.
    std::erase_if(activeTouches_, [&](const OGLTouchEvent* touch) { return !hasFingerOf(moved, touch); });
    track(moved);
}

void OGLTouchManager::touchesEnded(BaseDictionary* report) {
    const auto ended = touchesOf(report);
    std::erase_if(activeTouches_, [&](const OGLTouchEvent* touch) { return hasFingerOf(ended, touch); });
    // The old state has to hear of the lift before startState replaces it. When one of two fingers
    // is lifted, previousMode_ becomes 2, which keeps the next one-finger state from making a tap.
    if (state_) Retained(state_)->touchesEnded(ended);
    previousMode_ = mode_;
    startState(activeTouches_.size());
}

void OGLTouchManager::touchesLost() {
    activeTouches_.clear();
    if (state_) Retained(state_)->touchesEnded({});
    startState(0);
}

void OGLTouchManager::scrollWheel(const LayerPoint& point, double delta) {
    if (OGLTouchHandler* handler = handlerAt(point, true, true)) handler->scrollWheel(delta);
}

void OGLTouchManager::track(Touches touches) {
    for (OGLTouchEvent* touch : touches) {
        const auto known = std::ranges::find_if(
            activeTouches_, [&](const OGLTouchEvent* active) { return active->isOfSameFinger(touch); });
        // Replacing in place keeps the order, so index 0 stays the finger whose position selects
        // the handler.
        if (known != activeTouches_.end())
            *known = touch;
        else
            activeTouches_.emplace_back(touch);
    }
}

OGLTouchHandler* OGLTouchManager::handlerAt(const LayerPoint& point, bool oneFinger, bool twoFingers) const {
    OGLLayer* root = rootLayer_.get();
    const OGLLayer* target = root ? root->touchTargetAtPoint(point, oneFinger, twoFingers) : nullptr;
    return target ? target->touchHandler() : nullptr;
}

void OGLTouchManager::startState(std::size_t fingers) {
    // The state is taken out first, so that a handler which calls back into the manager finds no
    // half-finished gesture; the local reference keeps it alive meanwhile.
    if (const auto finished = std::exchange(state_, nullptr)) finished->finish(false);
    mode_ = fingers <= 3 ? fingers : 0;
    if (mode_ == 1) startOneFingerState();
    if (mode_ == 2) startTwoFingersState();
    if (mode_ == 3) startThreeFingersState();
}

void OGLTouchManager::startOneFingerState() {
    if (OGLTouchHandler* handler = handlerAt(activeTouches_[0]->point, true, false))
        state_ = makeRetained<OGLOneFingerState>(handler, activeTouches_[0], previousMode_ == 2);
}

void OGLTouchManager::startTwoFingersState() {
    if (OGLTouchHandler* handler = handlerAt(activeTouches_[0]->point, false, true))
        state_ = makeRetained<OGLTwoFingersState>(handler, activeTouches_[0], activeTouches_[1]);
}

void OGLTouchManager::startThreeFingersState() {
    OGLLayer* root = rootLayer_.get();
    const OGLLayer* target =
        root ? root->hitTestForFingerMask(activeTouches_[0]->point, OGLTouchHandler::ThreeFingers) : nullptr;
    if (target && target->touchHandler())
        state_ = makeRetained<OGLThreeFingersState>(target->touchHandler(), activeTouches_[0], activeTouches_[1],
                                                    activeTouches_[2]);
}
