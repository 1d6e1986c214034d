/*
 * Checks how a BaseThread starts, serves posted calls, waits, stops and ends with its object.
 * Server starts itself and serves calls, while Worker runs a body given by the test, which so
 * decides what the thread is doing when it is told to stop. The tests follow the threads through
 * atomics polled with eventually(); plain data is written before such a flag is set and read after
 * it is seen. One test lets eight threads post, start, stop and release at the same time and
 * counts the calls.
 */
#include "core/threads/BaseThread.h"

#include <gtest/gtest.h>

#include <atomic>

#include "core/logging/BaseException.h"
#include "core/threads/BaseAsyncLambda.h"
#include "core/threads/BaseThreadManager.h"
#include "fixtures/LoggedMessages.h"
#include "fixtures/eventually.h"
#include "fixtures/inParallel.h"

namespace {

/// Where an object was destroyed, and which thread object counted as the current one then.
struct Death {
    // Set last by the destructor, so that whoever sees it true may read the other two fields.
    std::atomic<bool> hasCome = false;
    std::thread::id place;
    BaseThread* currentThread = nullptr;
};

/// Serves posted calls.
class Server final : public Object<"Server">, public BaseThread {
public:
    // The thread starts in the constructor's body, when death_ is set and threadMethod() already
    // resolves to this class; from a constructor of a base class it would not.
    explicit Server(Death* death = nullptr) : death_(death) { startThread(); }
    ~Server() override {
        if (!death_) return;
        death_->place = std::this_thread::get_id();
        death_->currentThread = getCurrentThread();
        death_->hasCome = true;
    }

private:
    void threadMethod() override { serveCalls(); }
    Death* const death_;
};

/// Runs a body that a test gives it, each time that it is started.
class Worker final : public Object<"Worker">, public BaseThread {
public:
    explicit Worker(std::function<void(Worker&)> body) : body_(std::move(body)) {}

private:
    void threadMethod() override { body_(*this); }
    const std::function<void(Worker&)> body_;
};

}  // namespace

TEST(BaseThread, RunsPostedCallsInOrderAndGoesOnAfterOneThatThrows) {
    LoggedMessages log;
    auto server = makeRetained<Server>();
    std::vector<int> order;
    std::atomic<bool> isDone = false;
    server->runOnThread([&] { order.push_back(1); });
    server->runOnThread([&] { order.push_back(2), throw std::runtime_error("no fuel"); });
    server->runOnThread([&] { order.push_back(3), throwException("no wind"_S); });
    server->runOnThread([&] {
        // A call posted from within a call goes to the end of the queue. If it ran at once, 5
        // would come before 4.
        server->runOnThread([&] { order.push_back(5), isDone = true; });
        order.push_back(4);
    });
    ASSERT_TRUE(eventually([&] { return isDone.load(); }));
    EXPECT_EQ(order, (std::vector{1, 2, 3, 4, 5}));
    EXPECT_EQ(log.count("standard exception 'no fuel'"), 1);
    EXPECT_EQ(log.count("ended with a BaseException"), 1);
}

TEST(BaseThread, EndsWithItsObjectOnceNobodyElseHoldsIt) {
    Death death;
    std::thread::id ownThread;
    {
        auto server = makeRetained<Server>(&death);
        std::atomic<bool> isServed = false;
        server->runOnThread([&] { ownThread = std::this_thread::get_id(), isServed = true; });
        ASSERT_TRUE(eventually([&] { return isServed.load(); }));
    }
    // The block held the last outside reference, so the object is destroyed on its own thread,
    // some time later.
    ASSERT_TRUE(eventually([&] { return death.hasCome.load(); }));
    EXPECT_EQ(death.place, ownThread);
    EXPECT_EQ(death.currentThread, BaseThread::getCurrentThread()) << "a dying object is no thread to wait on";
}

TEST(BaseThread, StopsWhateverItWaitsFor) {
    // Each body would wait practically for good, so only the stop can end it. The last one does
    // not wait at all but asks checkCancellation(), which leaves the loop with the cancellation
    // exception that the log shows.
    const struct {
        const char* name;
        std::function<void(Worker&)> body;
    } cases[] = {
        {"a condition", [](Worker& thread) { thread.waitUntil([] { return false; }); }},
        {"a condition, for a time", [](Worker& thread) { thread.waitUntil([] { return false; }, 1e6); }},
        {"posted calls", [](Worker& thread) { thread.waitForQueuedWork(); }},
        {"time to pass", [](Worker&) { BaseThread::sleep(BaseThread::forever); }},
        {"the end of long work",
         [](Worker& thread) {
             while (thread.checkCancellation()) std::this_thread::yield();
         }},
    };
    for (const auto& c : cases) {
        LoggedMessages log;
        auto thread = makeRetained<Worker>(c.body);
        // The second round shows that a stopped thread can be started again. Nothing waits between
        // start and stop, so the stop may also come before the body has begun to wait.
        for (int times = 1; times <= 2; ++times) {
            EXPECT_TRUE(thread->startThread()) << c.name;
            EXPECT_TRUE(thread->stopThread()) << c.name;
            EXPECT_EQ(log.count("ended with a thread cancellation exception"), times) << c.name;
        }
        EXPECT_FALSE(thread->stopThread()) << "there is none any more";
    }
}

