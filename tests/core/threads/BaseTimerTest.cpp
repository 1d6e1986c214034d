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
    ~BaseTimerTest() override {
        BaseTimer::cancelAllTimers(owner);
        EXPECT_TRUE(noCallRuns());
    }

    bool noCallRuns() const {
        return eventually([&] { return !owner || owner->referenceCount() == 1; });
    }

    bool firesAgain(int times = 1) {
        const int before = firings;
        return eventually([&] { return firings >= before + times; });
    }
    uint32_t timerCount() const { return BaseTimer::timerCountForObject(owner); }
    static void pause(double seconds) { std::this_thread::sleep_for(std::chrono::duration<double>(seconds)); }

    std::atomic<int> firings = 0;
    const std::function<void()> countFiring = [this] { ++firings; };
    Retained<BaseObject> owner = makeRetained<BaseArray>();
};

}  // namespace

TEST_F(BaseTimerTest, FiresAtItsIntervalUntilItIsCancelled) {
    const double start = platform::monotonicSeconds();
    BaseTimer::startTimer(0.02, owner, countFiring, 3);
    ASSERT_TRUE(firesAgain(5));
    EXPECT_GE(platform::monotonicSeconds() - start, 5 * 0.02);
    EXPECT_FALSE(BaseTimer::cancelTimer(owner, 4));
    EXPECT_TRUE(BaseTimer::cancelTimer(owner, 3));
    EXPECT_FALSE(BaseTimer::cancelTimerWithNumber(owner, nullptr));
    pause(0.03);  // for a firing that had begun
    const int last = firings;
    pause(0.06);
    EXPECT_EQ(firings, last);
}

TEST_F(BaseTimerTest, FiresOnceWhereItIsAskedToOrItsIntervalIsTooShort) {
    BaseTimer::startTimer(0.001, owner, countFiring, 0, BaseTimer::OneShot);
    EXPECT_TRUE(eventually([&] { return timerCount() == 0; }));
    EXPECT_EQ(firings, 1);
    BaseTimer::startTimer(0.0004, owner, countFiring);
    ASSERT_TRUE(firesAgain());
    pause(0.02);
    EXPECT_EQ(firings, 2);
}

TEST_F(BaseTimerTest, EndsWithItsOwner) {
    BaseTimer::startTimer(0.001, owner, [this, alive = owner.get()] {
        EXPECT_EQ(alive->getClass(), BaseArray::className);
        ++firings;
    });
    ASSERT_TRUE(firesAgain(3));
    owner = nullptr;
    pause(0.01);
    const int last = firings;
    pause(0.02);
    EXPECT_EQ(firings, last);
}

TEST_F(BaseTimerTest, ATimerOfTheSameIdReplacesTheOldOneAlsoFromItsOwnFunction) {
    BaseTimer::startTimer(
        0.005, owner, [] { ADD_FAILURE() << "it was replaced"; }, 1);
    BaseTimer::startTimer(
        0.005, owner,
        [this] {
            ++firings;
            BaseTimer::startTimer(0.005, owner, countFiring, 1);
        },
        1, BaseTimer::OneShot);
    EXPECT_TRUE(firesAgain(4));
    EXPECT_EQ(timerCount(), 1u);
}

TEST_F(BaseTimerTest, ASlowFunctionDelaysOnlyItsOwnTimer) {
    std::atomic<bool> mayEnd = false;
    std::atomic<int> slowOnes = 0;
    for (uint8_t id = 1; id <= 5; ++id)
        BaseTimer::startTimer(
            0.001, owner,
            [&] {
                ++slowOnes;
                eventually([&] { return mayEnd.load(); });
            },
            id);
    BaseTimer::startTimer(0.001, owner, countFiring);
    EXPECT_TRUE(eventually([&] { return slowOnes == 5; }));
    EXPECT_TRUE(firesAgain(10));
    EXPECT_EQ(slowOnes, 5) << "calls of one timer don't overlap";
    BaseTimer::cancelAllTimers(owner);
    mayEnd = true;
    EXPECT_TRUE(noCallRuns());
}

TEST_F(BaseTimerTest, WaitsForTheMainThreadWithOneCallAtATime) {
    BaseTimer::startTimer(0.001, owner, countFiring, 0, BaseTimer::OnMainThread | BaseTimer::AlsoNow);
    EXPECT_EQ(firings, 1) << "the first call comes at once";
    pause(0.02);
    EXPECT_EQ(firings, 1);
    BaseEventLoop::sharedInstance()->drain();
    EXPECT_EQ(firings, 2);
    EXPECT_TRUE(eventually([&] {
        BaseEventLoop::sharedInstance()->drain();
        return firings >= 4;
    }));
}

TEST_F(BaseTimerTest, ASingleCallOnTheMainThreadRunsUnlessItIsCancelledBefore) {
    BaseTimer::startTimer(0.001, owner, countFiring, 0, BaseTimer::OnMainThread | BaseTimer::OneShot);
    BaseTimer::startTimer(0.001, owner, countFiring, 1, BaseTimer::OnMainThread | BaseTimer::OneShot);
    pause(0.02);
    EXPECT_EQ(timerCount(), 2u);
    BaseTimer::cancelTimer(owner, 1);
    BaseEventLoop::sharedInstance()->drain();
    EXPECT_EQ(firings, 1);
    EXPECT_EQ(timerCount(), 0u);
}

TEST_F(BaseTimerTest, CallsOnTheOwnersThread) {
    class Owner final : public Object<"Owner">, public BaseThread {
        void threadMethod() override { serveCalls(); }
    };
    const auto thread = makeRetained<Owner>();
    thread->startThread();
    std::atomic<BaseThread*> calledOn = nullptr;
    BaseTimer::startTimer(
        0.001, thread, [&] { calledOn = BaseThread::getCurrentThread(); }, 0, BaseTimer::OnOwnersThread);
    EXPECT_TRUE(eventually([&] { return calledOn == thread.get(); }));
    thread->stopThread();
}

TEST_F(BaseTimerTest, EightThreadsStartAndCancelTimersOfOneOwner) {
    inParallel(8, [&](int number) {
        for (int i = 0; i < 200; ++i) {
            const auto id = static_cast<uint8_t>((number + i) % 10);
            BaseTimer::startTimer(0.001 * (i % 3), owner, countFiring, id, i % 2 ? BaseTimer::OneShot : 0);
            if (i % 5 == 0) BaseTimer::cancelTimer(owner, id);
        }
    });
    EXPECT_LE(timerCount(), 10u);
    BaseTimer::cancelAllTimers(owner);
    EXPECT_EQ(timerCount(), 0u);
}
