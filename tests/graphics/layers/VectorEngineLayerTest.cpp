/*
 * Runs the map layer off screen and checks how touches travel from it to the components of the
 * vector engine. Fingers feed touches into the view, these wait until frame() draws, and are then
 * offered to the components. Two components write down what they hear: the bystander refuses every
 * offer, the map accepts, so their transcripts show who was asked and who got the rest of the
 * gesture. A test therefore moves the fingers first, draws a frame, and then takes the transcript.
 */
#include "fixtures/Fingers.h"
#include "fixtures/LayersOffScreen.h"
#include "fixtures/eventually.h"
#include "graphics/context/OGLShader.h"
#include "graphics/layers/OGLButtonLayer.h"
#include "graphics/layers/OGLVectorEngineLayer.h"
#include "vectorengine/debug/VEConsole.h"
#include "vectorengine/debug/VectorEngineDebugButtons.h"

namespace {

/// Tells what it hears; one that claims takes every point and every gesture.
class Component final : public VectorEngineComponent {
public:
    Component(Host* host, bool claims) : VectorEngineComponent(host), claims_(claims) {}

    bool hitTest(const VEVector2&) override { return claims_; }
    void layerFrameDidChange() override { ++frameChanges; }
    void touchesBegan() override { heard.add("<"); }
    void touchesEnded() override { heard.add(">"); }
    bool tap(const VEVector2& p) override { return claim("tap", p); }
    bool oneFingerBegan(const VEVector2& p) override { return claim("one", p); }
    bool longPressBegan(const VEVector2& p) override { return claim("long", p); }
    bool twoFingersBegan(const VEVector2&, const VEVector2& b) override { return claim("two", b); }
    bool twoFingersLongPressBegan(const VEVector2&, const VEVector2& b) override { return claim("long two", b); }
    // The factor travels in the x of a point, which is why transcripts read "scale 2,0"; turns and
    // wheel steps do the same.
    bool scaleChanged(float factor) override { return claim("scale", {factor, 0}); }
    bool rotationChanged(float degrees) override { return claim("turn", {degrees, 0}); }
    bool scrollWheel(float delta) override { return claim("wheel", {delta, 0}); }
    void oneFingerMoved(const VEVector2& p, const VEVector2& d) override {
        heard.add("to %g,%g by %g,%g", p.x, p.y, d.x, d.y);
    }
    void longPressMoved(const VEVector2& p, const VEVector2&) override { heard.add("long to %g,%g", p.x, p.y); }
    void twoFingersMoved(const VEVector2&, const VEVector2&, const VEVector2& b, const VEVector2&) override {
        // Kept aside instead of written down, so two-finger moves do not show in the transcripts.
        second = b;
    }
    void oneFingerEnded(bool interrupted) override { end("one", interrupted); }
    void longPressEnded(bool interrupted) override { end("long", interrupted); }
    void twoFingersEnded(bool interrupted) override { end("two", interrupted); }
    void twoFingersLongPressEnded() override { end("long two", false); }

    Transcript heard;
    VEVector2 second;
    int frameChanges = 0;

private:
    // Writes the offer down before answering, so a refused one is visible too.
    bool claim(const char* what, const VEVector2& point) {
        heard.add("%s %g,%g", what, point.x, point.y);
        return claims_;
    }
    void end(const char* what, bool interrupted) { heard.add("%s %s", what, interrupted ? "interrupted" : "ended"); }

    const bool claims_;
};

class VectorEngineLayer : public LayersOffScreen {
protected:
    void SetUp() override {
        LayersOffScreen::SetUp();
        // Without a view there is nothing to attach to; map, bystander and fingers then stay
        // empty.
        if (!view) return;
        bystander = make<Component>(view->mapLayer(), false);
        map = make<Component>(view->mapLayer(), true);
        fingers.emplace(view);
    }

    std::string heardInNextFrame() {
        frame();
        return map->heard.take();
    }

    Retained<Component> bystander, map;
    std::optional<Fingers> fingers;
};

}  // namespace

TEST_F(VectorEngineLayer, ADragWaitsForTheFrameAndGoesToWhoeverClaimsIt) {
    // Shifts the layer so that points in the view and in the map differ: 120, 110 arrives as 100,
    // 100.
    view->mapLayer()->setFrame({20, 10, 300, 200});
    fingers->press(1, {120, 110});
    fingers->moveTo({{170, 90}});
    fingers->lift(1);
    fingers->manager->scrollWheel({120, 110}, 150);
    EXPECT_EQ(map->heard.take(), "");
    // The step of 50, -20 arrives divided by the layer's height of 200 on both axes, as 0.25,
    // -0.1. A finger that has travelled this far ends without a tap.
    EXPECT_EQ(heardInNextFrame(), "<; one 100,100; to 150,80 by 0.25,-0.1; one ended; >; wheel 150,0");
    // Having refused the finger, the bystander hears neither its moves nor its end, though it
    // still learns that touches began and ended.
    EXPECT_EQ(bystander->heard.take(), "<; one 100,100; >; wheel 150,0");
    EXPECT_EQ(heardInNextFrame(), "");
    EXPECT_EQ(map->frameChanges, 1);
}

