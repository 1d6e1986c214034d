#include "core/containers/BaseDictionary.h"

#include <gtest/gtest.h>

#include "core/containers/BaseSet.h"
#include "core/geometry/BaseGeoPoint.h"
#include "core/objects/BaseNull.h"
#include "core/objects/Description.h"
#include "core/text/BaseMutableString.h"
#include "core/text/Format.h"
#include "core/values/BaseNumber.h"
#include "fixtures/Countable.h"
#include "fixtures/LoggedMessages.h"
#include "fixtures/inParallel.h"

namespace {

std::string json(BaseObject* object) { return std::string(BaseObject::toString(object, 769)->view()); }

}  // namespace

TEST(BaseDictionary, TellsWhatStoringDid) {
    auto* dictionary = make<BaseDictionary>();
    EXPECT_EQ(dictionary->setObjectForKey(1, "a"_S), KeyValueSetResult::Added);
    EXPECT_EQ(dictionary->setObjectForKey(1, "a"_S), KeyValueSetResult::Replaced);
    dictionary->setReportsUnchanged(true);
    EXPECT_EQ(dictionary->setObjectForKey(1, "a"_S), KeyValueSetResult::Unchanged);
    EXPECT_EQ(dictionary->setObjectForKey(2, "a"_S), KeyValueSetResult::Replaced);
    EXPECT_EQ(dictionary->setObjectForKey(nullptr, "a"_S), KeyValueSetResult::Removed);
    EXPECT_EQ(dictionary->setObjectForKey(nullptr, "a"_S), KeyValueSetResult::Unchanged);
    EXPECT_EQ(dictionary->setObjectForKey(1, nullptr), KeyValueSetResult::Invalid);
    EXPECT_EQ(dictionary->count(), 0u);
}

TEST(BaseDictionary, FindsEveryKeyWhateverWasAddedAndRemoved) {
    auto* dictionary = make<BaseDictionary>(1u);
    constexpr int count = 1000;
    for (int i = 0; i < count; ++i) dictionary->setObjectForKey(i, boxed(i));
    for (int i = 0; i < count; i += 3) EXPECT_TRUE(dictionary->removeObjectForKey(boxed(i)));
    for (int i = 0; i < count; ++i) ASSERT_EQ(dictionary->intForKey(boxed(i), -1), i % 3 ? i : -1);
    EXPECT_EQ(
        dictionary->removeObjectsPassingTest([](auto*, BaseObject* value) { return intValueOfObject(value) % 3 == 1; }),
        333u);
    for (int i = 0; i < count; ++i) ASSERT_EQ(dictionary->containsKey(boxed(i)), i % 3 == 2);
    EXPECT_EQ(dictionary->removeAllObjects(), 333u);
    EXPECT_EQ(dictionary->removeAllObjects(), 0u);
}

TEST(BaseDictionary, KeepsAKeyAsItWasWhenStored) {
    auto* key = make<BaseMutableString>("a"_S);
    auto* dictionary = make<BaseDictionary>();
    dictionary->setObjectForKey(1, key);
    dictionary->dictionaryForKeyCreating(make<BaseMutableString>("c"_S))->setObjectForKey(2, key);
    key->appendByte('b');
    EXPECT_EQ(json(dictionary), R"({"a":1,"c":{"a":2}})");
    EXPECT_EQ(dictionary->intForKey("a"_S), 1);
}

TEST(BaseDictionary, ReadsValuesLeniently) {
    BaseDictionary* dictionary = Dict("number"_S, 2.5, "text"_S, "12 km"_S, "off"_S, "FALSE"_S, "zero"_S, "0"_S,
                                      "list"_S, Array("a"_S, 1, "b"_S), "null"_S, BaseNull::sharedInstance());
    EXPECT_EQ(dictionary->intForKey("number"_S), 2);
    EXPECT_EQ(dictionary->intForKey("text"_S), 12);
    EXPECT_EQ(dictionary->longLongForKey("missing"_S, 7), 7);
    EXPECT_EQ(dictionary->doubleForKey("text"_S), 12000);
    EXPECT_EQ(dictionary->doubleForKey("text"_S, -1, unitKind::Speed), -1);
    EXPECT_FALSE(dictionary->boolForKey("off"_S) || dictionary->boolForKey("missing"_S));
    EXPECT_TRUE(dictionary->boolForKey("zero"_S) && dictionary->boolForKey("list"_S) &&
                dictionary->boolForKey("missing"_S, true));
    EXPECT_STREQ(dictionary->stringForKey("number"_S)->utf8(), "2.5");
    EXPECT_EQ(dictionary->stringForKey("list"_S, "none"_S), "none"_S);
    EXPECT_EQ(dictionary->dictionaryForKey("list"_S)->count(), 0u);
    std::string names;
    for (auto* name : dictionary->itemsForKey<BaseString>("list"_S)) names.append(name->view());
    EXPECT_EQ(names, "ab");
    EXPECT_EQ(dictionary->objectForKey<BaseString>("number"_S), nullptr);
}

