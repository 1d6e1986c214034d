/*
 * Presses the on-screen debug buttons of a running map and checks what each one switches, through
 * the console's text, pixel colours, the scene's groups and the camera. The fixture starts the
 * map, enables debugging and unfolds the buttons before each test, and press turns a button's
 * place in the enum into a click. Several buttons change global state, so the tests press them
 * again or the teardown resets what they changed.
 */
#include <gmock/gmock.h>

#include "fixtures/HostedMap.h"
#include "fixtures/routes.h"
#include "graphics/layers/OGLLayerView.h"
#include "vectordataengine/styles/VectorEngineLuaStyle.h"
#include "vectorengine/debug/VEConsole.h"
#include "vectorengine/debug/VectorEngineDebugButtons.h"
#include "vectorengine/debug/renderingPaths.h"
#include "vectorengine/scene/VEScene.h"
#include "vectormovingmap/drawing/VMMDraw.h"

namespace {

/// A map with its debug buttons unfolded.
class DebugButtons : public HostedMap {
protected:
    /// From the bottom up.
    enum Button { Dbg, CanvasOrEngine, RenderStats, LoaderFreeze, BackgroundMode, BigFps, TestLines, AnimTest };

    void SetUp() override {
        HostedMap::SetUp();
        // A skip in the base's SetUp returns from that method alone, so without this check the map
        // would be started all the same.
        if (IsSkipped()) return;
        start();
        mtEnableVEDebug();
        press(Dbg);
    }
    // The console and the debug flag are global and would otherwise carry over into the next test.
    void TearDown() override {
        VEConsole::setVisible(false);
        vectorEngineDebugEnabled = false;
        HostedMap::TearDown();
    }

    // Buttons stand 60 pixels apart, the first 40 above the lower edge: RenderStats, number 2, is
    // clicked at height - 160. The order of the enum therefore has to match the order on screen.
    void press(Button button) { click({30, height - 40 - 60 * button}); }
    static std::string line(BaseString* key) { return std::string(orEmpty(VEConsole::textOfLine(key))->view()); }
};

}  // namespace

TEST_F(DebugButtons, UnfoldTogetherWithTheConsole) {
    settle();
    picture().keepAs("debug");
    EXPECT_EQ(line("Cam3"_S), "Camera dist: 100 km, 1pix dist: 241 m");
    EXPECT_EQ(line("aspcperf1"_S), "0 airspaces in 0 bunches sent to renderer");
    EXPECT_THAT(line("Ldr"_S), testing::StartsWith("Loaded "));
    EXPECT_NE(colorAt({370, 200}), colorAt({400, 200})) << "the console's edge lies between";
    EXPECT_NE(colorAt({200, height - 100}), colorAt({220, height - 100})) << "and here a button's";

    press(RenderStats);
    EXPECT_EQ(line("Rend0"_S), ".-= Rendering stats =-.");
    press(RenderStats);
    press(CanvasOrEngine);
    EXPECT_FALSE(layersUseVectorEngine);
    // Also puts the global flag back for the tests that follow.
    press(CanvasOrEngine);
    EXPECT_TRUE(layersUseVectorEngine);
}

TEST_F(DebugButtons, AFrozenLoaderHearsNothingOfTheMovingCamera) {
    settle();
    BaseArray* tiles = background()->getTilesList();
    press(LoaderFreeze);
    camera()->setLocationAnimated({100, 0});
    // Waits until the camera has arrived; a list compared earlier might be unchanged merely
    // because the move had hardly begun.
    EXPECT_TRUE(framesUntil([] { return camera()->animLocation().isEqual({100, 0}); }));
    EXPECT_TRUE(background()->getTilesList()->isEqual(tiles));
    press(LoaderFreeze);
    EXPECT_TRUE(framesUntil([=] { return !background()->getTilesList()->isEqual(tiles); }));
}

TEST_F(DebugButtons, TheBackgroundGoesFromDayToNightToSatelliteAndBack) {
    // Each pair is the state after a press. Day and night share map type 0 and differ in the dark
    // mode, and the third press returns to day.
    for (const auto& [mapType, isDark] : {std::pair{0, true}, {2, false}, {0, false}}) {
        press(BackgroundMode);
        EXPECT_EQ(ConfigurationManager::sharedInstance()->getIntValue("map.maptype"_S), mapType);
        EXPECT_EQ(ConfigurationManager::sharedInstance()->getBoolValue(setting::darkMode), isDark);
    }
}

TEST_F(DebugButtons, TheBigCounterAndTheTestLinesComeAndGo) {
    VERenderGroup2D* counter = api()->getController()->scene->getRenderGroup2D("bigFPS"_S);
    VERenderGroup3D* lines = api()->getUserLayer(10000)->renderGroup;
    camera()->setDistance(400'000);
    for (const bool isOn : {true, false}) {
        press(BigFps);
        press(TestLines);
        // Checked before another frame is drawn, so the presses have to take effect at once. The
        // frames after it serve the picture.
        EXPECT_EQ(counter->isEmpty(), !isOn);
        EXPECT_EQ(lines->animatedLineList.objects().size(), isOn ? 12u : 0u);
        framesFor(0.3);
        if (isOn) picture().keepAs("test lines");
    }
}

TEST_F(DebugButtons, AnimTestStartsAndStopsAFlightAlongTheRouteInUse) {
    const RoutesFolder routes;
    // The flight follows the current route, so one has to be set before the button is pressed.
    RouteManager::shared()->setCurrentRoute(routeThrough({{{10, 45}}, {{12, 45}}}, "t1000"_S), false);
    press(AnimTest);
    EXPECT_TRUE(framesUntil([] { return camera()->isAnimating(); }));
    press(AnimTest);
    EXPECT_FALSE(camera()->isAnimating());
}