TEST(BaseThread, CallsPostedWhileItIsStoppedWaitForItsNextStart) {
    auto thread = makeRetained<Server>();
    // The stop has ended before the call is posted, so the call has to stay in the queue.
    thread->stopThread();
    std::atomic<bool> hasRun = false;
    thread->runOnThread([&] { hasRun = true; });
    EXPECT_FALSE(hasRun);
    thread->startThread();
    EXPECT_TRUE(eventually([&] { return hasRun.load(); }));
}

TEST(BaseThread, AStoppedCallLeavesTheOthersQueued) {
    auto thread = makeRetained<Server>();
    std::atomic<bool> isAsleep = false, hasRun = false;
    // This call ends only through the stop. The one behind it must neither run during the stop nor
    // be thrown away with it.
    thread->runOnThread([&] {
        isAsleep = true;
        while (thread->checkCancellation()) std::this_thread::yield();
    });
    thread->runOnThread([&] { hasRun = true; });
    ASSERT_TRUE(eventually([&] { return isAsleep.load(); }));
    thread->stopThread();
    EXPECT_FALSE(hasRun);
    thread->startThread();
    EXPECT_TRUE(eventually([&] { return hasRun.load(); }));
}

TEST(BaseThread, CanOnlyAskItselfToStop) {
    // Starts as true, so that false proves that the thread did ask itself.
    std::atomic<bool> answer = true;
    // A thread can't wait for its own end, so stopThread() returns false here and only leaves the
    // request, which makes isRunning() false and ends the loop.
    auto thread = makeRetained<Worker>([&](Worker& self) {
        while (self.isRunning()) answer = self.stopThread();
    });
    thread->startThread();
    thread->waitForState(BaseThread::Finished);
    EXPECT_FALSE(answer);
    EXPECT_TRUE(thread->stopThread());
}

TEST(BaseThread, AWaitEndsWithItsTimeOrWhenItsConditionChanges) {
    auto* shared = BaseThread::getCurrentThread();
    EXPECT_FALSE(shared->waitUntil([] { return false; }, 0.01));
    bool isOpen = false;
    // The plain bool is changed inside updateAndNotify(), which also wakes the waiter; the 30
    // seconds are only a limit for failure.
    std::thread opener([&] { shared->updateAndNotify([&] { isOpen = true; }); });
    EXPECT_TRUE(shared->waitUntil([&] { return isOpen; }, 30));
    opener.join();
}

TEST(BaseThread, LosesNoCallWhileEightThreadsStartStopAndDropThreads) {
    BaseThreadManager* manager = BaseThreadManager::sharedInstance();
    const auto threadsBefore = manager->threadCount();
    constexpr int rounds = 100;
    std::atomic<int> callsRun = 0;
    {
        auto shared = makeRetained<Server>();
        inParallel(8, [&](int number) {
            for (int i = 0; i < rounds; ++i) {
                // What a round autoreleases goes at the end of that round instead of piling up
                // over all of them.
                BaseAutoreleaseInstance pool;
                shared->runOnThread([&] { ++callsRun; });
                if (number == 0) shared->stopThread();
                if (number == 1) shared->startThread();
                const auto own = makeRetained<Server>();
                // The captured reference keeps the server alive as long as the call exists,
                // although own goes at the end of the round.
                own->runOnThread([server = own, &callsRun] { ++callsRun; });
                if (i % 2) own->stopThread();
                runAsync([&] { ++callsRun; });
            }
        });
        // The last word in the race may have been a stop, and calls still queued then would wait
        // for good. The total is 8 * 100 * 3 = 2400.
        shared->startThread();
        EXPECT_TRUE(eventually([&] { return callsRun == 8 * rounds * 3; })) << callsRun;
    }
    // Threads end a little after their objects are let go, so the count is awaited. It may even
    // fall below the start if threads of earlier tests end meanwhile.
    EXPECT_TRUE(eventually([&] { return manager->threadCount() <= threadsBefore; }));
}

TEST(BaseThreadWaits, APredicateMayAskForTheThreadsState) {
    const auto server = makeRetained<Server>();
    // If waitUntil() held a lock that the state queries also need and that can't be taken twice,
    // this would hang.
    EXPECT_TRUE(server->waitUntil([&] { return server->isStarted() && !server->isFinished(); }));
}
