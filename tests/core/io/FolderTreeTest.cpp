#include <gtest/gtest.h>

#include "core/io/DirectoryStructureEnumerator.h"
#include "core/values/BaseMutableBuffer.h"
#include "fixtures/TemporaryFolder.h"

namespace {

using Walk = DirectoryStructureEnumerator;

class FolderTree : public testing::Test {
protected:
    BaseString* path(std::string_view name) { return str(folder.path(name)); }
    void addFile(std::string_view name) {
        BaseFile::createDirectoryAtPath(path(name)->stringByDeletingLastPathComponent(), true);
        ASSERT_TRUE(BaseFile::writeStringToFile(path(name), str(name)));
    }
    /// False where the system lets nobody make links.
    bool addLink(std::string_view name, std::string_view target) {
        std::error_code error;
        std::filesystem::create_directory_symlink(platform::filePath(folder.path(target)),
                                                  platform::filePath(folder.path(name)), error);
        return !error;
    }
    /// What a walk delivers, relative to its root.
    std::string walked(std::string_view root, uint32_t skip = Walk::SkipDots, BaseString* pattern = nullptr) {
        std::string found;
        for (Walk walk(path(root), skip, pattern); BaseFile* entry = walk.current(); walk.next())
            found +=
                (found.empty() ? "" : " ") + std::string(entry->getPath()->view().substr(path(root)->length() + 1));
        return found;
    }

    BaseAutoreleaseInstance pool;
    const TemporaryFolder folder;
};

}  // namespace

TEST_F(FolderTree, WalksDeliverFoldersBeforeTheirContentsAndSkipWhatTheyAreTold) {
    for (const char* name : {"a/x", "a/b/y:z", "a/b/.hidden", "a/.git/config", "a/c/d.json"}) addFile(name);
    EXPECT_EQ(walked("a"), ".git .git/config b b/.hidden b/y:z c c/d.json x");
    EXPECT_EQ(walked("a", Walk::SkipFolders | Walk::SkipHidden), "b/y:z c/d.json x");
    EXPECT_EQ(walked("a", Walk::SkipFiles | Walk::SkipHidden), "b c");
    EXPECT_EQ(walked("a", Walk::SkipDots, ".*\\.json"_S), "c/d.json");
    EXPECT_EQ(walked("a/x"), "");
}

TEST_F(FolderTree, CopiesAreCompleteAndNeverGoIntoTheirSource) {
    for (const char* name : {"a/x", "a/b/y"}) addFile(name);
    EXPECT_TRUE(BaseFile::copyFile(path("a"), path("new/copy")));
    EXPECT_EQ(walked("new/copy"), "b b/y x");
    EXPECT_EQ(BaseFile::contentsAtPath(path("new/copy/b/y"))->view(), "a/b/y");

    EXPECT_FALSE(BaseFile::copyDirectoryContents(path("a"), path("a/b/copy")));
    EXPECT_FALSE(BaseFile::movePath(path("a"), path("a/b/moved")));
    EXPECT_FALSE(BaseFile::copyDirectoryContents(path("a"), path("a/x"))) << "a file has the name";
    EXPECT_EQ(walked("a"), "b b/y x");
}

TEST_F(FolderTree, MovesMergeIntoWhatIsThere) {
    for (const char* name : {"a/x", "a/b/y", "into/b/z", "into/x"}) addFile(name);
    EXPECT_TRUE(BaseFile::moveDirectoryContents(path("a"), path("into")));
    EXPECT_EQ(walked("a"), "");
    EXPECT_EQ(walked("into"), "b b/y b/z x");
    EXPECT_EQ(BaseFile::contentsAtPath(path("into/x"))->view(), "a/x");
}

TEST_F(FolderTree, DeletingStopsAtLinksAndWalkingNeverGoesInCircles) {
    for (const char* name : {"kept/file", "a/b/y"}) addFile(name);
    if (!addLink("a/b/toKept", "kept")) GTEST_SKIP() << "no links here";
    addLink("a/b/toA", "a");
    addLink("a/toNothing", "missing");
    EXPECT_EQ(walked("a", Walk::SkipDots | Walk::SkipOthers), "b b/toA b/toKept b/toKept/file b/y");
    EXPECT_TRUE(BaseFile::deleteFile(path("a/b/toKept"), BaseFile::WithContents));
    addLink("a/b/toKept", "kept");
    EXPECT_TRUE(BaseFile::deleteDirectoryContents(path("a")));
    EXPECT_EQ(walked("a"), "");
    EXPECT_EQ(walked("kept"), "file");
}
