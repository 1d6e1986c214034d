/*
 * Parses short texts with JSONParser in its strict and relaxed forms and checks the resulting
 * objects, mostly by writing them out again as compact JSON with sorted keys. Refused text gives
 * null, and the log messages that go with it are compared word for word. The relaxed form adds
 * comments, bare keys, units, binary data and references to live objects. Those references depend
 * on an order of calls: an object has to be handed out before its reference can be followed, and
 * giving it back ends that.
 */
#include "core/formats/JSONParser.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "core/containers/BaseDictionary.h"
#include "core/objects/Description.h"
#include "core/remote/HandedOutReferences.h"
#include "core/text/numberText.h"
#include "core/values/BaseBuffer.h"
#include "core/values/BaseNumber.h"
#include "fixtures/LoggedMessages.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

constexpr bool strict = false, relaxed = true;

BaseObject* parse(std::string_view text, bool isRelaxed = strict) {
    return JSONParser::parseJSON(str(text), isRelaxed);
}

/// What the library writes for what it read; "nothing" for text that is refused.
std::string reprinted(std::string_view text, bool isRelaxed = strict) {
    BaseObject* value = parse(text, isRelaxed);
    // Sorted keys make the expected text independent of the dictionary's order, and Base64Binary
    // lets binary data show up as distinct from a string.
    uint32_t form = describe::JSON | describe::Compact | describe::SortKeys | describe::Base64Binary;
    // Bare keys, NaN and units can be expected in the output only if the writer is relaxed as
    // well.
    if (isRelaxed) form |= describe::Relaxed;
    return value ? BaseObject::toString(value, form)->utf8() : "nothing";
}

BaseNumberValue number(std::string_view text, bool isRelaxed = strict) {
    BaseNumber* value = castToBaseNumber(parse(text, isRelaxed));
    // Falls back to the value for false when the text is refused or holds no number, so a failing
    // case is reported instead of ending the run on a null pointer.
    return value ? value->value() : BaseNumberValue::fromBool(false);
}

}  // namespace

TEST(JSONParser, ReadsWhatTheLibraryWrites) {
    const char* texts[] = {
        R"({"a":[1,-2.5,true,false,null],"b":{"c":"d"}})", "[]", "{}", "9e9999", "-9e9999", R"("\u0001\b\t\n\r\"\\/é")",
    };
    // 9e9999 lies far beyond the range of a double, yet it must come back as the same text.
    for (const char* text : texts) EXPECT_EQ(reprinted(text), text);
    EXPECT_EQ(reprinted(" { \"a\" : [ 1 , 2 ] , \"a\" : 3 } "), R"({"a":3})") << "the last of equal keys counts";
}

TEST(JSONParser, IntegersStayIntegers) {
    // A fraction or an exponent makes a Double, even in 12.0. Digits alone stay an Integer down to
    // -2^63, the lowest 64-bit value, but 12345678901234567890 is above 2^63 - 1 and turns into a
    // Double. An exponent that is too small gives 0 and no refusal.
    const struct {
        const char* text;
        bool isInteger;
        double value;
    } cases[] = {
        {"12", true, 12},
        {"007", true, 7},
        {"-0", true, 0},
        {"-9223372036854775808", true, -0x1p63},
        {"12.0", false, 12},
        {"1e2", false, 100},
        {"12345678901234567890", false, 12345678901234567890.0},
        {"1e-999", false, 0.0},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(number(c.text).type, c.isInteger ? BaseNumberValue::Integer : BaseNumberValue::Double) << c.text;
        EXPECT_EQ(number(c.text).doubleValue(), c.value) << c.text;
    }
}

TEST(JSONParser, EscapesStandForCharacters) {
    // The pair d83d, de00 is one character: 0x10000 + (0x3D << 10) + 0x200 = 0x1F600. The zero
    // character needs an explicit length of 1, since a plain literal would end before it.
    const struct {
        const char* text;
        std::string_view value;
    } cases[] = {
        {R"("a\u00E9")", "aé"},
        {R"("\ud83d\ude00")", "😀"},
        {R"("\u0000")", {"\0", 1}},
        {R"("\/\f")", "/\f"},
    };
    for (const auto& c : cases) EXPECT_EQ(castToBaseString(parse(c.text))->view(), c.value) << c.text;
}

