/*
 * Feeds mouse input, remote calls and scripted flights to a hosted map and checks who reacts to
 * them. A gesture is offered to the input listeners in turn; the first to take its beginning gets
 * the rest, and the camera stays where it is, whereas an untaken gesture moves the camera.
 * Listeners that write down what they hear show the order of these events. The flight tests
 * advance the frame clock themselves and update the controller alone, so their times are exact.
 * The last test checks, without a map, how a listener filters hits.
 */
#include <gmock/gmock.h>

#include "core/notifications/NotificationCenter.h"
#include "fixtures/Heard.h"
#include "fixtures/HostedMap.h"
#include "fixtures/remoteCall.h"
#include "fixtures/routes.h"
#include "graphics/context/DynamicFPS.h"
#include "vectorengine/debug/VEConsole.h"
#include "vectorengine/scene/VERaycastResult.h"
#include "vectormovingmap/VectorMovingMapController.h"
#include "vectormovingmap/camera/VMMScriptedCamera.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

/// Notes what it hears, each thing once however often it comes in a row, and takes the beginnings that it is told to.
class Listener final : public Object<"Listener">, public VMMInputListener {
public:
    // Registers itself with the API instance, which must therefore exist already. The order in
    // which listeners are made is the order in which they are offered a gesture.
    explicit Listener(std::string takes = "") : takes_(std::move(takes)) { VMMAPI::instance()->addInputListener(this); }

    bool tapAt(Position position, Hits*) override { return hear("tap", position); }
    bool touchBeganAt(Position position, Hits*) override { return hear("touch", position); }
    void touchMoved(VEVector2, Position position) override { hear("moved", position); }
    void touchEnded(VEVector2, Position position, bool interrupted) override {
        hear(interrupted ? "interrupted" : "ended", position);
    }
    // Noted just by a listener that is set to take it, so a press that lasts long does not add an
    // entry to the lists that other tests compare exactly. The long press of two fingers is
    // treated the same way.
    bool longPressBeganAt(Position position, Hits*) override { return takes_ == "press" && hear("press", position); }
    void longPressMoved(VEVector2, Position position) override { hear("press moved", position); }
    void longPressEnded(VEVector2, Position position, bool) override { hear("press ended", position); }
    bool twoFingerBeganAt(Position position, Position) override { return hear("two", position); }
    void twoFingerMoved(VEVector2, Position position, VEVector2, Position) override { hear("two moved", position); }
    void twoFingerEnded(VEVector2, Position position, VEVector2, Position, bool) override {
        hear("two ended", position);
    }
    bool twoFingerLongPressBeganAt(Position position, Position) override {
        return takes_ == "hold" && hear("hold", position);
    }
    void twoFingerLongPressMoved(VEVector2, Position position, VEVector2, Position) override {
        hear("hold moved", position);
    }
    void twoFingerLongPressEnded(VEVector2, Position position, VEVector2, Position) override {
        hear("hold ended", position);
    }
    // The camera's phases have no position, so the last one is passed back in and stays unchanged.
    void userInteractionStarted() override { hear("started", lastPosition); }
    void userInteractionEnded() override { hear("released", lastPosition); }
    void cameraCoastingAfterInteraction() override { hear("coasting", lastPosition); }
    void cameraCameToRest() override { hear("at rest", lastPosition); }

    std::vector<std::string> heard;
    BaseGeoPoint lastPosition;

private:
    // Repeats in a row give one entry, so moved, moved, ended is heard as moved, ended, however
    // many frames a drag takes. The position is updated on each call all the same. The result says
    // whether the gesture is taken.
    bool hear(const std::string& what, BaseGeoPoint position) {
        if (heard.empty() || heard.back() != what) heard.push_back(what);
        lastPosition = position;
        return what == takes_;
    }

    const std::string takes_;
};

