/*
 * Posts notifications by name and checks who is called, on which thread, and when the post counts
 * as complete. A Listener subscribes in its constructor and records what it hears; without a name
 * it merely owns the lambdas that a test subscribes for it. The completion callback gets the
 * number of subscriptions that are done, including those that failed or could not be delivered.
 * Deliveries to the main and rendering threads wait until the test runs their queues, which lets
 * it look at the state in between. Tests whose callbacks write to local variables wait for
 * completion before they return.
 */
#include "core/notifications/NotificationCenter.h"

#include <gtest/gtest.h>

#include "core/logging/BaseException.h"
#include "core/threads/BaseEventLoop.h"
#include "core/threads/BaseTimer.h"
#include "core/threads/mainThread.h"
#include "core/values/BaseNumber.h"
#include "fixtures/LoggedMessages.h"
#include "fixtures/eventually.h"
#include "fixtures/inParallel.h"

namespace {

class Listener final : public Object<"Listener"> {
public:
    explicit Listener(BaseString* name = nullptr, NotificationThread where = NotifyDefault) {
        if (name) NotificationCenter::subscribe(this, name, &Listener::hear, where);
    }
    // Reached when a subscription has no handler of its own, which is why it records into a
    // separate field.
    void receiveMessage(BaseString* name, BaseKeyPathStorageObject*, BaseObject*) override { plainMessage = name; }

    std::atomic<int> count = 0;
    std::thread::id place;
    // Retained, so that what a post brought is still there when the test looks at it later.
    Retained<BaseString> text, plainMessage;
    Retained<BaseObject> sender;

private:
    void hear(NotificationMessage& message) {
        place = std::this_thread::get_id();
        text = message.data->stringForKey("text"_S);
        sender = message.sender();
        // Counts last: a test that waits for this atomic may then read the plain fields above,
        // though another thread wrote them.
        ++count;
    }
};

}  // namespace

TEST(NotificationCenter, CallsWhoSubscribedUntilTheyUnsubscribeOrDie) {
    auto first = makeRetained<Listener>("wind"_S), second = makeRetained<Listener>("wind"_S);
    // An empty handler makes this second subscription go to receiveMessage, so it doesn't add to
    // count.
    NotificationCenter::subscribeLambda(second, "wind"_S, {});
    const auto sender = makeRetained<BaseArray>();
    NotificationCenter::notify("wind"_S, Dict("text"_S, "west"_S), sender);
    for (const auto& listener : {first, second}) {
        EXPECT_EQ(listener->count, 1);
        EXPECT_STREQ(listener->text->utf8(), "west");
        EXPECT_EQ(listener->sender, sender);
    }
    EXPECT_TRUE(objectsAreEqual(second->plainMessage, "wind"_S)) << "without a handler";

    // Destroys the first listener without unsubscribing it; the next post must not call it.
    first = nullptr;
    // A new string object with the same text, as names are matched by content and not by address.
    NotificationCenter::notify(str("wind"));
    EXPECT_EQ(second->count, 2);
    // The post had no sender, and that null replaced the one recorded before.
    EXPECT_FALSE(second->sender);
    NotificationCenter::unsubscribe(second, "wind"_S);
    NotificationCenter::notify("wind"_S);
    EXPECT_EQ(second->count, 2);
}