TEST(BaseDictionary, MergesEntriesInOneStep) {
    const DictionaryEntry entries[] = {{"a"_S, boxed(1)}, {"a"_S, boxed(2)}, {"b"_S, nullptr}, {"c"_S, boxed(3)}};
    EXPECT_EQ(json(BaseDictionary::dictionaryWithEntries(entries, 4)), R"({"a":1,"c":3})") << "the first wins";
    auto* dictionary = Dict("c"_S, 0);
    EXPECT_EQ(dictionary->setEntries(entries, 4), 1u);
    EXPECT_EQ(json(dictionary), R"({"a":2,"c":3})") << "the last wins";
    EXPECT_EQ(dictionary->addEntriesFromDictionary(dictionary), 0u);
    EXPECT_EQ(json(BaseDictionary::dictionaryWithKeysOfDictionary(dictionary, {"c"_S, "x"_S})), R"({"c":3})");
}

TEST(BaseDictionary, HoldsPointsInDegrees) {
    auto* dictionary = make<BaseDictionary>(BaseGeoPoint{11.123456, 48.5});
    EXPECT_EQ(json(dictionary), R"({"latitude":48.5,"longitude":11.123456})");
    EXPECT_EQ(dictionary->setPointForKeys({12.123456, 49}, "longitude"_S, "lat"_S, 2), KeyValueSetResult::Replaced);
    EXPECT_EQ(dictionary->doubleForKey("longitude"_S), 12.12);
    EXPECT_EQ(dictionary->setDoubleForKey(std::nan(""), "lat"_S), KeyValueSetResult::Removed);
}

TEST(BaseDictionary, CopiesItsValuesOrSharesThem) {
    auto* inner = make<BaseMutableString>("a"_S);
    auto* dictionary = Dict("text"_S, inner);
    auto* copy = static_cast<BaseDictionary*>(dictionary->copy(CopyValues));
    auto* shared = static_cast<BaseDictionary*>(dictionary->copy(ShareValues));
    EXPECT_TRUE(dictionary->isEqual(copy));
    inner->appendByte('b');
    EXPECT_FALSE(dictionary->isEqual(copy));
    EXPECT_TRUE(dictionary->isEqual(shared));
}

TEST(BaseDictionary, DescribesItselfAsXMLElements) {
    auto* point = Dict("point"_S, Dict("name"_S, "LSZH"_S, "remark"_S, ""_S));
    EXPECT_EQ(
        BaseObject::toString(Dict("point"_S, point), describe::XMLElements | describe::Compact | describe::SortKeys)
            ->view(),
        "<point><name>LSZH</name><remark/></point>");
}

TEST(BaseDictionary, MayChangeWhileItIsWalked) {
    auto* dictionary = Dict("a"_S, 1, "b"_S, 2, "c"_S, 3);
    int sum = 0;
    for (const auto& [key, value] : *dictionary) {
        dictionary->removeAllObjects();
        dictionary->setObjectForKey(100, key);
        sum += intValueOfObject(value);
    }
    EXPECT_EQ(sum, 6);
    std::string keys;
    for (const auto& [key, value] : BaseDictionaryKeyIterator(Dict("b"_S, 1, "c"_S, 1, "a"_S, 1)))
        keys.append(static_cast<BaseString*>(key)->view());
    EXPECT_EQ(keys, "abc");
}

TEST(BaseDictionary, ReleasesWhatLeavesIt) {
    {
        BaseAutoreleaseInstance pool;
        auto* dictionary = make<BaseDictionary>();
        const auto fill = [&] {
            BaseAutoreleaseInstance inner;
            for (int i = 0; i < 20; ++i) dictionary->setObjectForKey(make<Countable>(), boxed(i));
        };
        fill();
        fill();
        EXPECT_EQ(Countable::alive, 20);
        int called = 0;
        EXPECT_EQ(dictionary->removeAllObjectsCalling([&](auto*, auto*) { ++called; }), 20u);
        EXPECT_EQ(called, 20);
        EXPECT_EQ(Countable::alive, 0);
        fill();
    }
    EXPECT_EQ(Countable::alive, 0);
}

