/*
 * Drives a background loader of map tiles through its public calls and checks what it publishes,
 * reloads, cancels and forgets. The fixture owns the loader and its camera; tests add scripted
 * loaders that count their calls and can hold the worker threads, then move the camera or post
 * notifications. Results come by polling: a test permits publishing, takes what is there and
 * repeats until a result fits. Requests are served on the loader's own thread, so a test waits for
 * them before it reads the tiles in view or the list of sources. The later tests start the loader
 * with other source sets, and the last one checks how layer entries of a style are read.
 */
#include <gtest/gtest.h>

#include <filesystem>
#include <numbers>
#include <random>

#include "core/containers/memoryWarning.h"
#include "core/io/BaseFile.h"
#include "core/io/dataFolders.h"
#include "core/notifications/NotificationCenter.h"
#include "core/threads/mainThread.h"
#include "fixtures/ChangedSettings.h"
#include "fixtures/RestoredAfterMap.h"
#include "fixtures/ScriptedLoader.h"
#include "fixtures/remoteCall.h"
#include "geography/coordinates/CoordinatesManager.h"
#include "geography/tiles/TileCubic.h"
#include "platform/files.h"
#include "vectordata/finders/AbstractTilesInViewFinder.h"
#include "vectordata/sources/VDDatabaseSourceAbstract.h"
#include "vectordata/tileclient/VDDatabaseServerSource.h"
#include "vectordataengine/styles/VectorEngineLuaStyle.h"
#include "vectorengine/data/VectorEngineSurfaceData.h"
#include "vectorengine/data/VectorEngineTextureData.h"
#include "vectorengine/data/VectorEngineUtilities.h"
#include "vectorengine/scene/VEScene.h"
#include "vectormovingmap/camera/VMMCamera.h"
#include "vectormovingmap/loading/DataSourceSetup.h"
#include "vectormovingmap/loading/VectorEngineLayerData.h"
#include "vectormovingmap/loading/VectorMovingMapDataBackgroundLoader.h"

namespace {

using enum VectorLoaderAbstract::Grid;

/// Plays the controller for a background loader that has only the loaders of the test.
class BackgroundLoader : public testing::Test {
protected:
    void SetUp() override { start(99); }
    void TearDown() override { background->stop(); }

