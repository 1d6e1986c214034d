/*
 * Drives a map camera without a window: a test sets a view or makes a gesture, run() advances the
 * frame clock and updates the camera, and the result is read back as numbers or as a point
 * projected to the screen. Time passes in run() alone, so calls made between two runs fall into
 * the same frame. Several tests compare the user values with the anim values, which have to agree
 * once a motion is over.
 */
#include <gtest/gtest.h>

#include "core/threads/mainThread.h"
#include "fixtures/remoteCall.h"
#include "vectorengine/scene/VEScene.h"
#include "vectormovingmap/camera/VMMCamera.h"

namespace {

class Camera : public testing::Test {
protected:
    Camera() {
        setMainThread();
        scene->setViewport({0, 0, 800, 600});
    }

    // Steps of 1/64 s are exact in binary, so 0.25 s is 16 updates without rounding and animated
    // values can be compared exactly. A time that is no multiple is rounded up: 0.02 s becomes two
    // steps, and 0 none.
    void run(double seconds, double step = 1.0 / 64) {
        for (; seconds > 0; seconds -= step) {
            frameClockAdvance(step);
            camera->update();
        }
    }
    /// Pixels from the middle of the view.
    VEVector3d onScreen(const BaseGeoPoint& position) {
        // The projection yields -1 to 1 across the view, so half the size turns it into pixels,
        // with y growing upwards; z is left as the depth between the clipping planes.
        const VEVector3d projected = scene->cameraProjectionMatrix().projectPoint(position.toCartesian());
        const VEVector2 size = camera->viewportSize();
        return {projected.x * size.x / 2, projected.y * size.y / 2, projected.z};
    }
    /// Drags the map to the left at 640 pixels a second, and lets go.
    void flick() {
        camera->beginGesture({400, 300});
        for (int frame = 1; frame <= 10; ++frame) {
            camera->panTo({400.0f - 10.0f * static_cast<float>(frame), 300});
            run(1.0 / 64);
        }
        camera->endGesture();
    }

    const Retained<VEScene> scene = makeRetained<VEScene>();
    const Retained<VMMCamera> camera = makeRetained<VMMCamera>(scene.get());
};

}  // namespace

TEST_F(Camera, LooksDownAtItsLocationWithItsRotationAtTheTop) {
    EXPECT_EQ(camera->userDistance(), 7'000'000);
    camera->setLocation({-20, 30});
    EXPECT_EQ(camera->userLocation().longitude, 340);
    for (const double distance : {1080.0, 8e6}) {
        camera->setDistance(distance);
        const VEVector3d middle = onScreen({340, 30});
        EXPECT_NEAR(std::hypot(middle.x, middle.y), 0, 1e-3);
        EXPECT_LT(std::abs(middle.z), 1) << "between the clipping planes";
    }
    EXPECT_GT(onScreen({340, 31}).y, 1);
    EXPECT_GT(onScreen({341, 30}).x, 1);
    // With 90 at the top, east points up and north to the left, hence the negative x of the
    // northern point.
    camera->storeRotation(90);
    EXPECT_GT(onScreen({341, 30}).y, 1);
    EXPECT_LT(onScreen({340, 31}).x, -1);
}

TEST_F(Camera, StaysWithinItsLimits) {
    camera->setDistance(600);
    EXPECT_EQ(camera->animDistance(), 600) << "the limit is not known yet";
    // A limit that is set later also lifts a camera that is already too near: 600 becomes 2500 at
    // once.
    camera->setMinimumDistance(2500);
    EXPECT_EQ(camera->animDistance(), 2500);
    camera->setDistance(600);
    EXPECT_EQ(camera->animDistance(), 2500);
    camera->zoomBy(-1e9);
    EXPECT_EQ(camera->animDistance(), 8'000'000);
    // One notch takes 7.5 percent off the greatest distance: 8,000,000 x 0.925 = 7,400,000.
    camera->zoomBy(150);
    EXPECT_DOUBLE_EQ(camera->animDistance(), 7'400'000);

    camera->setLocation({0, 85});
    camera->beginGesture({400, 300});
    // Dragging the ground down by 300 pixels moves the view north, where it stops at 89.9, just
    // short of the pole.
    camera->panTo({400, 0});
    EXPECT_EQ(camera->animLocation().latitude, 89.9);
}

