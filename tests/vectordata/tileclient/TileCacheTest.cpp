/*
 * Checks how a tile cache in an SQLite file copes with a second connection that changes the file
 * under it, and with a broken page. Two of the tests first fill the file through a cache that is
 * gone before they open their own, so what they see comes from disk. Changes from outside are made
 * by plain SQL on an unshared connection or by rewriting the bytes of the closed file.
 */
#include "vectordata/tileclient/TileCache.h"

#include <gtest/gtest.h>
#include <sqlite3.h>

#include "core/io/BaseFile.h"
#include "core/values/BaseMutableBuffer.h"
#include "fixtures/LoggedMessages.h"
#include "fixtures/TemporaryFolder.h"

namespace {

class TileCacheTest : public testing::Test {
protected:
    static constexpr uint32_t tileCount = 50;

    /// Another connection, as another program has it.
    SQLWrapper* otherProgram() { return SQLWrapper::open(path, SQLMode::ReadWrite | SQLMode::Unshared); }
    /// And closes the file.
    void fill() {
        // Declared before the cache, so it is destroyed after it and also takes the objects made
        // along the way. A failing ASSERT leaves only this method, and the calling test goes on.
        const BaseAutoreleaseInstance ownPool;
        TileCache cache(path);
        ASSERT_TRUE(cache.open() && cache.saveMetadata(Dict(), "tag"_S));
        for (uint32_t id = 1; id <= tileCount; ++id) ASSERT_TRUE(cache.store(id, "a"_S, tile));
        ASSERT_TRUE(cache.commit());
    }

    const BaseAutoreleaseInstance pool;
    const TemporaryFolder folder;
    BaseString* const path = str(folder.path("tiles.db"));
    // Longer than a page of 4096 bytes, so that a row spills onto overflow pages, which the damage
    // test searches for.
    BaseBuffer* const tile = BaseBuffer::bufferWithBytes(std::string(6000, '.').data(), 6000);
};

}  // namespace

TEST_F(TileCacheTest, NotesAnAreaWhileAnotherProgramBeginsANewEdition) {
    // Both are static because SQLite takes a plain function pointer, and a lambda converts to one
    // only if it captures nothing.
    static Retained<SQLWrapper> other;
    static int calls = 0;
    TileCache cache(path);
    ASSERT_TRUE(cache.open() && cache.saveMetadata(Dict(), str("an edition with a long name")));
    other = otherProgram();
    // IMMEDIATE takes the write lock at once, so the cache's next write finds the file busy.
    ASSERT_TRUE(other->executeQuery("BEGIN IMMEDIATE"_S));
    ASSERT_TRUE(other->executeQuery("UPDATE bake SET current_tag='the next edition'"_S));
    // The first change gives up, and the second one waits until the other program is done.
    const auto wait = [](void*, int) { return calls++ > 0 && other->executeQuery("COMMIT"_S) ? 1 : 0; };
    // SQLite asks only the handler of the blocked connection, hence the open without Unshared. The
    // first call sees 0 and returns 0, so that attempt fails as busy; the second sees 1, commits
    // for the other program and returns 1, so SQLite tries again.
    sqlite3_busy_handler(SQLWrapper::open(path, SQLMode::ReadWrite)->connection(), wait, nullptr);
    cache.extendArea("home"_S, "1"_S, make<CompactNumberSet>(std::vector<uint32_t>{1}));
    EXPECT_EQ(calls, 2);
    EXPECT_STREQ(cache.tag()->utf8(), "the next edition");
    ASSERT_TRUE(cache.commit());
    // The area keeps the tag under which it was noted, although the cache already reports the
    // newer one.
    BaseString* edition = nullptr;
    EXPECT_TRUE(other->executeQuery("SELECT tag FROM areas"_S, &edition));
    EXPECT_STREQ(edition->utf8(), "an edition with a long name");
    // A static would otherwise hold the connection beyond the test and its temporary folder.
    other = nullptr;
}

TEST_F(TileCacheTest, StillKnowsItsTilesWhenTheFileCannotBeReadAfterAChange) {
    fill();
    TileCache cache(path);
    ASSERT_TRUE(cache.open() && cache.endTransaction());
    SQLWrapper* other = otherProgram();
    // The first rename takes away the table with the current tag, the second brings it back. After
    // either, the cache must still report what it had read before.
    for (const char* change : {"ALTER TABLE bake RENAME TO hidden", "ALTER TABLE hidden RENAME TO bake"}) {
        ASSERT_TRUE(other->executeQuery(str(change)));
        cache.followOtherPrograms();
        EXPECT_STREQ(orEmpty(cache.tag())->utf8(), "tag") << change;
        EXPECT_EQ(cache.tagTiles().numbers().size(), tileCount) << change;
    }
    // A real change of the tag must still get through.
    ASSERT_TRUE(other->executeQuery("UPDATE bake SET current_tag='next'"_S));
    cache.followOtherPrograms();
    EXPECT_STREQ(cache.tag()->utf8(), "next");
}

TEST_F(TileCacheTest, FindsTheDamageThatSQLiteTakesForAFullDisk) {
    fill();
    // The last page of a tile leads to one that doesn't exist. Whoever moves it is told of a full disk.
    constexpr std::size_t pageSize = 4096;
    std::string bytes(BaseFile::contentsAtPath(path)->view());
    // An overflow page begins with the number of the next page in four bytes, 0 for the last one,
    // and then the content. The search goes back page by page to four zeros followed by the dots
    // of a tile.
    std::size_t page = bytes.size() - pageSize;
    while (bytes.compare(page, 8, std::string("\0\0\0\0....", 8)) != 0) page -= pageSize;
    bytes.replace(page, 4, "\xFF\xFF\xFF\xFF");
    ASSERT_TRUE(BaseFile::writeStringToFile(path, str(bytes)));

    TileCache cache(path);
    ASSERT_TRUE(cache.open());
    LoggedMessages log;
    // Removing a tile frees its chain of pages, so the loop runs until it meets the broken one.
    for (uint32_t id = 1; id < tileCount && log.count("disk is full") == 0; ++id) cache.remove(id);
    ASSERT_TRUE(cache.isDamaged());
    const auto goOn = [] { return true; };
    ASSERT_TRUE(cache.rebuild({.metadata = Dict(), .checksumsFit = false, .shouldGoOn = goOn}));
    EXPECT_FALSE(cache.isDamaged());
    // Goes over all ids, so a broken chain that outlived the rebuild would show as a failed
    // removal.
    for (uint32_t id = 1; id <= tileCount; ++id) EXPECT_TRUE(cache.remove(id));
    EXPECT_TRUE(cache.commit());
}
