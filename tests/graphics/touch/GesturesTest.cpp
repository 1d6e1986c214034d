/*
 * Plays finger movements into a touch manager and compares what a recording handler hears. The
 * fixture puts one such handler on a root layer of 400 by 400, and Fingers presses, moves and
 * lifts by number. Movements are delivered one report late: reportAt sends a single report, so its
 * position is heard with the next one, while a position given to moveTo is heard without another
 * call. After a further moveTo the previous value therefore shows up once more. Each test empties
 * the transcript between the steps it wants to tell apart.
 */
#include <gtest/gtest.h>

#include "core/geometry/Angles.h"
#include "core/values/BaseScreen.h"
#include "fixtures/Fingers.h"
#include "fixtures/LoggedMessages.h"
#include "fixtures/eventually.h"

namespace {

class Listener final : public OGLTouchHandler {
public:
    explicit Listener(OGLLayer* layer) : OGLTouchHandler(true, true, layer) {}

    void oneFingerBegan(const LayerPoint& p) override { heard.add("began %g,%g", p.x, p.y); }
    void oneFingerMoved(double x, double y) override { heard.add("back %g,%g", x, y); }
    void longPressBegan(const LayerPoint& p) override { heard.add("long %g,%g", p.x, p.y); }
    void oneFingerWillBecomeTwo() override { heard.add("second"); }
    void tap(const LayerPoint& p) override { heard.add("tap %g,%g", p.x, p.y); }
    void twoFingersBegan(const LayerPoint& a, const LayerPoint& b) override {
        heard.add("two %g,%g %g,%g", a.x, a.y, b.x, b.y);
    }
    void twoFingersLongPress(const LayerPoint&, const LayerPoint&) override { heard.add("long two"); }
    void twoFingersMoved(double ax, double ay, double bx, double by) override { moved = {ax, ay, bx, by}; }
    void oneFingerLifted(const LayerPoint& p) override { heard.add("lifted %g,%g", p.x, p.y); }
    // The values from which a pinch and a turn start. Being far from 1 and 0, they show that
    // results build on them: a factor of 1.1 is heard as 11, a turn by 30 as 1030.
    double currentScale(double) override { return 10; }
    double currentRotation() override { return 1000; }
    void scaleChanged(double scale) override { heard.add("scale %.2f", scale); }
    void rotationChanged(double degrees) override { heard.add("turn %.1f", degrees); }
    void threeFingersSwiped(double dx) override { heard.add("swipe %g", dx); }
    void scrollWheel(double delta) override { heard.add("wheel %g", delta); }
    void gestureEnded() override { heard.add("ended"); }

    Transcript heard;
    std::array<double, 4> moved = {};
};

class Gestures : public testing::Test {
protected:
    Gestures() {
        // The limits for taps and pinches depend on the screen scale; at 1 the numbers in the
        // tests are pixels.
        BaseScreen::sharedInstance()->setScale(1);
        root->setTouchHandler(listener);
    }
    ~Gestures() override { BaseScreen::sharedInstance()->setScale(scale_); }

    std::string heard() { return listener->heard.take(); }
    void pressTwo(const LayerPoint& a, const LayerPoint& b) {
        fingers.press(1, a);
        fingers.press(2, b);
        // Drops the messages of the start, so that a test sees what follows it.
        heard();
    }

    // Members are initialised in this order and before the constructor body, so the old scale is
    // saved before it is changed, and the root exists before the listener and the fingers that
    // need it.
    const double scale_ = BaseScreen::sharedInstance()->getScale();
    const Retained<OGLLayer> root = makeRetained<OGLLayer>(LayerRect{0, 0, 400, 400});
    const Retained<Listener> listener = makeRetained<Listener>(root);
    const Fingers fingers{root};
};

}  // namespace

TEST_F(Gestures, AFingerThatStaysWithinTheSlopTapsWhereItCameDown) {
    LoggedMessages log;
    fingers.press(1, {100, 50});
    // 21.9 is just within the limit; the next test shows that 22 makes a drag. The tap is reported
    // at 100, the place of the first contact, and after the end of the gesture.
    fingers.moveTo({{121.9, 50}});
    fingers.lift(1);
    EXPECT_EQ(heard(), "began 100,50; ended; tap 100,50");
    EXPECT_EQ(log.count("User activity : before tap on OGLLayer"), 1);
    EXPECT_EQ(log.count("User activity : after tap on OGLLayer"), 1);
}

