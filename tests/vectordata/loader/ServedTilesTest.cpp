/*
 * Runs the loaders against a tile server that has a single sea tile at level 1, so that deeper
 * tiles must be drawn from that ancestor. The tests move the view to Zurich, wait until the
 * download is reported or the data can be loaded, and then look at what a loader makes of the
 * stored tiles. The diagnostic overlay is checked on the same data, together with the timer behind
 * its repeated updates.
 */
#include <gmock/gmock.h>

#include "../tileclient/ServedWorld.h"
#include "core/threads/BaseTimer.h"
#include "vectordata/loader/TileCacheInfoLoader.h"
#include "vectordata/loader/tables/VectorDatabaseLoader.h"
#include "vectordata/sources/VDDatabaseSourceAbstract.h"
#include "vectordataengine/messages/OSM.h"
#include "vectorengine/data/VectorEngineTextData.h"
#include "writer/TileBuilder.h"

namespace {

using testing::HasSubstr;

/// The loaders with the built-in style sheet, behind a real tile server.
class ServedTiles : public ServedWorld {
protected:
    /// Only the level-1 tile around Zurich has data: it is all sea.
    ServedTiles() {
        ensureOSMMessagesRegistered();
        TileBuilder sea(tileAt(zurich, 1), 100);
        sea.addArea(make<OSM::Ocean>(), {{{0, 0}, {100, 0}, {100, 100}, {0, 100}}});
        // The values are raw JSON, which is why a string brings its own quotes. With max_lod at 3
        // the table promises more levels than the one tile that is there.
        service.publish(0, TileLayer::fromTiles("sea", {{"data_structure", "\"cubic_tile\""}, {"max_lod", "3"}},
                                                {{idAt(zurich, 1), std::string(sea.encoded()->view())}}));
        VectorEngineLuaStyle::sharedInstance()->loadStyle();
    }
};

TEST_F(ServedTiles, ALoaderThatOpensBeforeTheServerHasAnsweredHearsOfTheTileAndDrawsIt) {
    source = makeSource(0, 0);
    const auto loader = makeRetained<VectorDatabaseLoader>(source.get(), VEDataKind::kOSM);
    BaseObject::setParentThread(loader, BaseThread::getRenderingThread());
    const auto heard = makeRetained<Heard>(notification::tilesArrived);
    ASSERT_TRUE(loader->openSource() && loader->activate());
    lookAt(zurich);

    EXPECT_TRUE(soon([&] {
        // What was queued for the rendering thread is run here by the test itself, between two
        // looks at the result.
        BaseThread::getRenderingThread()->runQueuedFunctions();
        return heard->all->count() > 0 && loader->loadTile(tileAt(zurich))->count() == 1;
    }));
    BaseAutoreleaseInstance pool;
    EXPECT_EQ(heard->all->lastObject()->objectForKey("source"_S), loader.get());
    NotificationCenter::unsubscribe(heard, notification::tilesArrived);
    heard->all->removeAllObjects();
}

TEST_F(ServedTiles, ThoseOfTheLastEditionAreDrawnThoughTheNewOneIsCompressedOtherwise) {
    lookAt(zurich);
    ASSERT_TRUE(start());
    ASSERT_TRUE(reaches("#CurrentDisplay"_S, kVDDownloaded));
    stop();
    // From here on no tile can be replaced: the new table arrives, but the stored tile is still
    // the uncompressed one.
    server.setFault("/tiles/get_tiles", Fault::Unavailable);
    service.publish(
        0, TileLayer::fromTiles(
               "packed", {{"data_structure", "\"cubic_tile\""}, {"max_lod", "3"}, {"compression", "\"zlib\""}}, {}));
    ASSERT_TRUE(start());
    // Without this wait the loader might still see the old table, which fits the stored tile, and
    // the test would prove nothing.
    ASSERT_TRUE(soon([&] { return source->getMetadata()->dictionaryForKey("tiles"_S)->containsKey("compression"_S); }));
    const auto loader = makeRetained<VectorDatabaseLoader>(source.get(), VEDataKind::kOSM);
    ASSERT_TRUE(loader->openSource());
    BaseAutoreleaseInstance pool;
    EXPECT_EQ(orEmpty(loader->loadTile(tileAt(zurich)))->count(), 1u);
}

TEST_F(ServedTiles, TheOverlayFollowsATileThatDoesNotExistUpToTheOneThatIsDrawn) {
    ASSERT_TRUE(start());
    lookAt(zurich);
    ASSERT_TRUE(reaches("#CurrentDisplay"_S, kVDDownloaded));
    BaseAutoreleaseInstance pool;
    BaseDictionary* results = make<TileCacheInfoLoader>()->loadTile(tileAt(zurich));
    EXPECT_EQ(results->arrayForKey("cubicLineGrid"_S)->count(), 1u);
    const std::string text(
        cast<VectorEngineTextData>(results->arrayForKey("cubicLineGridLabel"_S)->lastObject())->text->view());
    EXPECT_THAT(text, HasSubstr(tileAt(zurich, 1)->key()->utf8()));
    EXPECT_THAT(text, HasSubstr("[sea]: "));
    EXPECT_THAT(text, HasSubstr(formatted("\n\n%S (%u)\n", tileAt(zurich)->key(), idAt(zurich))->utf8()));
    EXPECT_THAT(text, HasSubstr(": non-existent "));
    // The walk upwards ends at level 1, where there is data, so its parent is not listed.
    EXPECT_THAT(text, testing::Not(HasSubstr(tileAt(zurich, 0)->key()->utf8())));
}

TEST_F(ServedTiles, TheOverlayAsksToBeLoadedAgainWhileItIsActive) {
    auto* overlay = make<TileCacheInfoLoader>();
    const auto heard = makeRetained<Heard>(notification::loaderUpdated);
    overlay->activate();
    EXPECT_TRUE(soon([&] { return heard->all->count() > 0; }));
    overlay->deactivate();
    // A timer left running would go on asking for updates of an overlay that is switched off.
    EXPECT_EQ(BaseTimer::timerCountForObject(overlay), 0u);
}

}  // namespace
