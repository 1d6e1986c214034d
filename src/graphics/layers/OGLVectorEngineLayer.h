#pragma once

#include <optional>
#include <vector>

#include "graphics/layers/OGLLayer.h"
#include "vectorengine/scene/VectorEngineComponent.h"

class VectorEngineDebugButtons;

/// A layer that shows a scene of the engine and hosts the components that act on it.
///
/// Gestures wait here until the next frame; then each is offered to the components in the order in which they were
/// made, and the first that claims it gets the rest of it. The root view owns its two; main thread.
class OGLVectorEngineLayerBase : public Object<"OGLVectorEngineLayerBase", OGLLayer>,
                                 public VectorEngineComponent::Host {
public:
    struct InputEvent {
        enum Kind : int32_t {
            Tap,                  ///< a is the point, in the layer
            OneFingerBegan,       ///< likewise
            LongPressBegan,       ///< likewise
            OneFingerMoved,       ///< a is the displacement since the gesture began
            GestureEnded,         ///< nothing more
            TwoFingersBegan,      ///< a and b are the points
            TwoFingersLongPress,  ///< likewise
            TwoFingersMoved,      ///< a and b are the displacements
            Rotation,             ///< a.x is the angle since the gesture began, in degrees
            Scale,                ///< a.x is the factor since the gesture began
            Wheel,                ///< a.x is the amount
        };
        Kind kind;
        VEVector2 a = {0, 0}, b = {0, 0};
    };

    explicit OGLVectorEngineLayerBase(const LayerRect& frame);
    ~OGLVectorEngineLayerBase() override;

    void queueInputEvent(const InputEvent& event);
    /// Hands the waiting events to the components, then updates these. What is queued meanwhile waits for the next
    /// call.
    void replayInputEvents();
    void renderScene();

    /// Only the points that a component claims.
    bool containsPoint(const LayerPoint& point) override;

protected:
    void frameDidChange() override { frameChanged_ = true; }
    /// Draws nothing, but tells the components of a new size.
    void drawContent(OGLDraw2D* draw) override;

private:
    class TouchHandler;

    /// A gesture that a component has claimed.
    struct Gesture {
        Retained<VectorEngineComponent> component;
        VEVector2 startA;
        std::optional<VEVector2> startB;  ///< of a second finger
        bool isLongPress;
    };
    /// Two fingers either pinch or rotate, whichever comes first.
    enum class TwoFingerMotion { Undecided, Scaling, Rotating };

    /// The first component for which the function answers true, or null.
    template <class F>
    VectorEngineComponent* dispatchToComponents(F function);
    void broadcast(void (VectorEngineComponent::*message)());
    void replay(const InputEvent& event);
    void beginTouches();
    void beginGesture(Gesture gesture);
    void moveOneFinger(const VEVector2& displacement);
    void moveTwoFingers(const VEVector2& displacementA, const VEVector2& displacementB);
    /// Where a finger is now, and its displacement in heights of the layer.
    std::pair<VEVector2, VEVector2> fingerAfter(const VEVector2& start, const VEVector2& displacement) const;
    /// False if the gesture has already been taken for the other motion.
    bool settleOn(TwoFingerMotion motion);
    void endActiveGesture(bool isInterrupted);

    std::vector<InputEvent> inputQueue_;
    std::optional<Gesture> gesture_;
    TwoFingerMotion motion_ = TwoFingerMotion::Undecided;
    bool touchesBegan_ = false;  ///< the components were told so, and not yet of the end
    bool frameChanged_ = false;
};

/// The layer of the map.
class OGLVectorEngineLayer3D final : public OGLVectorEngineLayerBase {
public:
    using OGLVectorEngineLayerBase::OGLVectorEngineLayerBase;

protected:
    void drawContent(OGLDraw2D* draw) override;
};

/// The layer of the debugging buttons, which brings its own components.
class OGLVectorEngineLayerDbg final : public OGLVectorEngineLayerBase {
public:
    explicit OGLVectorEngineLayerDbg(const LayerRect& frame);

    VectorEngineDebugButtons* debugButtons() const { return buttons_; }

protected:
    void drawContent(OGLDraw2D* draw) override;

private:
    VectorEngineDebugButtons* const buttons_;  ///< one of the components
};
