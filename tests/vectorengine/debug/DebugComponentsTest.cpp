/*
 * Runs the debug buttons, the console, the statistics and the rendering path logger together in an
 * off-screen window and checks both pixels and console texts. The tests touch the buttons through
 * drag or press and then call windowFrame, which updates the components, draws the scene and the
 * console and reports the statistics. Flags, console and statistics are shared by the whole
 * program, so what a test switches on has to be switched off again.
 */
#include <thread>

#include "core/text/BaseMutableString.h"
#include "fixtures/ScenePicture.h"
#include "vectorengine/debug/VEConsole.h"
#include "vectorengine/debug/VEStats.h"
#include "vectorengine/debug/VectorEngineDebugButtons.h"
#include "vectorengine/debug/renderingPaths.h"

namespace {

using P = ScenePicture;

/// The debug layer of a view, in a window of 640 x 400 pixels.
class DebugComponents : public SceneOffScreen {
protected:
    // The target has to be bound before the display forgets its framebuffer and binds anew, since
    // windowFrame draws without naming a renderer and then reads the pixels from target. The
    // buttons come before the other two components, which are given them.
    void SetUp() override {
        SceneOffScreen::SetUp();
        scene = layer.scene;
        resize(640, 400);
        target->bindFramebuffer();
        VERendererDisplay::sharedRenderer()->forgetFramebuffer();
        VERendererDisplay::sharedRenderer()->bindFramebuffer();
        VEConsole::destroyShared();
        VEConsole::createShared(VEFont::resourceFont("OpenSans-Semibold.ttf"_S, 15), false);
        buttons = make<VectorEngineDebugButtons>(&layer);
        make<VEBImplLoggerComponent>(&layer, buttons);
        make<VEBInspectorComponent>(&layer, buttons);
        vectorEngineDebugEnabled = true;
    }
    void TearDown() override {
        vectorEngineDebugEnabled = wasEnabled;
        layerModeSwitchRequested = false;
        VEConsole::destroyShared();
        SceneOffScreen::TearDown();
    }

    // Counters are cleared before drawing and reported after it, so the console texts describe the
    // frame just drawn, while the picture still shows the lines written before the report.
    ScenePicture windowFrame(double seconds = 1) {
        frameClockAdvance(seconds);
        VEStats::sharedInstance()->clearCounters();
        for (VectorEngineComponent* component : *layer.components) component->update();
        scene->render(nullptr, background);
        VEConsole::render(scene->viewport());
        VEStats::sharedInstance()->report();
        return ScenePicture(target->readPixels());
    }
    void drag(const VEVector2& from, const VEVector2& to) {
        EXPECT_TRUE(buttons->oneFingerBegan(from));
        buttons->oneFingerMoved(to, {});
        buttons->oneFingerEnded(false);
    }
    void press(const VEVector2& point) { drag(point, point); }
    // A missing line reads as empty here; to tell the two apart, ask textOfLine for null.
    static std::string_view line(BaseString* key) { return orEmpty(VEConsole::textOfLine(key))->view(); }

