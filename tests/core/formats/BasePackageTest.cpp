/*
 * Writes small packages to a temporary folder and reads their entries back through BasePackage and
 * BaseReadOnlyPackage. The tests vary where the index comes from (a database or a binary index,
 * inside the package or beside it) and expect the same contents each time. They also cover
 * parallel lookups, an empty package and packages that were cut short or altered. Each write
 * replaces the file at one path, so a test must write before it opens.
 */
#include "core/formats/BasePackage.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "core/formats/BaseReadOnlyPackage.h"
#include "core/objects/Description.h"
#include "core/sql/SQLWrapper.h"
#include "core/values/BaseMutableBuffer.h"
#include "fixtures/inParallel.h"
#include "fixtures/writePackage.h"

namespace {

// Just as long as the part of a name that lookups compare, so a longer name with the same start
// finds this entry too.
const std::string name40(40, 'n');

/// In another order than that of their paths: "b" comes before "b/..." and "b-1" in the index only.
const std::map<std::string, std::string> tiles = {
    {"a.png", "first"}, {"b/1.png", std::string(10000, 'x')}, {"b-1.png", ""}, {"c/d/e.png", "last"}, {name40, "40"},
};

class BasePackageTest : public testing::Test {
protected:
    // Returns the path, so that a call can stand directly in a constructor's argument list.
    BaseString* write(BaseDictionary* metadata, bool withBinaryIndex) {
        writePackage(package, tiles, metadata, withBinaryIndex);
        return package;
    }
    // Expects each tile, including the empty "b-1.png", which must give an empty buffer and not
    // null. "b" is merely the folder part of a path and must not be found.
    static void expectTiles(BasePackage& opened, bool useBinaryIndex) {
        for (const auto& [path, content] : tiles) {
            BaseBuffer* bytes = opened.contentsOfFile(str(path), useBinaryIndex);
            ASSERT_TRUE(bytes) << path;
            EXPECT_EQ(bytes->view(), content);
        }
        EXPECT_EQ(opened.contentsOfFile("b"_S, useBinaryIndex), nullptr);
    }

    const TemporaryFolder folder;
    const BaseAutoreleaseInstance pool;
    BaseString* const package = str(folder.path("tiles.pkg"));
};

}  // namespace

TEST_F(BasePackageTest, ReadsEntriesByEveryKindOfIndex) {
    for (const bool inMemory : {true, false}) {
        // No binary index is asked for in the file, yet lookups of both kinds must succeed.
        BasePackage both(write(Dict("human_readable_name"_S, "Alps"_S), false), false, true,
                         BasePackage::DatabaseAndBinary, inMemory);
        EXPECT_TRUE(objectsAreEqual(both.metadata()->objectForKey("human_readable_name"_S), "Alps"_S));
        expectTiles(both, true);
        expectTiles(both, false);
    }
    BasePackage binary(write(Dict("package_index_mode"_S, 1), true), false, false, BasePackage::Binary, false);
    EXPECT_TRUE(binary.indexDigest());
    expectTiles(binary, true);
    // Opens the file that was just written with a binary index, this time through a database
    // index.
    BasePackage ignoring(package, true, false, BasePackage::Database, true);
    expectTiles(ignoring, false);
    EXPECT_TRUE(ignoring.close());
    // After close a lookup answers null, even for an entry that was readable before.
    EXPECT_EQ(ignoring.contentsOfFile("a.png"_S, false), nullptr);
}

TEST_F(BasePackageTest, AnIndexMayLieBesideOrInsideThePackage) {
    // Builds an index whose single entry, "marker", covers 2 bytes from place 0. No package has an
    // entry of that name, so finding it proves that this index was used.
    const auto makeIndex = [](BaseString* path) {
        // The pool has to end with the lambda, so that the database is closed before a package
        // opens the file.
        BaseAutoreleaseInstance closesTheDatabase;
        auto* database = SQLWrapper::openWithCreationQuery(
            path, SQLMode::ReadWrite,
            "CREATE TABLE files (fileid INTEGER PRIMARY KEY, filepath TEXT, fo_pk INTEGER, fa_size INTEGER);"_S);
        database->executeQuery("INSERT INTO files (filepath,fo_pk,fa_size) VALUES ('marker',0,2);"_S);
    };
    write(Dict("package_index_mode"_S, 2), false);
    // The metadata announces an index beside the package, but none exists yet. The entries must be
    // found regardless.
    BasePackage withoutIndex(package, false, false, BasePackage::Database, true);
    expectTiles(withoutIndex, false);
    makeIndex(str(folder.path("tiles.pkg.pidx")));
    BasePackage besides(package, false, false, BasePackage::Database, true);
    EXPECT_TRUE(besides.contentsOfFile("marker"_S, false));

    BaseString* embedded = str(folder.path("index.db"));
    makeIndex(embedded);
    // The value is a BaseFile and not a path, so the index itself goes into the package.
    write(Dict("package_index_mode"_S, 1, "package_index_file"_S, make<BaseFile>(embedded)), false);
    BasePackage inside(package, false, false, BasePackage::Database, true);
    EXPECT_TRUE(inside.contentsOfFile("marker"_S, false));
    EXPECT_TRUE(inside.indexDigest());
}

