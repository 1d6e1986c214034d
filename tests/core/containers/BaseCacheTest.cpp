#include "core/containers/BaseCache.h"

#include <gtest/gtest.h>

#include <thread>

#include "core/containers/memoryWarning.h"
#include "core/notifications/NotificationCenter.h"
#include "core/values/BaseNumber.h"

namespace {

/// A cache that notes what it loads; "-" loads null.
struct NotingCache {
    std::string loaded;
    Retained<BaseCache> cache = makeRetained<BaseCache>(2u, [this](BaseImmutableObject* key) -> BaseObject* {
        const std::string_view name = static_cast<BaseString*>(key)->view();
        loaded += name;
        return name == "-" ? nullptr : str(name);
    });

    void use(std::string_view names) {
        for (const char name : names) cache->objectForKey(str({&name, 1}));
    }
};

}  // namespace

TEST(BaseCache, DropsWhatWasNotUsedForTheLongestTime) {
    BaseAutoreleaseInstance pool;
    NotingCache test;
    test.use("ABACAB");
    EXPECT_EQ(test.loaded, "ABCB");
    EXPECT_EQ(test.cache->loadCount(), 4u);
    EXPECT_EQ(test.cache->cachedObjectForKey("C"_S), nullptr);
    EXPECT_EQ(static_cast<BaseString*>(test.cache->cachedObjectForKey("A"_S))->view(), "A");
    test.use("C");
    EXPECT_EQ(test.cache->cachedObjectForKey("B"_S), nullptr);
}

TEST(BaseCache, RemembersThatThereIsNothing) {
    BaseAutoreleaseInstance pool;
    NotingCache test;
    test.use("--");
    EXPECT_EQ(test.loaded, "-");
    EXPECT_EQ(test.cache->objectForKey("-"_S), nullptr);
    test.cache->removeObjectForKey("-"_S);
    test.cache->removeObjectForKey("absent"_S);
    test.use("-");
    EXPECT_EQ(test.loaded, "--");
}

TEST(BaseCache, EmptiesItselfWhenMemoryIsShort) {
    BaseAutoreleaseInstance pool;
    NotingCache test;
    test.use("AB");
    NotificationCenter::notify(notification::memoryWarning);
    test.use("ABAB");
    EXPECT_EQ(test.loaded, "ABAB");
}

TEST(BaseCache, HoldsItsCapacityWhileThreadsLoadAndClear) {
    auto cache = makeRetained<BaseCache>(8u, [](BaseImmutableObject* key) { return key; });
    const auto work = [&](int step) {
        for (int i = 0; i < 3000; ++i) {
            BaseAutoreleaseInstance pool;
            auto* key = BaseNumber::numberWithInteger(i * step % 50);
            ASSERT_TRUE(objectsAreEqual(cache->objectForKey(key), key));
            if (i % 500 == 0) cache->clear();
        }
    };
    std::thread other(work, 7);
    work(3);
    other.join();

    BaseAutoreleaseInstance pool;
    for (int i = 0; i < 8; ++i) cache->objectForKey(BaseNumber::numberWithInteger(i));
    for (int i = 0; i < 8; ++i) EXPECT_NE(cache->cachedObjectForKey(BaseNumber::numberWithInteger(i)), nullptr);
}
