/*
 * Checks what objects share: equality, order, hash, casts, printing, references handed to a peer
 * and values stored with an owner. Small classes such as Box and Zero stand in where a special
 * hash or equality is needed. Printing goes through the helper text(), whose flags choose syntax
 * and layout. Lifetimes are followed with Countable::alive, and inner pools are closed first, so
 * that only the reference under test remains.
 */
#include "core/objects/BaseObject.h"

#include <gtest/gtest.h>

#include "core/containers/BaseDictionary.h"
#include "core/containers/BaseSet.h"
#include "core/logging/BaseException.h"
#include "core/objects/BaseNull.h"
#include "core/objects/Description.h"
#include "core/remote/HandedOutReferences.h"
#include "core/text/BaseMutableString.h"
#include "core/text/Format.h"
#include "core/values/BaseNumber.h"
#include "fixtures/Countable.h"

namespace {

/// Equal by size, without an order of its own.
class Box : public Object<"Box"> {
public:
    explicit Box(int boxSize) : size(boxSize) {}
    // Casts without a check, which relies on being asked only about objects of the same class.
    bool isEqualTyped(BaseObject* other) override { return static_cast<Box*>(other)->size == size; }
    const int size;
};

class Zero : public Object<"Zero", BaseImmutableObject> {
public:
    uint32_t computeHash() override { return 0; }
};

std::string text(BaseObject* object, uint32_t flags) {
    return std::string(BaseObject::toString(object, flags)->view());
}

}  // namespace

TEST(BaseObject, EqualsWhatIsOfItsExactTypeAndSaysSo) {
    EXPECT_TRUE(objectsAreEqual(make<Box>(1), make<Box>(1)));
    EXPECT_FALSE(objectsAreEqual(make<Box>(1), make<Box>(2)));
    // Without an equality of its own, an object equals only itself.
    EXPECT_FALSE(objectsAreEqual(make<Countable>(), make<Countable>()));
    EXPECT_FALSE(objectsAreEqual(make<Box>(1), nullptr));
    EXPECT_TRUE(objectsAreEqual(nullptr, nullptr));
}

TEST(BaseObject, OrdersNullFirstThenClassesThenValues) {
    BaseObject* const ascending[] = {nullptr, BaseNumber::numberWithInteger(9), "a"_S, "b"_S, make<Box>(0)};
    // Tries all 25 pairs, so the order is checked both ways round, and nothing may come before
    // itself.
    for (BaseObject* a : ascending)
        for (BaseObject* b : ascending)
            EXPECT_EQ(compareObjects(a, b) < 0,
                      std::find(ascending, std::end(ascending), a) < std::find(ascending, std::end(ascending), b));
    EXPECT_EQ(compareObjects("a"_S, str("a")), 0);
}

// The class computes 0, and hash() turns that into 1.
TEST(BaseObject, NeverHasTheHashZero) { EXPECT_EQ(make<Zero>()->hash(), 1u); }

TEST(BaseObject, CastsToWhatItIs) {
    auto* names = make<BaseTypedArray<BaseString>>();
    EXPECT_EQ(cast<BaseArray>(names), names);
    EXPECT_EQ(cast<BaseArray>("a"_S), nullptr);
    EXPECT_EQ(checkedCast<Box>(nullptr), nullptr);
    // The null object passes for a null pointer instead of failing as a wrong type.
    EXPECT_EQ(checkedCast<Box>(BaseNull::sharedInstance()), nullptr);
    try {
        checkedCast<Box>("a"_S);
        // Reached only if the cast didn't throw. The message must name the class that the object
        // really has.
        FAIL();
    } catch (const CastException& exception) {
        EXPECT_NE(exception.info->stringForKey("error"_S)->indexOfString("BaseString"_S), -1);
    }
}

TEST(BaseObject, PrintsItsContentInEachSyntax) {
    // Nests an array in a dictionary, with a key that has a blank and a string that has a newline,
    // so that brackets, quotes and escapes all differ by syntax. Lua shows counts as comments,
    // each closed by a newline that stays even in compact form. JSON knows no comments, so there
    // the flag changes nothing.
    BaseDictionary* dictionary = Dict("a b"_S, Array(1, "x\n"_S, true));
    const struct {
        uint32_t flags;
        const char* text;
    } cases[] = {
        {describe::Text, "DICTIONARY ( a b -> ARRAY ( 1, \"x\\n\", true ) )"},
        {describe::JSON, "{ \"a b\" : [ 1, \"x\\n\", true ] }"},
        {describe::JSON | describe::Compact, "{\"a b\":[1,\"x\\n\",true]}"},
        {describe::Lua, "{ [\"a b\"] = { 1, \"x\\n\", true } }"},
        {describe::Source | describe::Compact, "Dict(\"a b\"_S,Array(NBR(1),\"x\\n\"_S,NBR(true)))"},
        {describe::JSON | describe::ShowCount, "{ \"a b\" : [ 1, \"x\\n\", true ] }"},
        {describe::Lua | describe::ShowCount | describe::Compact,
         "-- 1 entries \n{[\"a b\"]=-- 3 entries \n{1,\"x\\n\",true}}"},
    };
    for (const auto& c : cases) EXPECT_EQ(text(dictionary, c.flags), c.text) << c.flags;
    EXPECT_EQ(text("a"_S, describe::ShowCount), "\"a\"");
    EXPECT_EQ(text(nullptr, describe::Lua), "nil");
    // Those 32 characters end just before the address, which differs from run to run.
    EXPECT_EQ(text(make<Box>(1), 0).substr(0, 32), "\"Unknown object of class Box at ");
}

