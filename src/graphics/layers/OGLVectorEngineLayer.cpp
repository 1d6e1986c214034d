/*
 * Turns touches into calls on the components of a layer. The touch handler only queues events;
 * replayInputEvents later takes them in order and offers each new gesture to the components until
 * one claims it. That component is kept in gesture_ and gets the moves and the end, while taps,
 * wheel, rotation and scale are offered afresh each time. At most one gesture runs at a time, and
 * its state lasts from one replay to the next. Drawing is separate: renderScene renders the scene,
 * and drawContent tells the components of a changed frame.
 */
#include "graphics/layers/OGLVectorEngineLayer.h"

#include "graphics/context/DynamicFPS.h"
#include "graphics/touch/OGLTouchHandler.h"
#include "vectorengine/debug/VectorEngineDebugButtons.h"
#include "vectorengine/debug/renderingPaths.h"
#include "vectorengine/scene/VEScene.h"

namespace {

using Component = VectorEngineComponent;

VEVector2 vectorOf(double x, double y) { return {static_cast<float>(x), static_cast<float>(y)}; }

}  // namespace

/// Queues what it hears in its layer.
class OGLVectorEngineLayerBase::TouchHandler final : public OGLTouchHandler {
public:
    explicit TouchHandler(OGLVectorEngineLayerBase* layer) : OGLTouchHandler(OneFinger | TwoFingers, layer) {}

    void tap(const LayerPoint& point) override { queuePoints(InputEvent::Tap, point); }
    void oneFingerBegan(const LayerPoint& point) override { queuePoints(InputEvent::OneFingerBegan, point); }
    void longPressBegan(const LayerPoint& point) override { queuePoints(InputEvent::LongPressBegan, point); }
    // The arguments lead back from the finger to its start, so the signs are turned: a start at
    // 100 and a backX of -10 put the finger at 110. fingerAfter adds the result to the start of
    // the gesture, so it must not be a step since the previous event.
    void oneFingerMoved(double backX, double backY) override {
        queue({InputEvent::OneFingerMoved, vectorOf(-backX, -backY)});
    }
    void oneFingerLifted(const LayerPoint&) override { gestureEnded(); }
    void gestureEnded() override { queue({InputEvent::GestureEnded}); }
    void twoFingersBegan(const LayerPoint& a, const LayerPoint& b) override {
        queuePoints(InputEvent::TwoFingersBegan, a, b);
    }
    void twoFingersLongPress(const LayerPoint& a, const LayerPoint& b) override {
        queuePoints(InputEvent::TwoFingersLongPress, a, b);
    }
    void twoFingersMoved(double dAx, double dAy, double dBx, double dBy) override {
        queue({InputEvent::TwoFingersMoved, vectorOf(dAx, dAy), vectorOf(dBx, dBy)});
    }
    void rotationChanged(double degrees) override { queue({InputEvent::Rotation, vectorOf(degrees, 0)}); }
    void scaleChanged(double scale) override { queue({InputEvent::Scale, vectorOf(scale, 0)}); }
    void scrollWheel(double delta) override { queue({InputEvent::Wheel, vectorOf(delta, 0)}); }

private:
    void queue(const InputEvent& event) const {
        if (OGLLayer* owner = layer()) static_cast<OGLVectorEngineLayerBase*>(owner)->queueInputEvent(event);
    }

    // Converts from the superlayer's coordinates as the event is queued. For one finger, b is a
    // converted (0, 0) that replay does not use.
    void queuePoints(InputEvent::Kind kind, const LayerPoint& a, const LayerPoint& b = {0, 0}) const {
        const OGLLayer* owner = layer();
        if (!owner) return;
        const LayerPoint first = owner->convertPointFromSuperlayer(a), second = owner->convertPointFromSuperlayer(b);
        queue({kind, vectorOf(first.x, first.y), vectorOf(second.x, second.y)});
    }
};

OGLVectorEngineLayerBase::OGLVectorEngineLayerBase(const LayerRect& frame) : Object(frame) {
    setTouchHandler(make<TouchHandler>(this));
}

OGLVectorEngineLayerBase::~OGLVectorEngineLayerBase() = default;

