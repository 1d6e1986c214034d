/*
 * Checks the order, lookup, cancelling and lifetime of queued operations, and the notifications
 * that a queue sends. Several tests first add a HeldOperation, which keeps the queue's thread busy
 * until letGo(), so that others can be lined up, found or cancelled behind it without a race.
 * Results are then awaited with eventually(), through an atomic flag or the state of an operation.
 * The notification test starts and stops its queue by hand instead, and the last one adds from
 * eight threads at once.
 */
#include "core/threads/BaseOperationQueue.h"

#include <gtest/gtest.h>

#include "core/notifications/NotificationCenter.h"
#include "core/threads/mainThread.h"
#include "fixtures/eventually.h"
#include "fixtures/inParallel.h"

namespace {

/// An operation that runs until it is let go.
class HeldOperation {
public:
    // The function captures the shared pointer by value, so it can go on reading the state on the
    // queue's thread after this object is gone.
    explicit HeldOperation(BaseObject* tag = nullptr)
        : operation(makeRetained<BaseOperation>([state = state_] {
              state->hasBegun = true;
              eventually([&] { return state->mayEnd.load(); });
          })) {
        operation->tag = tag;
    }
    // Lets the operation end also when a failed ASSERT leaves the test early; otherwise it would
    // go on waiting for mayEnd.
    ~HeldOperation() { letGo(); }
    void letGo() { state_->mayEnd = true; }
    bool begins() const {
        return eventually([&] { return state_->hasBegun.load(); });
    }

private:
    struct State {
        std::atomic<bool> hasBegun = false, mayEnd = false;
    };
    // Must stand before operation, whose initializer copies it: members are initialized in the
    // order of their declaration.
    const std::shared_ptr<State> state_ = std::make_shared<State>();

public:
    const Retained<BaseOperation> operation;
};

}  // namespace

TEST(BaseOperationQueue, RunsOperationsInOrderAndGoesOnAfterOneThatThrows) {
    const auto queue = makeRetained<BaseOperationQueue>();
    HeldOperation first;
    queue->addOperation(first.operation);
    ASSERT_TRUE(first.begins());
    std::vector<int> order;
    std::atomic<bool> isDone = false;
    queue->addFunction([&] { order.push_back(2), throw std::runtime_error("no fuel"); });
    // isDone is set after the last push, so whoever sees it true may read the plain vector.
    queue->addFunction([&] { order.push_back(3), isDone = true; });
    // The true puts this operation ahead of the waiting ones: it is added last but notes its 1
    // before 2 and 3. The held operation, already running, is not overtaken.
    queue->addOperation(make<BaseOperation>([&] { order.push_back(1); }), true);
    first.letGo();
    ASSERT_TRUE(eventually([&] { return isDone.load(); }));
    EXPECT_EQ(order, (std::vector{1, 2, 3}));
}

TEST(BaseOperationQueue, FindsOperationsByTagTheRunningOneFirst) {
    const auto queue = makeRetained<BaseOperationQueue>();
    HeldOperation running(str("tile")), waiting(str("tile")), other(str("route"));
    queue->addOperation(running.operation);
    ASSERT_TRUE(running.begins());
    // It stands between the two tiles in the queue, and only its tag keeps it out of the result.
    queue->addOperation(other.operation);
    queue->addOperation(waiting.operation);
    auto* found = queue->operationsWithTag(str("tile"));
    ASSERT_EQ(found->count(), 2u);
    EXPECT_EQ(found->objectAtIndex(0), running.operation);
    EXPECT_EQ(found->objectAtIndex(1), waiting.operation);
}

