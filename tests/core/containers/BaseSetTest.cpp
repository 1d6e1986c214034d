/*
 * Checks that BaseSet keeps one of each equal value, still finds the right members after many
 * removals, and can be combined with another set. In the last test eight threads change and
 * iterate over one set together, and the totals at the end show whether an update was lost.
 */
#include "core/containers/BaseSet.h"

#include <gtest/gtest.h>

#include "core/objects/Description.h"
#include "core/text/BaseMutableString.h"
#include "core/values/BaseNumber.h"
#include "fixtures/inParallel.h"

TEST(BaseSet, HoldsEqualValuesOnce) {
    auto* word = make<BaseMutableString>("a"_S);
    // Four values go in and two count: word equals "a", and the empty array is not kept as a
    // member.
    BaseSet* set = BaseSet::setWithArray(Array(word, "b"_S, "a"_S, Array()));
    EXPECT_EQ(set->count(), 2u);
    // Changing the string that was handed in must not reach the member: "a" is still found and
    // "ax" is not.
    word->appendByte('x');
    EXPECT_TRUE(set->containsObject("a"_S));
    EXPECT_FALSE(set->containsObject(word) || set->containsObject(nullptr));
    EXPECT_FALSE(set->addObject("b"_S));
    EXPECT_TRUE(set->addObject("c"_S));
    EXPECT_STREQ(BaseObject::toString(set, 769)->utf8(), R"(["a","b","c"])");
    EXPECT_STREQ(BaseObject::toString(BaseSet::setWithArray(Array(1)), describe::Text)->utf8(), "SET ( 1 )");
}

TEST(BaseSet, FindsEveryMemberWhateverWasAddedAndRemoved) {
    auto* set = make<BaseSet>(1u);
    constexpr int count = 1000;
    for (int i = 0; i < count; ++i) EXPECT_TRUE(set->addObject(BaseNumber::numberWithInteger(i)));
    for (int i = 0; i < count; i += 2) EXPECT_TRUE(set->removeObject(BaseNumber::numberWithInteger(i)));
    // The even numbers are gone by now, so 250 of the 500 odd ones lie below 500.
    EXPECT_EQ(set->removeObjectsPassingTest([](BaseObject* member) { return intValueOfObject(member) < 500; }), 250u);
    for (int i = 0; i < count; ++i)
        ASSERT_EQ(set->containsObject(BaseNumber::numberWithInteger(i)), i % 2 && i >= 500) << i;
}

TEST(BaseSet, CombinesWithAnother) {
    BaseSet* set = BaseSet::setWithArray(Array(1, 2, 3));
    auto* copy = static_cast<BaseSet*>(set->copy(ShareValues));
    EXPECT_TRUE(set->isEqual(copy));
    // 3 is there already, so only 4 counts as added. Taking 1, 2 and 3 away afterwards leaves that
    // 4 alone.
    EXPECT_EQ(copy->addObjectsFromSet(BaseSet::setWithArray(Array(3, 4))), 1u);
    EXPECT_FALSE(set->isEqual(copy));
    EXPECT_EQ(copy->removeObjectsInSet(set), 3u);
    EXPECT_EQ(copy->allObjects()->count(), 1u);
    EXPECT_EQ(set->removeObjectsInSet(set), 3u);
    int called = 0;
    EXPECT_EQ(copy->removeAllObjectsCalling([&](BaseObject*) { ++called; }), 1u);
    EXPECT_EQ(called, 1);
}

TEST(BaseSet, ServesManyThreadsAtOnce) {
    auto* set = make<BaseSet>();
    std::atomic<int> added = 0;
    constexpr int count = 500;
    inParallel(8, [&](int thread) {
        for (int i = 0; i < count; ++i) {
            BaseAutoreleaseInstance pool;
            // All threads offer the same 500 numbers, and only one of them may be told that it
            // added a given number. The sum must therefore be 500, not 4000.
            added += set->addObject(BaseNumber::numberWithInteger(i));
            // Thread 0 uses 1000 to 1499 here and thread 1 uses 2000 to 2499, so no other thread
            // can take the number away before the next line does.
            set->addObject(BaseNumber::numberWithInteger(1000 * (thread + 1) + i));
            EXPECT_TRUE(set->removeObject(BaseNumber::numberWithInteger(1000 * (thread + 1) + i)));
            if (i % 50) continue;
            for (BaseImmutableObject* member : *set) ASSERT_NE(member, nullptr);
        }
    });
    EXPECT_EQ(added, count);
    EXPECT_EQ(set->count(), static_cast<uint32_t>(count));
}