TEST(BaseObject, IndentsWhatIsTooLongForOneLine) {
    // Two such words in quotes need about 70 characters, so the inner array is broken up, and the
    // outer one with it, even though its second entry is short.
    BaseString* word = str(std::string(30, 'x'));
    EXPECT_EQ(text(Array(Array(word, word), 1), describe::Lua),
              formatted("{\n  {\n    %@,\n    %@\n  },\n  1\n}", word, word)->view());
}

TEST(BaseObject, SortsTheRenderedEntries) {
    BaseDictionary* dictionary = Dict("b"_S, 1, "a"_S, 2, "a b"_S, 3, "A"_S, make<BaseDictionary>());
    // Sorts by the rendered text, quotes included: after the letter a, the blank of "a b" comes
    // before the closing quote of "a". Capitals come before small letters.
    EXPECT_EQ(text(dictionary, 769), R"({"A":{},"a b":3,"a":2,"b":1})");
}

TEST(BaseObject, NoticesADictionaryInsideItself) {
    BaseDictionary* dictionary = Dict("a"_S, 1);
    dictionary->setObjectForKey(dictionary, "self"_S);
    EXPECT_NE(text(dictionary, 0).find("[self reference detected]"), std::string::npos);
    // Breaks the circle, as a dictionary that holds itself would never be released.
    dictionary->removeAllObjects();
}

TEST(BaseObject, HandsOutReferencesThatKeepItAliveUntilTheyAreGivenBack) {
    Retained<Countable> object = makeRetained<Countable>();
    const BaseObject* const address = object.get();
    // Rendering by reference also takes a reference for the peer, which is why the object outlives
    // its holder below.
    const std::string reference = text(object, describe::Display | describe::ByReference);
    EXPECT_EQ(reference, "\033OBJ(" + std::string(formatted("%p", static_cast<const void*>(address))->view()) + ")");
    object = nullptr;
    EXPECT_EQ(Countable::alive, 1);

    BaseObject* known = HandedOutReferences::objectAt(address);
    EXPECT_EQ(known, address);
    // Returns the one reference that the rendering took; from then on the address leads nowhere.
    EXPECT_TRUE(HandedOutReferences::giveBack(known));
    EXPECT_FALSE(HandedOutReferences::giveBack(known)) << "a peer gives back no more than it got";
    EXPECT_EQ(HandedOutReferences::objectAt(address), nullptr);
}

TEST(BaseObject, KeepsWhatServicesHangOnItUntilItDies) {
    Retained<Countable> owner = makeRetained<Countable>();
    {
        BaseAutoreleaseInstance pool;
        // Once the pool is closed the owner alone keeps the stored object, so two are alive until
        // the owner goes and takes it along.
        BaseObject::storedValues(owner)->setObjectForKey(make<Countable>(), "other"_S);
    }
    EXPECT_EQ(Countable::alive, 2);
    owner = nullptr;
    EXPECT_EQ(Countable::alive, 0);
}

TEST(BaseObjectCasts, ASubclassIsNotTakenForItsBase) {
    // Adds nothing to its base, yet a plain dictionary must not pass for it.
    class Named final : public Object<"Named", BaseDictionary> {};
    EXPECT_FALSE(cast<BaseMutableString>(str("abc")));
    EXPECT_FALSE(cast<BaseMutableNumber>(boxed(5)));
    EXPECT_FALSE(cast<BaseTypedArray<BaseString>>(Array(1)));
    EXPECT_FALSE(cast<Named>(Dict()));
    EXPECT_TRUE(cast<Named>(make<Named>()));
    EXPECT_TRUE(cast<BaseMutableString>(make<BaseMutableString>()));
    EXPECT_TRUE(cast<BaseString>(make<BaseMutableString>()));
    EXPECT_TRUE(cast<BaseArray>(make<BaseTypedArray<BaseString>>()));
}
