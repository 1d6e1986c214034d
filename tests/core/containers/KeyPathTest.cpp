/*
 * Follows key paths through nested dictionaries and arrays, first reading, then writing with
 * missing containers made on the way. The last tests use an object that is no container itself and
 * let two threads create the same container at once.
 */
#include <gtest/gtest.h>

#include <atomic>

#include "core/containers/BaseDictionary.h"
#include "fixtures/inParallel.h"

namespace {

std::string json(BaseObject* object) { return std::string(BaseObject::toString(object, 769)->view()); }

}  // namespace

TEST(KeyPath, LeadsThroughContainers) {
    BaseDictionary* dictionary = Dict("a"_S, Dict("b"_S, Array(1, 2)), "x"_S, "text"_S);
    // Dots and slashes separate keys alike, and a number counts array elements from 0, so "1"
    // picks the second element, 2.
    for (BaseString* path : {"a.b.1"_S, "/a/b/1"_S}) EXPECT_EQ(intValueOfObject(dictionary->valueForKeyPath(path)), 2);
    for (BaseString* path : {"a.c.1"_S, "x.y"_S, "a.b.7"_S, ""_S})
        EXPECT_EQ(dictionary->valueForKeyPath(path), nullptr);
}

TEST(KeyPath, MakesTheContainersOnItsWay) {
    BaseDictionary* dictionary = make<BaseDictionary>();
    // With false as the last argument nothing is created, and the failed call must not leave a
    // half-built "x" behind.
    EXPECT_EQ(dictionary->setValueForKeyPath("v"_S, "x.0.y"_S, false), KeyValueSetResult::Invalid);
    EXPECT_EQ(dictionary->count(), 0u);
    // The next key decides what is made: "0" calls for an array in "x", "y" for a dictionary in
    // that array.
    EXPECT_EQ(dictionary->setValueForKeyPath("v"_S, "x.0.y"_S), KeyValueSetResult::Added);
    EXPECT_EQ(json(dictionary), R"({"x":[{"y":"v"}]})");
    EXPECT_EQ(dictionary->setValueForKeyPath("w"_S, "/x/0/y"_S), KeyValueSetResult::Replaced);
    EXPECT_EQ(dictionary->setValueForKeyPath("w"_S, "x.0.y.z"_S), KeyValueSetResult::Invalid)
        << "a text holds no values";
    EXPECT_EQ(json(dictionary), R"({"x":[{"y":"w"}]})");
}

TEST(KeyPath, ReachesValuesBesideAnObject) {
    auto* object = make<BaseKeyPathStorageObject>();
    EXPECT_EQ(object->setValueForKeyPath("v"_S, "k.l"_S), KeyValueSetResult::Added);
    EXPECT_EQ(object->valueForKeyPath("k.l"_S), "v"_S);
    // One stored value is expected: the container under "k", which in turn holds "l".
    EXPECT_EQ(BaseObject::storedValues(object)->count(), 1u);
}

TEST(KeyPath, ThreadsThatNeedTheSameContainerShareIt) {
    for (int round = 0; round < 200; ++round) {
        BaseAutoreleaseInstance pool;
        auto* dictionary = make<BaseDictionary>();
        std::atomic<int> ready = 0;
        inParallel(2, [&](int thread) {
            BaseAutoreleaseInstance threadPool;
            BaseString* path = thread == 0 ? "sub.a"_S : "sub.b"_S;
            // Each thread spins until both have arrived, so that both are likely to find "sub"
            // missing at the same moment.
            for (++ready; ready < 2;) std::this_thread::yield();
            dictionary->setValueForKeyPath("v"_S, path);
        });
        // Had each thread put in a container of its own, one would have replaced the other and the
        // count would be 1.
        ASSERT_EQ(dictionary->dictionaryForKey("sub"_S)->count(), 2u) << round;
    }
}