TEST(NotificationCenter, CallsEachOnTheThreadThatItChose) {
    setMainThread();
    class Thread final : public Object<"Thread">, public BaseThread {
    public:
        Thread() {
            // Subscribes before the thread starts; the handler then tells whether it runs on the
            // thread that this object is.
            NotificationCenter::subscribe(
                this, "gust"_S, [this](NotificationMessage&) { isOwn = getCurrentThread() == this; },
                NotifySubscriberThread);
            startThread();
        }
        std::atomic<bool> isOwn = false;

    private:
        // Runs the calls that other threads hand to this one; without it nothing would be
        // delivered here.
        void threadMethod() override { serveCalls(); }
    };
    const auto thread = makeRetained<Thread>();
    const auto atOnce = makeRetained<Listener>("gust"_S, NotifySync),
               centre = makeRetained<Listener>("gust"_S, NotifyCenterThread),
               own = makeRetained<Listener>("gust"_S, NotifyNewThread),
               main = makeRetained<Listener>("gust"_S, NotifyMainThread),
               drawing = makeRetained<Listener>("gust"_S, NotifyRenderingThread);
    std::atomic<int> total = -1;
    std::thread::id poster;
    // Posts from a thread that is neither the main nor a subscriber's thread, so that each place
    // can be told apart from the poster's.
    std::thread([&] {
        poster = std::this_thread::get_id();
        NotificationCenter::notify("gust"_S, nullptr, nullptr,
                                   [&](uint32_t count) { total = static_cast<int>(count); });
        // A synchronous handler has run by the time notify returns, even though other deliveries
        // still wait.
        EXPECT_EQ(atOnce->count, 1);
    }).join();
    EXPECT_EQ(atOnce->place, poster);
    ASSERT_TRUE(eventually([&] { return centre->count == 1 && own->count == 1 && thread->isOwn; }));
    EXPECT_NE(centre->place, own->place);
    // Must be checked before the drain below, which is what delivers to the main thread.
    EXPECT_EQ(main->count, 0);
    BaseEventLoop::sharedInstance()->drain();
    EXPECT_EQ(main->place, std::this_thread::get_id());
    // Five of the six subscriptions are done, but the rendering thread's queue hasn't run yet, and
    // completion comes once for them all.
    EXPECT_EQ(total, -1) << "one is still on its way";
    BaseThread::getRenderingThread()->runQueuedFunctions();
    EXPECT_EQ(drawing->count, 1);
    // Counts thread, atOnce, centre, own, main and drawing. Waiting also keeps total alive until
    // the callback has written to it.
    EXPECT_TRUE(eventually([&] { return total == 6; })) << total;
}

TEST(NotificationCenter, CompletesAlsoWhatIsNeverDelivered) {
    int total = -1;
    const auto complete = [&](uint32_t count) { total = static_cast<int>(count); };
    NotificationCenter::notify("nobody listens"_S, nullptr, nullptr, complete);
    // Without subscribers the completion runs before notify returns, with the count 0.
    EXPECT_EQ(total, 0);

    // A Listener is no thread, so there is none on which this subscription could be called.
    const auto withoutThread = makeRetained<Listener>("storm"_S, NotifySubscriberThread);
    const auto thrower = makeRetained<Listener>();
    NotificationCenter::subscribe(thrower.get(), "storm"_S,
                                  [](NotificationMessage&) { throwException("no shelter"_S); });
    const auto unknownPlace = makeRetained<Listener>("storm"_S, static_cast<NotificationThread>(8));
    NotificationCenter::notify("storm"_S, nullptr, nullptr, complete);
    // All three are counted: the one without a thread, the one that throws and the one with an
    // unknown place. A count that left out failures would have poster code wait for ever.
    EXPECT_EQ(total, 3);
}

TEST(NotificationCenter, WhatAHandlerThrowsReachesThePosterAfterAllWereCalled) {
    LoggedMessages log;
    const auto thrower = makeRetained<Listener>();
    NotificationCenter::subscribe(thrower.get(), "hail"_S,
                                  [](NotificationMessage&) { throwException("no shelter"_S); });
    NotificationCenter::subscribe(thrower.get(), "hail"_S,
                                  [](NotificationMessage&) { throw std::runtime_error("ice"); });
    const auto last = makeRetained<Listener>("hail"_S);
    // The standard exception reaches the poster, but only after last was called too. What
    // throwException raised is logged instead, and it doesn't keep the second handler from
    // running.
    EXPECT_THROW(NotificationCenter::notify("hail"_S), std::runtime_error);
    EXPECT_EQ(last->count, 1);
    EXPECT_GE(log.count("no shelter"), 1);
}

