/*
 * Checks what a process knows of its own files and threads, and that thread_local objects are
 * destroyed intact when their thread ends.
 */
#include "platform/process.h"

#include <gtest/gtest.h>

#include <thread>

#include "platform/files.h"

TEST(Process, KnowsItsFilesAndThreads) {
    EXPECT_EQ(platform::fileStatus(platform::executablePath()).kind, platform::FileKind::Regular);
    EXPECT_EQ(platform::libraryPath(), platform::executablePath());  // the engine is linked into the tests

    uint32_t other = 0;
    std::thread([&] { other = platform::threadNumber(); }).join();
    EXPECT_EQ(platform::threadNumber(), platform::threadNumber());
    EXPECT_NE(platform::threadNumber(), other);
    EXPECT_FALSE(platform::otherThreadsAreGone());
}

TEST(Process, ObjectsOfAThreadAreWholeWhenItEnds) {
    // The text is too long for the string's inner buffer and lives on the heap, so the copy made
    // in the destructor shows that this memory was still valid.
    struct Farewell {
        std::string text = "a text that is too long for the object itself";
        std::string* heard = nullptr;
        ~Farewell() { *heard = text; }
    };
    std::string heard;
    std::thread([&] {
        thread_local Farewell farewell;
        farewell.heard = &heard;
    }).join();
    EXPECT_EQ(heard, "a text that is too long for the object itself");
}
