#include "core/io/dataFolders.h"

#include <gtest/gtest.h>

#include "core/containers/BaseDictionary.h"
#include "core/formats/BaseMD5.h"
#include "core/io/BaseFile.h"
#include "core/values/BaseDate.h"
#include "core/values/BaseMutableBuffer.h"
#include "fixtures/TemporaryFolder.h"

namespace {

std::string joined(BaseArray* names) { return BaseString::componentsJoinedByString(names, " "_S)->utf8(); }

/// Makes a folder of the test's own the root, and forgets it again.
class StoragePathsTest : public testing::Test {
protected:
    StoragePathsTest() { StoragePaths::setRootDirectory(str(folder.path("root"))); }
    ~StoragePathsTest() override {
        StoragePaths::setRootDirectory(previousRoot);
        StoragePaths::setPathForKey(nullptr, "notes"_S);
    }
    BaseString* addFile(std::string_view name) {
        BaseString* path = str(folder.path(name));
        BaseFile::createDirectoryAtPath(path->stringByDeletingLastPathComponent(), true);
        EXPECT_TRUE(BaseFile::writeStringToFile(path, str(name)));
        return path;
    }

    BaseAutoreleaseInstance pool;
    const Retained<BaseString> previousRoot = StoragePaths::existingPathForKey("root_dir"_S);
    const TemporaryFolder folder;
};

/// For tests that damage copies of resources, which other processes would use. They spell names as nobody else does,
/// since a copy is remembered by its name.
class OwnTemporaryFolder {
public:
    explicit OwnTemporaryFolder(const std::string& path) {
        StoragePaths::setPathForKey(str(path), "sp_path_key_temp"_S);
    }
    ~OwnTemporaryFolder() { StoragePaths::setPathForKey(before, "sp_path_key_temp"_S); }

private:
    const Retained<BaseString> before = StoragePaths::temporaryDirectory();
};

}  // namespace

TEST_F(StoragePathsTest, AKeyIsAFolderInTheRootUnlessItIsSet) {
    BaseString* notes = StoragePaths::getPathForKey("notes"_S);
    EXPECT_EQ(notes->view(), folder.path("root/notes"));
    EXPECT_TRUE(make<BaseFile>(notes)->isDirectory());

    StoragePaths::setPathForKey(str(folder.path("elsewhere")), "notes"_S);
    EXPECT_EQ(StoragePaths::getPathForKey("notes"_S)->view(), folder.path("elsewhere"));
    EXPECT_TRUE(BaseFile::fileExistsAtPath(str(folder.path("elsewhere"))));
    StoragePaths::setPathForKey(str(folder.path("library.dll")), "notes"_S);
    EXPECT_FALSE(BaseFile::fileExistsAtPath(str(folder.path("library.dll"))));

    for (const char* hostile : {"..", "../outside", "..\\outside"})
        EXPECT_STREQ(StoragePaths::getPathForKey(str(hostile))->utf8(), "") << hostile;
    EXPECT_FALSE(BaseFile::fileExistsAtPath(str(folder.path("outside"))));
}

TEST_F(StoragePathsTest, WithoutRootAKeyStaysEmptyUntilItIsSet) {
    StoragePaths::setRootDirectory(nullptr);
    EXPECT_STREQ(StoragePaths::getPathForKey("notes"_S)->utf8(), "");
    StoragePaths::setRootDirectory(str(folder.path("root")));
    EXPECT_STREQ(StoragePaths::getPathForKey("notes"_S)->utf8(), "");
}

TEST_F(StoragePathsTest, ListsFilesByExtensionAndFoldersByName) {
    for (const char* name : {"list/a.db", "list/b.DB", "list/c.txt", "list/cachedir/x", "list/.git/x"}) addFile(name);
    BaseString* list = str(folder.path("list"));
    BaseArray* extensions = Array("DB"_S);
    EXPECT_EQ(joined(StoragePaths::listFilesWithExtensions(list, extensions, {})), "b.DB");
    EXPECT_EQ(joined(StoragePaths::listFilesWithExtensions(list, extensions, {.lowerCase = true})), "a.db b.DB");
    EXPECT_EQ(joined(extensions), "db");
    EXPECT_EQ(joined(StoragePaths::listFilesWithExtension(list, "txt"_S, {.fullPaths = true})),
              folder.path("list/c.txt"));
    EXPECT_EQ(joined(StoragePaths::listFilesWithExtensions(list, nullptr, {})), "a.db b.DB c.txt cachedir");

    make<BaseFile>(str(folder.path("list/c.txt")))
        ->setFileDatesFromAttributes(Dict("fa_adate"_S, make<BaseDate>(1.0), "fa_mdate"_S, make<BaseDate>(1.0)));
    EXPECT_TRUE(
        joined(StoragePaths::listFilesWithExtensions(list, nullptr, {.sortByAccessDate = true})).starts_with("c.txt"));

    EXPECT_EQ(joined(StoragePaths::listDirectoriesInFolder(list, false)), "cachedir");
    EXPECT_EQ(StoragePaths::listDirectoriesInFolder(str(folder.path("missing")), false), nullptr);
}

