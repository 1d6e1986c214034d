/*
 * Checks when, where and how often timers fire, and what ends them. The fixture provides an owner
 * and a shared counter; each function from countFiring() holds a reference to the counter, so the
 * number of references tells when the last timer function is gone. Calls meant for the main thread
 * collect in the event loop until a test drains it, which lets a test look at them before they
 * run. After each test the timers are cancelled, awaited and the loop is drained, in that order.
 */
#include "core/threads/BaseTimer.h"

#include <gtest/gtest.h>

#include "core/containers/BaseArray.h"
#include "core/threads/BaseEventLoop.h"
#include "core/threads/mainThread.h"
#include "fixtures/eventually.h"
#include "fixtures/inParallel.h"
#include "platform/clock.h"

namespace {

class BaseTimerTest : public testing::Test {
protected:
    BaseTimerTest() { setMainThread(); }
    /// A timer may queue one more call at the last moment, which the next test would count.
    void TearDown() override {
        BaseTimer::cancelAllTimers(owner);
        EXPECT_TRUE(timersAreGone());
        BaseEventLoop::sharedInstance()->drain();
    }

    std::function<void()> countFiring() const {
        // The function captures the pointer itself, not the fixture, and so counts in use_count()
        // for as long as it or a copy exists.
        return [firings = firings] { ++*firings; };
    }
    bool firesAgain(int times) const {
        // The count is taken when firesAgain() is called: with 2 firings before, firesAgain(5)
        // waits for 7.
        return eventually([&, before = firings->load()] { return *firings >= before + times; });
    }
    /// No timer that counts is left, so that none can fire any more.
    bool timersAreGone() const {
        // The one reference left is the fixture's own.
        return eventually([&] { return firings.use_count() == 1; });
    }
    uint32_t timerCount() const { return BaseTimer::timerCountForObject(owner); }

    static uint32_t callsForMainThread() {
        return BaseEventLoop::sharedInstance()->getOperationQueue()->operationsWithTag(nullptr)->count();
    }
    /// For what must not happen.
    static void giveItTime() { std::this_thread::sleep_for(std::chrono::milliseconds(20)); }

    const std::shared_ptr<std::atomic<int>> firings = std::make_shared<std::atomic<int>>(0);
    Retained<BaseObject> owner = makeRetained<BaseArray>();
};

}  // namespace

TEST_F(BaseTimerTest, FiresAtItsIntervalUntilItIsCancelled) {
    const double start = platform::monotonicSeconds();
    BaseTimer::startTimer(0.02, owner, countFiring(), 3);
    ASSERT_TRUE(firesAgain(5));
    // Five firings at 0.02 s can't be through before 0.1 s.
    EXPECT_GE(platform::monotonicSeconds() - start, 5 * 0.02);
    EXPECT_FALSE(BaseTimer::cancelTimer(owner, 4));
    EXPECT_FALSE(BaseTimer::cancelTimerWithNumber(owner, nullptr));
    EXPECT_TRUE(BaseTimer::cancelTimer(owner, 3));
    EXPECT_TRUE(timersAreGone());
}

TEST_F(BaseTimerTest, FiresOnceWhereItIsAskedToOrItsIntervalIsTooShort) {
    BaseTimer::startTimer(0.001, owner, countFiring(), 0, BaseTimer::OneShot);
    EXPECT_TRUE(timersAreGone());
    EXPECT_EQ(*firings, 1);
    // This timer isn't marked OneShot, but 0.4 ms is too short to repeat. If it did repeat, the 20
    // ms of giveItTime() would have room for some 50 firings.
    BaseTimer::startTimer(0.0004, owner, countFiring());
    EXPECT_TRUE(eventually([&] { return *firings == 2; }));
    giveItTime();
    EXPECT_EQ(*firings, 2);
}

TEST_F(BaseTimerTest, EndsWithItsOwner) {
    // The function has only a plain pointer to the owner, as a retained one would keep it alive.
    // Asking for its class checks that the owner still exists during each call.
    BaseTimer::startTimer(0.001, owner, [alive = owner.get(), count = countFiring()] {
        EXPECT_EQ(alive->getClass(), BaseArray::className);
        count();
    });
    ASSERT_TRUE(firesAgain(3));
    owner = nullptr;
    EXPECT_TRUE(timersAreGone());
}

TEST_F(BaseTimerTest, ATimerOfTheSameIdReplacesTheOldOneAlsoFromItsOwnFunction) {
    BaseTimer::startTimer(1000, owner, countFiring(), 1);
    const auto startAgain = [owner = owner.get(), count = countFiring()] {
        count();
        BaseTimer::startTimer(0.001, owner, count, 1);
    };
    // Replaces the timer of 1000 s, which would not fire during the test. Its single call starts a
    // repeating timer under the same id 1 while it is itself still running, so one timer is left
    // at the end.
    BaseTimer::startTimer(0.001, owner, startAgain, 1, BaseTimer::OneShot);
    EXPECT_TRUE(firesAgain(4));
    EXPECT_EQ(timerCount(), 1u);
}