TEST_F(Camera, EachNotchOfTheWheelIsAStepHoweverManyComeTogether) {
    constexpr double notch = 150;
    // Two notches are added up, 2,000,000 x (1 - 2 x 0.075) = 1,700,000, while ten are compounded,
    // 2,000,000 x 0.925^10 = 917,165. Fourteen added up would give the factor 1 - 1.05, a negative
    // distance.
    const struct {
        double notches, expected;
    } cases[] = {{1, 1'850'000}, {2, 1'700'000}, {10, 917'165}, {14, 671'451}, {-1, 2'150'000}, {-10, 4'122'063}};
    for (const auto& c : cases) {
        camera->setDistance(2'000'000);
        camera->zoomBy(c.notches * notch);
        EXPECT_NEAR(camera->userDistance(), c.expected, 1) << c.notches;
    }
}

TEST_F(Camera, AGestureGoesOnFromWhereSomethingElseHasTakenTheView) {
    // Pan, rotation and pinch are given as totals since the gesture began. When something else
    // moves the view in between, just what is added afterwards may count: one pixel, one degree
    // and the ratio of the two pinches. After the wheel, for example, 170,000 becomes 170,000 x
    // 0.5 / 0.505 = 168,317.
    const struct {
        const char* name;
        std::function<void()> change;
    } cases[] = {
        {"the wheel", [this] { camera->zoomBy(300); }},
        {"another place",
         [this] {
             camera->setLocation({10, 40});
         }},
        {"a flight there",
         [this] {
             camera->setLocationAnimated({10, 40});
             run(0.25);
         }},
        {"a resize",
         [this] {
             scene->setViewport({0, 0, 1600, 1200});
         }},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        scene->setViewport({0, 0, 800, 600});
        camera->setDistance(100'000);
        camera->setLocation({8, 47});
        camera->storeRotation(0);
        camera->beginGesture({100, 100});
        camera->panTo({400, 300});
        camera->rotateBy(40);
        camera->pinch(0.5);
        c.change();
        const BaseGeoPoint place = camera->animLocation();
        const double distance = camera->animDistance();
        camera->panTo({401, 300});
        camera->rotateBy(41);
        camera->pinch(0.505);
        EXPECT_NEAR(std::hypot(onScreen(place).x, onScreen(place).y), 1, 0.05);
        EXPECT_NEAR(camera->userRotation(), 41, 1e-6);
        EXPECT_NEAR(camera->userDistance(), distance * 0.5 / 0.505, 1);
        camera->endGesture();
        // Gives whatever still moves time to come to rest before the next case sets its view.
        run(1);
    }
}

TEST_F(Camera, TheGroundFollowsTheFingerWhateverTheRotation) {
    for (const double rotation : {0, 90, 215}) {
        camera->setLocation({8, 47});
        camera->setDistance(20'000);
        camera->storeRotation(rotation);
        camera->beginGesture({100, 100});
        camera->panTo({220, 30});
        EXPECT_NEAR(onScreen({8, 47}).x, 120, 0.2) << rotation;
        EXPECT_NEAR(onScreen({8, 47}).y, -70, 0.2) << rotation;
    }
    // From 20,000 the last pinch gives 20,000 / 2 and not 20,000 / 8, and 215 + 170 = 385 wraps to
    // 25.
    camera->pinch(4);
    camera->pinch(2);
    camera->rotateBy(170);
    EXPECT_DOUBLE_EQ(camera->userDistance(), 10'000) << "both count from the beginning";
    EXPECT_DOUBLE_EQ(camera->userRotation(), 25);
}

TEST_F(Camera, AnimatesTheShortWayRoundAndEasesInAndOut) {
    camera->setLocation({350, 0});
    camera->storeRotation(10);
    camera->setDistance(10'000);
    // Longitude goes from -10 to 10 and the rotation from 370 down to 350, 20 degrees each. With
    // exponent 2, a quarter of the time is 2 x 0.25^2 = 0.125 of the way: -10 + 20 x 0.125 = -7.5.
    // At three quarters it is 1 - 0.125 = 0.875, so the distance is 10,000 + 8,750.
    camera->animateTo(20'000, {10, 40}, 350, 1, 2, false, false);
    run(0.25);
    EXPECT_DOUBLE_EQ(camera->animLocation().longitude, -7.5);
    EXPECT_DOUBLE_EQ(camera->animLocation().latitude, 5);
    EXPECT_DOUBLE_EQ(camera->animRotation(), 367.5);
    run(0.5);
    EXPECT_DOUBLE_EQ(camera->animDistance(), 18'750);
    run(0.25);
    EXPECT_FALSE(camera->isAnimating());
    EXPECT_TRUE(camera->animLocation().isEqual({10, 40}));
}

TEST_F(Camera, ARequestDuringAnAnimationWaitsForItsEndAndAGestureStopsIt) {
    camera->setLocationAnimated({10, 10});
    run(0.25);
    // The later of the waiting requests replaces the earlier. The second flight starts at 10 when
    // the first ends after 0.5 s, and 0.25 s later it is half way to 30, at 20; half way to the
    // replaced goal would be 15.
    camera->setLocationAnimated({20, 20});
    camera->setLocationAnimated({30, 30});
    run(0.25);
    EXPECT_EQ(camera->animLocation().latitude, 10);
    run(0.25);
    camera->beginGesture({0, 0});
    run(1);
    EXPECT_DOUBLE_EQ(camera->userLocation().latitude, 20);
    EXPECT_DOUBLE_EQ(camera->animLocation().latitude, 20);
}

TEST_F(Camera, ALockedAnimationRefusesRequestsUntilItIsOver) {
    camera->animateTo(5000, {1, 2}, 0, 1, VMMCamera::useDefault, true, true);
    // Refused requests are not queued either: 0.1 s after the end the distance is still 5000,
    // where a waiting request would have begun to change it.
    EXPECT_FALSE(camera->setDistance(9000));
    EXPECT_FALSE(camera->setLocationAnimated({3, 4}));
    EXPECT_FALSE(camera->animateTo(9000, {3, 4}, 0, 1, 1, false, false));
    run(1.1);
    EXPECT_EQ(camera->animDistance(), 5000);
    EXPECT_TRUE(camera->setDistance(9000));
}

TEST_F(Camera, ANewLimitLeavesAFlightAloneUnlessThatLeadsTooNear) {
    camera->animateTo(5000, {10, 10}, 0, 1, VMMCamera::useDefault, false, false);
    run(0.5);
    // The flight's goal is compared with the limit, not its present height: 5000 agrees with 4000,
    // but 6000 ends the flight and puts the camera right at the limit.
    camera->setMinimumDistance(4000);
    EXPECT_TRUE(camera->isAnimating());
    camera->setMinimumDistance(6000);
    EXPECT_FALSE(camera->isAnimating());
    EXPECT_EQ(camera->animDistance(), 6000);

    camera->animateTo(1000, {20, 10}, 0, 1, VMMCamera::useDefault, true, true);
    run(0.5);
    camera->setMinimumDistance(5000);
    run(0.25);
    EXPECT_TRUE(camera->isAnimating()) << "a script goes where it wants";
}

TEST_F(Camera, CoastsAfterAFlickAcrossLongitudeZeroUntilItsTimeIsOverOrItIsTouched) {
    camera->setDistance(100'000);
    // The view crosses from 360 to 0 on its way, so the glide is measured on the screen, where
    // that jump does not show.
    camera->setLocation({359.9, 0});
    flick();
    const BaseGeoPoint released = camera->userLocation();
    run(0.5);
    EXPECT_FALSE(camera->isCoasting());
    // 640 pixels a second x 0.8 x 0.5 s / (1.6 + 1), and a little more for the steps.
    EXPECT_NEAR(onScreen(released).x, -102, 2);

    // A touch that rests for two frames stops the coast, whether it comes 0.1 s into it or before
    // its first step, and nothing may move after the finger has gone.
    for (const double glide : {0.1, 0.0}) {
        flick();
        run(glide);
        camera->beginGesture({0, 0});
        const BaseGeoPoint touched = camera->userLocation();
        run(0.02);
        camera->endGesture();
        run(1);
        EXPECT_TRUE(camera->animLocation().isEqual(touched)) << glide;
    }
}

TEST_F(Camera, TheWheelTurnedUnderARestingFingerLeavesNothingToCoast) {
    camera->setDistance(100'000);
    camera->beginGesture({0, 0});
    run(0.1);
    // The distance drops to 85,000 while the gesture is on; that jump must not be taken for the
    // speed of a pinch when the finger lifts.
    camera->zoomBy(300);
    run(0.02);
    camera->endGesture();
    run(1);
    EXPECT_NEAR(camera->userDistance(), 85'000, 1);
}

TEST_F(Camera, CoastsAfterAPinchThoughOneFingerIsLiftedBeforeTheOther) {
    camera->setDistance(100'000);
    camera->beginGesture({0, 0});
    for (int frame = 1; frame <= 10; ++frame) {
        camera->pinch(1 + 0.05 * frame);
        run(1.0 / 64);
    }
    camera->endGesture();
    // The remaining finger begins and ends a gesture with no frame in between, so it must not stop
    // the coast as a resting touch does. The pinch left 100,000 / 1.5 = 66,667, and the coast has
    // to take off at least another 5 percent.
    camera->beginGesture({0, 0});
    camera->endGesture();
    const double released = camera->userDistance();
    run(1);
    EXPECT_LT(camera->userDistance(), 0.95 * released);
}

TEST_F(Camera, ThePictureFollowsWhateverTheAnimationParameters) {
    camera->setAnimationParameters({.duration = 0});
    camera->setDistanceAnimated(5000);
    EXPECT_EQ(camera->animDistance(), 5000);
    flick();
    EXPECT_FALSE(camera->isCoasting());

    for (const double exponent : {0, -2}) {
        // Assigning the whole struct also brings back the default duration in place of the zero
        // above; with that zero the exponents would not come into play.
        camera->animationParameters() = {.exponent = exponent};
        camera->setDistanceAnimated(camera->userDistance() + 1000);
        run(0.5);
        EXPECT_EQ(camera->animDistance(), camera->userDistance());
    }
}

TEST_F(Camera, IgnoresWhatIsNoNumber) {
    // The matrix is brought up to date before it is copied, so that the update in run() has
    // nothing of its own to change.
    camera->update();
    const VEMatrix4d before = scene->cameraMatrix();
    camera->setDistance(NAN);
    camera->setLocation({INFINITY, 0});
    camera->setLocation({0, NAN});
    camera->storeRotation(NAN);
    camera->setMinimumDistance(NAN);
    camera->setMetersPerPixel(NAN, true);
    camera->animateTo(INFINITY, {0, 0}, 0, 1, 1, true, false);
    camera->beginGesture({0, 0});
    camera->panTo({NAN, 0});
    camera->pinch(NAN);
    camera->zoomBy(NAN);
    for (const char* point : {"[{\"latitude\": 3}]", "[{}]", "[null]"})
        remoteCall(camera, "setManualCameraLocation", point);
    for (const char* method : {"setManualCameraDistance", "setManualCameraOrientation", "setAnimDuration"})
        for (const char* argument : {"[NaN]", "[null]"}) EXPECT_EQ(remoteCall(camera, method, argument), "null");
    run(1);
    EXPECT_EQ(scene->cameraMatrix(), before);
    EXPECT_EQ(camera->animationParameters().duration, 0.5);
}

TEST_F(Camera, IsDrivenByRemoteCallsFromAnotherThread) {
    EXPECT_EQ(std::stod(remoteCall(camera, "getCameraDistance")), 7'000'000);
    // Half a metre is too small a change to fly for and is dropped: the flight below still starts
    // at 7,000,000.
    remoteCall(camera, "setManualCameraDistance", "[6999999.5]");
    EXPECT_FALSE(camera->isAnimating());

    remoteCall(camera, "setAnimDuration", "[2]");
    remoteCall(camera, "setInertiaRotDmpExp", "[30]");
    // 9,000,000 is cut to the limit of 8,000,000, so after one of the two seconds the distance is
    // 7,500,000. The location and rotation requested before a frame has passed join this flight
    // instead of waiting for its end; otherwise the rotation could not be 270 after two seconds.
    remoteCall(camera, "setManualCameraDistance", "[9000000]");
    remoteCall(camera, "setManualCameraLocation", "[{\"longitude\": -1, \"latitude\": 2}]");
    remoteCall(camera, "setManualCameraOrientation", "[-90]");
    run(1);
    EXPECT_DOUBLE_EQ(camera->animDistance(), 7'500'000);
    run(1);
    EXPECT_EQ(camera->animRotation(), 270);
    EXPECT_NE(remoteCall(camera, "getCameraLocation").find("\"longitude\":359"), std::string::npos);
    EXPECT_EQ(camera->animationParameters().rotation.dampingExponent, 30);
    EXPECT_TRUE(remoteCall(camera, "setManualCameraDistance", "[\"far\"]").starts_with("ERROR"));
}