TEST_F(StoragePathsTest, TheMapsDataHasItsFolders) {
    StoragePaths::setPathForKey(nullptr, "vsk_sp_path_key_waypoints"_S);  // where an earlier map had it
    addFile("root/vsk_sp_path_key_waypoints/a.vtdb");
    addFile("root/vsk_sp_path_key_waypoints/a.txt");
    EXPECT_EQ(joined(waypointDatabaseFiles()), folder.path("root/vsk_sp_path_key_waypoints/a.vtdb"));
    StoragePaths::setPathForKey(nullptr, "vsk_sp_path_key_waypoints"_S);
}

TEST_F(StoragePathsTest, TreesAreListedByRelativePath) {
    for (const char* name : {"root/notes/s/f", "root/notes/g", "root/notes/.h"}) addFile(name);
    auto* files = StoragePaths::listRelativeTreeFiles("notes"_S);
    EXPECT_EQ(files->count(), 2u);
    EXPECT_EQ(files->dictionaryForKey("s/f"_S)->intForKey("fa_size"_S), 14);
}

TEST_F(StoragePathsTest, APlantedCopyOfAResourceIsNotHandedOut) {
    const OwnTemporaryFolder temporary(folder.path("temporary"));
    BaseBuffer* content = StoragePaths::bufferFromResources("wmm.COF"_S);
    BaseString* planted =
        formatted("%S%P_%S.COF", StoragePaths::temporaryDirectory(), "wmm", BaseMD5::md5HexOfBuffer(content));
    BaseFile::writeStringToFile(planted, str(std::string(content->length(), 'x')));
    EXPECT_STREQ(StoragePaths::filePathFromResources("wmm.COF"_S)->utf8(), planted->utf8());
    EXPECT_EQ(BaseFile::contentsAtPath(planted)->view(), content->view());
}

TEST_F(StoragePathsTest, ResourcesOfTheLibraryBecomeFilesThatAreRepaired) {
    const OwnTemporaryFolder temporary(folder.path("temporary"));
    const auto embedded = StoragePaths::findResourceInsideFile("csscolors.lua"_S);
    ASSERT_GT(embedded.size(), 0u);
    for (const char* damage : {"", "short", "missing"}) {
        BaseString* path = StoragePaths::filePathFromResources("CSScolors.lua"_S);
        ASSERT_NE(path, nullptr);
        EXPECT_EQ(BaseFile::contentsAtPath(path)->length(), embedded.size()) << damage;
        BaseFile::writeStringToFile(path, str(damage));
        if (std::string_view(damage) == "missing") BaseFile::deleteFile(path);
    }
    EXPECT_EQ(StoragePaths::bufferFromResources("CssColors.lua"_S)->length(), embedded.size());
    EXPECT_EQ(StoragePaths::filePathFromResources("no such resource.png"_S), nullptr);
    EXPECT_EQ(StoragePaths::bufferFromResources(nullptr), nullptr);
}

TEST_F(StoragePathsTest, TheArchiveBehindTheProgramIsAskedFirst) {
    EXPECT_EQ(StoragePaths::bufferFromResources("archived.txt"_S)->view(), "This text travels behind the program.\n");
    EXPECT_EQ(BaseFile::contentsAtPath(StoragePaths::filePathFromResources("archived.txt"_S))->length(), 38u);
}

TEST_F(StoragePathsTest, AFolderOfResourcesIsAskedLast) {
    addFile("resources/extra.txt");
    StoragePaths::setPathForKey(str(folder.path("resources")), "sp_path_key_resources_folder"_S);
    EXPECT_EQ(StoragePaths::bufferFromResources("extra.txt"_S)->view(), "resources/extra.txt");
    StoragePaths::setPathForKey(nullptr, "sp_path_key_resources_folder"_S);
}