TEST(BaseDictionary, ServesManyThreadsAtOnce) {
    auto* dictionary = make<BaseDictionary>();
    std::atomic<int> made = 0;
    constexpr int threadCount = 8, keyCount = 300;
    inParallel(threadCount, [&](int thread) {
        for (int i = 0; i < keyCount; ++i) {
            BaseAutoreleaseInstance pool;
            BaseString* own = formatted("%d.%d", thread, i);
            dictionary->setObjectForKey(i, own);
            dictionary->objectForKeyCreating(boxed(i), [&] { return ++made, make<Countable>(); });
            EXPECT_EQ(dictionary->intForKey(own, -1), i);
            for (const auto& [key, value] : *dictionary) ASSERT_TRUE(key && value);
            EXPECT_EQ(i % 2 && dictionary->removeObjectForKey(own), i % 2);
            if (i % 50 == 0) dictionary->removeObjectsPassingTest([](auto*, auto*) { return false; });
        }
    });
    EXPECT_EQ(dictionary->count(), threadCount * keyCount / 2 + keyCount);
    EXPECT_GE(made, keyCount);
    EXPECT_EQ(Countable::alive, keyCount);
    dictionary->removeAllObjects();
}

TEST(SharedEmptyContainers, RefuseWhatIsWrittenToThem) {
    LoggedMessages log;
    BaseDictionary* dictionary = Dict()->dictionaryForKey("missing"_S);
    EXPECT_EQ(dictionary->setObjectForKey(1, "a"_S), KeyValueSetResult::Invalid);
    EXPECT_EQ(dictionary->setValueForKeyPath(boxed(1), "a.b"_S), KeyValueSetResult::Invalid);
    EXPECT_EQ(dictionary->addEntriesFromDictionary(Dict("a"_S, 1)), 0u);
    EXPECT_EQ(dictionary->arrayForKeyCreating("a"_S), nullptr);
    BaseArray* array = Dict()->arrayForKey("missing"_S);
    array->addObject("a"_S);
    array->addObjectIfAbsent("a"_S);
    array->insertObjectAtIndex("a"_S, 0);
    array->replaceObjectAtIndex(0, "a"_S);
    array->addObjectsFromArray(Array(1));
    array->resize(2);
    sharedEmptySet()->addObject("a"_S);
    sharedEmptySet()->addObjectsFromArray(Array(1));

    EXPECT_EQ(dictionary->count() + array->count() + sharedEmptySet()->count(), 0u);
    EXPECT_EQ(log.count("can't be written to"), 12);
}

TEST(DictionaryLiterals, TakeOnlyKeysThatCanBeAndKeepTheirValuesAsTheyAre) {
    static_assert(!areKeysAndValues<BaseArray*, int> && !areKeysAndValues<BaseObject*, int> && !areKeysAndValues<int>);
    const char* const noText = nullptr;
    EXPECT_STREQ(
        BaseObject::toString(Dict("none"_S, noText, "tenth", 0.1f), describe::JSON | describe::Compact)->utf8(),
        R"({"tenth":0.1})");

    auto* pairs = BaseDictionary::newEmptyDictionary();
    pairs->initWithStringPairs({{"a", "first"}, {"b", "text"}, {"a", "second"}});
    EXPECT_TRUE(pairs->isEqual(BaseDictionary::dictionaryWithStringAndObject("a", "first", "b", "text"_S)));
}

TEST(ContainerGetters, LeavePlainValuesOutOfThePool) {
    auto* number = BaseNumber::numberWithDouble(1234.5);
    BaseDictionary* dictionary = Dict("n"_S, number);
    BaseArray* array = Array(number);
    const int32_t references = number->referenceCount();
    EXPECT_EQ(dictionary->doubleForKey("n"_S) + dictionary->intForKey("n"_S) + dictionary->boolForKey("n"_S), 2469.5);
    EXPECT_EQ(array->doubleAtIndex(0) + array->intAtIndex(0) + array->boolAtIndex(0), 2469.5);
    EXPECT_EQ(number->referenceCount(), references);
}
