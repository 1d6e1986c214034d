/*
 * Uses a small module with two required strings to check that incomplete data is neither stored,
 * hashed nor loaded. The public calls of the base class check the required keys and then use the
 * overrides of Leg to move the values.
 */
#include <gtest/gtest.h>

#include "core/formats/BaseSerializableModuleAbstract.h"

namespace {

class Leg : public BaseSerializableModuleAbstract {
public:
    // Both ends may be left out, which is how the test gets an incomplete module.
    explicit Leg(BaseString* from = nullptr, BaseString* to = nullptr) : from(from), to(to) {}
    Retained<BaseString> from, to;

protected:
    // Assigns without checking, so a dictionary that lacks a required key has to be turned away
    // before this runs. Otherwise "from" would already be overwritten when the load fails.
    bool _loadFromDictionaryInternal(BaseDictionary* dictionary) override {
        from = dictionary->stringForKey("from"_S);
        to = dictionary->stringForKey("to"_S);
        return true;
    }
    BaseDictionary* _saveToDictionaryInternal() override { return Dict("from"_S, from.get(), "to"_S, to.get()); }
    BaseArray* requiredKeys() override { return Array("from"_S, "to"_S); }
};

}  // namespace

TEST(BaseSerializableModule, StoresOnlyWhatIsComplete) {
    const auto leg = makeRetained<Leg>("LSZB"_S, "LSGG"_S), incomplete = makeRetained<Leg>("LSZB"_S);
    EXPECT_EQ(incomplete->saveToDictionary(), nullptr);
    EXPECT_EQ(incomplete->contentHash(), nullptr);
    EXPECT_FALSE(incomplete->loadFromDictionary(Dict("from"_S, "LSZH"_S)));
    EXPECT_STREQ(incomplete->from->utf8(), "LSZB") << "it must stay as it was";
    EXPECT_FALSE(incomplete->loadFromDictionary(nullptr));

    EXPECT_TRUE(incomplete->loadFromDictionary(leg->saveToDictionary()));
    // The hash depends on the content alone: two separate objects with equal values give the same
    // one.
    EXPECT_TRUE(objectsAreEqual(incomplete->contentHash(), leg->contentHash()));
}
