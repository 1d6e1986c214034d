#pragma once

#include "core/objects/BaseInvocation.h"
#include "graphics/layers/OGLLayer.h"

/// Receives the gestures that hit a layer. By itself it only answers taps, by calling its callback in the next frame.
///
/// Points are in the root layer; displacements count from where the gesture began. The layer owns it; main thread.
class OGLTouchHandler : public Object<"OGLTouchHandler"> {
public:
    enum FingerMask : int32_t { OneFinger = 1, TwoFingers = 2, ThreeFingers = 4 };

    OGLTouchHandler(int32_t fingerMask, OGLLayer* layer);
    OGLTouchHandler(bool acceptsOneFinger, bool acceptsTwoFingers, OGLLayer* layer)
        : OGLTouchHandler((acceptsOneFinger ? OneFinger : 0) | (acceptsTwoFingers ? TwoFingers : 0), layer) {}

    bool acceptsOneFinger() const { return (fingerMask & OneFinger) != 0; }
    bool acceptsTwoFingers() const { return (fingerMask & TwoFingers) != 0; }
    OGLLayer* layer() const { return layer_.get(); }  ///< null once it is gone

    // One finger

    virtual void oneFingerBegan(const LayerPoint&) {}
    /// The way back from the finger to where it began.
    virtual void oneFingerMoved(double /*backX*/, double /*backY*/) {}
    virtual bool acceptsLongPress() { return true; }
    virtual void longPressBegan(const LayerPoint&) {}
    virtual void oneFingerWillBecomeTwo() {}
    /// May come more than once for a gesture.
    virtual void oneFingerStateFinished(bool /*flag*/) {}
    virtual void tap(const LayerPoint& point);
    void tapWithLogging(const LayerPoint& point);

    // Two fingers

    virtual void twoFingersBegan(const LayerPoint& /*a*/, const LayerPoint& /*b*/) {}
    virtual void twoFingersMoved(double /*dAx*/, double /*dAy*/, double /*dBx*/, double /*dBy*/) {}
    virtual void twoFingersLongPress(const LayerPoint& /*a*/, const LayerPoint& /*b*/) {}
    /// One of the two fingers was lifted, at this point.
    virtual void oneFingerLifted(const LayerPoint&) {}
    /// The scale and the rotation that a pinch or a rotation starts from.
    virtual double currentScale(double /*startDistance*/) { return 1; }
    virtual double currentRotation() { return 0; }
    virtual void scaleChanged(double /*scale*/) {}
    virtual void rotationChanged(double /*degrees*/) {}  ///< counter-clockwise

    // Others

    virtual void threeFingersSwiped(double /*dx*/) {}  ///< since the last report
    virtual void scrollWheel(double /*delta*/) {}
    virtual void gestureEnded() {}

    const int32_t fingerMask;
    Retained<BaseInvocation<OGLTouchHandler*>> callback;
    LayerPoint lastTapPoint;  ///< NaN before the first

private:
    void logClick(bool isBefore) const;

    const Weak<OGLLayer> layer_;
};
