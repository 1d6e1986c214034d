/*
 * Checks how BaseString is made from bytes, literals, numbers and UTF-16, how it reads and escapes
 * characters, and how BaseMutableString changes in place. Content is compared through view, which
 * needs a string that is not null, while comparing the pointers themselves asks for the same
 * object. A negative count or index is taken from the end of the text.
 */
#include "core/text/BaseString.h"

#include <gtest/gtest.h>

#include "core/objects/Description.h"
#include "core/text/BaseMutableString.h"
#include "core/values/BaseBuffer.h"
#include "fixtures/LoggedMessages.h"
#include "fixtures/inParallel.h"

namespace {

std::string_view view(BaseString* string) { return string->view(); }

}  // namespace

TEST(BaseString, CopiesCountedBytes) {
    // A negative n means length + 1 + n bytes, but not less than none: for "abc", -1 gives 3 + 1 -
    // 1 = 3, -2 gives 2 and -9 gives an empty string.
    const struct {
        int64_t n;
        const char* text;
    } cases[] = {{-1, "abc"}, {-2, "ab"}, {2, "ab"}, {0, ""}, {-9, ""}};
    for (const auto& c : cases) {
        EXPECT_EQ(view(BaseString::stringWithBytes("abc", c.n)), c.text) << c.n;
        EXPECT_EQ(view(make<BaseMutableString>("abc", c.n)), c.text) << c.n;
        EXPECT_EQ(view(BaseString::stringWithBufferPrefix(BaseBuffer::bufferWithBytes("abc", 3), c.n)), c.text) << c.n;
    }
    EXPECT_EQ(BaseString::stringWithBytes(nullptr), nullptr);
    EXPECT_EQ(BaseString::stringWithBytes("abc", 0), ""_S);
}

TEST(BaseString, MakesOneObjectOfEachConstant) {
    static constexpr char constant[] = "constant";
    std::array<BaseString*, 8> found;
    // All threads ask for the constant at once and must get one object. Each writes to its own
    // element of the array, so that needs no lock.
    inParallel(8, [&](int i) { found[i] = BaseString::stringWithLiteral({constant}); });
    for (BaseString* string : found) EXPECT_EQ(string, found[0]);
    EXPECT_TRUE(found[0]->isEqual("constant"_S));
    EXPECT_EQ("constant"_S, "constant"_S);
    EXPECT_EQ(BaseString::stringWithLiteral({nullptr}), nullptr);
}

TEST(BaseString, PrintsNumbers) {
    EXPECT_EQ(view(BaseString::stringWithInt(-5)), "-5");
    // All 64 bits are set, so a signed conversion would print -1.
    EXPECT_EQ(view(BaseString::stringWithUnsignedLongLong(~0ull)), "18446744073709551615");
    EXPECT_EQ(view(BaseString::stringWithDouble(0.1)), "0.1");
    EXPECT_EQ(view(BaseString::stringWithDouble(1e20)), "1e+20");
}

TEST(BaseString, FindsBytesFromBothEnds) {
    BaseString* string = str("abc");
    // Index -1 is the last byte and -3 the first of three. Outside the text the result is 0, not
    // an error.
    const struct {
        int64_t index;
        char byte;
    } cases[] = {{0, 'a'}, {2, 'c'}, {-1, 'c'}, {-3, 'a'}, {-4, 0}, {3, 0}, {99, 0}};
    for (const auto& c : cases) EXPECT_EQ(string->byteAtIndex(c.index), c.byte) << c.index;
    // An end behind the text is cut to its length, and a start behind the end gives an empty
    // string.
    EXPECT_EQ(view(string->substring(1, 99)), "bc");
    EXPECT_EQ(view(string->substring(2, 1)), "");
    EXPECT_EQ(string->substring(0, 3), string);
}

TEST(BaseString, ComparesBytes) {
    EXPECT_LT("a"_S->compare("b"_S), 0);
    EXPECT_GT("\x80"_S->compare("a"_S), 0) << "bytes are unsigned";
    EXPECT_FALSE("ab"_S->isEqual("abc"_S));
    EXPECT_FALSE("1"_S->isEqual(boxed(1)));
}