TEST_F(BaseTimerTest, ASlowFunctionDelaysOnlyItsOwnTimer) {
    struct Gate {
        std::atomic<int> waiting = 0;
        std::atomic<bool> isOpen = false;
    };
    // Shared with the functions, which may still be in use when the test's body has ended.
    const auto gate = std::make_shared<Gate>();
    const auto waitAtGate = [gate] {
        ++gate->waiting;
        eventually([&] { return gate->isOpen.load(); });
    };
    // Five functions block at the gate while the sixth timer has to go on firing. A second call of
    // a blocked timer would raise waiting to 6.
    for (uint8_t id = 1; id <= 5; ++id) BaseTimer::startTimer(0.001, owner, waitAtGate, id);
    BaseTimer::startTimer(0.001, owner, countFiring());
    EXPECT_TRUE(eventually([&] { return gate->waiting == 5; }));
    EXPECT_TRUE(firesAgain(10));
    EXPECT_EQ(gate->waiting, 5) << "calls of one timer don't overlap";
    gate->isOpen = true;
}

TEST_F(BaseTimerTest, WaitsForTheMainThreadWithOneCallAtATime) {
    BaseTimer::startTimer(0.001, owner, countFiring(), 0, BaseTimer::OnMainThread | BaseTimer::AlsoNow);
    EXPECT_EQ(*firings, 1) << "the first call comes at once";
    for (int frame = 0; frame < 3; ++frame) {
        ASSERT_TRUE(eventually([] { return callsForMainThread() > 0; }));
        // In 20 ms a timer of 1 ms could queue about 20 calls. Only one may be there, as the next
        // has to wait until drain() has run it.
        giveItTime();
        EXPECT_EQ(callsForMainThread(), 1u);
        BaseEventLoop::sharedInstance()->drain();
        EXPECT_EQ(*firings, 2 + frame);
    }
}

TEST_F(BaseTimerTest, ASingleCallOnTheMainThreadRunsUnlessItIsCancelledBefore) {
    for (uint8_t id : {0, 1})
        BaseTimer::startTimer(0.001, owner, countFiring(), id, BaseTimer::OnMainThread | BaseTimer::OneShot);
    ASSERT_TRUE(eventually([] { return callsForMainThread() == 2; }));
    // Both calls are queued but have not run, so both timers still count. Cancelling one now must
    // take back its queued call as well: the drain runs one call, not two.
    EXPECT_EQ(timerCount(), 2u);
    BaseTimer::cancelTimer(owner, 1);
    BaseEventLoop::sharedInstance()->drain();
    EXPECT_EQ(*firings, 1);
    EXPECT_EQ(timerCount(), 0u);
}

TEST_F(BaseTimerTest, CallsOnTheOwnersThread) {
    class Owner final : public Object<"Owner">, public BaseThread {
    public:
        std::atomic<BaseThread*> calledOn = nullptr;

    private:
        void threadMethod() override { serveCalls(); }
    };
    const auto thread = makeRetained<Owner>();
    BaseObject::setParentThread(owner, thread);
    // The thread isn't started yet, so the immediate call is queued. When the test runs the queue
    // itself, the owner is gone and the call must do nothing.
    BaseTimer::startTimer(1000, owner, countFiring(), 0, BaseTimer::OnOwnersThread | BaseTimer::AlsoNow);
    owner = nullptr;
    thread->runQueuedFunctions();
    EXPECT_EQ(*firings, 0) << "the first call waited, and its owner died";

    thread->startThread();
    // A plain pointer, since the thread is the timer's owner here and a retained one would keep it
    // alive through its own timer.
    const auto noteThread = [thread = thread.get()] { thread->calledOn = BaseThread::getCurrentThread(); };
    BaseTimer::startTimer(0.001, thread, noteThread, 0, BaseTimer::OnOwnersThread);
    EXPECT_TRUE(eventually([&] { return thread->calledOn == thread.get(); }));
}

TEST_F(BaseTimerTest, EightThreadsStartAndCancelTimersOfOneOwner) {
    inParallel(8, [&](int number) {
        for (int i = 0; i < 200; ++i) {
            // The threads share ten ids, so they keep replacing and cancelling each other's
            // timers. As an id has one timer at a time, at most ten are left. The intervals go
            // through 0, 1 and 2 ms.
            const auto id = static_cast<uint8_t>((number + i) % 10);
            BaseTimer::startTimer(0.001 * (i % 3), owner, countFiring(), id, i % 2 ? BaseTimer::OneShot : 0);
            if (i % 5 == 0) BaseTimer::cancelTimer(owner, id);
        }
    });
    EXPECT_LE(timerCount(), 10u);
    BaseTimer::cancelAllTimers(owner);
    EXPECT_TRUE(timersAreGone());
}