TEST_F(BasePackageTest, SeveralThreadsReadOnePackage) {
    const Retained<BaseReadOnlyPackage> opened =
        BaseReadOnlyPackage::packageAtPath(write(Dict("package_index_mode"_S, 1), true));
    ASSERT_TRUE(opened);
    // Names come in byte order: "-" is 0x2D and "/" is 0x2F, which puts "b-1.png" before
    // "b/1.png".
    EXPECT_STREQ(BaseObject::toString(opened->entryNames(), describe::JSON | describe::Compact)->utf8(),
                 ("[\"a.png\",\"b-1.png\",\"b/1.png\",\"c/d/e.png\",\"" + name40 + "\"]").c_str());
    inParallel(4, [&](int) {
        for (int i = 0; i < 50; ++i)
            for (const auto& [path, content] : tiles) {
                // Each lookup gets its own pool, so the buffers of one turn do not pile up until
                // the thread ends.
                BaseAutoreleaseInstance turn;
                BaseBuffer* bytes = opened->findRecord(str(path));
                EXPECT_TRUE(bytes && bytes->view() == content) << path;
            }
    });
    EXPECT_EQ(opened->findRecord("b"_S), nullptr);
    EXPECT_TRUE(opened->findRecord(str(name40 + "more"))) << "names count up to 40 bytes";
}

TEST_F(BasePackageTest, AnEmptyPackageHasNothing) {
    writePackage(package, {}, Dict("package_index_mode"_S, 1), true);
    // A package without entries is still valid: it opens, and only the lookups answer null.
    BaseReadOnlyPackage* opened = BaseReadOnlyPackage::packageAtPath(package);
    ASSERT_TRUE(opened);
    EXPECT_EQ(opened->findRecord("a"_S), nullptr);
    EXPECT_EQ(opened->entryNames()->count(), 0u);
    EXPECT_EQ(BasePackage(package, false, false, BasePackage::Binary, true).contentsOfFile("a"_S, true), nullptr);
}

/// Whatever is cut off or changed, a reader answers null and touches no other memory.
TEST_F(BasePackageTest, DamagedPackagesAreSafe) {
    write(Dict("package_index_mode"_S, 1), true);
    const std::string whole(BaseFile::contentsAtPath(package)->view());
    // Stores the bytes as the package and looks up each tile with both readers, ignoring the
    // results, as the point is to get through at all. The returned pointer outlives the pool it
    // was made in, so callers may only test it for null.
    const auto readAll = [&](const std::string& bytes) {
        BaseAutoreleaseInstance turn;
        BaseFile::writeStringToFile(package, str(bytes));
        BasePackage opened(package, false, false, BasePackage::Binary, true);
        BaseReadOnlyPackage* shared = BaseReadOnlyPackage::packageAtPath(package);
        for (const auto& [path, content] : tiles) {
            opened.contentsOfFile(str(path), true);
            if (shared) shared->findRecord(str(path));
        }
        return shared;
    };
    EXPECT_TRUE(readAll(whole));
    // The steps grow with the length: up to 8 each length is tried, then 10 follows 8 and 19
    // follows 16. Short beginnings are thus covered closely without rewriting the file thousands
    // of times.
    for (std::size_t length = 0; length < whole.size(); length += 1 + length / 8)
        EXPECT_FALSE(readAll(whole.substr(0, length)));
    // The 10000-byte tile ensures that there are 300 bytes to go back. Results are not checked
    // here, since a package with one changed byte may still open.
    for (std::size_t i = whole.size() - 300; i < whole.size(); ++i) {
        std::string changed = whole;
        changed[i] = '\xFF';
        readAll(changed);
    }
}
