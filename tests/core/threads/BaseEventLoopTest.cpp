/*
 * Checks what the main thread does in a frame, with drain() standing for one. Functions and
 * notifications are posted from another thread and wait until the test's thread, which the fixture
 * makes the main one, drains the loop. Each piece of work notes itself in order, so a test can
 * compare the sequence and see that an exception or a nested drain loses nothing. The last test
 * does the same for the objects of UpdatePool, whose update() it calls directly.
 */
#include "core/threads/BaseEventLoop.h"

#include <gtest/gtest.h>

#include <thread>

#include "core/notifications/NotificationCenter.h"
#include "core/threads/UpdatePool.h"
#include "core/threads/mainThread.h"

namespace {

/// The test's thread is the main one.
class BaseEventLoopTest : public testing::Test {
protected:
    BaseEventLoopTest() { setMainThread(); }

    /// Runs the work on another thread and waits for it.
    template <class Work>
    static void elsewhere(Work work) {
        // Once join() returns, everything is posted, so the test may look at order and drain the
        // loop without a lock.
        std::thread(work).join();
    }

    BaseEventLoop* const loop = BaseEventLoop::sharedInstance();
    const Retained<BaseArray> subscriber = makeRetained<BaseArray>();
    std::vector<std::string> order;
};

}  // namespace

TEST_F(BaseEventLoopTest, RunsFunctionsThenNotificationsOnceAFrame) {
    NotificationCenter::subscribe(subscriber.get(), "posted"_S, [&](NotificationMessage&) {
        order.push_back("notification");
        loop->runOnMainThread([&] { order.push_back("function at once"); });
        // The first drain leaves fewer than five entries at this point, so the handler posts once
        // more. In the second drain order starts with five blanks, grows to seven, and nothing is
        // posted again.
        if (order.size() < 5) NotificationCenter::notify("posted"_S, nullptr, nullptr, {}, NotifyMainThreadNextFrame);
    });
    elsewhere([&] {
        NotificationCenter::notifyOnMainThread("posted"_S);
        // The comma notes the call before it throws; the functions behind it must run all the
        // same.
        loop->runOnMainThread([&] { order.push_back("function"), throw std::runtime_error("no fuel"); });
        loop->runOnMainThread([&] { order.push_back("another"), throw BaseThread::ThreadCancelException(); });
    });
    EXPECT_TRUE(order.empty());
    loop->drain();
    EXPECT_EQ(order, (std::vector<std::string>{"function", "another", "notification", "function at once"}));
    order.clear();
    order.resize(5);
    loop->drain();
    EXPECT_EQ(order.size(), 7u) << "what the handler posted waits for the next frame";
    loop->drain();
    EXPECT_EQ(order.size(), 7u);
}

TEST_F(BaseEventLoopTest, GoesOnAfterAHandlerThatThrowsAndMayBeDrainedFromWithin) {
    NotificationCenter::subscribe(subscriber.get(), "posted"_S, [&](NotificationMessage& message) {
        order.push_back(message.data->stringForKey("text"_S)->utf8());
        // Draining from within must neither deliver "first" again nor lose "second", although each
        // call of the handler ends with an exception.
        loop->drain();
        throw std::runtime_error("no fuel");
    });
    elsewhere([] {
        for (auto* text : {"first"_S, "second"_S})
            NotificationCenter::notifyOnMainThread("posted"_S, Dict("text"_S, text));
    });
    loop->drain();
    EXPECT_EQ(order, (std::vector<std::string>{"first", "second"}));
}

TEST_F(BaseEventLoopTest, UpdatesTheObjectsOfThePoolInOrder) {
    struct Counter final : UpdatePoolObject {
        explicit Counter(std::vector<std::string>& order, const char* name) : order(order), name(name) {}
        void update() override {
            order.push_back(name);
            // The object leaves the list while update() is going through it. Even so "b" must not
            // be skipped, and the second update() finds neither of them.
            UpdatePool::sharedInstance()->objects->removeObject(this);
        }
        std::vector<std::string>& order;
        const char* name;
    };
    for (const char* name : {"a", "b"}) UpdatePool::sharedInstance()->objects->addObject(make<Counter>(order, name));
    UpdatePool::sharedInstance()->update();
    UpdatePool::sharedInstance()->update();
    EXPECT_EQ(order, (std::vector<std::string>{"a", "b"}));
}