TEST(BaseOperationQueue, PassesOverCancelledOperations) {
    const auto queue = makeRetained<BaseOperationQueue>();
    HeldOperation running;
    queue->addOperation(running.operation);
    ASSERT_TRUE(running.begins());

    std::atomic<bool> hasRun = false;
    const auto operation = [&] { return makeRetained<BaseOperation>([&] { hasRun = true; }); };
    const auto cancelledBefore = operation(), cancelledAfter = operation(), cancelledWithAll = operation();
    // There are three moments to cancel: before adding, while waiting, and together with all that
    // the queue holds. The latter two still become finished without having run, which is what the
    // test waits for.
    cancelledBefore->cancel();
    for (const auto& each : {cancelledBefore, cancelledAfter, cancelledWithAll}) queue->addOperation(each);
    cancelledAfter->cancel();
    queue->cancelAllOperations();
    running.letGo();
    EXPECT_TRUE(eventually([&] { return cancelledAfter->isFinished() && cancelledWithAll->isFinished(); }));
    EXPECT_FALSE(cancelledBefore->isFinished()) << "it was never in the queue";
    EXPECT_FALSE(hasRun);
}

TEST(BaseOperationQueue, IsReleasedWithoutWaitingAndCancelsWhatWasLeft) {
    HeldOperation running;
    std::atomic<bool> hasRun = false;
    const auto waiting = makeRetained<BaseOperation>([&] { hasRun = true; });
    {
        // The queue goes at the end of this block while its operation is still held. A release
        // that waited for the thread would be stuck, since letGo() comes only afterwards.
        const auto queue = makeRetained<BaseOperationQueue>();
        queue->addOperation(running.operation);
        ASSERT_TRUE(running.begins());
        queue->addOperation(waiting);
    }
    running.letGo();
    EXPECT_TRUE(eventually([&] { return waiting->isFinished(); }));
    EXPECT_TRUE(waiting->isCancelled());
    EXPECT_FALSE(hasRun);
}

TEST(BaseOperationQueue, TellsTheMainThreadWhenWorkComesAndWhenAllIsDone) {
    setMainThread();
    const auto queue = makeRetained<BaseOperationQueue>(false);
    const auto listener = makeRetained<BaseArray>();
    std::vector<std::string> heard;
    for (auto* name : {notification::queueStarted, notification::queueFinished, "allDone"_S})
        NotificationCenter::subscribe(listener.get(), name, [&](NotificationMessage& message) {
            const std::string queueName = message.data->stringForKey("queue_name"_S)->utf8();
            // Messages of other queues under the same names are left out. Until the queue has a
            // name the entry ends with the blank.
            if (message.sender() == queue) heard.push_back(message.name->utf8() + (" " + queueName));
        });
    // The number expected is the total heard so far, as heard is never cleared: two messages after
    // the first run, and three more make five. The thread starts only when all three functions are
    // queued, so that they count as one stretch of work.
    const auto runThree = [&](std::size_t expected) {
        for (int i = 0; i < 3; ++i) queue->addFunction([] {});
        queue->startThread();
        EXPECT_TRUE(runsUntil([&] { return heard.size() >= expected; }));
        queue->stopThread();
    };
    runThree(2);
    queue->setName("tiles"_S);
    queue->setCompletionNotificationName("allDone"_S);
    runThree(5);
    EXPECT_EQ(heard, (std::vector<std::string>{"kQueueOperationsStarted ", "kQueueAllOperationCompleted ",
                                               "kQueueOperationsStarted tiles", "kQueueAllOperationCompleted tiles",
                                               "allDone tiles"}));
}

TEST(BaseOperationQueue, LosesNothingThatEightThreadsAddAtOnce) {
    const auto queue = makeRetained<BaseOperationQueue>();
    int runs = 0;  // only the queue's thread counts
    constexpr int each = 200;
    inParallel(8, [&](int) {
        for (int i = 0; i < each; ++i) queue->addFunction([&] { ++runs; });
        queue->waitUntilEmpty();
    });
    // Added when all eight threads are through, it runs behind their 8 * 200 = 1600 functions. It
    // compares on the queue's thread because runs is a plain int.
    const auto last = makeRetained<BaseOperation>([&] { EXPECT_EQ(runs, 8 * each); });
    queue->addOperation(last);
    EXPECT_TRUE(eventually([&] { return last->isFinished(); }));
}