TEST(JSONParser, RefusesDamagedTextAndSaysWhy) {
    // The specific message comes first and the general one follows. Positions count from 0: in
    // "AQID"_b64 the quotes stand at 0 and 5, so the extra token starts at 6. Empty text is
    // refused without a message, blank text with one.
    const struct {
        std::string_view text;
        std::vector<std::string> messages;
    } cases[] = {
        {"", {}},
        {"  ", {"Invalid JSON string"}},
        {"\xEF\xBB\xBF[]", {"Invalid JSON string"}},
        {"[1 x", {"unexpected end of array", "Invalid JSON string"}},
        {"[1,]", {"unexpected end of array", "Invalid JSON string"}},
        {"{\"a\":1,}", {"unexpected end of dictionary", "Invalid JSON string"}},
        {"{a:1}", {"Invalid JSON string"}},
        {"[1] x", {"unknown extra token at position 4"}},
        {"\"AQID\"_b64", {"unknown extra token at position 6"}},
        {"\"a", {"unexpected end of constant string", "Invalid JSON string"}},
        {"\"a\\", {"unexpected end of escape sequence in constant string", "Invalid JSON string"}},
        {"\"\\x\"", {"unexpected esc sequence in constant string", "Invalid JSON string"}},
        {"\"\\u12\"", {"Invalid JSON string"}},
        {"+1", {"Invalid JSON string"}},
        {"-", {"Invalid JSON string"}},
        {"NaN", {"Invalid JSON string"}},
    };
    LoggedMessages log(LogLevel::Warning);
    for (const auto& c : cases) {
        EXPECT_EQ(parse(c.text), nullptr) << c.text;
        // Compares the messages of this case alone, which relies on messages() starting afresh
        // after each call.
        EXPECT_EQ(log.messages(), c.messages) << c.text;
    }
}

TEST(JSONParser, DeepNestingIsRefusedBeforeTheStackEnds) {
    // The limit is 512 open levels. A million brackets would exhaust the stack of a recursive
    // parser that did not count them, while two neighbours of 511 levels inside one array reach
    // only 512.
    const auto nested = [](std::size_t levels) { return std::string(levels, '[') + std::string(levels, ']'); };
    EXPECT_TRUE(parse(nested(512)));
    EXPECT_FALSE(parse(nested(513)));
    EXPECT_FALSE(parse(std::string(1000000, '[')));
    EXPECT_TRUE(parse("[" + nested(511) + "," + nested(511) + "]")) << "levels beside each other don't add up";
}

TEST(JSONParser, RelaxedTextMayHoldMore) {
    // Units are reduced to a base unit, so 1.5_km is written as 1500_m, and an unknown unit
    // refuses the whole text. A key that begins with a digit may be read bare but is written in
    // quotes. Binary data can be given by the _b64 suffix or by the escape character followed by
    // B64(...).
    const struct {
        const char* text;
        const char* reprinted;
    } cases[] = {
        {"{a:1, 2b:'it\\'s', /* no */ } // end", R"({"2b":"it's",a:1})"},
        {"[1, /* between */ 2,]", "[1,2]"},
        {"[1 /* open ]", "nothing"},
        {"[/* 1 */ 1, // 2\n 3]", "[1,3]"},
        {"[NaN, Infinity, -Infinity]", "[NaN,Infinity,-Infinity]"},
        {"[1.5_km,3_m/s]", "[1500_m,3_m/s]"},
        {"1.5_parsec", "nothing"},
        {"'AQID'_b64", R"("AQID"_b64)"},
        {"'AQID'_b65", "nothing"},
        {"'\\u001bB64(AQID)'", R"("AQID"_b64)"},
        {"'\\U0001F600'", "\"😀\""},
    };
    for (const auto& c : cases) EXPECT_EQ(reprinted(c.text, relaxed), c.reprinted) << c.text;
    EXPECT_EQ(number("1.5_km", relaxed).typeId, unitKind::Distance);
}

TEST(JSONParser, FollowsOnlyReferencesThatWereHandedOut) {
    const auto object = makeRetained<BaseDictionary>();
    // The reference is a string made of the escape character and the object's address. Knowing the
    // address is not enough: the first parse below must fail although the object is alive.
    const std::string reference = "\"\\u001BOBJ(" + numberText::fromPointer(object.get()) + ")\"";
    EXPECT_EQ(parse(reference, relaxed), nullptr);
    // Writing the object with ByReference is the step that hands it out, so the parse that follows
    // finds the same pointer.
    EXPECT_EQ(BaseObject::toString(object, describe::JSON | describe::ByReference)->view(), reference);
    EXPECT_EQ(parse(reference, relaxed), object.get());
    EXPECT_TRUE(castToBaseString(parse(reference))) << "strictly it is a string";
    EXPECT_TRUE(castToBaseString(JSONParser::parseForeignJSON(str(reference)))) << "and so it is from a server";
    EXPECT_TRUE(HandedOutReferences::giveBack(object));
    EXPECT_EQ(parse(reference, relaxed), nullptr);
}
