/*
 * Runs loops on small worker pools and checks that each index runs once, who runs it, and what
 * happens when bodies throw, callers stop or the pool is cancelled. Bodies count into atomics, and
 * tests wait for those counts before they interfere, so that cancelling always meets a loop in
 * progress. Where bodies can outlive the call to run, their counters sit in shared pointers
 * captured by value.
 */
#include "core/threads/ParallelFor.h"

#include <gtest/gtest.h>

#include <atomic>

#include "core/logging/BaseException.h"
#include "core/threads/BaseAsyncLambda.h"
#include "fixtures/LoggedMessages.h"
#include "fixtures/eventually.h"
#include "fixtures/inParallel.h"

namespace {

/// How often each index of a loop was run.
struct Runs {
    // The vector gets its full size at once because atomics can't be moved by later growth.
    explicit Runs(int32_t count) : times(count) {}
    void add(int32_t index) { ++times[index]; }
    // Also true for no indices, so a loop of length 0 only has to return.
    bool areAllOne() const {
        return std::all_of(times.begin(), times.end(), [](const auto& count) { return count == 1; });
    }
    std::vector<std::atomic<int>> times;
};

}  // namespace

TEST(ParallelFor, RunsEachIndexOnceForEightCallersAtATime) {
    const auto pool = makeRetained<ParallelFor>(4);
    inParallel(8, [&](int number) {
        for (const int32_t count : {0, 1, 2, 3, 100, 5000 + number}) {
            Runs runs(count);
            // The body writes to a local by reference, so run may not return before the last body
            // has ended.
            pool->run(0, count, [&](int32_t index) { runs.add(index); });
            EXPECT_TRUE(runs.areAllOne()) << count;
        }
    });
}

TEST(ParallelFor, WorksOnTheCallingThreadWhereNoWorkerCould) {
    const auto empty = makeRetained<ParallelFor>(0);
    const auto stopped = makeRetained<ParallelFor>(2);
    stopped->stopWorkers();
    const auto busy = makeRetained<ParallelFor>(2);
    const struct {
        const char* name;
        ParallelFor* pool;
        int32_t end;
    } cases[] = {{"no workers", empty, 5}, {"stopped workers", stopped, 5}, {"a single index", busy, 1}};
    for (const auto& c : cases)
        c.pool->run(0, c.end, [caller = std::this_thread::get_id(), &c](int32_t) {
            EXPECT_EQ(std::this_thread::get_id(), caller) << c.name;
        });

    // The inner loops start on workers of the same pool, so they must finish even when no other
    // worker is free: 4 outer times 10 inner indices make 40.
    std::atomic<int> inner = 0;
    busy->run(0, 4, [&](int32_t) { busy->run(0, 10, [&](int32_t) { ++inner; }); });
    EXPECT_EQ(inner, 40) << "a loop in a loop";
}

TEST(ParallelFor, LogsWhatABodyThrowsAndRunsTheOthers) {
    LoggedMessages log;
    const auto pool = makeRetained<ParallelFor>(2);
    std::atomic<int> runs = 0;
    // Three bodies throw a standard exception, a library exception and a plain int; the count
    // still reaches 10 because each is caught per index.
    pool->run(0, 10, [&](int32_t index) {
        ++runs;
        if (index == 7) throw std::runtime_error("flat");
        if (index == 8) throwException("round"_S);
        if (index == 9) throw 9;
    });
    EXPECT_EQ(runs, 10);
    EXPECT_EQ(log.count("Standard exception flat in ParallelFor at 7"), 1);
    EXPECT_EQ(log.count("Base exception in ParallelFor at 8"), 1);
    EXPECT_EQ(log.count("Exception caught from ParallelFor at 9"), 1);
}

TEST(ParallelFor, ReportsProgressAtTheFirstIndexAndAtTheEnd) {
    for (const uint32_t workers : {0u, 1u}) {
        std::vector<int32_t> reported;
        const auto pool = makeRetained<ParallelFor>(workers);
        // The interval of 1000 is too long for a report in between. The last report is the
        // exclusive end, 20, not the last index, 19.
        pool->run(
            3, 20, [](int32_t) {}, [&](int32_t index) { reported.push_back(index); }, 1000);
        EXPECT_EQ(reported, (std::vector{3, 20}));
    }
}