TEST(NotificationCenter, WhatWaitsInAQueueWhenItsSubscriptionEndsCountsAsDone) {
    setMainThread();
    const auto listener = makeRetained<Listener>();
    int heard = 0, completed = 0;
    NotificationCenter::subscribe(
        listener.get(), "thaw"_S,
        [&](NotificationMessage&) {
            ++heard;
            NotificationCenter::unsubscribe(listener, "thaw"_S);
        },
        NotifyMainThread);
    // The thread is joined before the drain, so all three posts wait in the main queue when the
    // first handler runs.
    std::thread([&] {
        for (int i = 0; i < 3; ++i)
            NotificationCenter::notify("thaw"_S, nullptr, nullptr, [&](uint32_t) { ++completed; });
    }).join();
    BaseEventLoop::sharedInstance()->drain();
    // The first delivery ends the subscription, so the other two find nobody to call, yet each
    // still reports its completion.
    EXPECT_EQ(heard, 1);
    EXPECT_EQ(completed, 3);

    // Inside a post all are called who were subscribed when it began.
    const auto last = makeRetained<Listener>();
    NotificationCenter::subscribe(listener.get(), "thaw"_S,
                                  [&](NotificationMessage&) { NotificationCenter::unsubscribe(last, "thaw"_S); });
    NotificationCenter::subscribe(last.get(), "thaw"_S, [&](NotificationMessage&) { ++heard; });
    NotificationCenter::notify("thaw"_S);
    // Up from 1: last is called although the handler of listener, subscribed before it, took it
    // off during the same post.
    EXPECT_EQ(heard, 2);
}

TEST(NotificationCenter, ASubscriptionMadeDuringAPostHearsTheNextOne) {
    const auto listener = makeRetained<Listener>();
    int late = 0;
    NotificationCenter::subscribe(listener.get(), "fog"_S, [&](NotificationMessage&) {
        // Adds another subscription with every post. The second post therefore calls the one made
        // during the first, but not the one it makes itself, and late is 1.
        NotificationCenter::subscribe(listener.get(), "fog"_S, [&](NotificationMessage&) { ++late; });
    });
    NotificationCenter::notify("fog"_S);
    EXPECT_EQ(late, 0);
    NotificationCenter::notify("fog"_S);
    EXPECT_EQ(late, 1);
}

TEST(NotificationCenter, InitialDataIsDeliveredWhenSubscribing) {
    const auto listener = makeRetained<Listener>();
    std::vector<BaseObject*> senders;
    const auto hear = [&](NotificationMessage& message) { senders.push_back(message.sender()); };
    // The last argument is delivered during the subscribe call itself, with no post needed. Its
    // sender is the subscriber, unless the key "_sender" names another.
    NotificationCenter::subscribeLambda(listener, "snow"_S, hear, NotifyDefault, Dict("depth"_S, 3));
    NotificationCenter::subscribeLambda(listener, "snow"_S, hear, NotifyDefault, Dict("_sender"_S, "radar"_S));
    // Compares addresses, which works for "radar" because equal string literals lead to the same
    // object.
    EXPECT_EQ(senders, (std::vector<BaseObject*>{listener, "radar"_S}));
}

TEST(NotificationCenter, AMethodThatNobodyHasIsAnError) {
    LoggedMessages log;
    NotificationCenter::notify("Radar::sweep()"_S);
    NotificationCenter::notify("rain"_S);
    // Both names were posted, but only the one written like a method call is reported; a plain
    // name may have no listeners. This count matches any such message, the next one the right
    // name.
    EXPECT_EQ(log.count("No object responded to method"), 1);
    EXPECT_EQ(log.count("No object responded to method 'Radar::sweep()'"), 1);
}

