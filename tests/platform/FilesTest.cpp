/*
 * Tests the file layer on real files in temporary folders: names, open modes, replacing, status,
 * memory maps and locks. Two helpers write and read whole files through the layer itself, so most
 * checks compare content before and after an operation. Failures are expected as a false or null
 * result, in some cases with errno.
 */
#include "platform/files.h"

#include <gtest/gtest.h>

#include <cerrno>

#include "fixtures/TemporaryFolder.h"
#include "fixtures/inParallel.h"
#include "platform/data_root.h"
#include "platform/file_lock.h"
#include "platform/memory_map.h"

namespace {

using platform::FileKind;

// An ASSERT returns from this helper only, so a test goes on after a failed write and shows it in
// its later checks.
void write(const std::string& path, std::string_view text) {
    std::FILE* file = platform::openFile(path, "wb");
    ASSERT_TRUE(file) << path;
    std::fwrite(text.data(), 1, text.size(), file);
    std::fclose(file);
}

// Returns at most 100 bytes. A missing file gives a text of its own, which keeps it apart from an
// empty one.
std::string read(const std::string& path) {
    std::FILE* file = platform::openFile(path, "rb");
    if (!file) return "(missing)";
    char text[100];
    const size_t length = std::fread(text, 1, sizeof text, file);
    std::fclose(file);
    return {text, length};
}

}  // namespace

TEST(PlatformFiles, AnyNameAndEveryByteSurvives) {
    const TemporaryFolder folder;
    const std::string path = folder.path("Zürich 飛行機.txt");
    // Line ends and the byte 0x1A are what a text mode would change or take for the end on
    // Windows. The literal is split because the c would otherwise be read as part of the hex
    // escape.
    write(path,
          "a\r\nb\n\x1a"
          "c");
    EXPECT_EQ(read(path),
              "a\r\nb\n\x1a"
              "c");
    EXPECT_TRUE(std::filesystem::exists(platform::filePath(path)));
    EXPECT_EQ(platform::utf8Path(platform::filePath(path)), path);

    // The x asks for a new file, so an existing one is refused and not emptied.
    EXPECT_FALSE(platform::openFile(path, "wbx"));
    EXPECT_EQ(errno, EEXIST);
    EXPECT_FALSE(platform::openFile(folder.path("none"), "rb"));
    EXPECT_EQ(errno, ENOENT);
}

