#pragma once

#include <optional>

#include "core/geometry/BasePointT.h"
#include "core/objects/Retained.h"
#include "platform/gl_surface.h"

class OGLTouchManager;

/// Plays the fingers that the map expects, with the host's mouse: the left button drags with one finger, the right one
/// pinches and the middle one turns with two, and the wheel zooms. One gesture runs at a time. A release can get
/// lost, to a dialog or beside the window: so a press takes over, except that pinch and turn wait for each other, and a
/// move ends the gesture if it says that the button isn't held. A press whose release was lost is no tap.
///
/// Belongs to the library's handle, and with it to the main thread.
class MouseTouches {
public:
    /// Messages as hosts number them.
    enum Message : uint32_t {
        Move = 0x200,
        LeftDown = 0x201,
        LeftUp = 0x202,
        RightDown = 0x204,
        RightUp = 0x205,
        MiddleDown = 0x207,
        MiddleUp = 0x208,
        Wheel = 0x20A,
    };

    explicit MouseTouches(OGLTouchManager* touchManager);
    ~MouseTouches();

    /// The mouse and the view are in pixels from the window's upper left corner. Other messages are ignored.
    void handle(uint32_t message, uint64_t wParam, platform::WindowPoint mouse, const platform::WindowFrame& view);

private:
    using Point = BasePointT<double>;  ///< from the view's lower left corner
    struct Fingers {
        Point first, second;
    };

    struct Pinch {
        Point origin;
        double spread = 500;  ///< pixels from the first finger to the second, to the right and downwards

        void follow(Point mouse);
        Fingers fingers() const { return {origin, {origin.x + spread, origin.y - spread}}; }
    };
    struct Rotation {
        Point centre;
        double radius;
        double originX;
        double travel = 0;  ///< pixels to the right

        Rotation(const platform::WindowFrame& view, double mouseX);
        Fingers fingers() const;
    };

    /// Whether the button of the gesture was let go unheard, as far as the host tells of buttons at all.
    bool hasLostRelease(uint64_t heldButtons) const { return doMovesNameButtons_ && (gestureButton_ & ~heldButtons); }
    bool isCloseToPress(Point mouse) const;
    void move(Point mouse);
    // Each does nothing unless that gesture runs.
    void endDrag(Point mouse);
    void loseDrag(Point mouse);
    void endPinch();
    void endRotation();
    void press(const Fingers& fingers);
    void slide(const Fingers& fingers);
    void lift(const Fingers& fingers);

    const Retained<OGLTouchManager> touchManager_;
    platform::WindowFrame viewOfGesture_;  ///< as it was at the press: a resize must not move the fingers
    uint64_t gestureButton_ = 0;           ///< as moves name it; 0 if its press didn't
    bool doMovesNameButtons_ = false;      ///< some hosts name them with presses alone
    bool isLeftButtonDown_ = false;
    Point leftPress_;                   ///< where the left button came down last
    std::optional<Pinch> pinch_;        ///< while the right button is held
    std::optional<Rotation> rotation_;  ///< while the middle button is held; never together with a pinch
};