class ControllerInput : public HostedMap {
protected:
    void SetUp() override {
        HostedMap::SetUp();
        // The base class may skip the test, and then there is no map to start.
        if (!IsSkipped()) start();
    }
    // Compares exactly with the state every test starts from, so a slight turn or zoom counts as a
    // movement too.
    static bool hasCameraMoved() {
        return !camera()->userLocation().isEqual({8, 47}) || camera()->userDistance() != 100'000 ||
               camera()->userRotation() != 0;
    }
    /// A frame of the controller alone, of a length that the test chooses.
    static void runFor(double seconds, double step = 1.0 / 16) {
        for (; seconds > 0; seconds -= step) {
            frameClockAdvance(step);
            api()->getController()->update();
        }
    }
};

}  // namespace

TEST_F(ControllerInput, AGestureThatNobodyTakesMovesTheCameraAndIsAnnounced) {
    auto* listener = make<Listener>();
    std::vector<std::string> posted;
    NotificationCenter::subscribeLambdaToNames(
        listener, {notification::userInteractionStarted, notification::userInteractionEnded},
        [&](NotificationMessage& message) { posted.emplace_back(message.name->view()); });
    drag(middle, {100, 100});
    EXPECT_TRUE(framesUntil([] { return !camera()->isCoasting(); }));
    EXPECT_TRUE(hasCameraMoved());
    // Nobody took the touch, so the listener is told of no moves, just of the phases of the
    // camera, which coasts on after the release.
    EXPECT_THAT(listener->heard, ElementsAre("touch", "started", "released", "coasting", "at rest"));
    EXPECT_THAT(posted, ElementsAre("kVectorMovingMapUserInteractionStarted", "kVectorMovingMapUserInteractionEnded"));
}

TEST_F(ControllerInput, TheFirstListenerThatTakesAGestureGetsAllOfIt) {
    auto* first = make<Listener>();
    auto* taker = make<Listener>("touch");
    auto* last = make<Listener>("touch");
    drag({100, 100}, middle);
    // The first listener declines and hears no more of the gesture. The second takes it, and the
    // third is not even asked. Because the camera stood still, the drag ends exactly over the
    // middle of the view, at 8, 47.
    EXPECT_THAT(first->heard, ElementsAre("touch"));
    EXPECT_THAT(taker->heard, ElementsAre("touch", "moved", "ended"));
    EXPECT_THAT(last->heard, IsEmpty());
    EXPECT_NEAR(taker->lastPosition.longitude, 8, 1e-6);
    EXPECT_NEAR(taker->lastPosition.latitude, 47, 1e-6);
    EXPECT_FALSE(hasCameraMoved());
}

TEST_F(ControllerInput, TwoFingersThatAListenerTakesNeitherPinchNorTurn) {
    auto* listener = make<Listener>("two");
    // Dragging with the middle button stands for two fingers. Other events may be heard as well,
    // so the check asks for a superset.
    drag(middle, {400, 100}, MiddleDown);
    EXPECT_THAT(listener->heard, testing::IsSupersetOf({"two", "two moved", "two ended"}));
    EXPECT_FALSE(hasCameraMoved());
}

TEST_F(ControllerInput, ALongPressThatIsTakenIsNeitherTapNorDrag) {
    auto* listener = make<Listener>("press");
    mouse(LeftDown, middle);
    // More than two entries means that touch and started have been followed by the press.
    EXPECT_TRUE(framesUntil([=] { return listener->heard.size() > 2; }));
    moveTo({100, 100});
    mouse(LeftUp, {100, 100});
    frame();
    // Taking the press ends the interaction that the touch had begun, hence released before the
    // first move. Neither a tap nor a moved may appear.
    EXPECT_THAT(listener->heard, ElementsAre("touch", "started", "press", "released", "press moved", "press ended"));
    EXPECT_FALSE(hasCameraMoved());
}