TEST(ParallelFor, ReturnsAtOnceWhenItIsCancelledAndWorksAgainAfterARestart) {
    const auto pool = makeRetained<ParallelFor>(2);
    for (int i = 0; i < 20; ++i) {
        const auto begun = std::make_shared<std::atomic<int>>(0);
        std::atomic<bool> hasReturned = false;
        std::thread caller([&] {
            pool->run(0, 1000, [begun](int32_t) {
                ++*begun;
                BaseThread::sleep(BaseThread::forever);
            });
            hasReturned = true;
        });
        // Both workers now sleep in a body, and the count of 2 shows that the caller takes no
        // index itself.
        ASSERT_TRUE(eventually([&] { return *begun == 2; }));
        // Odd rounds cancel the loops, even rounds stop the workers; either way run must return
        // although the bodies would sleep forever.
        i % 2 ? pool->cancelAll() : pool->stopWorkers();
        EXPECT_TRUE(eventually([&] { return hasReturned.load(); }));
        caller.join();
        // None of the other 998 indices may start after the loop was given up.
        EXPECT_EQ(*begun, 2);

        // After cancelAll the pool still has its old workers, so they are stopped before new ones
        // start; in even rounds this is a second stop, which must do no harm.
        pool->stopWorkers();
        pool->startWorkers();
        Runs runs(100);
        pool->run(0, 100, [&](int32_t index) { runs.add(index); });
        EXPECT_TRUE(runs.areAllOne());
    }
}

TEST(ParallelFor, TheWaitingCallerCanBeStopped) {
    const auto pool = makeRetained<ParallelFor>(2);
    const auto isOpen = std::make_shared<std::atomic<bool>>(false);
    const auto begun = std::make_shared<std::atomic<int>>(0);
    Retained<BaseAsyncLambda> caller = BaseAsyncLambda::runAsync([=] {
        pool->run(0, 4, [=](int32_t) {
            ++*begun;
            eventually([=] { return isOpen->load(); });
        });
    });
    ASSERT_TRUE(eventually([&] { return *begun == 2; }));
    // The gate is still closed, so the caller is stopped while it waits inside run. Opening the
    // gate then lets the workers take the two remaining indices, from 2 to 4.
    EXPECT_TRUE(caller->stopThread());
    *isOpen = true;
    EXPECT_TRUE(eventually([&] { return *begun == 4; })) << "the workers finish the loop";
}

TEST(ParallelFor, MayDieOnItsOwnWorkerAfterItWasCancelled) {
    const auto isOpen = std::make_shared<std::atomic<bool>>(false);
    const auto bodies = std::make_shared<std::atomic<int>>(0);
    {
        const auto pool = makeRetained<ParallelFor>(2);
        std::thread caller([&] {
            // The body holds its own copy of the pool pointer. Once the block ends, the copies
            // kept for the running bodies are what keeps the pool alive, so its last reference can
            // go on a worker.
            pool->run(0, 4, [=](int32_t) {
                ++*bodies;
                eventually([=] { return isOpen->load(); });
                EXPECT_GT(pool->referenceCount(), 0);
                --*bodies;
            });
        });
        ASSERT_TRUE(eventually([&] { return *bodies == 2; }));
        pool->cancelAll();
        caller.join();
    }
    *isOpen = true;
    // The count returns to 0 only if both bodies reach their last line after the test has let go
    // of the pool.
    EXPECT_TRUE(eventually([&] { return *bodies == 0; }));
}

TEST(ParallelFor, ALoopThatIsGivenUpWithItsCallerDoesNotReturn) {
    const auto pool = makeRetained<ParallelFor>(2);
    const auto begun = std::make_shared<std::atomic<int>>(0), returned = std::make_shared<std::atomic<int>>(0);
    Retained<BaseAsyncLambda> caller = BaseAsyncLambda::runAsync([=] {
        pool->run(0, 4, [=](int32_t) {
            ++*begun;
            BaseThread::sleep(BaseThread::forever);
        });
        ++*returned;
    });
    ASSERT_TRUE(eventually([&] { return *begun == 2; }));
    // The caller must be marked as stopping before the workers go. In the other order run could
    // return normally, as it does after a plain stopWorkers, and the line after it would count.
    caller->signalStop();
    pool->stopWorkers();
    caller->stopThread();
    EXPECT_EQ(*returned, 0);
}

TEST(ParallelFor, ReportsTheFirstIndexWhicheverWorkerIsFaster) {
    const auto pool = makeRetained<ParallelFor>(4);
    // Many short rounds give a later index the chance to overtake index 0.
    for (int round = 0; round < 300; ++round) {
        std::vector<int32_t> reported;
        pool->run(
            0, 8, [](int32_t) {}, [&](int32_t index) { reported.push_back(index); }, 1000);
        ASSERT_EQ(reported, (std::vector{0, 8}));

        std::atomic<int32_t> firstReported = -1;
        const auto noteFirst = [&](int32_t index) {
            int32_t none = -1;
            // Succeeds only while the value is still -1, so later reports leave the first one in
            // place.
            firstReported.compare_exchange_strong(none, index);
        };
        pool->run(
            0, 8, [](int32_t) {}, noteFirst, 0);
        ASSERT_EQ(firstReported, 0) << "without an interval";
    }
}