TEST(BaseString, DecodesUTF8AndReportsWhatIsWrong) {
    // The length is the number of bytes that one call consumes. "\xE2x" uses up one byte, so that
    // the "x" after the broken character can still be read.
    const struct {
        const char* bytes;
        uint32_t codePoint;
        std::size_t length;
        const char* message;
    } cases[] = {
        {"a", 'a', 1, ""},
        {"\xC3\xA9", 0xE9, 2, ""},
        {"\xF0\x9F\x9B\xA9", 0x1F6E9, 4, ""},
        {"\x80", 0xFFFD, 1, "Invalid UTF-8 string"},
        {"\xFF", 0xFFFD, 1, "Invalid UTF-8 string"},
        {"\xE2\x82", 0xFFFD, 2, "Invalid UTF-8 string"},
        {"\xE2x", 0xFFFD, 1, "Invalid UTF-8 string"},
        {"\xC0\x80", 0xFFFD, 2, "Overlong character U+0 in UTF-8 in 2 bytes"},
        {"\xED\xA0\x80", 0xFFFD, 3, "Illegal surrogate code point U+D800 in UTF-8"},
        {"\xEF\xBF\xBE", 0xFFFD, 3, "Reserved Unicode code point U+FFFE in UTF-8"},
        {"\xF4\x90\x80\x80", 0xFFFD, 4, "Unicode code point too high U+110000 in UTF-8"},
    };
    for (const auto& c : cases) {
        LoggedMessages log;
        std::size_t position = 0;
        EXPECT_EQ(str(c.bytes)->getNextUTF8Code(position, true), c.codePoint) << c.message;
        EXPECT_EQ(position, c.length) << c.message;
        // An empty message marks a valid character, for which nothing may be logged.
        EXPECT_EQ(log.count(c.message), *c.message ? 1 : 0) << c.message;
        EXPECT_EQ(str(c.bytes)->isValidUTF8(), !*c.message) << c.message;
    }
    // The length is given so that the NUL becomes part of the string. It makes the text invalid
    // here.
    EXPECT_FALSE(str({"a\0b", 3})->isValidUTF8());
    EXPECT_EQ(view(str("a\x80z")->stringByReplacingInvalidUTF8()), "a\uFFFDz");
    EXPECT_EQ(str("é🛩")->utf8Length(), 2u);
}

TEST(BaseString, ConvertsToUTF16AndBack) {
    BaseString* string = str("é🛩x");
    EXPECT_EQ(std::u16string_view(string->UTF16String()), u"é🛩x");
    // The same pointer twice means that the converted text is kept with the string.
    EXPECT_EQ(string->UTF16String(), string->UTF16String());
    EXPECT_EQ(view(BaseString::stringWithUTF16(u"é🛩x")), "é🛩x");
    // The text has four units, since the plane takes a surrogate pair. As with bytes, -1 would be
    // all of it and -2 leaves out the last.
    EXPECT_EQ(view(BaseString::stringWithUTF16(u"é🛩x", -2)), "é🛩");
    // 0xD83D is the first half of a pair without its second. The conversion stops there, so the
    // "b" is dropped too.
    const char16_t broken[] = {'a', 0xD83D, 'b', 0};
    EXPECT_EQ(view(BaseString::stringWithUTF16(broken)), "a") << "ends at half a character";
}

TEST(BaseString, EscapesInEachSyntax) {
    BaseString* string = str("\t\x01\"\\é");
    // One text in five syntaxes. Text leaves the backslash single, Lua writes the control
    // character with three decimal digits, and Display changes nothing.
    const struct {
        uint32_t syntax;
        const char* text;
    } cases[] = {
        {describe::Text, R"("\t)"
                         "\x01"
                         R"(\"\é")"},
        {describe::JSON, R"("\t\u0001\"\\é")"},
        {describe::Lua, R"("\t\001\"\\é")"},
        {describe::Source, R"("\t\x01\"\\é"_S)"},
        {describe::Display, "\t\x01\"\\é"},
    };
    for (const auto& c : cases) EXPECT_EQ(view(string->description(c.syntax)), c.text) << c.syntax;
}

TEST(BaseMutableString, GrowsAndShrinks) {
    auto* text = make<BaseMutableString>();
    for (int i = 0; i < 100; ++i) text->appendByte('a');
    EXPECT_EQ(view(text), std::string(100, 'a'));
    text->setLength(2);
    // Both appends read from the buffer that they extend, so they must cope with its being moved.
    // The length goes from 2 to 4 and then by another 3 to 7.
    text->appendString(text);
    text->append(text->view().substr(1));
    EXPECT_EQ(view(text), "aaaaaaa");
    text->deleteLastBytes(5);
    text->appendUnicodeCharacter(0x1F6E9);
    text->appendFormat("%P%d", "x", 1);
    EXPECT_EQ(view(text), "aa🛩/x1");
    // Nine bytes are cut to 4 and then to 3, so nothing is filled in yet. Deleting 99 bytes merely
    // empties the string, and the last call fills it with two question marks.
    text->setLengthFilling(4, '?');
    text->setLengthFilling(3, '?');
    text->deleteLastBytes(99);
    text->setLengthFilling(2, '?');
    EXPECT_STREQ(text->utf8(), "??");
    text->setString(nullptr);
    EXPECT_TRUE(text->isEmpty());
}

TEST(BaseMutableString, ComparesByWhatItHoldsNow) {
    auto* text = make<BaseMutableString>("a"_S);
    EXPECT_TRUE(text->isEqual("a"_S));
    // Converts before the change, so that a kept UTF-16 text would be out of date after the
    // append.
    EXPECT_EQ(std::u16string(text->UTF16String()), u"a");
    BaseString* before = text->immutableCopy();
    text->appendByte('b');
    EXPECT_EQ(std::u16string(text->UTF16String()), u"ab");
    EXPECT_TRUE("ab"_S->isEqual(text));
    // The hash has to follow the content, because equal strings must have equal hashes whichever
    // class they are of.
    EXPECT_EQ(text->hash(), "ab"_S->hash());
    EXPECT_EQ(view(before), "a");
}
