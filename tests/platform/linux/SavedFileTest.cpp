/*
 * Checks what happens to a symbolic link at the place that is written to. Writing a string goes
 * through the link and keeps the permissions of the file behind it, whereas copyFile puts a plain
 * file in the link's place.
 */
#include <gtest/gtest.h>

#include "core/io/BaseFile.h"
#include "core/values/BaseMutableBuffer.h"
#include "fixtures/TemporaryFolder.h"

namespace fs = std::filesystem;

namespace {

std::string contentOf(const std::string& path) {
    BaseBuffer* content = BaseFile::contentsAtPath(str(path));
    // Tells a missing file from an empty one.
    return content ? std::string(content->view()) : "(none)";
}

}  // namespace

TEST(SavedFile, KeepsItsLinkAndItsPermissions) {
    BaseAutoreleaseInstance pool;
    const TemporaryFolder folder;
    fs::create_directories(folder.path("synced"));
    const std::string file = folder.path("synced/route.json"), link = folder.path("route.json");
    // The target is relative to the folder of the link, and only the first write creates it.
    fs::create_symlink("synced/route.json", link);
    ASSERT_TRUE(BaseFile::writeStringToFile(str(link), "first"_S)) << "what the link leads to may be missing";
    // Set between the writes, so that a second write that made a new file with the usual
    // permissions would be noticed.
    fs::permissions(file, fs::perms::owner_read | fs::perms::owner_write);
    ASSERT_TRUE(BaseFile::writeStringToFile(str(link), "second"_S));
    EXPECT_EQ(contentOf(file), "second");
    EXPECT_TRUE(fs::is_symlink(link));
    EXPECT_EQ(fs::status(file).permissions(), fs::perms::owner_read | fs::perms::owner_write);

    const std::string package = folder.path("package");
    BaseFile::writeStringToFile(str(package), "unpacked"_S);
    ASSERT_TRUE(BaseFile::copyFile(str(package), str(link)));
    EXPECT_FALSE(fs::is_symlink(link));
    EXPECT_EQ(contentOf(file), "second") << "nothing that comes from outside goes through a link";
}
