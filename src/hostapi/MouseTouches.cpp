/*
 * Translates mouse messages into reports of one or two imagined fingers for the touch manager. A
 * press picks the gesture, moves work out its finger positions from the mouse, and its release
 * lifts them. The left button's flag, pinch_ and rotation_ tell which gesture runs; at most one of
 * them is set between messages. The button noted at the press lets a later move discover that the
 * release was lost.
 */
#include "hostapi/MouseTouches.h"

#include <algorithm>

#include "core/containers/BaseDictionary.h"
#include "core/geometry/Angles.h"
#include "core/values/BaseScreen.h"
#include "graphics/touch/OGLTouchManager.h"

namespace {

BaseString* const firstFinger = "1"_S;
BaseString* const secondFinger = "2"_S;

BaseDictionary* touch(BaseString* finger, BasePointT<double> point) {
    return Dict(finger, make<OGLTouchEvent>(finger, point));
}

/// Buttons that are held, in the wParam of presses and moves. Hosts may leave it at 0.
enum HeldButton : uint64_t { Left = 0x01, Right = 0x02, Middle = 0x10 };

double wheelAmount(uint64_t wParam) {
    constexpr double travelOfNotch = 120, amountOfNotch = 150;
    // The amount is signed and sits in bits 16 to 31: 0xFF880000 holds -120, one notch, and gives
    // -150.
    return static_cast<int16_t>(wParam >> 16) / travelOfNotch * amountOfNotch;
}

}  // namespace

void MouseTouches::Pinch::follow(Point mouse) {
    constexpr double upwardGain = 5, narrowest = 50, widest = 5000;
    const double travel = mouse.y - origin.y;
    // The spread is counted from its initial 500, not from the last one, so it depends on where
    // the mouse is and not on its path. 100 pixels up give 1000, 100 down give 400.
    spread = std::clamp(Pinch().spread + (travel > 0 ? upwardGain * travel : travel), narrowest, widest);
}

MouseTouches::Rotation::Rotation(const platform::WindowFrame& view, double mouseX)
    : centre{view.width / 2.0, view.height / 2.0},
      radius(std::min(100.0, 0.9 * centre.y)),  // a finger that comes down beside the view belongs to nobody
      originX(mouseX) {}

MouseTouches::Fingers MouseTouches::Rotation::fingers() const {
    constexpr double degreesPerPixel = 0.25;
    // Without travel, the first finger is straight above the centre and the second straight below.
    // 360 pixels to the right make 90 degrees and bring the first finger to the left of the
    // centre, which is counter-clockwise.
    const double angle = travel * degreesPerPixel * degreesToRadians;
    const double x = -radius * std::sin(angle), y = radius * std::cos(angle);
    return {{centre.x + x, centre.y + y}, {centre.x - x, centre.y - y}};
}

MouseTouches::MouseTouches(OGLTouchManager* touchManager) : touchManager_(touchManager) {}

MouseTouches::~MouseTouches() = default;