TEST(PlatformFiles, OffsetsReachBeyondFourGigabytes) {
    const TemporaryFolder folder;
    std::FILE* file = platform::openFile(folder.path("large"), "wb+");
    ASSERT_TRUE(file);
    // 5'000'000'000 does not fit into 32 bits, and a long has no more than that on Windows.
    // Seeking alone writes nothing, so the test needs no such space.
    EXPECT_TRUE(platform::seekFile(file, 5'000'000'000, SEEK_SET));
    EXPECT_EQ(platform::fileOffset(file), 5'000'000'000);
    std::fclose(file);
}

TEST(PlatformFiles, ReplacingLeavesTheNewContentUnderTheOldName) {
    const TemporaryFolder folder;
    const std::string old = folder.path("settings"), next = folder.path(".settings.temp");
    write(old, "old");
    write(next, "new");
    EXPECT_TRUE(platform::replaceFile(next, old));
    EXPECT_EQ(read(old), "new");
    EXPECT_EQ(platform::fileStatus(next).kind, FileKind::Missing);

    // The source was moved away by the first call; a replacement that fails has to leave the old
    // content in place.
    EXPECT_FALSE(platform::replaceFile(next, old));
    EXPECT_EQ(read(old), "new");
}

TEST(PlatformFiles, AnOpenFileCanBeReplacedAndDeleted) {
    const TemporaryFolder folder;
    const std::string old = folder.path("map"), next = folder.path("next");
    write(old, "old");
    write(next, "new");
    std::FILE* reader = platform::openFile(old, "rb");
    EXPECT_TRUE(platform::replaceFile(next, old));
    EXPECT_EQ(read(old), "new");
    // The reader keeps the old file while the name already leads to the new one, so a map can be
    // exchanged while it is being read.
    EXPECT_EQ(std::fgetc(reader), 'o') << "who has it open keeps what was there";
    std::FILE* other = platform::openFile(old, "rb");
    EXPECT_TRUE(platform::removeEntry(old));
    for (std::FILE* file : {reader, other}) std::fclose(file);
    EXPECT_EQ(platform::fileStatus(old).kind, FileKind::Missing);
}

TEST(PlatformFiles, StatusTellsKindSizeAndTimes) {
    const TemporaryFolder folder;
    const std::string path = folder.path("file");
    write(path, "1234");
    // Access and modification get different values, so that mixing them up would be noticed.
    EXPECT_TRUE(platform::setFileTimes(path, 1'000'000'000, 1'100'000'001));

    const auto status = platform::fileStatus(path);
    EXPECT_EQ(status.kind, FileKind::Regular);
    EXPECT_EQ(status.size, 4);
    EXPECT_EQ(status.accessed, 1'000'000'000);
    EXPECT_EQ(status.modified, 1'100'000'001);
    EXPECT_GT(status.created, 1'000'000'000);

    EXPECT_EQ(platform::fileStatus(folder.path()).kind, FileKind::Folder);
    EXPECT_EQ(platform::fileStatus(folder.path("none")).kind, FileKind::Missing);
    EXPECT_EQ(errno, ENOENT);
}

TEST(PlatformFiles, ADotNameCanBeHidden) {
    const TemporaryFolder folder;
    write(folder.path(".hidden"), "");
    write(folder.path("a.visible"), "");
    EXPECT_TRUE(platform::hideFile(folder.path(".hidden")));
    EXPECT_TRUE(platform::isHidden(folder.path(".hidden")));
    EXPECT_FALSE(platform::isHidden(folder.path("a.visible")));
}

TEST(PlatformMemoryMap, ShowsAndChangesTheFile) {
    const TemporaryFolder folder;
    const std::string path = folder.path("pixels");
    write(path, "abc");
    {
        const platform::MemoryMap map(path, platform::MemoryMap::ReadWrite);
        ASSERT_TRUE(map.bytes);
        EXPECT_EQ(map.length, 3U);
        map.bytes[1] = 'X';
    }
    EXPECT_EQ(read(path), "aXc");
    EXPECT_EQ(platform::MemoryMap(path, platform::MemoryMap::ReadOnly).bytes[2], 'c');

    write(path, "");
    // An empty file has nothing to map and gives null, just like a missing one.
    EXPECT_FALSE(platform::MemoryMap(path, platform::MemoryMap::ReadOnly).bytes);
    EXPECT_FALSE(platform::MemoryMap(folder.path("none"), platform::MemoryMap::ReadOnly).bytes);
}

TEST(DataRoot, IsAFullPathBelowTheUsersData) {
    const std::string root = platform::dataRoot();
    EXPECT_TRUE(root.ends_with("/Orbelk/Vendramix")) << root;
    EXPECT_TRUE(platform::filePath(root).is_absolute()) << root;
    EXPECT_EQ(root.find('\\'), root.npos) << root;
}

TEST(FileLock, IsHeldByOneAtATime) {
    const TemporaryFolder folder;
    const std::string counter = folder.path("counter");
    write(counter, "0");
    // Each round reads, adds one and writes back; without the lock two threads could read the same
    // number and lose a step. Four threads with 25 rounds make 100.
    inParallel(4, [&](int) {
        for (int i = 0; i < 25; ++i) {
            const platform::FileLock lock(folder.path("lock"));
            write(counter, std::to_string(std::stoi(read(counter)) + 1));
        }
    });
    EXPECT_EQ(read(counter), "100");
    // A lock that cannot be had does not stop the program: neither a missing folder nor, after the
    // 0.05 given here, a lock held by another object keeps the constructor from returning.
    const platform::FileLock nowhere(folder.path("no/such/folder"));
    const platform::FileLock held(folder.path("lock")), afterAWhile(folder.path("lock"), 0.05);
}
