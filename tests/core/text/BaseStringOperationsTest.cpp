/*
 * Checks how BaseString searches, splits, replaces and converts text, mostly with tables of inputs
 * and expected results. The helper view turns a null string into "(null)", so a table can expect
 * null like any other text. Where an expectation compares pointers instead of views, it demands
 * one particular object: the string itself when there is nothing to change, or the shared empty
 * constant.
 */
#include <gtest/gtest.h>

#include "core/containers/BaseArray.h"
#include "core/text/BaseMutableString.h"
#include "core/text/BaseString.h"
#include "core/values/BaseNumber.h"
#include "fixtures/LoggedMessages.h"

namespace {

std::string_view view(BaseString* string) { return string ? string->view() : "(null)"; }
// The bar makes empty parts visible: ",a," splits into an empty part, "a" and another empty part,
// which reads "|a|".
std::string joined(BaseArray* array) { return std::string(view(BaseString::componentsJoinedByString(array, "|"_S))); }

}  // namespace

TEST(BaseStringOperations, SearchAndCompare) {
    BaseString* text = str("Abc.TXT");
    // A null prefix counts as an empty one, which every text has.
    EXPECT_TRUE(text->hasPrefix("Abc"_S) && text->hasPrefix(nullptr));
    EXPECT_FALSE(text->hasPrefix("abc"_S) || "A"_S->hasPrefix(text));
    EXPECT_TRUE(text->hasSuffix(".TXT"_S) && text->hasSuffix(".txt"_S, true));
    EXPECT_FALSE(text->hasSuffix(".txt"_S) || "T"_S->hasSuffix(text));
    EXPECT_TRUE(BaseString::containsString("GRÜN"_S, "ü"_S, true));
    EXPECT_FALSE(BaseString::containsString("GRÜN"_S, "ü"_S) || BaseString::containsString(nullptr, "a"_S));
    EXPECT_EQ(text->indexOfString("c."_S), 2);
    EXPECT_EQ(text->indexOfString("x"_S), -1);
    EXPECT_EQ(BaseString::countOfByte("a,b,c"_S, ','), 2u);
    // Letters are compared without case, so the result depends on "c" against "d" alone.
    EXPECT_EQ("ABC"_S->compareCaseInsensitive("abd"_S), -1);
    EXPECT_EQ("ABC"_S->compareCaseInsensitive("abc"_S), 0);
    EXPECT_TRUE("_a1"_S->isIdentifier());
    EXPECT_FALSE("1a"_S->isIdentifier() || ""_S->isIdentifier() || "é"_S->isIdentifier());
}