void MouseTouches::handle(uint32_t message, uint64_t wParam, platform::WindowPoint mouse,
                          const platform::WindowFrame& view) {
    if (message == LeftDown || message == RightDown || message == MiddleDown) viewOfGesture_ = view;
    const platform::WindowFrame& frame = message == Wheel ? view : viewOfGesture_;
    // The window's y runs downwards, the view's upwards: in a view at 50 with a height of 400, a
    // mouse at 150 gets 50 + 400 - 150 = 300.
    const Point point{static_cast<double>(mouse.x) - frame.x, static_cast<double>(frame.y) + frame.height - mouse.y};
    switch (message) {
        case Move:
            // This stays set once a move has named a button. Until then, a 0 may just mean that
            // the host doesn't tell.
            doMovesNameButtons_ |= (wParam & (Left | Right | Middle)) != 0;
            // gestureButton_ outlasts its gesture, so moves with no button held get past this line
            // even after a normal release; the calls below then find nothing to end.
            if (!hasLostRelease(wParam)) return move(point);
            // Some hosts tell of the next move before the release of a tap.
            isCloseToPress(point) ? endDrag(point) : loseDrag(point);
            endPinch();
            return endRotation();
        case LeftDown:
            // A drag that still runs at a new press has missed its release. It is dropped as lost,
            // so that it makes no tap, before the finger comes down anew.
            loseDrag(point);
            endPinch();
            endRotation();
            isLeftButtonDown_ = true;
            leftPress_ = point;
            gestureButton_ = wParam & Left;
            return touchManager_->touchesBegan(touch(firstFinger, point));
        case LeftUp:
            return endDrag(point);
        case RightDown:
            endPinch();
            // A running turn goes on with its own gestureButton_, so this check has to come before
            // that is overwritten.
            if (rotation_) return;
            gestureButton_ = wParam & Right;
            return press(pinch_.emplace(Pinch{point}).fingers());
        case RightUp:
            return endPinch();
        case MiddleDown:
            endRotation();
            if (pinch_) return;
            gestureButton_ = wParam & Middle;
            return press(rotation_.emplace(view, point.x).fingers());
        case MiddleUp:
            return endRotation();
        case Wheel:
            return touchManager_->scrollWheel(point, wheelAmount(wParam));
    }
}

// This is the limit at which the one-finger state begins a drag, so a release that is close here
// can still be a tap there.
bool MouseTouches::isCloseToPress(Point mouse) const {
    return std::hypot(mouse.x - leftPress_.x, mouse.y - leftPress_.y) <
           BaseScreen::sharedInstance()->dragThresholdInPixels();
}

void MouseTouches::move(Point mouse) {
    if (isLeftButtonDown_) {
        touchManager_->touchesMoved(touch(firstFinger, mouse));
    } else if (pinch_) {
        pinch_->follow(mouse);
        slide(pinch_->fingers());
    } else if (rotation_) {
        rotation_->travel = mouse.x - rotation_->originX;
        slide(rotation_->fingers());
    }
}

// A gesture hears of each move when the next one comes. So that it hears of the last one, another comes with the end.

void MouseTouches::endDrag(Point mouse) {
    if (!std::exchange(isLeftButtonDown_, false)) return;
    touchManager_->touchesMoved(touch(firstFinger, mouse));
    touchManager_->touchesEnded(touch(firstFinger, mouse));
}

void MouseTouches::loseDrag(Point mouse) {
    if (!std::exchange(isLeftButtonDown_, false)) return;
    touchManager_->touchesMoved(touch(firstFinger, mouse));
    touchManager_->touchesLost();
}

void MouseTouches::endPinch() {
    // The pinch is cleared before its fingers are lifted, so it no longer counts as running while
    // handlers are called.
    if (pinch_) lift(std::exchange(pinch_, std::nullopt)->fingers());
}

void MouseTouches::endRotation() {
    if (rotation_) lift(std::exchange(rotation_, std::nullopt)->fingers());
}

void MouseTouches::press(const Fingers& fingers) {
    isLeftButtonDown_ = false;  // its finger becomes the first of the two
    // If the left button was dragging, the manager knows this finger already and just updates it;
    // the second report then turns the drag into a two-finger gesture.
    touchManager_->touchesBegan(touch(firstFinger, fingers.first));
    touchManager_->touchesBegan(touch(secondFinger, fingers.second));
}

void MouseTouches::slide(const Fingers& fingers) {
    // Both fingers go into one report, because the manager forgets those that a move doesn't
    // mention.
    BaseDictionary* touches = touch(firstFinger, fingers.first);
    touches->addEntriesFromDictionary(touch(secondFinger, fingers.second));
    touchManager_->touchesMoved(touches);
}

void MouseTouches::lift(const Fingers& fingers) {
    slide(fingers);
    // The first lift ends the two-finger gesture. The finger that is left gets a state of its own,
    // which makes no tap because it follows two fingers.
    touchManager_->touchesEnded(touch(firstFinger, fingers.first));
    touchManager_->touchesEnded(touch(secondFinger, fingers.second));
}
