#include <gtest/gtest.h>

#include <thread>

#include "core/remote/onMainThread.h"
#include "core/text/Format.h"
#include "core/threads/mainThread.h"
#include "fixtures/eventually.h"

TEST(OnMainThread, WorkThatNoFrameTakesUpInTimeFailsAndIsNeverDone) {
    setMainThread();
    bool wasDone = false;
    std::thread([&] {
        const BaseAutoreleaseInstance pool;
        EXPECT_THROW(rpc::runAndWaitOnMainThread([&] { wasDone = true; }, 0.01), BaseException);
    }).join();
    BaseEventLoop::sharedInstance()->drain();
    EXPECT_FALSE(wasDone);
}

TEST(OnMainThread, ResultsAndExceptionsReachTheCaller) {
    setMainThread();
    const auto name = rpc::onMainThread([](int32_t number) {
        if (number < 0) throwException("negative"_S);
        return formatted("%d on the main thread: %d", number, isMainThread());
    });
    std::atomic<bool> isDone = false;
    std::thread caller([&] {
        const BaseAutoreleaseInstance pool;
        EXPECT_EQ(name(7)->view(), "7 on the main thread: 1");
        EXPECT_THROW(name(-1), BaseException);
        isDone = true;
    });
    EXPECT_TRUE(runsUntil([&] { return isDone.load(); }));
    caller.join();
}
