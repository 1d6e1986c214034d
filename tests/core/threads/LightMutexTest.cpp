/*
 * Checks the lock with real threads: readers must find two counters equal that writers change
 * together, and a nested read must get through while a writer queues. The second test waits on
 * captured log messages, so it depends on their wording.
 */
#include "core/threads/LightMutex.h"

#include <gtest/gtest.h>

#include "fixtures/LoggedMessages.h"
#include "fixtures/eventually.h"
#include "fixtures/inParallel.h"

TEST(LightMutex, LetsOneWriterOrManyReadersIn) {
    LightMutex mutex;
    int a = 0, b = 0;
    inParallel(8, [&](int number) {
        for (int i = 0; i < 2000; ++i) {
            // Each thread sees 2000 consecutive sums, of which 500 divide by 4, so eight threads
            // write 4000 times.
            if ((number + i) % 4) {
                LightMutex::ReadLock lock(mutex);
                ASSERT_EQ(a, b);
            } else {
                LightMutex::WriteLock lock(mutex);
                ++a, ++b;
            }
        }
    });
    EXPECT_EQ(a, 8 * 2000 / 4);
}

TEST(LightMutex, AReaderMayReadAgainWhileAWriterWaitsAndLongWaitsAreReported) {
    LoggedMessages log;
    LightMutex read, written;
    std::thread writer, reader;
    {
        LightMutex::ReadLock reading(read);
        LightMutex::WriteLock writing(written);
        writer = std::thread([&] { LightMutex::WriteLock lock(read); });
        reader = std::thread([&] { LightMutex::ReadLock lock(written); });
        EXPECT_TRUE(
            eventually([&] { return log.count("acquire WRITE lock") == 1 && log.count("acquire READ lock") == 1; }));
        // Taken only once the writer is known to wait; a lock that held back new readers for it
        // would deadlock here.
        LightMutex::ReadLock again(read);
    }
    writer.join();
    reader.join();
    EXPECT_EQ(log.count("during > 1 s (cnt=1)"), 1);
}