TEST_F(Gestures, ADragCountsFromItsStartAndLagsOneReport) {
    fingers.press(1, {100, 50});
    fingers.reportAt({{122, 50}});
    EXPECT_EQ(heard(), "began 100,50");
    // Back within the limit, but a drag that has begun goes on. Offsets are start minus position:
    // 100 - 122 = -22, then 100 - 101 = -1 and 50 - 47 = 3.
    fingers.reportAt({{101, 47}});
    // The last report before the lift is not delivered.
    fingers.reportAt({{0, 0}});
    fingers.lift(1);
    EXPECT_EQ(heard(), "back -22,0; back -1,3; ended");
}

TEST_F(Gestures, ALongPressEndsTheGestureUnlessItMayContinue) {
    OGLOneFingerState::longPressDelay = 0.001;
    for (const bool continues : {false, true}) {
        OGLOneFingerState::continueAfterLongPress = continues;
        fingers.press(1, {100, 50});
        ASSERT_TRUE(runsUntil([&] { return listener->heard.contains("long 100,50"); }));
        // Removes the beginning and the long press, leaving what comes after it to be compared.
        heard();
        fingers.moveTo({{150, 50}});
        fingers.lift(1);
        EXPECT_EQ(heard(), continues ? "back -50,0; ended" : "ended");
    }
}

TEST_F(Gestures, TheLongPressOfAnEndedOrMovedGestureNeverComes) {
    OGLOneFingerState::longPressDelay = 0.001;
    fingers.tap({10, 10});
    // Moved beyond the limit before its long press is due, and kept down so that no lift ends it.
    fingers.press(1, {20, 20});
    fingers.moveTo({{80, 20}});
    // A later timer, on layers of their own, shows that theirs are overdue.
    OGLTwoFingersState::longPressDelay = 0.01;
    auto* other = make<OGLLayer>(LayerRect{0, 0, 10, 10});
    auto* witness = make<Listener>(other);
    other->setTouchHandler(witness);
    // Both fingers get the same point, so the transcript reads the same whichever of them the
    // dictionary yields first.
    const auto point = [](BaseString* finger) { return make<OGLTouchEvent>(finger, LayerPoint{5, 5}); };
    make<OGLTouchManager>(other)->touchesBegan(Dict("a"_S, point("a"_S), "b"_S, point("b"_S)));
    ASSERT_TRUE(runsUntil([&] { return witness->heard.contains("long two"); }));
    EXPECT_EQ(witness->heard.take(), "began 5,5; second; two 5,5 5,5; long two");
    EXPECT_FALSE(listener->heard.contains("long"));
}

TEST_F(Gestures, APinchStartsBeyond20PixelsAndThenReportsEveryMove) {
    pressTwo({100, 100}, {600, 100});  // the second lies outside
    // The distance grows from 500 to 520. A difference of exactly 20 is not yet a pinch.
    fingers.moveTo({{100, 100}, {620, 100}});
    EXPECT_EQ(heard(), "");
    // Now it is 550, so the scale is 10 * 550 / 500 = 11. Two-finger moves are position minus
    // start, the opposite sign to a one-finger drag: 95 - 100 = -5 and 645 - 600 = 45.
    fingers.moveTo({{95, 100}, {645, 100}});
    EXPECT_EQ(heard(), "scale 11.00");
    EXPECT_EQ(listener->moved, (std::array<double, 4>{-5, 0, 45, 0}));
    // Only 5 away from the starting distance, yet reported, since the limit applies just to the
    // start of the pinch.
    fingers.moveTo({{100, 100}, {605, 100}});
    EXPECT_EQ(heard(), "scale 11.00; scale 10.10");

    fingers.lift(2, {605, 100});
    fingers.lift(1);
    EXPECT_EQ(heard(), "lifted 605,100; began 100,100; ended") << "the finger that is left makes no tap";
}

