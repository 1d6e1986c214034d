/*
 * Checks that the program recovers once memory is to be had again. The map test takes a picture,
 * flies about while requests fail, and then expects the same picture. There the test's own thread
 * is spared and the other threads suffer. The later tests turn this round: withoutMemory runs one
 * piece of work on a new thread while the caller, which is spared, holds the RefusedMemory.
 */
#include "fixtures/RefusedMemory.h"

#include <gtest/gtest.h>

#include <barrier>

#include "core/threads/logExceptions.h"
#include "fixtures/MapOfTheSampleWorld.h"
#include "vectordata/contentSettings.h"
#include "vectordata/tileclient/VDCacheAreasSettings.h"

namespace {

class MapWithoutMemory : public MapOfTheSampleWorld {
protected:
    static constexpr BaseGeoPoint elsewhere[] = {{7.4, 46.9}, {8.9, 46.0}, {11.4, 47.3}, {13.0, 47.8}};

    /// Looks at many places from many heights.
    void flyAbout() {
        for (int stop = 0; stop < 40; ++stop) {
            const BaseAutoreleaseInstance pool;
            watchdog.note("at stop " + std::to_string(stop));
            // There are 4 places and 7 distances, from 10,000 to 640,000. As 4 and 7 share no
            // factor, the 40 stops meet all 28 pairs.
            camera()->setLocation(elsewhere[stop % std::size(elsewhere)]);
            camera()->setDistance(10'000 << stop % 7);
            settings.set(setting::airspacesUpTo, 10'000 + stop);
            framesFor(0.1);
        }
    }
    bool doAllSourcesAnswer() {
        // Shared with the callback, which may still be called after the wait has ended and this
        // method has returned.
        const auto isHeard = std::make_shared<std::atomic<bool>>(false);
        NotificationCenter::notify(notification::userAreasChanged, nullptr, nullptr,
                                   [isHeard](uint32_t) { *isHeard = true; });
        return framesUntil([&] { return isHeard->load(); });
    }
};

}  // namespace

TEST_F(MapWithoutMemory, IsWholeAgainOnceThereIsSome) {
    WorldServer world(startTime);
    world.recordRequests();
    constexpr int32_t altitude = 15'000;
    settings.set(setting::airspacesUpTo, altitude);
    startWith(world);
    const ScenePicture whole = completePicture(world);

    hasDamagedFiles = true;  // what is refused memory logs an exception
    // Refusals grow more frequent with each round. The object ends with the loop's body, so memory
    // is available again before the next round and after the last.
    for (const uint32_t oneIn : {100'000, 10'000, 1'000}) {
        const RefusedMemory refused(oneIn);
        flyAbout();
    }
    // The count covers all rounds. With few refusals the rest of the test would show little.
    EXPECT_GT(RefusedMemory::count(), 50);

    // flyAbout has left another altitude, place and distance, and the picture can only match if
    // all of them are as before.
    settings.set(setting::airspacesUpTo, altitude);
    camera()->setLocation(home);
    camera()->setDistance(homeDistance);
    EXPECT_TRUE(comesToShow(whole));
    EXPECT_TRUE(doAllSourcesAnswer());
    EXPECT_TRUE(ConfigurationManager::sharedInstance()->saveChanges());
}

namespace {

/// On a thread of its own, where so many requests for memory fail.
template <class Work>
void withoutMemory(uint32_t oneIn, Work work) {
    // Both sides meet here twice: first so that the work begins only when requests already fail,
    // then so that they fail until it is done. The thread is started before and joined after,
    // outside the refusals.
    std::barrier turn(2);
    std::thread thread([&] {
        turn.arrive_and_wait();
        // An exception that left the work would end the whole program, so work that may throw has
        // to catch it.
        work();
        turn.arrive_and_wait();
    });
    {
        const RefusedMemory refused(oneIn);
        turn.arrive_and_wait();
        turn.arrive_and_wait();
    }
    thread.join();
}

}  // namespace

TEST(WithoutMemory, ASubscriberCanDie) {
    const BaseAutoreleaseInstance pool;
    auto subscriber = makeRetained<BaseObject>(), neighbour = makeRetained<BaseObject>();
    int heard = 0;
    for (const auto& one : {subscriber, neighbour})
        NotificationCenter::subscribe(one.get(), "news"_S, [&](NotificationMessage&) { ++heard; });
    // Here every request on the thread fails, and the subscription has to end all the same. The
    // neighbour must stay subscribed, hence the 1 below.
    withoutMemory(1, [&] { subscriber = nullptr; });
    NotificationCenter::notify("news"_S);
    EXPECT_EQ(heard, 1);
}

TEST(WithoutMemory, SettingsOfAnotherProgramAreTakenInLater) {
    const BaseAutoreleaseInstance pool;
    const TemporaryFolder folder;
    const auto one = makeRetained<ConfigurationManager>(str(folder.path())),
               other = makeRetained<ConfigurationManager>(str(folder.path()));
    const auto keyOf = [](int number) { return formatted("map.%d", number); };
    constexpr int count = 50;
    for (int round = 1; round < 20; ++round) {
        for (int i = 0; i < count; ++i) other->setValue(keyOf(i), round);
        ASSERT_TRUE(other->saveChanges());
        withoutMemory(100, [&] {
            runLoggingExceptions("A change", [&] { one->setValue("map.own"_S, round); });
            one->saveChanges();
        });
        // Differs from the value set above, so there is a change to save. By then the values that
        // could not be taken in must have arrived: none of the keys may still show the round
        // before.
        one->setValue("map.own"_S, -round);
        ASSERT_TRUE(one->saveChanges() && other->saveChanges());
        for (int i = 0; i < count; ++i) ASSERT_EQ(one->getIntValue(keyOf(i)), round);
    }
}