    // Replaces the loader under test, stopping an earlier one first. The source set goes into the
    // settings before the new loader is made and reloaded, so both steps find it there. Loaders
    // added with addLoader belong to the instance that was current then, so a test that starts
    // again has to add its own anew.
    void start(int32_t sourceSet) {
        if (background) background->stop();
        setMainThread();
        settings.set("vector_sources_set"_S, sourceSet);
        // TellsTheCameraHowNearItMayCome expects a distance that holds for this size; change both
        // together.
        scene->setViewport({0, 0, 1280, 800});
        background = makeRetained<VectorMovingMapDataBackgroundLoader>(camera.get(), 4u);
        background->reload();
        lookAt({8, 47}, 100'000);
    }

    // The same point serves as both positions that setCamera takes, so a test varies just the
    // place and the distance.
    void lookAt(const BaseGeoPoint& position, double distance) {
        background->setCamera(position.toCartesian(), distance, position.toCartesian());
    }

    /// Returns once the loader thread has served all that was asked of it so far.
    void awaitRequests() {
        // The flag is shared and captured by value, so a call that is served after the wait has
        // timed out still writes to living memory.
        const auto isServed = std::make_shared<std::atomic<bool>>();
        background->runOnThread([=] { *isServed = true; });
        EXPECT_TRUE(eventually([&] { return isServed->load(); }));
    }

    /// Takes results until one passes the test.
    template <class Test>
    BaseDictionary* takeUntil(Test passes) {
        BaseDictionary* result = nullptr;
        EXPECT_TRUE(eventually([&] {
            background->allowPublishing();
            result = background->getNewDataIfThereAreAny();
            layerLists += result && result->containsKey("layers"_S);
            return result && passes(result);
        }));
        return orEmpty(result);
    }
    /// The result that has the loader's answer for just the tiles in view.
    BaseDictionary* takeView(VectorLoaderAbstract* loader) {
        awaitRequests();
        BaseArray* inView = background->finder(loader->getGrid())->tilesInView();
        return takeUntil([=](BaseDictionary* result) { return textOf(layerOf(result, loader)) == textOf(inView); });
    }

    ScriptedLoader* addLoader(ScriptedLoader::Script script = {}) {
        auto* loader = make<ScriptedLoader>(std::move(script));
        background->addSource(loader);
        return loader;
    }
    // The key joins the loader's identifier and the layer with an underscore, so a loader
    // identified as "a" has its tiles under "a_tiles".
    static BaseArray* layerOf(BaseDictionary* result, VectorLoaderAbstract* loader, const char* layer = "tiles") {
        return result->arrayForKey(formatted("%S_%s", loader->identifier.get(), layer));
    }
    static std::string textOf(BaseArray* tiles) {
        return std::string(BaseString::componentsJoinedByString(tiles, " "_S)->view());
    }
    // Counts the cubic grid alone; loaders on the other grid have a view of their own.
    int32_t tilesInView() { return static_cast<int32_t>(background->finder(kCubicGrid)->tilesInView()->count()); }

    // Members are destroyed in reverse order: the loader goes before the camera and scene it was
    // built on, and the changed settings go last.
    ChangedSettings settings;
    const RestoredAfterMap process;
    const Retained<VEScene> scene = makeRetained<VEScene>();
    const Retained<VMMCamera> camera = makeRetained<VMMCamera>(scene.get());
    Retained<VectorMovingMapDataBackgroundLoader> background;
    int32_t layerLists = 0;  ///< taken so far
};

void changeStyle() { VectorEngineLuaStyle::sharedInstance()->postStyleChanged(); }

}  // namespace

// Waiting for the view of one loader is enough to check the other, since a result carries the
// answers of both. After the move to a far place new tiles come, but the count of layer lists
// stays at 1: the layers went out with an earlier result and are not repeated.
TEST_F(BackgroundLoader, PublishesTheTilesInViewOfBothGridsAndTheLayersOnce) {
    auto* cubic = addLoader();
    auto* plain = make<ScriptedLoader>(ScriptedLoader::Script(), kOrbelkGrid);
    background->addSource(plain);
    BaseDictionary* result = takeView(plain);
    EXPECT_GT(tilesInView(), 1);
    EXPECT_EQ(static_cast<int32_t>(layerOf(result, cubic)->count()), tilesInView());
    EXPECT_FALSE(result->containsKey(formatted("%S_nothing", cubic->identifier.get())));
    EXPECT_TRUE(result->containsKey("mergedSP"_S));

    lookAt({100, -20}, 100'000);
    takeView(cubic);
    EXPECT_EQ(layerLists, 1);
    EXPECT_EQ(background->getTilesList()->count(), background->finder(kCubicGrid)->tilesInView()->count() +
                                                       background->finder(kOrbelkGrid)->tilesInView()->count());
}

TEST_F(BackgroundLoader, MissesNoMessageWhileItsThreadStartsAgain) {
    auto* loader = addLoader();
    takeView(loader);
    const int32_t loadedBefore = static_cast<int32_t>(loader->loadedTileCount);
    // The notification is posted while no thread runs to serve it. It must be kept until the
    // restart and then load the view exactly once more: with 6 tiles in view, a count of 6 has to
    // become 12.
    background->stopThread();
    NotificationCenter::notify(notification::loaderUpdated, Dict("source"_S, loader));
    background->startThread();
    EXPECT_TRUE(
        eventually([&] { return static_cast<int32_t>(loader->loadedTileCount) == loadedBefore + tilesInView(); }));
}

TEST_F(BackgroundLoader, TellsTheCameraHowNearItMayCome) {
    // Asks for the distance 1 and reads back what the camera made of it. Without a limit that is
    // 1, and a refusal counts as 0, so the wait for more than 1 ends when the loader's limit has
    // reached the camera.
    const auto nearest = [this] { return camera->setDistance(1) ? camera->userDistance() : 0; };
    ASSERT_TRUE(runsUntil([&] { return nearest() > 1; }));
    EXPECT_NEAR(nearest(), 1360, 1);  // level 11.6 at 1280 x 800
}

// Going out to 140'000 and back must cost no call, because the results for the first view are
// still kept. The trip to another part of the globe drops them, so the return asks for every tile
// in view again.
TEST_F(BackgroundLoader, KeepsResultsNearTheViewAndForgetsThoseFarFromIt) {
    auto* loader = addLoader();
    takeView(loader);
    lookAt({8, 47}, 140'000);
    takeView(loader);
    const int32_t calls = loader->calls;
    lookAt({8, 47}, 100'000);
    takeView(loader);
    EXPECT_EQ(loader->calls, calls);

    lookAt({100, -20}, 100'000);
    takeView(loader);
    // Cleared after the far view has been taken, so that its calls are not mixed with those of the
    // return.
    loader->calls = 0;
    lookAt({8, 47}, 100'000);
    takeView(loader);
    EXPECT_EQ(loader->calls, tilesInView());
}

TEST_F(BackgroundLoader, LoadsAgainWhatANotificationMakesStale) {
    auto* loader = addLoader();
    auto* other = addLoader();
    takeView(other);
    TileAbstract* tile = background->finder(kCubicGrid)->tilesInView()->objectAtIndex(0);
    // The list pairs the tile's id with -5, which must have no effect: the first case still
    // expects a single reload.
    const auto updated = [=](TileAbstract* changed) {
        return Dict("source"_S, loader, "id"_S, Array(changed->packedId(), -5));
    };
    // Expected calls of the two loaders per notification. A changed tile in view costs one call,
    // while the tile built with zeros on the same face makes the whole view stale. A message that
    // names its source touches that loader alone, one without data touches neither, and a style
    // change reloads both.
    const struct {
        BaseString* name;
        BaseDictionary* data;
        int32_t reloaded, reloadedByOther;
    } cases[] = {
        {notification::tilesArrived, updated(tile), 1, 0},
        {notification::tilesArrived, updated(make<TileCubic>(0, cast<TileCubic>(tile)->face, 0, 0)), tilesInView(), 0},
        {notification::loaderUpdated, Dict("source"_S, other), 0, tilesInView()},
        {notification::loaderUpdated, nullptr, 0, 0},
        {notification::mapStyleChanged, nullptr, tilesInView(), tilesInView()},
    };
    for (const auto& c : cases) {
        loader->calls = other->calls = 0;
        NotificationCenter::notify(c.name, c.data);
        takeView(loader);
        EXPECT_EQ(loader->calls, c.reloaded) << c.name->utf8();
        EXPECT_EQ(other->calls, c.reloadedByOther) << c.name->utf8();
    }

    // A reload by itself reuses the results that are kept. Calls for the whole view therefore show
    // that the memory warning dropped them.
    NotificationCenter::notify(notification::memoryWarning);
    loader->calls = 0;
    background->reload();
    takeView(loader);
    EXPECT_EQ(loader->calls, tilesInView());
}

// An exception leaves the tile open, so the next reload asks for it again, whereas a null answer
// is remembered as an answer. The first two loaders deliver no tiles to wait for, so the third one
// shows when a pass is over.
TEST_F(BackgroundLoader, TriesATileAgainThatThrewButNotOneThatHadNothing) {
    auto* throwing = addLoader([](TileAbstract*) -> BaseDictionary* { throwException("broken"_S); });
    auto* empty = addLoader([](TileAbstract*) { return nullptr; });
    auto* sound = addLoader();
    takeView(sound);
    throwing->calls = empty->calls = 0;
    background->reload();
    takeView(sound);
    EXPECT_EQ(throwing->calls, tilesInView());
    EXPECT_EQ(empty->calls, 0);
}

TEST_F(BackgroundLoader, AJumpOfTheDistanceCancelsThePassAndNothingOfItIsLost) {
    auto* loader = addLoader();
    takeView(loader);
    // Held workers keep the pass that the style change starts from finishing, so the camera moves
    // below meet it under way.
    loader->holdsWorkers = true;
    loader->calls = layerLists = 0;
    changeStyle();
    ASSERT_TRUE(eventually([&] { return loader->calls > 0; }));

    // A change of distance by the factor 1.414 must leave the running pass alone; 150'000 to
    // 100'000, a factor of 1.5, must cancel it. The sleep gives a wrong cancellation time to show
    // before the count is checked.
    lookAt({8, 47}, 100'000 * std::numbers::sqrt2);
    lookAt({8, 47}, 100'000);
    BaseThread::sleep(0.05);
    EXPECT_EQ(loader->cancelledCalls, 0);

    // Out and back: the tiles in view are the same as before.
    lookAt({8, 47}, 150'000);
    lookAt({8, 47}, 100'000);
    ASSERT_TRUE(eventually([&] { return loader->cancelledCalls > 0; }));
    loader->holdsWorkers = false;
    takeView(loader);
    // The style change had its layers due with the cancelled pass, so they must come with the pass
    // after it, and once.
    EXPECT_EQ(layerLists, 1);
}

TEST_F(BackgroundLoader, EndsWithTheRightViewHoweverTheCameraJumpedAndTheLoadersChanged) {
    // At 2 ms a tile and 0 to 3 ms between jumps, the jumps fall into different moments of a pass.
    const auto slowly = [](TileAbstract* tile) {
        BaseThread::sleep(0.002);
        return Dict("tiles"_S, Array(tile));
    };
    std::mt19937 random(1);
    std::vector<ScriptedLoader*> loaders;
    // Six loaders join, at steps 0, 50 and so on up to 250, while the distance jumps between
    // 10'000 and 320'000. Publishing is permitted but nothing is taken, so the layers of an early
    // result have to survive until takeView below collects them.
    for (int step = 0; step < 300; ++step) {
        if (step % 50 == 0) loaders.push_back(addLoader(slowly));
        lookAt({8.0 + random() % 3, 47}, 10'000 << random() % 6);
        background->allowPublishing();
        BaseThread::sleep(0.001 * (random() % 4));
    }
    lookAt({8, 47}, 77'000);
    BaseDictionary* result = takeView(loaders.back());
    for (auto* loader : loaders) EXPECT_EQ(static_cast<int32_t>(layerOf(result, loader)->count()), tilesInView());
    EXPECT_EQ(layerLists, 1);
}

// Without allowPublishing the finished pass stays back and the poll gives null. The style change
// that arrives meanwhile must lead to a second pass with layers of its own. Since the first result
// may bring layers too, the last wait also asks for a pass count of 2.
TEST_F(BackgroundLoader, AFinishedPassWaitsForPermissionAndAStyleChangeMeanwhileIsKept) {
    auto* loader = addLoader();
    takeView(loader);
    layerLists = loader->passes = 0;
    changeStyle();
    ASSERT_TRUE(eventually([&] { return loader->passes == 1; }));
    awaitRequests();  // which it serves while it waits
    EXPECT_EQ(background->getNewDataIfThereAreAny(), nullptr);

    changeStyle();
    awaitRequests();
    takeUntil([&](BaseDictionary* result) { return loader->passes == 2 && result->containsKey("layers"_S); });
}

TEST_F(BackgroundLoader, AStyleChangeDuringAPassSendsItsLayersWithTheNext) {
    background->forceLoadTiles(Array("2_0_1_1"_S));  // one job runs on the loader thread, whose waits serve calls
    // The script captures the variable by reference because the loader it names does not exist
    // yet; it runs after the assignment. Each call holds the next one, so every pass stops at its
    // single tile until finishPass lets it go.
    ScriptedLoader* loader = make<ScriptedLoader>([&loader](TileAbstract* tile) {
        loader->holdsWorkers = true;  // the next call
        return Dict("tiles"_S, Array(tile));
    });
    // Set before the loader is added, so that the very first call is held already.
    loader->holdsWorkers = true;
    background->addSource(loader);
    ASSERT_TRUE(eventually([=] { return loader->calls == 1; }));
    changeStyle();
    awaitRequests();

    const auto finishPass = [&] {
        loader->holdsWorkers = false;
        return takeUntil([=](BaseDictionary* result) { return layerOf(result, loader)->count() == 1; });
    };
    // The first call takes the result of the pass that was running when the style changed, the
    // second that of the pass after it, which must carry the layers.
    finishPass();
    EXPECT_TRUE(finishPass()->containsKey("layers"_S));
}

TEST_F(BackgroundLoader, AResultReplacesAnUntakenOneButForItsLayers) {
    auto* gone = addLoader();
    auto* kept = addLoader();
    // The removal comes once a pass has begun, so the loader to be removed has already been part
    // of one.
    ASSERT_TRUE(eventually([&] { return kept->calls > 0; }));
    background->removeSource(gone);
    awaitRequests();
    const int32_t passes = kept->passes;
    // Waiting for each reload's pass before asking for the next keeps the two from merging into
    // one. The result taken afterwards must be the newest, without tiles of the removed loader,
    // yet still hold the layers of the untaken one it replaced.
    for (int32_t more = 1; more <= 2; ++more) {
        background->reload();
        ASSERT_TRUE(eventually([&] { return kept->passes >= passes + more; }));
    }

    BaseDictionary* result = orEmpty(background->getNewDataIfThereAreAny());
    EXPECT_GT(result->arrayForKey("layers"_S)->count(), 0u);
    EXPECT_GT(layerOf(result, kept)->count(), 0u);
    EXPECT_EQ(layerOf(result, gone)->count(), 0u);
    EXPECT_FALSE(gone->isActive);
}

TEST_F(BackgroundLoader, SendsATextureOnlyWhenTheLastResultDidNotUseIt) {
    // Each tile yields a texture and a surface that refers to it by the same id, so a result that
    // has the tile also uses its texture.
    auto* loader = addLoader([](TileAbstract* tile) {
        const uint32_t texel = 0;
        const auto id = static_cast<int64_t>(tile->packedId());
        return Dict(
            "tiles"_S, Array(tile), "textures"_S, Array(VectorEngineTextureData::createRGBA(id, 1, 1, &texel)),
            "surfaces"_S,
            Array(VectorEngineUtilities::createTileSurfaceData(cast<TileCubic>(tile), 0, nullptr, 1, id, 0, false)));
    });
    const auto texturesSent = [&] {
        return static_cast<int32_t>(layerOf(takeView(loader), loader, "textures")->count());
    };
    const int32_t all = texturesSent();
    EXPECT_EQ(all, tilesInView());
    background->reload();
    EXPECT_EQ(texturesSent(), 0);
    changeStyle();
    EXPECT_EQ(texturesSent(), all) << "new layers begin empty";

    // A result with layers and without those surfaces, and then the surfaces again.
    background->runOnThread([=, this] {
        background->setSourceActive(loader, false);
        changeStyle();
    });
    takeUntil([=](BaseDictionary* result) { return layerOf(result, loader)->count() == 0; });
    background->setSourceActive(loader, true);
    EXPECT_EQ(texturesSent(), all);
}

TEST_F(BackgroundLoader, UsesOnlyLoadersThatOpenAndActivate) {
    auto* closed = make<ScriptedLoader>();
    auto* unwilling = make<ScriptedLoader>();
    auto* resting = make<ScriptedLoader>();
    // One loader fails to open, one opens but declines to activate, and the third is added at
    // rest. None may be asked for a tile.
    closed->opens = unwilling->activates = false;
    for (auto* loader : {closed, unwilling, unwilling}) background->addSource(loader);
    background->addSource(resting, false);
    takeView(addLoader());
    EXPECT_EQ(closed->calls + unwilling->calls + resting->calls, 0);
    // Four different loaders were added, one of them twice, and the list has to hold three.
    EXPECT_EQ(background->getSourcesList()->count(), 3u);

    background->setSourceActive(resting);
    takeView(resting);
    background->removeSourcesOfType(VectorLoaderAbstract::kTestLayer);
    awaitRequests();
    EXPECT_EQ(background->getSourcesList()->count(), 0u);
    EXPECT_FALSE(resting->isActive);
}

TEST_F(BackgroundLoader, TakesALoaderInOnceItsSourceCanBeOpened) {
    auto* late = make<ScriptedLoader>();
    auto* removed = make<ScriptedLoader>();
    late->opens = removed->opens = false;
    // Shortens the wait between attempts to open a source; set before the loaders come, so their
    // first attempts follow it.
    background->pauseBetweenOpenings = 0.01;
    for (auto* loader : {late, removed}) background->addSource(loader);
    background->removeSource(removed);
    // The view of a loader that works proves that a pass went by without the late one.
    takeView(addLoader());
    EXPECT_EQ(late->calls, 0);
    // Both could be opened from here on, but the removed one must not return: the list ends with
    // the late loader and the working one.
    late->opens = removed->opens = true;
    takeView(late);
    EXPECT_EQ(background->getSourcesList()->count(), 2u);
}

TEST_F(BackgroundLoader, LeavesNoSourceAtWorkAfterItsEnd) {
    settings.set("VoskelTileServerURL"_S, "http://127.0.0.1:1"_S);
    settings.set(setting::notamsOnMap, false);
    {
        BaseAutoreleaseInstance pool;
        start(0);
    }
    const auto openSources = [] {
        BaseAutoreleaseInstance pool;
        return VDDatabaseServerSource::getCacheStatus()->count();
    };
    ASSERT_TRUE(eventually([&] { return openSources() == 5; }));
    {
        BaseAutoreleaseInstance pool;
        BaseArray* loaders = background->getSourcesList();
        background->stop();
        // Messages that still name the old loaders after the stop must not bring their sources
        // back to work.
        for (BaseObject* loader : *loaders)
            NotificationCenter::notify(notification::tilesArrived, Dict("id"_S, Array(1), "source"_S, loader));
    }
    EXPECT_TRUE(eventually([&] { return openSources() == 0; }));
}

TEST_F(BackgroundLoader, LoadsForcedTilesInPlaceOfThoseInViewAndAnnouncesTheirLevel) {
    auto* loader = addLoader();
    takeView(loader);
    // Shared and atomic, because the subscription holds its own copy and may be called on another
    // thread.
    const auto level = std::make_shared<std::atomic<int32_t>>();
    NotificationCenter::subscribeLambda(
        make<BaseObject>(), notification::cubicMapLevelChanged,
        [=](NotificationMessage& message) { *level = message.data->intForKey("LOD"_S); });
    // The outer brackets are the argument list and the inner ones the argument. The entries that
    // name no tile are skipped, and the other two keep their order. A null argument below ends the
    // forcing and brings back the tiles in view.
    remoteCall(background, "forceLoadTiles", R"([["3_4_5_2", "nonsense", 7, "2_0_1_1"]])");
    takeUntil([=](BaseDictionary* result) { return textOf(layerOf(result, loader)) == "3_4_5_2 2_0_1_1"; });
    EXPECT_EQ(*level, 2);
    remoteCall(background, "forceLoadTiles", "[null]");
    takeView(loader);

    auto* record = castToBaseDictionary(background->getLoadersStatistics()->objectAtIndex(0));
    EXPECT_EQ(record->stringForKey("type"_S)->view(), "kTestLayer");
    EXPECT_EQ(record->intForKey("tiles"_S), loader->calls);
    EXPECT_EQ(remoteCall(background, "addSource", "[null]"), "null");
    EXPECT_TRUE(remoteCall(background, "addSource", "[3]").starts_with("ERROR"));
}

// The remainder of the round picks the moment of the stop: 0 at once, 1 when a call is held, 2
// right after a jump from 100'000 to 1000, 3 when the cancellation has reached a call. Twenty
// rounds give five of each. Every call that began must have ended as cancelled, which holds for no
// calls too.
TEST_F(BackgroundLoader, StopsAtAnyMomentOfAPassOrOfItsCancellation) {
    for (int round = 0; round < 20; ++round) {
        start(99);
        auto* loader = make<ScriptedLoader>();
        loader->holdsWorkers = true;
        background->addSource(loader);
        if (round % 4 > 0) eventually([&] { return loader->calls > 0; });
        if (round % 4 > 1) lookAt({8, 47}, 1000);
        if (round % 4 > 2) eventually([&] { return loader->cancelledCalls > 0; });
        background->stop();
        EXPECT_EQ(loader->cancelledCalls, loader->calls);
        EXPECT_FALSE(background->isStarted());
    }
}

TEST_F(BackgroundLoader, TheCompleteMapFollowsTheSettingsAndReplacesItsDatabases) {
    settings.set("VoskelTileServerURL"_S, "http://127.0.0.1:1"_S);
    settings.set(setting::notamsOnMap, false);
    settings.set("map.maptype"_S, 1);
    start(0);
    const auto loaderOf = [this](VectorLoaderAbstract::Type type) {
        awaitRequests();
        awaitRequests();  // and what those asked for
        VectorLoaderAbstract* found = nullptr;
        for (auto* loader : *background->getSourcesList())
            if (loader->type == type) found = found ? throw "there are two" : loader;
        return found;
    };
    // Tells whether a loader works in a pass. A fresh loader marks the pace: after its first view
    // a style change loads everything again, and the wait ends when its total is twice its new
    // calls, such as 12 loaded with 6 calls. The loader asked about must be in the list even if it
    // is expected to rest, since its count is read.
    const auto takesPart = [&](VectorLoaderAbstract::Type type) {
        VectorLoaderAbstract* loader = loaderOf(type);
        auto* last = addLoader();
        takeView(last);
        const int32_t before = loader->loadedTileCount;
        last->calls = 0;
        changeStyle();
        takeUntil([=](BaseDictionary*) { return last->calls > 0 && last->loadedTileCount == 2 * last->calls; });
        return loader->loadedTileCount > before;
    };
    EXPECT_TRUE(takesPart(VectorLoaderAbstract::kTerrain));
    EXPECT_FALSE(takesPart(VectorLoaderAbstract::kTileCacheInfo));
    EXPECT_TRUE(takesPart(VectorLoaderAbstract::kHPK));
    settings.set("map.maptype"_S, 2);
    EXPECT_FALSE(takesPart(VectorLoaderAbstract::kTerrain));
    EXPECT_FALSE(takesPart(VectorLoaderAbstract::kHPK));
    settings.set("terrainAwareness"_S, true);
    EXPECT_TRUE(takesPart(VectorLoaderAbstract::kTerrain));

    VectorLoaderAbstract* waypoints = loaderOf(VectorLoaderAbstract::kBuiltinWaypoint);
    ASSERT_NE(waypoints, nullptr);
    // New files need a new loader, hence a different pointer, while loaderOf makes sure that the
    // old one has left the list.
    NotificationCenter::notify(notification::waypointFilesReplaced);
    EXPECT_NE(loaderOf(VectorLoaderAbstract::kBuiltinWaypoint), waypoints);
    settings.set("show_tile_status"_S, true);
    VectorLoaderAbstract* status = loaderOf(VectorLoaderAbstract::kTileCacheInfo);
    takeUntil([=](BaseDictionary*) { return status->loadedTileCount > 0; });
}

TEST_F(BackgroundLoader, OnlyTheCompleteMapClearsAwayTheCachesOfAnotherServer) {
    settings.set("VoskelTileServerURL"_S, "http://127.0.0.1:1"_S);
    settings.set(setting::notamsOnMap, false);
    BaseString* foreign = tilesCacheFolderPath()->stringByAppendingPathComponent("tiles_0123abcd_5.db"_S);
    ASSERT_TRUE(BaseFile::writeStringToFile(foreign, "tiles"_S));
    const std::filesystem::path file = platform::filePath(foreign->view());
    // Dated back by 25 hours before either start, so both source sets meet the file at a
    // comparable age.
    last_write_time(file, last_write_time(file) - std::chrono::hours(25));
    start(7);
    EXPECT_TRUE(BaseFile::fileExistsAtPath(foreign));
    // The check follows without a wait, so the file must be gone by the time the start returns.
    start(0);
    EXPECT_FALSE(BaseFile::fileExistsAtPath(foreign));
}

TEST(VectorEngineLayerData, ReadsTheSheetsEntriesAndFadesBetweenTwoDistances) {
    // The fourth item of an entry is its fade: a distance and opacity, then a second pair.
    // Distances may be numbers or texts in kilometres, with or without a space. An entry without
    // the item has no fade, and an unknown transition name does not drop its entry.
    auto* layers = VectorEngineLayerData::listFromStyle(Array(
        Array(3, 3000, "kFadeInThenFadeOut"_S), Array(4, 4000, "kCrossFade"_S, Array("3000 km"_S, 0.8, "160km"_S, 0.2)),
        Array(5, 5000, "unknown"_S, Array(100, 1, 100, 0.5))));
    ASSERT_EQ(layers->count(), 3u);
    EXPECT_EQ(layers->objectAtIndex(0)->transition, VEFadeMode::kFadeInThenFadeOut);
    EXPECT_FALSE(layers->objectAtIndex(0)->fade);

    const auto fade = *layers->objectAtIndex(1)->fade;
    EXPECT_FLOAT_EQ(fade.opacityAt(8e6), 0.8f);
    // Halfway between 160 km and 3000 km lies 1580 km, and halfway between 0.2 and 0.8 lies 0.5.
    // Beyond the far distance the opacity stays at 0.8; below the near one it falls straight to 0.
    EXPECT_FLOAT_EQ(fade.opacityAt(1580e3), 0.5f);
    EXPECT_FLOAT_EQ(fade.opacityAt(160e3), 0.2f);
    EXPECT_EQ(fade.opacityAt(159e3), 0);
    // With two equal distances there is no span to divide by; at that distance the second opacity
    // holds.
    EXPECT_EQ(layers->objectAtIndex(2)->fade->opacityAt(100), 0.5f);
}