    const VEVector2 onHandle{15, 35}, onModeButton{15, 95}, onStatsButton{15, 155};
    // Set when the fixture is constructed, before SetUp turns the flag on, so TearDown can restore
    // the earlier value.
    const bool wasEnabled = vectorEngineDebugEnabled;
    VectorEngineComponent::Host layer;
    VectorEngineDebugButtons* buttons = nullptr;
};

// While the strip is closed, the handle alone takes touches; the place of the mode button doesn't
// react.
TEST_F(DebugComponents, WithoutTheFlagNothingShowsOrAnswers) {
    EXPECT_GT(windowFrame().at(15, 35, P::Blue), 150);
    EXPECT_TRUE(buttons->hitTest({10, 30}));
    EXPECT_FALSE(buttons->hitTest({101, 35}));
    EXPECT_FALSE(buttons->hitTest(onModeButton));

    vectorEngineDebugEnabled = false;
    EXPECT_EQ(windowFrame().ink(P::Blue).amount, 0);
    EXPECT_FALSE(buttons->hitTest(onHandle));
    EXPECT_FALSE(buttons->oneFingerBegan(onHandle));
}

// The first drag goes 300 pixels and merely moves the handle from (15, 35) to (315, 45). The
// second goes 8 pixels, which still counts as a tap: it opens the strip, though the handle follows
// to x = 323. The mode button stays 60 pixels from the handle, at y = 105.
TEST_F(DebugComponents, ATapOpensTheStripAndADragMovesAllOfIt) {
    drag(onHandle, {onHandle.x + 300, onHandle.y + 10});
    windowFrame();
    EXPECT_FALSE(VEConsole::isShowing());

    drag({315, 45}, {323, 45});
    const P picture = windowFrame();
    EXPECT_TRUE(VEConsole::isShowing());
    EXPECT_GT(picture.at(323, 105, P::Blue), 150);
    EXPECT_EQ(picture.at(15, 95), P::black);
    EXPECT_TRUE(buttons->hitTest({323, 105}));
    EXPECT_FALSE(buttons->hitTest(onModeButton));

    press({323, 45});
    EXPECT_EQ(windowFrame().at(323, 105), P::black);
    EXPECT_FALSE(VEConsole::isShowing());
}

// The mode button changes its look when touched but requests the switch on release. The statistics
// button has its lines in the console before the finger is lifted, and a second press removes
// them.
TEST_F(DebugComponents, APlainButtonActsAfterItsReleaseAndAToggleAfterItsTouch) {
    press(onHandle);
    const int blueWhenOff = windowFrame().at(15, 95, P::Blue);

    buttons->oneFingerBegan(onModeButton);
    EXPECT_LT(windowFrame().at(15, 95, P::Blue), blueWhenOff);
    EXPECT_FALSE(layerModeSwitchRequested);
    buttons->oneFingerEnded(false);
    EXPECT_EQ(windowFrame().at(15, 95, P::Blue), blueWhenOff);
    EXPECT_TRUE(layerModeSwitchRequested);

    buttons->oneFingerBegan(onStatsButton);
    windowFrame();
    EXPECT_EQ(line("Rend0"_S), ".-= Rendering stats =-.");
    buttons->oneFingerEnded(false);
    background = BaseColor::colorWithRGBA(0.3f, 0.4f, 0.3f, 1);
    windowFrame().keepAs("debug-components");
    press(onStatsButton);
    windowFrame();
    EXPECT_EQ(VEConsole::textOfLine("Rend4"_S), nullptr);
}

// The scene is drawn once to the window, by a null renderer, and once to target, but counted once.
// Two triangles each for the sprite, the rectangle and the three letters make 2 + 2 + 6 = 10.
TEST_F(DebugComponents, TheStatisticsCountWhatReachesTheWindow) {
    VEStats* stats = VEStats::sharedInstance();
    stats->clearCounters();
    scene->defaultRenderGroup3D()->addSprite({.position = onGlobe(8, 47), .size = {9, 9}}, plainTexture(P::red));
    for (VERenderer* renderer : {static_cast<VERenderer*>(nullptr), static_cast<VERenderer*>(target)}) {
        scene->fillRect2D({0, 0, 9, 9}, nullptr);
        scene->drawText2D({0, 0}, "abc", boldFont(), nullptr);
        scene->render(renderer);
    }
    stats->toggle();
    stats->report();
    EXPECT_EQ(line("Rend1"_S), "3D: 0 col, 0 tex, 1 sprites, 0 glyphs");
    EXPECT_EQ(line("Rend2"_S), "2D: 2 col, 0 tex, 3 glyphs");
    EXPECT_EQ(line("Rend3"_S), "Total: 10 triangles");
    // The statistics object is shared, so it is switched off again for the tests that follow.
    stats->toggle();
}

// Lines are sorted by key, not by the time they were set: A comes above B although B was written
// first, and the key of the frame rate starts with a space, which sorts before letters.
TEST_F(DebugComponents, TheConsoleShowsItsLinesByKeyUnderTheFrameRate) {
    vectorEngineDebugEnabled = false;
    layer.components->removeAllObjects();
    VEConsole::setLine("B"_S, "HHH"_S, BaseColor::redColor());
    VEConsole::setLine("A"_S, "HHH"_S, BaseColor::blueColor());
    EXPECT_EQ(windowFrame().ink(P::Red).amount, 0);
    EXPECT_TRUE(line(" FPS1"_S).starts_with("FPS: 0.0 (worst delta: 0 ms"));

    VEConsole::setVisible(true);
    const auto stemOfLine = [&](uint32_t number) { return windowFrame().at(7, 368 - 18 * number + 2); };
    EXPECT_GT(stemOfLine(2), 0u);
    EXPECT_EQ(stemOfLine(2) & ~P::blue, 0u);
    EXPECT_GT(stemOfLine(3), 0u);
    EXPECT_EQ(stemOfLine(3) & ~P::red, 0u);
    VEConsole::removeLine("A"_S);
    // Written without a color, B loses its red, which the green part of the pixel shows, and it
    // moves up into the place of A.
    VEConsole::setLine("B"_S, "HHH"_S);
    EXPECT_GT(stemOfLine(2) & P::green, 0u);
    EXPECT_EQ(stemOfLine(3), 0u);
}

TEST_F(DebugComponents, AWorkerMayWriteWhileTheConsoleIsDrawnAndDestroyed) {
    // Declared ahead of the worker, so it is destroyed after the worker has been stopped and
    // joined.
    std::atomic<int> written = 0;
    std::jthread worker([&](std::stop_token stop) {
        for (; !stop.stop_requested(); ++written) {
            // Frees the temporary strings of each turn on the worker's own thread.
            const BaseAutoreleaseInstance pool;
            VEConsole::setLine(formatted("Ldr%d", written % 5), formatted("%d tiles", written.load()));
        }
    });
    for (int turn = 0; turn < 5 || written < 1000; ++turn) {
        VEConsole::createShared(boldFont(), true);
        VEConsole::render(scene->viewport());
        VEConsole::destroyShared();
    }
    // The worker is still writing here, so setLine without a console must not bring one back.
    EXPECT_EQ(VEConsole::textOfLine("Ldr0"_S), nullptr);
}

// Each recorded layer adds its class name and a semicolon, with #unk standing in for a null name.
// The logger reads the lists during the update in windowFrame and empties them, so each frame
// starts counting from zero.
TEST_F(DebugComponents, TheLoggerNamesTheRenderingPathAndClearsTheLists) {
    createRenderingPathLists();
    clearRenderingPathLists();
    recordLayerRenderingPath({"OGLLayer"_S, LayerRenderingPath::VEFull});
    recordLayerRenderingPath({nullptr, LayerRenderingPath::VEFull});
    const RenderingPathList& list = renderingPathList(LayerRenderingPath::VEFull);
    EXPECT_EQ(list.count, 2u);
    EXPECT_EQ(list.classNames->view(), "OGLLayer;#unk;");

    const bool before = std::exchange(layersUseVectorEngine, true);
    windowFrame();
    layersUseVectorEngine = before;
    EXPECT_EQ(line("ImplState2"_S), "Current rendering path for OGLLayers is: VectorEngine");
    EXPECT_EQ(list.count, 0u);
    EXPECT_TRUE(list.classNames->isEmpty());
}

}  // namespace