TEST_F(VectorEngineLayer, TwoFingersInterruptOneAndEitherPinchOrTurn) {
    fingers->press(1, {100, 100});
    fingers->press(2, {200, 100});
    fingers->moveTo({{100, 100}, {300, 100}});
    // The distance goes from 100 to 200 and then to 50. Factors count from the start, giving 2 and
    // then 0.5, with the previous value repeated when a new move comes in. The quarter turn made
    // here is not reported, since the gesture has already become a pinch.
    fingers->moveTo({{100, 100}, {100, 150}});
    fingers->lift(2);
    EXPECT_EQ(heardInNextFrame(),
              "<; one 100,100; one interrupted; two 200,100; scale 2,0; scale 2,0; scale 0.5,0; two ended; >; <; one "
              "100,100");
    // The position comes through during a pinch as well.
    EXPECT_EQ(map->second.y, 150);

    fingers->press(2, {200, 100});
    fingers->moveTo({{100, 100}, {100, 200}});
    // The reverse case: the first move was a pure turn by 90, so doubling the distance now yields
    // no scale.
    fingers->moveTo({{100, 100}, {100, 300}});
    EXPECT_EQ(heardInNextFrame(), "one interrupted; two 200,100; turn 90,0; turn 90,0; turn 90,0");
}

TEST_F(VectorEngineLayer, ALongPressTakesTheGestureOver) {
    // Shortened so that the test need not wait long. With the flag below, the finger can still be
    // dragged after its long press.
    OGLOneFingerState::longPressDelay = OGLTwoFingersState::longPressDelay = 0.001;
    OGLOneFingerState::continueAfterLongPress = true;
    const auto hears = [&](const char* part) {
        return runsUntil([&] {
            frame();
            // Looks without taking, so the transcript compared at the end covers the gesture from
            // its first touch.
            return map->heard.contains(part);
        });
    };
    fingers->press(1, {100, 100});
    ASSERT_TRUE(hears("long"));
    fingers->moveTo({{150, 100}});
    fingers->press(2, {200, 100});
    ASSERT_TRUE(hears("long two"));
    fingers->lift(2);
    // A claimed long press interrupts the plain gesture it grew from, for one finger as for two.
    // After the lift the remaining finger starts a new gesture at the place it has reached, 150,
    // 100.
    EXPECT_EQ(heardInNextFrame(),
              "<; one 100,100; long 100,100; one interrupted; long to 150,100; long interrupted; two 200,100; "
              "long two 200,100; two interrupted; long two ended; >; <; one 150,100");
}

TEST_F(VectorEngineLayer, AButtonInAnOverlayTakesItsOwnTapsAndNoOthers) {
    OGLLayer* overlay = add(view->mapLayer(), view->getBounds());
    // The overlay covers the whole map, so without this the second tap would stop at it.
    overlay->setPassesTouchesThrough(true);
    auto* button = add<OGLButtonLayer>(overlay, {250, 10, 64, 64}, nullptr, true);
    int presses = 0;
    button->addTarget(overlay, [&](OGLLayer*, OGLButtonLayer*) { ++presses; });
    fingers->tap({280, 40});
    fingers->tap({20, 40});
    // Button targets are called from the event loop, whereas the map hears its tap in the next
    // frame.
    BaseEventLoop::sharedInstance()->drain();
    EXPECT_EQ(presses, 1);
    EXPECT_EQ(heardInNextFrame(), "<; one 20,40; one ended; >; tap 20,40");
}

TEST_F(VectorEngineLayer, TheDebugButtonSwitchesTheWayOfDrawing) {
    oglShadersEnabled = false;
    vectorEngineDebugEnabled = true;
    // Something to compare: its centre at 275, 35 has to come out green in both ways of drawing.
    add(view, {250, 10, 50, 50}, BaseColor::greenColor());
    fingers->tap({30, 40});
    frame();
    // Each tap flips the way of drawing, so the order here follows from it: first the canvas, then
    // the engine.
    for (const bool usesEngine : {false, true}) {
        fingers->tap({100, 110});
        // One frame to act on the tap, the next to take a picture drawn the new way.
        frame();
        const ScenePicture picture = frame();
        picture.keepAs(usesEngine ? "debug-engine" : "debug-canvas");
        EXPECT_EQ(layersUseVectorEngine, usesEngine);
        EXPECT_EQ(picture.at(275, 35), ScenePicture::green);
        EXPECT_TRUE(VEConsole::textOfLine("ImplState2"_S)->hasSuffix(usesEngine ? "VectorEngine"_S : "Canvas"_S));
    }
    // Taps on the debug buttons do not get through to the map.
    EXPECT_EQ(map->heard.take(), "");
}