TEST_F(ControllerInput, ALongPressOfTwoFingersThatIsTakenTurnsNothing) {
    auto* listener = make<Listener>("hold");
    mouse(MiddleDown, middle);
    // Waits for the hold to be taken before moving, as an earlier move would be an ordinary
    // gesture of two fingers.
    EXPECT_TRUE(framesUntil([=] { return std::ranges::count(listener->heard, "hold") > 0; }));
    moveTo({400, 100});
    mouse(MiddleUp, {400, 100});
    frame();
    EXPECT_THAT(listener->heard, testing::IsSupersetOf({"released", "hold moved", "hold ended"}));
    EXPECT_FALSE(hasCameraMoved());
}

TEST_F(ControllerInput, TheRestOfAGestureWhoseOwnerHasDiedIsIgnored) {
    {
        // The pool ends the listener's life after its touch was taken and before the pointer
        // moves. The rest of the gesture must neither reach the dead listener nor fall to the
        // camera.
        const BaseAutoreleaseInstance pool;
        make<Listener>("touch");
        mouse(LeftDown, middle);
        frame();
    }
    moveTo({100, 100});
    mouse(LeftUp, {100, 100});
    frame();
    EXPECT_FALSE(hasCameraMoved());
}

TEST_F(ControllerInput, ATapNamesTheTilesUnderItUnlessItIsBesideTheGlobe) {
    auto* listener = make<Listener>();
    settle();
    click(middle);
    EXPECT_EQ(std::ranges::count(listener->heard, "tap"), 1);
    EXPECT_THAT(orEmpty(VEConsole::textOfLine("Raycast1"_S))->utf8(),
                testing::AllOf(testing::StartsWith("Clicked at N 47.00000"), testing::HasSubstr(" inside "),
                               testing::HasSubstr(" and ")));

    // From this distance the globe no longer fills the view, so the corner pixel lies beside it
    // and the count of taps stays at 1.
    camera()->setDistance(8e6);
    click({1, 1});
    EXPECT_EQ(std::ranges::count(listener->heard, "tap"), 1);
}

TEST_F(ControllerInput, PixelsAndPositionsConvertBothWaysOnTheVisibleSideOfTheGlobe) {
    camera()->setLocation({8, 70});
    camera()->setDistance(8e6);
    // The points are compared in Cartesian space because the last one is the pole, where any
    // longitude names the same place.
    for (const BaseGeoPoint position : {BaseGeoPoint{8, 70}, {-30, 40}, {123, 90}}) {
        const BaseGeoPoint back = api()->pixelToGeo(api()->geoToPixel(position));
        EXPECT_LT((back.toCartesian() - position.toCartesian()).length(), 1e-6);
    }
    // This point lies 80 degrees of latitude south of the view's centre, behind the horizon, so it
    // has no pixel. In the same way a pixel beside the globe has no valid position.
    EXPECT_TRUE(std::isnan(api()->geoToPixel({8, -10}).x));
    EXPECT_FALSE(api()->pixelToGeo({0, 0}).isValid());

    EXPECT_THAT(remoteCall(api(), "geoToPixel", R"([{"longitude": 8, "latitude": 70}])"),
                testing::HasSubstr(R"("y":260)"));
    EXPECT_THAT(remoteCall(api(), "pixelToGeo", R"([{"x": 240, "y": 260}])"), testing::HasSubstr(R"("longitude":8)"));
    // A missing position or coordinate must still get an answer that is not an error.
    for (const char* incomplete : {"[null]", R"([{"x": 240}])"})
        EXPECT_THAT(remoteCall(api(), "pixelToGeo", incomplete), testing::Not(testing::HasSubstr("ERROR")));
}