// Asks the components in order and stops at the first that answers true; null if none does. The
// result is autoreleased, so it stays valid for the caller even if the component is removed
// meanwhile.
template <class F>
Component* OGLVectorEngineLayerBase::dispatchToComponents(F function) {
    for (Component* component : *components)
        if (function(component)) return retainAutorelease(component);
    return nullptr;
}

void OGLVectorEngineLayerBase::broadcast(void (Component::*message)()) {
    for (Component* component : *components) (component->*message)();
}

// A point within the frame where no component is hit counts as outside the layer.
bool OGLVectorEngineLayerBase::containsPoint(const LayerPoint& point) {
    return OGLLayer::containsPoint(point) &&
           dispatchToComponents([&](Component* component) { return component->hitTest(vectorOf(point.x, point.y)); });
}

// Input

void OGLVectorEngineLayerBase::queueInputEvent(const InputEvent& event) {
    inputQueue_.push_back(event);
    DynamicFPS::sharedInstance()->notifyInteraction();
}

void OGLVectorEngineLayerBase::replayInputEvents() {
    // The origins of the enclosing layers are added up, while the size stays the layer's own: a
    // frame at x 10 in a layer at 5 under a root at 0 gives 15.
    LayerRect viewport = getFrame();
    for (const OGLLayer* around = superlayer(); around; around = around->superlayer()) {
        viewport.x += around->getFrame().x;
        viewport.y += around->getFrame().y;
    }
    scene->setViewport(toFloat(viewport));
    // The queue is emptied before the first event is handled, so what is queued meanwhile waits
    // for the next replay and cannot disturb the loop.
    for (const InputEvent& event : std::exchange(inputQueue_, {})) replay(event);
    broadcast(&Component::update);
}

void OGLVectorEngineLayerBase::replay(const InputEvent& event) {
    const VEVector2 a = event.a, b = event.b;
    const auto offer = [this](auto question, auto... arguments) {
        return dispatchToComponents([&](Component* component) { return (component->*question)(arguments...); });
    };
    switch (event.kind) {
        case InputEvent::Tap:
            offer(&Component::tap, a);
            break;
        case InputEvent::OneFingerBegan:
            beginTouches();
            // The old gesture hears of its end before the new one is offered. Passing true marks
            // it as interrupted, which holds touchesEnded back.
            endActiveGesture(true);
            beginGesture({offer(&Component::oneFingerBegan, a), a, {}, false});
            break;
        case InputEvent::LongPressBegan:
            // Offered while the old gesture still runs, since an unclaimed long press must not end
            // it. If claimed, longPressBegan has been called before the old gesture hears of its
            // end.
            beginGesture({offer(&Component::longPressBegan, a), a, {}, true});
            break;
        case InputEvent::OneFingerMoved:
            moveOneFinger(a);
            break;
        case InputEvent::GestureEnded:
            endActiveGesture(false);
            break;
        case InputEvent::TwoFingersBegan:
            // When a second finger joins the first, the touches have already begun and are not
            // announced twice.
            if (!touchesBegan_) beginTouches();
            endActiveGesture(true);
            beginGesture({offer(&Component::twoFingersBegan, a, b), a, b, false});
            break;
        case InputEvent::TwoFingersLongPress:
            beginGesture({offer(&Component::twoFingersLongPressBegan, a, b), a, b, true});
            break;
        case InputEvent::TwoFingersMoved:
            moveTwoFingers(a, b);
            break;
        case InputEvent::Rotation:
            if (settleOn(TwoFingerMotion::Rotating)) offer(&Component::rotationChanged, a.x);
            break;
        case InputEvent::Scale:
            if (settleOn(TwoFingerMotion::Scaling)) offer(&Component::scaleChanged, a.x);
            break;
        case InputEvent::Wheel:
            offer(&Component::scrollWheel, a.x);
            break;
    }
}

void OGLVectorEngineLayerBase::beginTouches() {
    touchesBegan_ = true;
    broadcast(&Component::touchesBegan);
}

/// One that nobody has claimed leaves the running one alone.
void OGLVectorEngineLayerBase::beginGesture(Gesture gesture) {
    if (!gesture.component) return;
    endActiveGesture(true);
    gesture_ = std::move(gesture);
}