TEST(BaseStringOperations, ChangeCase) {
    // Case changes go character by character, so "ß" stays, as its capital form would be two
    // letters. The letter above U+FFFF is left alone, but the "a" after it is still changed.
    const struct {
        const char *text, *lower, *upper;
    } cases[] = {
        {"AbC", "abc", "ABC"},
        {"Ünder Жar", "ünder жar", "ÜNDER ЖAR"},
        {"Straße", "straße", "STRAßE"},
        {"𐐨a", "𐐨a", "𐐨A"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(view(str(c.text)->lowercaseString()), c.lower);
        EXPECT_EQ(view(str(c.text)->uppercaseString()), c.upper);
    }
    BaseString* lower = str("abc 1");
    // Text that is already in lower case comes back as the same object, without a copy.
    EXPECT_EQ(lower->lowercaseString(), lower);
}

TEST(BaseStringOperations, TrimBlanks) {
    BaseString* trimmed = str("a b");
    EXPECT_EQ(trimmed->trim(), trimmed);
    EXPECT_EQ(view(str(" \t\v a b\r\n")->trim()), "a b");
    // Blanks alone shrink to the shared constant for the empty string.
    EXPECT_EQ(str("   ")->trim(), ""_S);
}

TEST(BaseStringOperations, SplitAndJoin) {
    // A negative maxParts sets no limit. With 2, the last part keeps the rest, "b,c", and with 1
    // or 0 the text stays whole. An empty separator does not split either.
    const struct {
        const char *text, *separator;
        int32_t maxParts;
        const char* parts;
    } cases[] = {
        {"a,b,c", ",", -1, "a|b|c"}, {"a,b,c", ",", 2, "a|b,c"}, {"a,b,c", ",", 1, "a,b,c"}, {"a,b,c", ",", 0, "a,b,c"},
        {"", ",", -1, ""},           {",a,", ",", -1, "|a|"},    {"a::b", "::", -1, "a|b"},  {"ab", "", -1, "ab"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(joined(str(c.text)->componentsSeparatedByString(str(c.separator), c.maxParts)), c.parts) << c.text;
    EXPECT_EQ(view(BaseString::componentsJoinedByString(Array("a"_S, 1, 2.5), ", "_S, "("_S, ")"_S)), "(a, 1, 2.5)");
    EXPECT_EQ(view(BaseString::stringByAppendingString(nullptr, "b"_S)), "b");
    EXPECT_EQ(view("b"_S->stringByPrependingString("a"_S)), "ab");
}

TEST(BaseStringOperations, Replace) {
    // The search goes on behind each match, so "aaa" has one "aa" and becomes "ba". A null
    // replacement removes the match and a null search changes nothing, but an empty search gives
    // null.
    const struct {
        BaseString *text, *search, *replacement;
        const char* result;
    } cases[] = {
        {"aXbX"_S, "X"_S, "yy"_S, "ayybyy"}, {"aaa"_S, "aa"_S, "b"_S, "ba"},   {"abc"_S, "b"_S, nullptr, "ac"},
        {"abc"_S, nullptr, nullptr, "abc"},  {"abc"_S, ""_S, "x"_S, "(null)"}, {nullptr, "a"_S, "b"_S, "(null)"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(view(BaseString::stringByReplacingOccurrences(c.text, c.search, c.replacement)), c.result);
    EXPECT_EQ(view("a\\b"_S->stringByReplacingByte('\\', '/')), "a/b");
    EXPECT_EQ(view("abc"_S->stringByRemovingPrefix("ab"_S)), "c");
    EXPECT_EQ(view("abc"_S->stringByRemovingPrefix("b"_S)), "abc");
}

TEST(BaseStringOperations, TakePathsApart) {
    // A dot that begins the name starts no extension, and neither does a dot in a folder's name,
    // as in "a.d/b". After a trailing slash the last component is empty.
    const struct {
        const char *path, *last, *name, *extension, *withoutExtension, *parent;
    } cases[] = {
        {"a/b.tar.gz", "b.tar.gz", "b.tar", "gz", "a/b.tar", "a"},
        {"a.d/b", "b", "b", "", "a.d/b", "a.d"},
        {"a/.hidden", ".hidden", ".hidden", "", "a/.hidden", "a"},
        {".hidden", ".hidden", ".hidden", "", ".hidden", ""},
        {"a/b/", "", "", "", "a/b/", "a"},
        {"/a", "a", "a", "", "/a", ""},
        {"/", "", "", "", "/", ""},
        {"C:/", "", "", "", "C:/", "C:"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(view(str(c.path)->lastPathComponent()), c.last) << c.path;
        EXPECT_EQ(view(str(c.path)->lastPathComponent(false)), c.name) << c.path;
        EXPECT_EQ(view(str(c.path)->pathExtension()), c.extension) << c.path;
        EXPECT_EQ(view(str(c.path)->stringByDeletingPathExtension()), c.withoutExtension) << c.path;
        EXPECT_EQ(view(str(c.path)->stringByDeletingLastPathComponent()), c.parent) << c.path;
    }
    // The slash of a root has to stay, since "C:" is a different path from "C:/". With two letters
    // before the colon it is no drive, so "ab:/" loses its slash.
    const struct {
        const char *path, *withoutSlash;
    } slashes[] = {{"a/", "a"}, {"/", "/"}, {"C:/", "C:/"}, {"ab:/", "ab:"}};
    for (const auto& c : slashes) EXPECT_EQ(view(str(c.path)->stringByRemovingTrailingSlash()), c.withoutSlash);
}

TEST(BaseStringOperations, PutPathsTogether) {
    EXPECT_EQ(view("a/b.txt"_S->stringByReplacingPathExtension("md"_S)), "a/b.md");
    EXPECT_EQ(view("a/b"_S->stringByReplacingPathExtension(".md"_S)), "a/b.md");
    // The slashes on both sides are merged into one.
    EXPECT_EQ(view("a/"_S->stringByAppendingPathComponent("/b"_S)), "a/b");
    EXPECT_EQ(view("a/b"_S->stringByReplacingLastPathComponent("c"_S)), "a/c");
    EXPECT_EQ(view("b"_S->stringByReplacingLastPathComponent("c"_S)), "c");
    auto* path = make<BaseMutableString>();
    path->appendPathComponent("a"_S);
    // The string is appended to itself, so its bytes must still be readable while it grows.
    path->appendPathComponent(path);
    EXPECT_EQ(view(path), "a/a");
}

TEST(BaseStringOperations, ReadNumbers) {
    EXPECT_EQ(BaseString::intValue(" -12abc"_S), -12);
    EXPECT_EQ(BaseString::intValue("abc"_S, 7), 7);
    EXPECT_EQ(BaseString::intValue(nullptr, 7), 7);
    // 4294967295 has all 32 bits set, which reads as -1 in a signed integer.
    EXPECT_EQ(BaseString::intValue("4294967295"_S), -1) << "masks keep their bits";
    EXPECT_EQ(BaseString::longLongValue("4294967296"_S), 4294967296);
    // A nautical mile is 1852 metres, and 3 * 1852 = 5556.
    EXPECT_EQ(BaseString::doubleValue("3 NM"_S), 5556);
    // A distance does not fit when a speed is wanted, so the default is returned. A number without
    // a unit, as in the next line, is taken as it is.
    EXPECT_EQ(BaseString::doubleValue("3_NM"_S, -1, unitKind::Speed), -1);
    EXPECT_EQ(BaseString::doubleValue("3"_S, -1, unitKind::Speed), 3);
    EXPECT_EQ(BaseString::doubleValue("3 furlong"_S, -1), -1);
}

TEST(BaseStringOperations, EncodeAndDecodeURLs) {
    // The slash is encoded too, so the result can serve as a single part of a path. "é" is two
    // bytes in UTF-8 and gives two escapes.
    EXPECT_EQ(view("a b/é~"_S->stringByEncodingURL()), "a%20b%2F%C3%A9~");
    // An escape without two hex digits stays as text. In "%%41" the first sign is kept and the
    // decoding starts again at the second, which gives "%A".
    const struct {
        const char *text, *decoded;
    } cases[] = {
        {"a+b%41", "a bA"}, {"%c3%A9", "é"}, {"100% sure", "100% sure"}, {"%4", "%4"}, {"%", "%"}, {"%%41", "%A"},
    };
    for (const auto& c : cases) EXPECT_EQ(view(str(c.text)->stringByDecodingURL()), c.decoded);
}

TEST(BaseStringOperations, NormaliseUnicode) {
    // The D forms split "é" into a letter and an accent, and the C forms join them. The ligature
    // is taken apart by the K forms alone.
    const struct {
        NormalForm form;
        const char* text;
    } cases[] = {
        {NormalForm::NFD, "e\u0301ﬁ"},
        {NormalForm::NFC, "éﬁ"},
        {NormalForm::NFKD, "e\u0301fi"},
        {NormalForm::NFKC, "éfi"},
    };
    for (const auto& c : cases) EXPECT_EQ(view("éﬁ"_S->normalizedString(c.form)), c.text);
    // An invalid byte becomes U+FFFD and does not stop the rest from being composed.
    EXPECT_EQ(view("e\u0301\x80"_S->normalizedString(NormalForm::NFC)), "é\uFFFD");
}

TEST(BaseStringOperations, RepairTextThatWasEncodedTwice) {
    LoggedMessages log;
    // "é" is C3 A9 in UTF-8. Taking each byte for a character and encoding it again gives U+00C3
    // U+00A9, which is what has to be undone here.
    EXPECT_EQ(view("\u00C3\u00A9t\u00C3\u00A9"_S->fixDoubleUTF8Encoding()), "été");
    EXPECT_EQ(log.count("Double UTF-8 encoded string 'Ã©tÃ©' converted to 'été'"), 1);
    // Sound text must come back as the same object. The characters of "été" read as bytes are no
    // valid UTF-8, and the arrow does not fit into one byte.
    for (BaseString* sound : {"été"_S, "plain"_S, "\u00C3"_S, "→"_S}) EXPECT_EQ(sound->fixDoubleUTF8Encoding(), sound);
}
