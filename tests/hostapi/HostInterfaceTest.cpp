/*
 * Acts as a host that knows the C interface: it creates a map in a window, sends mouse messages
 * and sizes, draws frames and then reads the window's pixels. Most gestures are judged by a
 * coloured mark whose place in the picture can be calculated, so a drag, zoom or turn becomes
 * simple arithmetic on two coordinates. Other tests look at settings, the camera or the log
 * instead. Settings and several managers outlive a map, which is why some tests end the map and
 * put shared state back before they return.
 */
#include <xmmintrin.h>

#include <random>

#include "aeronautics/routes/routeNotifications.h"
#include "core/values/BaseMutableBuffer.h"
#include "fixtures/Heard.h"
#include "fixtures/HostedMap.h"
#include "fixtures/LoggedMessages.h"
#include "fixtures/routes.h"
#include "graphics/context/RenderingContext.h"
#include "platform/clock.h"
#include "server/SampleServer.h"
#include "vectorengine/data/VectorEngineSurfaceData.h"
#include "vectorengine/debug/renderingPaths.h"

namespace {

/// Drives the map through the C interface, as a host does, and looks at the window.
class HostInterface : public HostedMap {
protected:
    /// Starts a map whose only content is a mark 20 km east and 10 km north of the camera.
    void startWithMark() {
        // The mark comes through a loader, so it takes some frames to appear, and the gestures of
        // a test need it in place first.
        startAndAddMark();
        ASSERT_TRUE(framesUntil([this] { return isMarkAt(markX, markY); }));
    }
    // For a window of another size, where the mark is not at the place that startWithMark waits
    // for.
    void startAndAddMark() {
        start();
        background()->addSource(make<ScriptedLoader>([](TileAbstract*) {
            const auto corner = [](double east, double north) {
                // Takes kilometres from the centre of the mark and turns them into degrees at 47
                // north. The corner (-1, -1) lies 19 km east and 9 km north of the camera, which
                // is 8.2505, 47.0809.
                return toFloat(BaseGeoPoint{8 + (20 + east) / 75.856, 47 + (10 + north) / 111.226}.toCartesian());
            };
            const VEVector3 corners[] = {corner(-1, -1), corner(1, -1), corner(1, 1), corner(-1, 1)};
            // Two triangles that share the diagonal from corner 0 to corner 2 make the square, 2
            // km wide.
            const uint32_t triangles[] = {0, 1, 2, 0, 2, 3};
            const uint8_t layer = VectorEngineLuaStyle::sharedInstance()->layerForOrder(10'000);
            return Dict("mark"_S,
                        Array(VectorEngineSurfaceData::create(0, colorFromTransparencyARGB(markColor), corners,
                                                              triangles, layer, VEDataKind::kNone, -1)));
        }));
    }
    /// Anywhere: the other window may be smaller than the map by its border.
    bool showsMark() {
        const ScenePicture shown = picture();
        for (uint32_t row = 0; row < height; ++row)
            for (uint32_t column = 0; column < width; ++column)
                if (shown.at(column, row) == markColor) return true;
        return false;
    }
    /// Pixels to the right and upwards from a place in the window.
    testing::AssertionResult isMarkAt(double right, double up, Pixel from = middle) {
        const ScenePicture shown = picture();
        // Averages the centres of all pixels in the mark's colour. Rows of the picture count from
        // the bottom and a Pixel's y from the top, so the reference row is height - from.y.
        double count = 0, x = 0, y = 0;
        for (uint32_t row = 0; row < height; ++row) {
            for (uint32_t column = 0; column < width; ++column) {
                if (shown.at(column, row) != markColor) continue;
                ++count;
                x += column + 0.5 - from.x;
                y += row + 0.5 - (height - from.y);
            }
        }
        // Without a single pixel of the mark this is 0 / 0, and the comparison with NaN is false,
        // so a missing mark fails as well.
        if (std::hypot(x / count - right, y / count - up) < 1.5) return testing::AssertionSuccess();
        return testing::AssertionFailure() << "it is at " << x / count << ", " << y / count;
    }

    // Pixels are compared with it exactly, so any that are blended with the background at the
    // mark's edge do not count.
    static constexpr uint32_t markColor = 0xFF00FF;
    /// 60 degrees across the window's width, from 100 km.
    static constexpr double pixelsPerKilometre = width / 115.47;
    // The window spans 2 * 100 km * tan(30°) = 115.47 km, so the mark is about 17 % of the width
    // to the right of the middle and half as far above it.
    static constexpr double markX = 20 * pixelsPerKilometre, markY = 10 * pixelsPerKilometre;
    static constexpr Pixel mapTypeButton{width - 42, height - 42};
};

using HostInterfaceDeathTest = HostInterface;

}  // namespace

// The steps build on each other: each expects the place that the one before has left.
TEST_F(HostInterface, TheMouseDragsZoomsPinchesAndTurnsThePicture) {
    startWithMark();
    // 60 to the left and 30 down. A Pixel's y grows downwards while isMarkAt counts upwards, hence
    // the minus for both.
    drag({100, 100}, {40, 130});
    EXPECT_TRUE(isMarkAt(markX - 60, markY - 30));
    drag({40, 130}, {100, 100});
    EXPECT_TRUE(isMarkAt(markX, markY));

    // The wheel turns in a corner, but the picture grows around its middle: two notches divide
    // both coordinates by 0.85. The pinch from 500 to 425 is the same factor and takes it back.
    turnWheel({10, 10}, 2);
    EXPECT_TRUE(isMarkAt(markX / 0.85, markY / 0.85));
    drag({50, 50}, {50, 125}, RightDown);  // the fingers close from 500 to 425
    EXPECT_TRUE(isMarkAt(markX, markY));
    drag({50, 150}, {300, 50}, RightDown);  // and open to 1000
    EXPECT_TRUE(isMarkAt(2 * markX, 2 * markY));

    // 360 pixels to the right turn the picture a quarter anticlockwise, which takes (x, y) to (-y,
    // x). The 50 pixels upwards have no influence.
    drag({20, 50}, {380, 0}, MiddleDown);
    EXPECT_TRUE(isMarkAt(-2 * markY, 2 * markX));
}

TEST_F(HostInterface, ALowViewTurnsAsWell) {
    startWithMark();
    constexpr int32_t lowHeight = 120;
    // Now the height is the shorter side and sets the scale, but 360 pixels must still make a
    // quarter turn.
    mtResize(map, 0, 0, width, lowHeight);
    drag({20, 50}, {380, 50}, MiddleDown);
    constexpr double smaller = double{lowHeight} / width;  // the shorter side shows as much as before
    EXPECT_TRUE(isMarkAt(-markY * smaller, markX * smaller, {width / 2, lowHeight / 2}));
}

// Each round leaves a button pressed and then makes a whole gesture. The expected place contains
// the travel of the second gesture alone.
TEST_F(HostInterface, APressBeginsAGestureOfItsOwnThoughTheLastReleaseWasLost) {
    startWithMark();
    for (const uint32_t unreleased : {LeftDown, RightDown, MiddleDown}) {
        SCOPED_TRACE(unreleased);
        mouse(unreleased, {300, 300});
        // The move lets the abandoned press become a gesture in progress, not just a press.
        mouse(Move, {300, 300});
        drag({100, 100}, {40, 130});
        EXPECT_TRUE(isMarkAt(markX - 60, markY - 30));
        // Back to the start, so that the next round can expect the same place.
        drag({40, 130}, {100, 100});
    }
    for (const uint32_t unreleased : {LeftDown, RightDown}) {
        SCOPED_TRACE(unreleased);
        mouse(unreleased, {300, 300});
        drag({50, 150}, {50, 50}, RightDown);  // the fingers open from 500 to 1000
        EXPECT_TRUE(isMarkAt(2 * markX, 2 * markY));
        // Half of 500 undoes the doubling above, for the next round.
        drag({50, 50}, {50, 300}, RightDown);  // and close to 250
    }
}

// Moves can say which buttons are held, but not all hosts fill that in. A move without buttons
// therefore ends a gesture only once a move has named one.
TEST_F(HostInterface, AMoveWithoutTheButtonEndsAGestureWhoseReleaseWasLost) {
    startWithMark();
    constexpr uint64_t left = 0x01, right = 0x02, middleButton = 0x10;
    mouse(LeftDown, {100, 100}, left);
    moveTo({40, 130});
    framesFor(0.15);
    mouse(LeftUp, {40, 130});
    frame();
    EXPECT_TRUE(isMarkAt(markX - 60, markY - 30)) << "this host's moves name no buttons so far";
    drag({40, 130}, {100, 100});

    for (const auto& [press, button] : {std::pair{LeftDown, left}, {RightDown, right}, {MiddleDown, middleButton}}) {
        SCOPED_TRACE(press);
        mouse(press, {200, 200}, button);
        mouse(Move, {200, 200}, button);
        // Had the gesture gone on, these would have dragged, zoomed or turned the picture, and the
        // mark would have left its place.
        for (int move = 0; move < 3; ++move) mouse(Move, {300, 350}, 0);
        frame();
        EXPECT_TRUE(isMarkAt(markX, markY));
    }
}

TEST_F(HostInterface, APressWhoseReleaseWasLostIsNoTap) {
    start();
    // Draws two frames before it reads the setting, so that a tap has been handled by then.
    const auto isSatellite = [&] {
        frame();
        frame();
        return ConfigurationManager::sharedInstance()->getIntValue("map.maptype"_S) == 2;
    };
    constexpr uint64_t left = 0x01;
    mouse(LeftDown, mapTypeButton);
    click(middle);
    EXPECT_FALSE(isSatellite());
    // From this move on the map knows that the host names buttons, so the 0 two lines below means
    // that the button was released elsewhere.
    mouse(Move, middle, left);
    mouse(LeftDown, mapTypeButton, left);
    mouse(Move, middle, 0);
    EXPECT_FALSE(isSatellite());

    // Here the release does arrive, at the place of the press and just after a move without
    // buttons. That has to remain a tap.
    mouse(LeftDown, mapTypeButton, left);
    mouse(Move, mapTypeButton, 0);
    mouse(LeftUp, mapTypeButton, 0);
    EXPECT_TRUE(isSatellite()) << "this host was told of the release before the move";
}

// No frame is drawn between press, move and release, so the one move must carry the whole travel.
TEST_F(HostInterface, ASingleMoveBeforeTheReleaseIsADragAndNoTap) {
    startWithMark();
    mouse(LeftDown, {100, 100});
    mouse(Move, {40, 130});
    mouse(LeftUp, {40, 130});
    frame();
    EXPECT_TRUE(isMarkAt(markX - 60, markY - 30));
    mouse(RightDown, {50, 150});
    mouse(Move, {50, 50});
    mouse(RightUp, {50, 50});
    frame();
    // The pinch scales around the middle of the view, so what the drag has shifted is doubled too.
    EXPECT_TRUE(isMarkAt(2 * (markX - 60), 2 * (markY - 30)));

    // Pressed on the button but released in the middle: the map type must stay.
    mouse(LeftDown, mapTypeButton);
    mouse(Move, middle);
    mouse(LeftUp, middle);
    frame();
    EXPECT_NE(ConfigurationManager::sharedInstance()->getIntValue("map.maptype"_S), 2);
}

TEST_F(HostInterface, ADragGoesOnWhenTheViewChangesItsSize) {
    startWithMark();
    mouse(LeftDown, {100, 100});
    moveTo({40, 130});
    // The size changes while the button is held. The shift so far shrinks with the picture.
    mtResize(map, 0, 0, width, height - 200);
    frame();
    constexpr Pixel middleOfView{width / 2, (height - 200) / 2};
    const double smaller = (height - 200.0) / width;  // the shorter side shows as much as before
    EXPECT_TRUE(isMarkAt((markX - 60) * smaller, (markY - 30) * smaller, middleOfView));
    // One more pixel of the mouse must be one pixel of the picture in the new scale, with no jump
    // from the press that was made in the old one.
    moveTo({41, 130});
    EXPECT_TRUE(isMarkAt((markX - 60) * smaller + 1, (markY - 30) * smaller, middleOfView));
    mouse(LeftUp, {41, 130});
}

// The view is a part of the window, 240 wide and 300 high from (100, 60), while the mouse is still
// given in pixels of the window.
TEST_F(HostInterface, TheViewLiesWhereTheHostPutsItAndTheMouseHitsWhatIsDrawnThere) {
    startWithMark();
    mtResize(map, 100, 60, 240, 300);
    frame();
    constexpr Pixel middleOfView{220, 210};
    EXPECT_TRUE(isMarkAt(markX / 2, markY / 2, middleOfView));
    // The view's last column is 100 + 240 - 1 = 339 and its last row 60 + 300 - 1 = 359. One pixel
    // further on each side the window must be untouched, which reads as 0.
    for (const Pixel inside : {Pixel{100, 60}, {339, 359}}) EXPECT_NE(colorAt(inside), 0u);
    for (const Pixel outside : {Pixel{99, 60}, {100, 59}, {340, 359}, {339, 360}}) EXPECT_EQ(colorAt(outside), 0u);

    // This drag runs above the view's first row at 60, and the wheel turns below its last row at
    // 359.
    drag({200, 40}, {260, 40});
    turnWheel({200, 380}, 5);
    EXPECT_TRUE(isMarkAt(markX / 2, markY / 2, middleOfView)) << "beside the view nothing happens";
    drag({200, 70}, {160, 70});
    EXPECT_TRUE(isMarkAt(markX / 2 - 40, markY / 2, middleOfView));
    // The button keeps its distance of 42 pixels from the right and lower edges of the view, not
    // of the window.
    click({340 - 42, 360 - 42});
    EXPECT_EQ(ConfigurationManager::sharedInstance()->getIntValue("map.maptype"_S), 2);
}

TEST_F(HostInterface, TheButtonSwitchesBetweenChartAndSatellitePicture) {
    start();
    settle();
    const uint32_t chartGround = colorAt(middle);
    const ScenePicture chart = picture();
    chart.keepAs("empty chart");

    click(mapTypeButton);
    EXPECT_EQ(ConfigurationManager::sharedInstance()->getIntValue("map.maptype"_S), 2);
    settle();
    picture().keepAs("empty satellite view");
    EXPECT_GT(differingPixels(picture(), chart), 1000);
    // The click on the button must not reach the map below it and move the camera.
    EXPECT_EQ(camera()->userLocation().longitude, 8);

    click(mapTypeButton);
    EXPECT_EQ(ConfigurationManager::sharedInstance()->getIntValue("map.maptype"_S), 1);
    // The chart is loaded again after the switch, so the same picture needs some frames to return.
    EXPECT_TRUE(framesUntil([&] { return colorAt(middle) == chartGround && differingPixels(picture(), chart) == 0; }));
}

TEST_F(HostInterface, TheRunningMapLooksAndAnswersTheSameWithItsLayersOnTheCanvas) {
    startWithMark();
    settle();
    const ScenePicture throughEngine = picture();
    // The request is taken up by a frame, and the drag draws some. The assertion after it makes
    // sure that the switch has happened before pictures are compared.
    layerModeSwitchRequested = true;
    drag({100, 100}, {40, 130});
    ASSERT_FALSE(layersUseVectorEngine);
    EXPECT_TRUE(isMarkAt(markX - 60, markY - 30));
    drag({40, 130}, {100, 100});
    settle();
    picture().keepAs("map with canvas");
    EXPECT_LT(differingPixels(picture(), throughEngine), 100);

    // The mode would outlast this map, so a second request and a frame to take it up switch it
    // back.
    layerModeSwitchRequested = true;
    frame();
}

TEST_F(HostInterface, AfterAWildRideTheMapComesToShowWhatAStartShows) {
    start();
    const ScenePicture empty = picture();
    settings.set("vector_sources_set"_S, 0);
    start();
    settle();
    // Taken from a start with all sources, as the measure for what the map must come back to. The
    // picture without them serves to prove that there is something to see.
    const ScenePicture fresh = picture();
    fresh.keepAs("before the ride");
    ASSERT_GT(differingPixels(fresh, empty), 2000) << "there are airspaces and airfields";

    std::mt19937 random(7);
    for (int step = 0; step < 12; ++step) {
        // Far out in one step and a third of that in again in the next, so tiles of very different
        // levels are asked for and dropped.
        turnWheel(middle, step % 2 ? 9 : -27);
        mouse(LeftDown, middle);
        // Sideways by -50 to 49 pixels, and by turns two steps down and two steps up.
        moveTo({middle.x + static_cast<int32_t>(random() % 100) - 50, middle.y + 30 - 60 * (step / 2 % 2)});
        mouse(LeftUp, middle);
        mouse(LeftDown, middle);
        framesFor(0.15);
        mouse(LeftUp, middle);
    }
    // The way home breaks off what is being loaded, and nothing but time heals it.
    camera()->setLocation({8, 47});
    camera()->setDistance(300'000);
    framesFor(0.05);
    camera()->setDistance(100'000);
    EXPECT_TRUE(framesUntil([&] { return differingPixels(picture(), fresh) < 50; }));
    picture().keepAs("after the ride");
}

TEST_F(HostInterface, AStartBringsBackTheRouteInUseAsItWasEditedToTheEnd) {
    const RoutesFolder routes;
    start();
    RouteManager::shared()->setEditMode(true, true);
    Route* edited = RouteManager::sharedCurrentRoute();
    for (const PlannedPoint& point : {PlannedPoint{{-30, 0}}, {{-30, 1}}, {{-31, 1}}})
        edited->addWaypointDictionary(point.dictionary());
    // Changed after the points were added and just before the end, so it gets into the file only
    // if the end of the map still writes the route.
    edited->getWaypointAtIndex(1)->setPlannedAltitude(1234);
    edited->recomputeLegs(false);
    end();
    EXPECT_EQ(Route::routeWithFile(edited->filePath())->getWaypointAtIndex(1)->getPlannedAltitude(), 1234);
    // Without this the manager would still hold the route in memory, and the next start would have
    // nothing to restore.
    RoutesFolder::endManager();

    // Listens before the start, because the route is announced during it. One notice is expected,
    // not one for each step of restoring.
    auto* restored = make<Heard>(notification::routeTaken);
    start();
    EXPECT_EQ(restored->all->count(), 1u);
    ASSERT_NE(RouteManager::sharedCurrentRoute(), nullptr);
    EXPECT_EQ(RouteManager::sharedCurrentRoute()->getWaypointCount(), 3);
    end();
}

TEST_F(HostInterface, AStoredCameraThatIsNonsenseLeavesAUsableOne) {
    // Missing values, text and NaN lead to 7000 km over 8, 47. Values too large are brought into
    // range: 1e30 becomes 8000 km, a latitude of 1e9 becomes 89.9, and -1090 + 4 * 360 is 350
    // degrees east.
    const struct {
        BaseObject *distance, *longitude, *latitude;
        double expectedDistance;
        BaseGeoPoint expected;
    } cases[] = {
        {nullptr, nullptr, nullptr, 7e6, {8, 47}},
        {boxed(-5), boxed(360), boxed(0), 7e6, {8, 47}},
        {"far"_S, boxed(NAN), boxed(10), 7e6, {8, 47}},
        {boxed(1e30), boxed(-1090), boxed(1e9), 8e6, {350, 89.9}},
    };
    for (const auto& c : cases) {
        settings.set("camera.distance"_S, c.distance);
        settings.set("camera.positionLon"_S, c.longitude);
        settings.set("camera.positionLat"_S, c.latitude);
        start();
        EXPECT_EQ(camera()->animDistance(), c.expectedDistance);
        EXPECT_TRUE(camera()->animLocation().isEqual(c.expected)) << camera()->animLocation().description()->utf8();
    }
}

TEST_F(HostInterface, AStoredCameraThatCannotBeReadAtTheStartStaysAndCountsUntilTheMapIsMoved) {
    auto* stored = ConfigurationManager::sharedInstance();
    for (BaseString* key : {"camera.distance"_S, "camera.positionLon"_S, "camera.positionLat"_S}) settings.remove(key);
    start();
    // A change of size is no move by the user, so nothing may be stored for it: a stored default
    // would hide the values that arrive later.
    mtResize(map, 0, 0, width - 1, height);
    frame();
    EXPECT_FALSE(stored->hasValue("camera.distance"_S));
    settings.set("camera.positionLat"_S, 46);
    settings.set("camera.distance"_S, 50'000);
    frame();
    EXPECT_EQ(camera()->userDistance(), 50'000);
    EXPECT_EQ(camera()->userLocation().latitude, 46);

    // From here on the camera is the user's: it is written to the settings, and a later change of
    // the setting no longer moves it.
    turnWheel(middle, 1);
    const double distance = camera()->userDistance();
    EXPECT_NEAR(stored->getDoubleValue("camera.distance"_S), distance, 0.01);
    settings.set("camera.distance"_S, 90'000);
    frame();
    EXPECT_EQ(camera()->userDistance(), distance);
}

TEST_F(HostInterface, AStartAsNearAsTheMapCanGoKeepsTheStoredDistance) {
    start();
    settle();
    // 120 notches, far more than it takes to reach the nearest distance, where rounding or a limit
    // at the start could shift the stored value.
    for (int turn = 0; turn < 3; ++turn) turnWheel(middle, 40);
    const double nearest = camera()->userDistance();
    ASSERT_LT(nearest, 1080);
    start();
    settle();
    EXPECT_NEAR(camera()->userDistance(), nearest, 0.01);
    EXPECT_NEAR(ConfigurationManager::sharedInstance()->getDoubleValue("camera.distance"_S), nearest, 0.01);
}

TEST_F(HostInterface, LoadsOnceItKnowsItsSizeAndNotAgainWithTheFirstFrame) {
    create();
    mtInit(map);
    auto* loader = make<ScriptedLoader>();
    background()->addSource(loader);
    // The source is there before the size is known. It must be called without any frame, and the
    // frames that follow must not begin another pass.
    mtResize(map, 0, 0, width, height);
    ASSERT_TRUE(eventually([=] { return loader->calls > 0; }));
    const int32_t passes = loader->passes;
    framesFor(0.3);
    EXPECT_EQ(loader->passes, passes);
}

TEST_F(HostInterface, TheFirstFrameHasTheThemeThatWasChosenWithoutAMap) {
    start();
    end();
    // Changed while no map exists to hear of it, so the new map has to read the setting before it
    // draws. Otherwise the first pixel would still have the light colour.
    settings.set(setting::darkMode, true);
    start();
    const uint32_t first = colorAt(middle);
    settle();
    EXPECT_EQ(first, colorAt(middle));
}

TEST_F(HostInterface, AnEditOfThePrivateStyleSheetRestylesTheRunningMap) {
    auto* engine = VectorEngineLuaStyle::sharedInstance();
    BaseString* builtInPath = engine->stylePath();
    BaseString* privatePath = formatted("%S/map_base_style.lua", StoragePaths::privateDirectory());
    const auto writeSheet = [&](const char* color) {
        BaseString* sheet = BaseString::stringWithBuffer(StoragePaths::bufferFromResources("map_base_style.lua"_S));
        // Replaces the rest of that line and leaves everything else as in the built-in sheet, so
        // the ground's colour tells which edit is in use.
        sheet = BaseString::stringByReplacingRegex(sheet, "styles\\.EarthBackground = .*"_S,
                                                   formatted("styles.EarthBackground = {color = %s}", color));
        BaseFile::writeBufferToPath(privatePath, BaseBuffer::bufferWithBytes(sheet->utf8(), sheet->length()));
    };
    writeSheet("0x00FF00");
    start();
    EXPECT_TRUE(framesUntil([this] { return colorAt(middle) == 0x00FF00; }));
    framesFor(1.1);  // some file systems count whole seconds
    writeSheet("0x0000FF");
    EXPECT_TRUE(framesUntil([this] { return colorAt(middle) == 0x0000FF; }));

    end();
    // The style outlives the map. It stops watching and takes up the built-in sheet before the
    // private one is deleted, so later tests do not run with this one's colours.
    engine->setWatchesStyleFile(false);
    engine->setStylePath(builtInPath);
    engine->loadStyle();
    BaseFile::deleteFile(privatePath);
}

TEST_F(HostInterface, StaysUsableWhateverTheMouseAndTheWindowDo) {
    startWithMark();
    std::mt19937 random(3);
    // Both ends are included: upTo(2) gives 0, 1 or 2.
    const auto upTo = [&](int32_t most) { return static_cast<int32_t>(random() % static_cast<uint32_t>(most + 1)); };
    for (int step = 0; step < 3000; ++step) {
        // One event in ten may lie anywhere up to 65535 and so far outside the window. The others
        // stay in its upper half.
        const Pixel anywhere = upTo(9) ? Pixel{upTo(width), upTo(height / 2)} : Pixel{upTo(0xFFFF), upTo(0xFFFF)};
        mouse(upTo(2) ? Move + static_cast<uint32_t>(upTo(12)) : Move, anywhere, random());
        if (step % 30 != 0) continue;
        // Only in the second half of the steps does the view change as well, down to a size of 0
        // or a single pixel and with a corner outside the window.
        if (step > 1500) mtResize(map, upTo(40) - 20, upTo(40) - 20, upTo(1) ? upTo(600) : 1, upTo(1) ? upTo(600) : 1);
        frame();
    }
    // Ends whatever gesture the random messages have left open, so that the drag below starts from
    // rest.
    for (const uint32_t release : {LeftUp, RightUp, MiddleUp}) mouse(release, middle);
    mtResize(map, 0, 0, width, height);
    settle();

    camera()->setLocation({8, 47});
    camera()->setDistance(100'000);
    camera()->storeRotation(0);
    drag({100, 100}, {40, 130});
    EXPECT_TRUE(framesUntil([this] { return isMarkAt(markX - 60, markY - 30); }));
    // The button is still drawn: its colour differs from that of the map 64 pixels to its left.
    EXPECT_NE(colorAt(mapTypeButton), colorAt({mapTypeButton.x - 64, mapTypeButton.y}));
}

// There is nothing to compare: the test passes if each of these calls returns. They come before
// mtInit, twice, with an empty view, after mtDestroy and without a handle.
TEST_F(HostInterface, CallsOutOfOrderAndAfterTheEndHaveNoEffect) {
    create();
    mtUpdate(map);  // not initialised yet
    mtResize(map, 0, 0, width, height);
    mouse(LeftDown, middle);
    mtInit(map);
    mtInit(map);
    mtResize(map, 0, 0, 0, 0);
    mtUpdate(map);
    mouse(LeftDown, {0, 0});
    mtDestroy(map);
    mtDestroy(map);
    mtUpdate(map);
    mtUpdate(nullptr);
    map = nullptr;
}

TEST_F(HostInterface, EndsThoughAnotherProgramHoldsAllTileCaches) {
    constexpr BaseString* cachesKey = "vsk_sp_path_tiles_cache"_S;
    const TemporaryFolder folder;
    const Retained before = StoragePaths::existingPathForKey(cachesKey);
    StoragePaths::setPathForKey(str(folder.path()), cachesKey);
    settings.set("vector_sources_set"_S, 0);
    const auto caches = [&] {
        return StoragePaths::listFilesWithExtensions(str(folder.path()), Array("db"_S), {.fullPaths = true});
    };
    // The first start creates the cache files, so that there is something for the other program to
    // lock.
    start();
    constexpr uint32_t cacheCount = 5;
    ASSERT_TRUE(framesUntil([&] { return caches()->count() == cacheCount; }));
    end();

    // Declared after the folder, so the connections are closed before the folder goes.
    std::vector<Retained<SQLWrapper>> otherProgram;
    for (BaseString* path : *caches()) {
        otherProgram.emplace_back(SQLWrapper::open(path, SQLMode::Unshared));
        ASSERT_TRUE(otherProgram.back()->executeQuery("BEGIN EXCLUSIVE"_S));
    }
    start();
    framesFor(0.5);
    const double beginning = platform::monotonicSeconds();
    end();
    EXPECT_LT(platform::monotonicSeconds() - beginning, 20) << "each cache is waited for for 5 seconds, several times";
    StoragePaths::setPathForKey(before, cachesKey);
}

TEST_F(HostInterface, ASecondMapIsRefusedAndTheFirstGoesOn) {
    startWithMark();
    LoggedMessages log(LogLevel::Error);
    // Refused for a second window as well as for the one in use, with one line in the log for
    // each.
    EXPECT_EQ(mtCreate(nullptr, otherWindow.deviceContext, otherWindow.window), nullptr);
    EXPECT_EQ(mtCreate(nullptr, window.deviceContext, window.window), nullptr);
    EXPECT_EQ(log.count("There is a map already"), 2);
    drag({100, 100}, {40, 130});
    EXPECT_TRUE(isMarkAt(markX - 60, markY - 30));
    drag({40, 130}, {100, 100});

    auto* network = BaseConnectivityManager::sharedManager();
    // Said while the first map lives. It must hold for the next one too, which is checked once
    // that has loaded its mark.
    network->setConnectivityState(true, false, false);
    end();
    std::swap(window, otherWindow);  // docked elsewhere
    startAndAddMark();
    EXPECT_TRUE(framesUntil([this] { return showsMark(); }));
    EXPECT_FALSE(network->isDownloadAllowed()) << "the host has said that the connection is a mobile one";
    end();
    std::swap(window, otherWindow);
}

TEST_F(HostInterface, TheHostsFloatingPointExceptionsAreLeftToTheHost) {
    const unsigned before = _mm_getcsr();
    // A set mask bit suppresses an exception, so clearing them makes an invalid operation, a
    // division by zero or an overflow trap. Such a calculation inside the library would end the
    // process unless the library masks them for itself.
    const unsigned hosts = before & ~(_MM_MASK_INVALID | _MM_MASK_DIV_ZERO | _MM_MASK_OVERFLOW);
    _mm_setcsr(hosts);
    mtLibrary* const created = mtCreate(nullptr, window.deviceContext, window.window);
    mtInit(created);
    mtResize(created, 0, 0, width, height);
    for (int frames = 0; frames < 100; ++frames) mtUpdate(created);
    mtDestroy(created);
    // Read first and put back before the expectations run. The whole register is compared, so the
    // library must not leave status flags behind either.
    const unsigned after = _mm_getcsr();
    _mm_setcsr(before);
    EXPECT_NE(created, nullptr);
    EXPECT_EQ(after, hosts);
}

TEST_F(HostInterface, EachCallLeavesTheHostItsOwnContext) {
    auto* hosts = make<RenderingContext>();
    ASSERT_TRUE(hosts->Create(otherWindow, platform::choosePixelFormat(otherWindow, {})));
    // Takes the first 16 names. If the map deleted its own framebuffer while the host's context is
    // current, the name would very likely hit one of these.
    std::array<GLuint, 16> framebuffers{};
    glGenFramebuffers(framebuffers.size(), framebuffers.data());
    // A generated name is no framebuffer until it has been bound once, and glIsFramebuffer would
    // deny it at the end.
    for (const GLuint name : framebuffers) glBindFramebuffer(GL_FRAMEBUFFER, name);

    const auto isLeft = [&] { return platform::isCurrent(hosts->context()); };
    create();
    EXPECT_TRUE(isLeft());
    mtInit(map);
    EXPECT_TRUE(isLeft());
    mtResize(map, 10, 10, 100, 100);  // which takes a framebuffer of the map's own
    frame();
    EXPECT_TRUE(isLeft());
    end();
    EXPECT_TRUE(isLeft());
    EXPECT_TRUE(std::ranges::all_of(framebuffers, glIsFramebuffer));
    hosts->Destroy();
}

TEST_F(HostInterface, SurvivesTheEndOfItsWindow) {
    startWithMark();
    // The exchange leaves the fixture without the window, so that it is not destroyed a second
    // time.
    platform::destroyWindow(std::exchange(window, {}));
    frame();
    frame();
}

TEST_F(HostInterfaceDeathTest, TheProcessEndsCleanlyDuringLoadingAndDownloading) {
    // The child then runs the test anew from the start of the program instead of going on from a
    // fork, which would have lost the other threads.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto exitWhileBusy = [this](bool destroys) {
        // Not deleted, because the process is to end while the server still leaves requests
        // unanswered.
        auto& server = *new SampleServer();
        server.recordRequests();
        server.setFault("/", SampleServer::Fault::Silence);
        settings.set("VoskelTileServerURL"_S, server.url());
        settings.set("vector_sources_set"_S, 0);
        start();
        auto* endless = make<ScriptedLoader>();
        endless->holdsWorkers = true;
        background()->addSource(endless);
        const bool isBusy = framesUntil([&] { return endless->calls > 0 && !server.requests("/").empty(); });
        if (destroys) end();
        // If the map never became busy, the code is 1 and the test fails, instead of passing
        // without having tried anything.
        std::exit(isBusy ? 0 : 1);
    };
    EXPECT_EXIT(exitWhileBusy(true), testing::ExitedWithCode(0), "");
    EXPECT_EXIT(exitWhileBusy(false), testing::ExitedWithCode(0), "");
}

TEST(HostInterfaceWithoutWindow, GivesNoHandle) {
    EXPECT_EQ(mtCreate(nullptr, nullptr, nullptr), nullptr);
    EXPECT_EQ(mtGetVersion(), 3);
    EXPECT_STREQ(mtGetCommit(), "4db5a75c31");
    LoggedMessages log(LogLevel::Info);
    // No argument belongs to the %S. Used as a format, the text would read one that does not
    // exist.
    mtLogMessage(u"100 % sure, %S");
    EXPECT_EQ(log.count("100 % sure, %S"), 1) << "the host's text is no format";
}
