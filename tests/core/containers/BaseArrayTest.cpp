#include "core/containers/BaseArray.h"

#include <gtest/gtest.h>

#include "core/objects/Description.h"
#include "core/text/BaseMutableString.h"
#include "core/values/BaseNumber.h"
#include "fixtures/Countable.h"
#include "fixtures/inParallel.h"

namespace {

std::string text(BaseArray* array) {
    return std::string(BaseObject::toString(array, describe::Display | describe::Compact)->view());
}

}  // namespace

TEST(BaseArray, InsertsMovesAndRemovesByIndex) {
    BaseArray* array = Array("a"_S, "b"_S, "c"_S);
    EXPECT_TRUE(array->moveObject(0, 99));
    EXPECT_EQ(text(array), "b,c,a");
    EXPECT_TRUE(array->moveObject(2, 0));
    EXPECT_EQ(text(array), "a,b,c");
    EXPECT_FALSE(array->moveObject(3, 0));
    EXPECT_TRUE(array->insertObjectAtIndex("x"_S, 0));
    EXPECT_FALSE(array->insertObjectAtIndex("y"_S, 4));
    EXPECT_FALSE(array->addObject(nullptr));
    EXPECT_EQ(text(array), "x,a,b,c,y");
    EXPECT_TRUE(array->replaceObjectAtIndex(0, "z"_S));
    EXPECT_FALSE(array->replaceObjectAtIndex(1, nullptr));
    EXPECT_FALSE(array->replaceObjectAtIndex(99, "end"_S));
    EXPECT_EQ(text(array), "z,b,c,y,end");
    EXPECT_STREQ(static_cast<BaseString*>(array->removeObjectAtIndex(1))->utf8(), "b");
    EXPECT_STREQ(static_cast<BaseString*>(array->removeLastObject())->utf8(), "end");
    EXPECT_EQ(array->removeObjectAtIndex(3), nullptr);
    EXPECT_EQ(array->objectAtIndex(3), nullptr);
    EXPECT_EQ(text(array), "z,c,y");
}

TEST(BaseArray, FindsFiltersAndSorts) {
    BaseArray* array = Array(3, 1, 1, 2, 1);
    EXPECT_EQ(array->indexOfObject(boxed(2)), 3u);
    EXPECT_EQ(array->indexOfObject(boxed(9)), BaseArray::notFound);
    EXPECT_EQ(array->unique(), 1u);
    EXPECT_EQ(text(array), "3,1,2,1");
    EXPECT_EQ(array->sortAscending(), 4u);
    EXPECT_EQ(text(array), "1,1,2,3");
    array->sortUsingComparator([](BaseObject* a, BaseObject* b) { return intValueOfObject(a) > intValueOfObject(b); });
    EXPECT_EQ(text(array), "3,2,1,1");
    EXPECT_FALSE(array->addObjectIfAbsent(boxed(2)));
    EXPECT_TRUE(array->addObjectIfAbsent(boxed(5)));
    EXPECT_EQ(array->removeObject(boxed(1)), 2u);
    EXPECT_EQ(array->removeObjectsInArray(Array(2, 9)), 1u);
    EXPECT_EQ(text(array), "3,5");
}

TEST(BaseArray, CombinesWithAnother) {
    BaseArray *a = Array(1, 2, 2, 3), *b = Array(3, 2, 4);
    EXPECT_EQ(text(BaseArray::arrayByRemovingObjectsInArray(a, b)), "1");
    EXPECT_EQ(text(BaseArray::arrayOfCommonObjects(a, b)), "3,2");
    EXPECT_EQ(text(BaseArray::arrayByAddingMissingObjects(a, b)), "1,2,2,3,4");
    EXPECT_EQ(BaseArray::arrayByRemovingObjectsInArray(a, nullptr)->count(), 0u);
    EXPECT_EQ(b->addObjectsFromArray(b), 3u);
    EXPECT_EQ(b->addObjectsFromArray(a, 3), 1u);
    EXPECT_EQ(b->addObjectsFromArray(a, 9), 0u);
    EXPECT_EQ(text(b), "3,2,4,3,2,4,3");
}

