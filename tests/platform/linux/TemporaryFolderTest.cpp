/*
 * Checks who may use the folders that the program makes. The private temporary folder is reused as
 * long as it is closed to others, and data folders are closed to others along with the parents
 * made on the way.
 */
#include <gtest/gtest.h>

#include <cstdlib>

#include "core/io/BaseFile.h"
#include "fixtures/TemporaryFolder.h"
#include "platform/files.h"

TEST(PrivateTemporaryFolder, IsTheSameEachTimeUnlessOthersCanWriteToIt) {
    namespace fs = std::filesystem;
    const TemporaryFolder shared;
    const std::string before = fs::temp_directory_path();
    setenv("TMPDIR", shared.path().c_str(), 1);

    const std::string usual = platform::privateTemporaryFolder();
    EXPECT_EQ(fs::status(usual).permissions(), fs::perms::owner_all);
    EXPECT_EQ(platform::privateTemporaryFolder(), usual);

    // Now others could have put something into the folder, so the next call has to give a
    // different one.
    fs::permissions(usual, fs::perms::all);
    const std::string other = platform::privateTemporaryFolder();
    EXPECT_NE(other, usual);
    EXPECT_EQ(fs::status(other).permissions(), fs::perms::owner_all);
    setenv("TMPDIR", before.c_str(), 1);
}

TEST(DataFolders, AreMadeForTheirOwnerAlone) {
    const TemporaryFolder folder;
    ASSERT_TRUE(BaseFile::createDirectoryAtPath(str(folder.path("a/b")), true));
    for (const char* name : {"a", "a/b"})
        EXPECT_EQ(std::filesystem::status(folder.path(name)).permissions(), std::filesystem::perms::owner_all);
}
