/*
 * Checks what happens to a tile database that the user may not write. The tests need root and
 * change the identity under which the thread uses files, so that the same file is refused at one
 * time and open at another. A cache may be read first and written later, may be wholly unreadable,
 * or may get a substitute in the temporary folder whose rows return to it.
 */
#include <gtest/gtest.h>
#include <sys/fsuid.h>

#include <optional>

#include "core/formats/BaseMD5.h"
#include "core/io/BaseFile.h"
#include "core/io/StoragePaths.h"
#include "core/io/writableCachePath.h"
#include "core/sql/SQLWrapper.h"
#include "core/text/Format.h"
#include "fixtures/TemporaryFolder.h"

namespace {

/// Permissions stop no administrator: while it lives, this thread uses files as somebody else.
class AsOtherUser {
public:
    // This changes the identity for file access only. The effective user stays root, which is why
    // the destructor may go back to 0.
    AsOtherUser() { setfsuid(65534); }
    ~AsOtherUser() { setfsuid(0); }
};

int32_t countOf(BaseString* path) {
    // Starts at -1, so that a failure can't be mistaken for an empty table.
    int32_t count = -1;
    SQLWrapper* database = SQLWrapper::open(path, SQLMode::ReadOnly);
    if (!database) return -1;
    database->executeQuery("SELECT count(*) FROM tiles"_S, &count);
    database->close();
    return count;
}

void addTile(BaseString* path) {
    SQLWrapper* database = SQLWrapper::openWithCreationQuery(path, SQLMode::ReadWrite, "CREATE TABLE tiles(id)"_S);
    // A failed assertion leaves only this function, and the calling test goes on.
    ASSERT_TRUE(database);
    EXPECT_TRUE(database->executeQuery("INSERT INTO tiles VALUES(1)"_S));
    database->close();
}

}  // namespace

TEST(ReadOnlyCache, IsWrittenOnceThatIsPossible) {
    if (geteuid() != 0) GTEST_SKIP() << "only an administrator can act for others";
    BaseAutoreleaseInstance pool;
    const TemporaryFolder folder;
    BaseString* path = str(folder.path("a.db"));
    addTile(path);
    // An optional lets the identity end in the middle of the test while the database stays open.
    std::optional<AsOtherUser> user(std::in_place);
    SQLWrapper* cache = SQLWrapper::open(path, SQLMode::ReadWrite);
    ASSERT_TRUE(cache);
    EXPECT_FALSE(cache->canBeWritten());
    int32_t count = 0;
    EXPECT_TRUE(cache->executeQuery("SELECT count(*) FROM tiles"_S, &count) && count == 1) << "it can be read";
    user.reset();
    EXPECT_TRUE(cache->canBeWritten() && cache->executeQuery("INSERT INTO tiles VALUES(2)"_S));
}

TEST(ReadOnlyCache, HasNoSubstituteWhileItCannotEvenBeRead) {
    if (geteuid() != 0) GTEST_SKIP() << "only an administrator can act for others";
    BaseAutoreleaseInstance pool;
    const TemporaryFolder folder;
    BaseString* path = str(folder.path("a.db"));
    addTile(path);
    // The other user can't read the content and so has nothing to copy. The original path comes
    // back, and opening it fails.
    std::filesystem::permissions(path->utf8(), std::filesystem::perms::none);
    {
        const AsOtherUser user;
        EXPECT_EQ(writableCachePath(path)->view(), path->view());
        EXPECT_FALSE(SQLWrapper::open(path, SQLMode::ReadWrite));
    }
    EXPECT_EQ(countOf(writableCachePath(path)), 1);
}

TEST(ReadOnlyCache, HasASubstituteWhoseGainsComeBack) {
    if (geteuid() != 0) GTEST_SKIP() << "only an administrator can act for others";
    namespace fs = std::filesystem;
    BaseAutoreleaseInstance pool;
    const TemporaryFolder folder, temporary;
    // The folder belongs to root, and the other user has to create the substitute in it.
    fs::permissions(temporary.path(), fs::perms::all);
    // The path for temporary files is shared by the whole process, so the usual one is kept and
    // put back at the end.
    const Retained<BaseString> usual = StoragePaths::temporaryDirectory();
    StoragePaths::setPathForKey(str(temporary.path()), "sp_path_key_temp"_S);
    BaseString *cache = str(folder.path("a.db")), *large = str(folder.path("large.db"));
    addTile(cache);
    platform::setFileTimes(cache->view(), 1'000'000'000, 1'000'000'000);
    ASSERT_TRUE(BaseFile::fileAtPath(large, BaseFile::CreateEmpty)->setLength(40 << 20));
    // This substitute lies in a folder named after the MD5 of the cache's path and has an empty
    // table. Choosing it, or bringing it back over the cache, would lose the one row.
    BaseString* ofEarlierVersion = str(temporary.path(BaseMD5::md5HexOfString(cache)->utf8() + std::string("/a.db")));
    ASSERT_TRUE(BaseFile::createDirectoryAtPath(ofEarlierVersion->stringByDeletingLastPathComponent(), true));
    SQLWrapper::openWithCreationQuery(ofEarlierVersion, SQLMode::ReadWrite, "CREATE TABLE tiles(id)"_S)->close();
    EXPECT_EQ(chooseCachePath(cache)->view(), cache->view());
    EXPECT_EQ(countOf(cache), 1) << "that one may have begun with nothing";
    {
        const AsOtherUser user;
        EXPECT_EQ(chooseCachePath(large)->view(), large->view()) << "it would take too long to copy";
        // The first run sees the 1 row copied from the cache and adds another. The second must get
        // the same substitute with 2 rows, not a fresh copy, and leaves 3.
        for (int run = 1; run <= 2; ++run) {
            BaseString* substitute = chooseCachePath(cache);
            ASSERT_NE(substitute->view(), cache->view());
            EXPECT_EQ(countOf(substitute), run);
            addTile(substitute);
        }
    }
    EXPECT_EQ(countOf(cache), 1);
    // Root can write the cache, so this call brings the gains back. The count becomes 3, the 1 old
    // row and the 2 added ones, and not 1 + 3 = 4.
    EXPECT_EQ(chooseCachePath(cache)->view(), cache->view());
    EXPECT_EQ(countOf(cache), 3);
    StoragePaths::setPathForKey(usual, "sp_path_key_temp"_S);
}