TEST(BaseArray, ResizesWithNullObjects) {
    BaseArray* array = Array(1, 2);
    EXPECT_EQ(array->resize(4), 2);
    EXPECT_EQ(text(array), "1,2,null,null");
    EXPECT_EQ(array->resize(1), -3);
    EXPECT_EQ(text(array), "1");
    EXPECT_EQ(make<BaseArray>()->resize(0), 0);
}

TEST(BaseArray, TakesIndicesAsKeys) {
    BaseArray* array = Array("a"_S, "b"_S);
    const struct {
        BaseObject* value;
        BaseString* key;
        KeyValueSetResult result;
    } cases[] = {
        {"c"_S, "3"_S, KeyValueSetResult::Added},       {"A"_S, "0"_S, KeyValueSetResult::Replaced},
        {nullptr, "5"_S, KeyValueSetResult::Unchanged}, {nullptr, "1"_S, KeyValueSetResult::Removed},
        {"x"_S, "x"_S, KeyValueSetResult::Invalid},     {"x"_S, "-1"_S, KeyValueSetResult::Invalid},
    };
    for (const auto& c : cases) EXPECT_EQ(array->setValueForKey(c.value, c.key), c.result) << c.key->view();
    EXPECT_EQ(text(array), "A,c");
    EXPECT_EQ(array->valueForKey("x"_S), nullptr);
}

TEST(BaseArray, ReleasesWhatLeavesIt) {
    auto* array = make<BaseArray>();
    const auto fill = [&] {
        BaseAutoreleaseInstance pool;
        for (int i = 0; i < 20; ++i) array->addObject(make<Countable>());
    };
    fill();
    EXPECT_EQ(array->removeObjectsPassingTest([n = 0](BaseObject*) mutable { return n++ < 5; }), 5u);
    EXPECT_EQ(Countable::alive, 15);
    for (BaseObject* item : *array) {
        array->removeAllObjects();
        EXPECT_EQ(item->referenceCount(), 1) << "the walk keeps it";
    }
    EXPECT_EQ(Countable::alive, 0);
    fill();
    EXPECT_EQ(array->removeAllObjectsCalling([&](BaseObject*) { array->addObject("next"_S); }), 20u);
    EXPECT_EQ(Countable::alive, 0);
    EXPECT_EQ(array->count(), 20u);
}

TEST(BaseArray, OwnsEachItemOnceAlsoWhenAComparatorThrows) {
    auto* array = make<BaseArray>();
    {
        BaseAutoreleaseInstance pool;
        for (int i = 0; i < 100; ++i) array->addObject(str(std::to_string(i * 37 % 100)));
    }
    for (int left : {1, 100, 200, 300, 400}) {
        const auto givesUp = [&left](BaseObject* a, BaseObject* b) {
            return left-- > 0 ? compareObjects(a, b) < 0 : throw std::runtime_error("no order");
        };
        EXPECT_THROW(array->sortUsingComparator(givesUp), std::runtime_error);
    }
    for (BaseObject* item : *array) EXPECT_EQ(item->referenceCount(), 1);
}

TEST(BaseArray, ServesManyThreadsAtOnce) {
    auto* array = make<BaseArray>();
    constexpr int threadCount = 8, itemCount = 200;
    inParallel(threadCount, [&](int thread) {
        for (int i = 0; i < itemCount; ++i) {
            BaseAutoreleaseInstance pool;
            BaseObject* own = boxed(1000 * (thread + 1) + i);
            array->addObject(own);
            array->addObjectIfAbsent(boxed(i));
            for (BaseObject* item : *array) ASSERT_NE(item, nullptr);
            if (i % 20 == 0) array->sortAscending();
            EXPECT_EQ(i % 2 ? array->removeObject(own) : 0u, i % 2);
        }
    });
    EXPECT_EQ(array->count(), threadCount * itemCount / 2 + itemCount);
}
