/*
 * Uses names with a colon, a final dot and a backslash, and checks that BaseFile reads, overwrites
 * and copies existing files under just these names. Only a file that is new gets a name with the
 * colon replaced.
 */
#include <gtest/gtest.h>

#include <fstream>

#include "core/io/BaseFile.h"
#include "core/values/BaseMutableBuffer.h"
#include "fixtures/TemporaryFolder.h"

namespace fs = std::filesystem;

// Other programs write names here that Windows refuses.

TEST(PlainNames, AreFoundCopiedAndWrittenUnderTheNameThatTheyHave) {
    const TemporaryFolder folder;
    const BaseAutoreleaseInstance pool;
    const fs::path club = folder.path("Aeroclub e.V."), track = club / "2026-12-27T10:15:00Z.gpx";
    fs::create_directory(club);
    std::ofstream(track) << "old";
    std::ofstream(club / "back\\slash") << "kept";
    BaseString* path = str(track.string());
    EXPECT_STREQ(BaseString::stringWithBuffer(BaseFile::contentsAtPath(path))->utf8(), "old");
    // A replaced name here would leave the old file alone and add a second one, which the count of
    // 3 below would show.
    EXPECT_TRUE(BaseFile::writeStringToFile(path, "new"_S));
    EXPECT_TRUE(BaseFile::createDirectoryAtPath(str(club.string()), true));
    EXPECT_TRUE(BaseFile::writeStringToFile(str((club / "a:b").string()), "made here"_S));
    // The colon is 0x3A and becomes U+F03A, which is 0xF000 + 0x3A.
    EXPECT_TRUE(fs::exists(club / "a\uF03Ab")) << "new names are those that every system takes";
    EXPECT_EQ(std::distance(fs::directory_iterator(folder.path()), {}), 1);
    EXPECT_EQ(std::distance(fs::directory_iterator(club), {}), 3);

    BaseString* copy = str(folder.path("copy"));
    // One entry that can't be copied makes the whole result false. Without it, the same call
    // succeeds.
    EXPECT_FALSE(BaseFile::copyDirectoryContents(str(club.string()), copy)) << "a backslash can't be copied";
    fs::remove(club / "back\\slash");
    EXPECT_TRUE(BaseFile::copyDirectoryContents(str(club.string()), copy));
    EXPECT_STREQ(BaseString::stringWithBuffer(
                     BaseFile::contentsAtPath(copy->stringByAppendingPathComponent(str(track.filename().string()))))
                     ->utf8(),
                 "new");
}
