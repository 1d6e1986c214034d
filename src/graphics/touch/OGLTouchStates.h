#pragma once

#include <array>
#include <span>

#include "graphics/touch/OGLTouchEvent.h"
#include "graphics/touch/OGLTouchHandler.h"

class BaseDictionary;

using Touches = std::span<const Retained<OGLTouchEvent>>;

/// The gesture of a fixed number of fingers, which it reports to one handler.
///
/// The touch manager makes one whenever the number of fingers changes, and finishes it at the next change.
class OGLTouchStateHandler : public Object<"OGLTouchStateHandler"> {
public:
    explicit OGLTouchStateHandler(OGLTouchHandler* handler) : handler_(handler) {}

    /// Changes nothing where one of the gesture's fingers is missing.
    virtual void touchesMoved(Touches) {}
    /// With the fingers that were lifted; none if they were lost.
    virtual void touchesEnded(Touches) {}
    virtual void finish(bool /*flag*/) {}
    virtual void willAddFinger() {}

protected:
    /// Posts the name on the main thread after the delay, in seconds, unless that is cancelled or the state is gone.
    void scheduleLongPress(BaseString* name, BaseDictionary* data, double delay);
    void cancelLongPress();

    const Retained<OGLTouchHandler> handler_;
};

/// A tap, a drag or a long press.
class OGLOneFingerState final : public Object<"OGLOneFingerState", OGLTouchStateHandler> {
public:
    /// The finger that is left of two makes no tap.
    OGLOneFingerState(OGLTouchHandler* handler, OGLTouchEvent* touch, bool isAfterTwoFingers);
    ~OGLOneFingerState() override { handler_->oneFingerStateFinished(false); }

    void touchesMoved(Touches touches) override;
    void touchesEnded(Touches touches) override;
    void finish(bool flag) override;
    void willAddFinger() override { handler_->oneFingerWillBecomeTwo(); }
    void receiveMessage(BaseString* name, BaseKeyPathStorageObject* info, BaseObject* sender) override;

    static inline double longPressDelay = 1;  ///< seconds
    /// Whether a finger may still drag and tap after its long press.
    static inline bool continueAfterLongPress = false;

private:
    const Retained<OGLTouchEvent> start_;
    const bool isAfterTwoFingers_;
    bool hasMoved_ = false;
    bool isEndedByLongPress_ = false;
};

/// A pinch, a rotation, a drag or a long press of two fingers.
class OGLTwoFingersState final : public Object<"OGLTwoFingersState", OGLTouchStateHandler> {
public:
    OGLTwoFingersState(OGLTouchHandler* handler, OGLTouchEvent* a, OGLTouchEvent* b);

    void touchesMoved(Touches touches) override;
    void touchesEnded(Touches touches) override;
    void finish(bool flag) override;
    void receiveMessage(BaseString* name, BaseKeyPathStorageObject* info, BaseObject* sender) override;

    static inline double longPressDelay = 1;  ///< seconds

private:
    void reset(OGLTouchEvent* a, OGLTouchEvent* b);
    void reportPinch(const LayerPoint& span);
    void reportRotation(const LayerPoint& span);

    Retained<OGLTouchEvent> startA_, startB_;
    float startDistance_ = 0, startScale_ = 1;
    double startRotation_ = 0;
    bool isPinching_ = false;
};

/// A sideways swipe of three fingers.
class OGLThreeFingersState final : public Object<"OGLThreeFingersState", OGLTouchStateHandler> {
public:
    OGLThreeFingersState(OGLTouchHandler* handler, OGLTouchEvent* a, OGLTouchEvent* b, OGLTouchEvent* c);

    void touchesMoved(Touches touches) override;
    void touchesEnded(Touches) override { handler_->gestureEnded(); }

private:
    float meanX() const;

    std::array<Retained<OGLTouchEvent>, 3> fingers_;
    float startMeanX_, lastMeanX_, lastDelta_ = 0;
};