TEST_F(Gestures, ARotationTakesTheShortWayAcrossTheHalfTurn) {
    const auto at = [](double degrees) {
        return LayerPoint{200 + 100 * std::cos(degrees * degreesToRadians),
                          200 + 100 * std::sin(degrees * degreesToRadians)};
    };
    pressTwo({200, 200}, at(170));
    // A turn by 0.7 degrees is too small to start a rotation.
    fingers.moveTo({{200, 200}, at(170.7)});
    EXPECT_EQ(heard(), "");
    // From 170 to 200 the angle jumps from 180 to -180. The difference is brought back to +30,
    // giving 1030.
    fingers.moveTo({{200, 200}, at(200)});
    EXPECT_EQ(heard(), "turn 1030.0");
    // Counted from the start this is +185, and the short way is -175, so 1000 becomes 825.
    fingers.moveTo({{200, 200}, at(355)});
    EXPECT_EQ(heard(), "turn 1030.0; turn 825.0");
}

TEST_F(Gestures, FingersOnOneSpotStartWhenTheyPart) {
    pressTwo({200, 200}, {200, 200});
    // A starting distance of 0 cannot be a base for a scale. This first distance of 50 becomes the
    // base and is not reported; at 100 the scale is 10 * 2 = 20.
    fingers.moveTo({{200, 200}, {200, 250}});
    EXPECT_EQ(heard(), "");
    fingers.moveTo({{200, 200}, {200, 300}});
    EXPECT_EQ(heard(), "scale 20.00");
}

TEST_F(Gestures, ThreeFingersSwipeAndFourDoNothing) {
    pressTwo({10, 10}, {20, 10});
    fingers.press(3, {30, 10});
    // All three move 6 to the right; the 80 downwards of the third finger does not count.
    fingers.moveTo({{16, 10}, {26, 10}, {36, 90}});
    EXPECT_EQ(heard(), "swipe 6");
    fingers.press(4, {40, 10});
    fingers.moveTo({{50, 10}, {60, 10}, {70, 10}, {80, 10}});
    // Going back from four fingers to three does not bring the swipe back.
    fingers.lift(4);
    EXPECT_EQ(heard(), "");
    fingers.lift(3);
    // The two that remain start at their current places, not where they were pressed.
    EXPECT_EQ(heard(), "ended; two 50,10 60,10");
}

TEST_F(Gestures, WhatHitsNoHandlerIsHeardByNobody) {
    fingers.manager->scrollWheel({200, 200}, 150);
    EXPECT_EQ(heard(), "wheel 150");

    // Has no handler and blocks the root's handler at 25, 25. The other points are one outside the
    // root and a default one.
    root->addSublayer(make<OGLLayer>(LayerRect{0, 0, 50, 50}));
    for (const LayerPoint& point : {LayerPoint{-1, 200}, LayerPoint{25, 25}, LayerPoint()}) {
        fingers.manager->scrollWheel(point, 150);
        for (const int finger : {1, 2, 3}) fingers.press(finger, point);
        // Moving over the root afterwards changes nothing: the target is chosen where the fingers
        // come down.
        fingers.moveTo({point, {100, 100}, {300, 100}});
        for (const int finger : {3, 2, 1}) fingers.lift(finger);
    }
    fingers.manager->touchesBegan(nullptr);
    EXPECT_EQ(heard(), "");
}

TEST_F(Gestures, AGestureOutlivesItsLayer) {
    {
        const BaseAutoreleaseInstance pool;
        auto* layer = make<OGLLayer>(LayerRect{0, 0, 50, 50});
        layer->setTouchHandler(make<Listener>(layer));
        root->addSublayer(layer);
        for (const int finger : {1, 2, 3}) fingers.press(finger, {25, 25});
        // With the pool gone as well, neither the tree nor the test holds the layer, while its
        // three fingers are still down.
        root->removeSublayer(layer);
    }
    fingers.moveTo({{30, 25}, {30, 25}, {30, 25}});
    fingers.lift(3);
    // When the third finger lifts, the other two look for a target again and find the root.
    EXPECT_EQ(heard(), "two 30,25 30,25");
}
