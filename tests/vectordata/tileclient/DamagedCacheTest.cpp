/*
 * Checks that a tile cache with a damaged file gives up as little as possible and gets the rest
 * back from the server. Each test fills the cache, damages the file while the source is stopped
 * and offline, and starts again. It then looks at which tiles are still sound and, in most cases,
 * reconnects to see that the loss is made good with few downloads. The damage hits either the text
 * of one tile or the page that holds it.
 */
#include "ServedWorld.h"
#include "fixtures/damageFile.h"
#include "vectordata/tileclient/TileCache.h"

namespace {

/// A cache that holds a large area, and whose tile of Zurich is damaged while there is no network.
class DamagedCache : public ServedWorld {
protected:
    // An ASSERT in here leaves this method alone, not the test, which then goes on with what has
    // been prepared.
    void fillAndDamage(bool isPair, Damage damage) {
        BaseAutoreleaseInstance pool;
        keep("home"_S, zurich, 3'000'000);
        ASSERT_TRUE(isPair ? startPair() : start());
        ASSERT_TRUE(reaches("home"_S, kVDDownloaded));
        tilesBefore = soundTiles();
        // The file is altered, and the downloads are counted, when nothing is running that could
        // still write or fetch.
        stop();
        downloadsBefore = requests("/tiles/data");
        // The first 20 characters of the tile of Zurich serve to find the place in the file.
        damageFile(str(folder.path("0.db")), contentOf(idAt(zurich)).substr(0, 20), damage);
        connect(false, false);
        server.setFault("/tiles", Fault::Unavailable);
    }

    // Compares content, so a tile that is present but altered does not count.
    std::size_t soundTiles() {
        BaseAutoreleaseInstance pool;
        return static_cast<std::size_t>(std::ranges::count_if(allTiles("first"), [&](const auto& tile) {
            return cached(make<TileCubic>(uint64_t{tile.first})) == tile.second;
        }));
    }

    void expectOnlyTheLostTilesToBeMissingAndFetched() {
        EXPECT_TRUE(reaches("home"_S, kVDDownloadOffline));
        // One lost page may cost up to a quarter of the tiles; starting from nothing would fail
        // here.
        EXPECT_GT(soundTiles(), tilesBefore * 3 / 4);

        server.setFault("/tiles", Fault::None);
        connect(true, true);
        EXPECT_TRUE(reaches("home"_S, kVDDownloaded));
        EXPECT_EQ(soundTiles(), tilesBefore);
        // Fetching all again would cost about as much as the first time, so fewer than half shows
        // that the sound tiles were kept.
        EXPECT_LT(requests("/tiles/data") - downloadsBefore, downloadsBefore / 2);
        EXPECT_EQ(numberFrom("SELECT integrity_check = 'ok' FROM pragma_integrity_check"_S), 1);
    }

    std::size_t tilesBefore = 0, downloadsBefore = 0;
};

}  // namespace

TEST_F(DamagedCache, GivesNoTileThatLacksItsChecksum) {
    fillAndDamage(false, Damage::OfTheText);
    ASSERT_TRUE(start());
    EXPECT_EQ(cached(zurich), "(none)");
    expectOnlyTheLostTilesToBeMissingAndFetched();
}

TEST_F(DamagedCache, IsRebuiltFromWhatCanBeRead) {
    fillAndDamage(false, Damage::OfItsPage);
    ASSERT_TRUE(start());
    EXPECT_EQ(cached(zurich), "(none)");
    ASSERT_TRUE(reaches("home"_S, kVDDownloadOffline));
    // The second start reads the rebuilt file from disk, so the repair must have been stored and
    // not just held in memory.
    stop();
    ASSERT_TRUE(start());
    expectOnlyTheLostTilesToBeMissingAndFetched();
}

TEST_F(DamagedCache, IsRebuiltForAnotherProgramToo) {
    fillAndDamage(false, Damage::OfItsPage);
    // Another spelling of the path gives a connection of its own, opened before the file is
    // rebuilt.
    TileCache theirs(str(folder.path("./0.db")));
    ASSERT_TRUE(theirs.open() && theirs.endTransaction());
    ASSERT_TRUE(start());
    EXPECT_EQ(cached(zurich), "(none)");
    ASSERT_TRUE(reaches("home"_S, kVDDownloadOffline));
    // What the other connection writes must reach the file that the source now reads, not the one
    // it replaced.
    EXPECT_TRUE(theirs.store(idAt(sydney), TileCache::macroMark, BaseBuffer::bufferWithBytes("new", 3)) &&
                theirs.commit());
    EXPECT_EQ(cached(sydney), "new");
}

TEST_F(DamagedCache, KeepsItsTilesButNotItsStatusWithoutRoomForANewFile) {
    fillAndDamage(false, Damage::OfItsPage);
    // A folder with content takes the name of the new file, so the cache cannot be rebuilt and has
    // to go on with the old one.
    BaseFile::createDirectoryAtPath(str(folder.path("0.db-new/in the way")), true);
    ASSERT_TRUE(start());
    EXPECT_EQ(cached(zurich), "(none)");
    EXPECT_TRUE(reaches("home"_S, kVDDownloadOffline));
    EXPECT_GT(soundTiles(), tilesBefore * 3 / 4);
}

TEST_F(DamagedCache, OfAPairTakesTheMacroTilesOfALostPageAgain) {
    fillAndDamage(true, Damage::OfItsPage);
    ASSERT_TRUE(startPair());
    EXPECT_EQ(cached(zurich), "(none)");
    expectOnlyTheLostTilesToBeMissingAndFetched();
}

TEST_F(DamagedCache, OfAPairTakesTheMacroTileOfAnUnreadableTileAgainButOnlyOnce) {
    fillAndDamage(true, Damage::OfTheText);
    ASSERT_TRUE(startPair());
    // Reported while still offline, so the macro tile can be fetched only after the connection
    // returns.
    pair->tileIsDamaged(tileAt(zurich));
    expectOnlyTheLostTilesToBeMissingAndFetched();

    const std::size_t downloads = requests("/tiles/data");
    pair->tileIsDamaged(tileAt(zurich));
    // Both sources are let come to rest, so that a download set off by the second report would be
    // counted.
    settle(source);
    settle(macro);
    EXPECT_EQ(requests("/tiles/data"), downloads);
}