TEST(NotificationCenter, PostsLaterUnlessTooManyWait) {
    setMainThread();
    LoggedMessages log;
    const auto listener = makeRetained<Listener>("later"_S);
    // Earlier tests may have left posts that wait.
    ASSERT_TRUE(eventually([] { return BaseTimer::timerCountForObject(NotificationCenter::sharedInstance()) == 0; }));
    std::atomic<int> accepted = 0;
    inParallel(8, [&](int) {
        // Makes 264 attempts in all. A post that is refused returns null and adds nothing to
        // accepted.
        for (int i = 0; i < 33; ++i)
            accepted += NotificationCenter::notifyAfterDelay("later"_S, nullptr, nullptr, 0.2) != nullptr;
    });
    // May be more than 256, since a post that fires during the loops makes room for another.
    EXPECT_GE(accepted, 256);
    // Each refusal logs once: with exactly 256 accepted, that makes 8 messages.
    EXPECT_EQ(log.count("256 notifications are waiting"), 8 * 33 - accepted);
    EXPECT_TRUE(runsUntil([&] { return listener->count == accepted; }));
}

TEST(NotificationCenter, EightThreadsSubscribePostAndDie) {
    std::atomic<int> completed = 0, heard = 0;
    constexpr int rounds = 100;
    inParallel(8, [&](int number) {
        for (int i = 0; i < rounds; ++i) {
            BaseAutoreleaseInstance pool;
            const auto listener = makeRetained<Listener>();
            // Reads the subscriber through a plain pointer, so it relies on the centre keeping the
            // subscriber alive during the call. Its count stays 0, as Listener::hear isn't
            // subscribed here, so each call adds 1.
            const auto hear = [&heard, alive = listener.get()](NotificationMessage&) { heard += alive->count + 1; };
            NotificationCenter::subscribe(listener.get(), "traffic"_S, hear,
                                          number % 2 ? NotifySync : NotifyCenterThread);
            // The listener goes at the end of this turn, perhaps while other threads' posts are
            // still on their way to it.
            NotificationCenter::notify("traffic"_S, nullptr, listener, [&](uint32_t) { ++completed; });
        }
    });
    EXPECT_TRUE(eventually([&] { return completed == 8 * rounds; }));
    // The four odd threads subscribe synchronously, so each of their 100 posts reaches at least
    // its own listener before notify returns. Deliveries on the centre's thread may come after the
    // listener has died, so they aren't counted on.
    EXPECT_GE(heard, 4 * rounds) << "each synchronous listener hears itself";
}

TEST(NotificationCenter, GivesEachPostWithoutDataADictionaryOfItsOwn) {
    const auto listener = makeRetained<Listener>();
    std::vector<KeyValueSetResult> results;
    NotificationCenter::subscribeLambda(
        listener, "question"_S,
        [&](NotificationMessage& message) { results.push_back(message.data->setObjectForKey(true, "answer"_S)); },
        NotifySync);
    NotificationCenter::notify("question"_S);
    NotificationCenter::notify("question"_S);
    // With one dictionary shared between posts, the second would already hold the key and the
    // result would not be Added again.
    EXPECT_EQ(results, std::vector(2, KeyValueSetResult::Added));
}

TEST(NotificationCenter, CallsNobodyWhoseThreadHasEnded) {
    class Worker final : public Object<"Worker">, public BaseThread {
    public:
        // Ends the thread before the object goes, as threadMethod runs on this object.
        ~Worker() override { stopThread(); }
        void threadMethod() override { serveCalls(); }
    };
    const auto worker = makeRetained<Worker>();
    std::atomic<int> heard = 0;
    NotificationCenter::subscribe(
        worker.get(), "rain"_S, [&](NotificationMessage&) { ++heard; }, NotifySubscriberThread);
    // Tells whether the post completes exactly once. The callback writes to a local variable, so
    // the wait must stay inside this function.
    const auto postAndCount = [] {
        std::atomic<int> completions = 0;
        NotificationCenter::notify("rain"_S, nullptr, nullptr, [&](uint32_t) { ++completions; });
        return eventually([&] { return completions == 1; });
    };
    worker->startThread();
    EXPECT_TRUE(postAndCount());
    EXPECT_EQ(heard, 1);
    worker->stopThread();
    EXPECT_TRUE(postAndCount()) << "the post is over all the same";
    worker->startThread();
    EXPECT_TRUE(postAndCount());
    // Restarting the thread is enough to be called again, as the subscription outlasts the stop.
    // The post made in between isn't delivered late, or this would be 3.
    EXPECT_EQ(heard, 2);
}