TEST_F(ControllerInput, PeersReachEveryPartAndTintTheView) {
    VectorMovingMapController* controller = api()->getController();
    // Writes an object as the reference that a remote call answers with, so that answers can be
    // compared as text.
    const auto referenceTo = [](BaseObject* object) {
        return BaseObject::toString(object, describe::JSON | describe::Compact | describe::ByReference)->view();
    };
    EXPECT_EQ(remoteCall(nullptr, "VMMAPI::instance"), referenceTo(api()));
    EXPECT_EQ(remoteCall(nullptr, "VectorMovingMapController::getInstance"), referenceTo(controller));
    EXPECT_EQ(remoteCall(api(), "getVMMCamera"), remoteCall(controller, "getCamera"));
    // References handed out above are given back one at a time until none is left, so the test
    // leaves no object held for a peer.
    for (BaseObject* part : std::initializer_list<BaseObject*>{api(), controller, camera()})
        while (HandedOutReferences::giveBack(part)) {
        }

    // Copied into a string of its own, because a view does not own its characters. The reference
    // is given back once the call has used it.
    const std::string red(referenceTo(BaseColor::redColor()));
    remoteCall(controller, "setBackgroundColor", ("[" + red + "]").c_str());
    HandedOutReferences::giveBack(BaseColor::redColor());
    frame();
    EXPECT_EQ(colorAt(middle), ScenePicture::red);
    remoteCall(controller, "setBackgroundColor", "[null]");
    frame();
    EXPECT_NE(colorAt(middle), ScenePicture::red);
}