void OGLVectorEngineLayerBase::moveOneFinger(const VEVector2& displacement) {
    if (!gesture_) return;
    const auto moved = gesture_->isLongPress ? &Component::longPressMoved : &Component::oneFingerMoved;
    const auto [point, inHeights] = fingerAfter(gesture_->startA, displacement);
    (gesture_->component.get()->*moved)(point, inHeights);
}

void OGLVectorEngineLayerBase::moveTwoFingers(const VEVector2& displacementA, const VEVector2& displacementB) {
    if (!gesture_ || !gesture_->startB) return;
    const auto moved = gesture_->isLongPress ? &Component::twoFingersLongPressMoved : &Component::twoFingersMoved;
    const auto a = fingerAfter(gesture_->startA, displacementA), b = fingerAfter(*gesture_->startB, displacementB);
    (gesture_->component.get()->*moved)(a.first, a.second, b.first, b.second);
}

// Gives the finger's place, and its displacement in heights of the layer. With a height of 400, a
// start of (100, 50) and a displacement of (20, -40) give (120, 10) and (0.05, -0.1). Both axes
// are divided by the height, taken as at least 1 so that a layer without height does not divide by
// zero.
std::pair<VEVector2, VEVector2> OGLVectorEngineLayerBase::fingerAfter(const VEVector2& start,
                                                                      const VEVector2& displacement) const {
    const double height = std::max(getFrame().height, 1.0);
    return {{start.x + displacement.x, start.y + displacement.y},
            vectorOf(displacement.x / height, displacement.y / height)};
}

// The first of rotation and scale to arrive wins: after a Scale event, rotations are dropped until
// endActiveGesture makes the motion undecided again.
bool OGLVectorEngineLayerBase::settleOn(TwoFingerMotion motion) {
    if (motion_ == TwoFingerMotion::Undecided) motion_ = motion;
    return motion_ == motion;
}

void OGLVectorEngineLayerBase::endActiveGesture(bool isInterrupted) {
    motion_ = TwoFingerMotion::Undecided;
    if (const auto ended = std::exchange(gesture_, std::nullopt)) {
        if (ended->startB && ended->isLongPress)
            ended->component->twoFingersLongPressEnded();
        else if (ended->startB)
            ended->component->twoFingersEnded(isInterrupted);
        else if (ended->isLongPress)
            ended->component->longPressEnded(isInterrupted);
        else
            ended->component->oneFingerEnded(isInterrupted);
    }
    // An interruption only makes way for another gesture, so touchesEnded waits for the real end
    // and goes out once for each time touches began.
    if (!isInterrupted && std::exchange(touchesBegan_, false)) broadcast(&Component::touchesEnded);
}

// Drawing

void OGLVectorEngineLayerBase::renderScene() { scene->render(); }

void OGLVectorEngineLayerBase::drawContent(OGLDraw2D*) {
    // Several changes of the frame between two drawings lead to one call.
    if (std::exchange(frameChanged_, false)) broadcast(&Component::layerFrameDidChange);
    recordLayerRenderingPath({"OGLVectorEngineLayerBase"_S, LayerRenderingPath::VEFull});
}

void OGLVectorEngineLayer3D::drawContent(OGLDraw2D* draw) {
    OGLVectorEngineLayerBase::drawContent(draw);
    recordLayerRenderingPath({"OGLVectorEngineLayer3D"_S, LayerRenderingPath::VEFull});
}

// buttons_ is made before the body runs, because both components take it.
OGLVectorEngineLayerDbg::OGLVectorEngineLayerDbg(const LayerRect& frame)
    : OGLVectorEngineLayerBase(frame), buttons_(make<VectorEngineDebugButtons>(this)) {
    make<VEBImplLoggerComponent>(this, buttons_);
    make<VEBInspectorComponent>(this, buttons_);
}

void OGLVectorEngineLayerDbg::drawContent(OGLDraw2D* draw) {
    OGLVectorEngineLayerBase::drawContent(draw);
    recordLayerRenderingPath({"OGLVectorEngineLayerDbg"_S, LayerRenderingPath::VEFull});
}