TEST_F(ControllerInput, WhereTheHostSendsTheCameraIsStoredAndTheWayThereDrawnSmoothly) {
    frameClockAdvance(3);
    frame();
    // Listens from here on, after the clock has moved on by 3 and a frame has run. The two camera
    // calls that follow may raise the frame rate once between them, not twice.
    auto* rates = make<Heard>(notification::frameRateChanged);
    remoteCall(camera(), "setManualCameraLocation", R"([{"longitude": 9, "latitude": 46}])");
    remoteCall(camera(), "setManualCameraDistance", "[50000]");
    EXPECT_EQ(rates->all->count(), 1u);
    runFor(2);
    auto* stored = ConfigurationManager::sharedInstance();
    EXPECT_EQ(stored->getDoubleValue("camera.positionLon"_S), 9);
    EXPECT_EQ(stored->getDoubleValue("camera.positionLat"_S), 46);
    EXPECT_EQ(stored->getDoubleValue("camera.distance"_S), 50'000);

    // The flight ends at longitude 11, but the stored one must remain the 9 that the host had set.
    api()->getScriptedCamera()->buildPathFromRoute(routeThrough({{{10, 45}}, {{11, 45}}}, "t1"_S), false);
    runFor(4);
    EXPECT_EQ(camera()->userLocation().longitude, 11);
    EXPECT_EQ(stored->getDoubleValue("camera.positionLon"_S), 9) << "a scripted flight is no place to start at";
}

TEST_F(ControllerInput, AScriptFliesAlongItsWaypointsWhileTheUserCanDoNothing) {
    Route* route =
        routeThrough({{{10, 45}, 10'050}, {{11, 45}, 3000}, {{11, 46}, 10'020}}, "r90,t1,x5-t2,t-r180,tx&t9"_S);
    // The button goes down before the script starts and stays down, so the flight has to take over
    // from a gesture that has begun.
    mouse(LeftDown, middle);
    frame();
    api()->getScriptedCamera()->buildPathFromRoute(route, false);
    moveTo({100, 100});
    const auto expectAt = [](BaseGeoPoint location, double distance, double rotation) {
        EXPECT_TRUE(camera()->animLocation().isEqual(location)) << camera()->animLocation().description()->utf8();
        EXPECT_EQ(camera()->animDistance(), distance);
        EXPECT_EQ(camera()->animRotation(), rotation);
    };
    runFor(1);
    expectAt({10, 45}, 50'000, 90);
    // The wheel is reported as handled although it changes nothing during the flight.
    EXPECT_TRUE(api()->getController()->scrollWheel(150));
    runFor(1.875);
    expectAt({10, 45}, 50'000, 90);
    // By now 1 + 1.875 + 1.0625 = 3.9375 has passed and the camera is midway to the second
    // waypoint; at 2.875 it still stood at the first. At 7 it rests at the third, where the
    // altitude 10'020 shows as the distance 20'000.
    runFor(1.0625);
    EXPECT_NEAR(camera()->animLocation().longitude, 10.5, 0.05);
    runFor(3.0625);
    expectAt({11, 46}, 20'000, 180);

    runFor(0.25);
    // The finger that was down before the flight must not pull the camera even when the flight is
    // over. The wheel works again, here from 20'000 to 18'000.
    api()->getController()->oneFingerMoved({0, 0}, {});
    expectAt({11, 46}, 20'000, 180);
    api()->getController()->scrollWheel(200);
    expectAt({11, 46}, 18'000, 180);
}

TEST_F(ControllerInput, AScriptTakesAsLongOnASlowMachine) {
    api()->getScriptedCamera()->buildPathFromRoute(
        routeThrough({{{10, 45}}, {{11, 45}}, {{12, 45}}, {{13, 45}}, {{14, 45}}, {{15, 45}}}, "t1"_S), false);
    constexpr double rest = 2, secondsPerFrame = 0.375;
    // The time left over when a leg ends within a frame must go to the next one. Rounded up to
    // whole frames, six legs of 1 and the rest of 2 would need 6 x 1.125 + 2.25 = 9, but the 23
    // frames run here last 8.625.
    runFor(6 + rest + secondsPerFrame, secondsPerFrame);
    EXPECT_EQ(camera()->animLocation().longitude, 15);
    EXPECT_FALSE(camera()->isAnimating());
}

TEST_F(ControllerInput, ALoopingScriptRunsUntilItIsToggledOffInFlight) {
    NotificationCenter::notify(notification::sceneImported,
                               Dict("1"_S, routeThrough({{{10, 45}}, {{12, 45}}}, "A-B"_S)));
    // The closing 1.5 is half a leg of 3, so the toggle catches the camera midway between 10 and
    // 12. It must stay near 11 for the next 5, and the wheel then shows that the user has control
    // again.
    runFor(3 + 2 + 3 + 1.5);
    api()->getScriptedCamera()->toggle();
    runFor(5);
    EXPECT_NEAR(camera()->animLocation().longitude, 11, 0.2);
    api()->getController()->scrollWheel(-200);
    EXPECT_EQ(camera()->animDistance(), 1100);
}

TEST(VMMInputListener, IsOfferedOnlyTheHitsThatItAsksFor) {
    struct Choosy final : VMMInputListener {
        bool acceptsEventsWithoutHits() override { return false; }
        uint8_t hitLayerFilter() override { return static_cast<uint8_t>(VEDataKind::kNotam); }
        BaseString* hitNameFilter() override { return "leg"_S; }
    } listener;
    // A hit passes by its kind if its number is not negative, or by a name that contains the
    // wanted text. The fourth case is let in by "first leg" alone, as both its kind and its number
    // would fail.
    const struct {
        VEPickInfo hit;
        bool isAccepted;
    } cases[] = {
        {{VEDataKind::kNotam, 7}, true},
        {{VEDataKind::kNotam, -1}, false},
        {{VEDataKind::kOSM, 7}, false},
        {{VEDataKind::kUser, -1, "first leg"_S}, true},
        {{VEDataKind::kUser, -1, "track"_S}, false},
    };
    auto* hits = make<VMMInputListener::Hits>();
    // An empty list is refused, because this listener does not accept events without hits.
    EXPECT_FALSE(listener.acceptsHits(hits));
    for (const auto& c : cases) {
        hits->removeAllObjects();
        hits->addObject(make<VERaycastResult>(c.hit));
        // The pointer difference is the index of the case, which names it in a failure message.
        EXPECT_EQ(listener.acceptsHits(hits), c.isAccepted) << &c - cases;
    }
}
