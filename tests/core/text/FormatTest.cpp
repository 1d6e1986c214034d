/*
 * Compares formatted text with the text expected for it. Each format goes through text(), which
 * takes it as a run-time string, so that tables of cases and formats that don't fit their
 * arguments can use the same path. The tests begin with the printf conversions, go on to those of
 * this dialect, such as %@, %P, %q, %U and %k, and then to mismatched arguments. The localization
 * tests at the end check the fallback to the key and when a translated format may stand in for the
 * original one.
 */
#include "core/text/Format.h"

#include <gtest/gtest.h>

#include "core/containers/BaseDictionary.h"
#include "core/text/BaseLocalizationManager.h"
#include "core/values/BaseNumber.h"
#include "core/values/BaseUnit.h"
#include "fixtures/LoggedMessages.h"

namespace {

template <class... A>
std::string text(std::string_view format, const A&... arguments) {
    return std::string(formattedAtRunTime(format, arguments...)->view());
}

}  // namespace

TEST(Format, PrintsNumbersAsPrintfDoes) {
    EXPECT_EQ(text("%5d|%-5d|%05d|%+d|%x|%X|%o", 42, 42, -42, 42, 255, 255, 8), "   42|42   |-0042|+42|ff|FF|10");
    EXPECT_EQ(text("%lld %ld %zd %hd", 1, 2LL, 3L, short{4}), "1 2 3 4") << "the argument's own size counts";
    // INT64_MIN keeps its 64 bits under a plain %d, while the int -1 gives only the eight hex
    // digits of its 32 bits.
    EXPECT_EQ(text("%d %u %x", INT64_MIN, UINT64_MAX, -1), "-9223372036854775808 18446744073709551615 ffffffff");
    EXPECT_EQ(text("%.2f|%8.1f|%-8.1f|%08.1f|%g|%.3g", 1.005, -2.5, 2.5, -2.5, 0.5f, 1234.5),
              "1.00|    -2.5|2.5     |-00002.5|0.5|1.23e+03");
    EXPECT_EQ(text("%*d|%-*d|%.*f", 4, 1, 4, 1, 2, 0.5), "   1|1   |0.50");
    // The prefix counts towards the width, so 0x00ff fills six places. A precision sets the least
    // number of digits: -7 becomes -007 and is then padded to six.
    EXPECT_EQ(text("%#x|%#06x|%#o|% d|%.3d|%6.3d|%+.1f|%06.1f", 255, 255, 8, 5, 7, -7, 0.5, -0.0),
              "0xff|0x00ff|010| 5|007|  -007|+0.5|-000.0");
    // The precision is cut down: "0." and 99 decimals make 101 characters.
    EXPECT_EQ(text("%.*f", 5000, 0.5).size(), 101u) << "longer than anybody needs";
    // A negative width from an argument means left-aligned. The limit on decimals doesn't hold for
    // strings, of which all 200 characters come through.
    EXPECT_EQ(text("%*d|%.*s", -5, 1, 200, std::string(300, 'x')), "1    |" + std::string(200, 'x'));
    EXPECT_EQ(text("100%% %c", 'x'), "100% x");
}

TEST(Format, PrintsAnyArgumentAsText) {
    EXPECT_EQ(text("%s %s %S %s %s", true, 'c', 1.5, u"é", std::string("str")), "true c 1.5 é str");
    EXPECT_EQ(text("%S %S %S", "a"_S, Retained<BaseString>(str("b")), static_cast<BaseObject*>(Dict("k"_S, 1))),
              "a b {\"k\":1}");
    EXPECT_EQ(text("%s %S", static_cast<const char*>(nullptr), static_cast<BaseString*>(nullptr)), "(null) (null)");
    EXPECT_EQ(text("%5s|%-5s|%.2s", "ab", "ab", "abc"), "   ab|ab   |ab");
}

TEST(Format, DescribesObjects) {
    EXPECT_EQ(text("%@ %257@ %@", "a"_S, Dict("k"_S, Array("x"_S)), static_cast<BaseObject*>(nullptr)),
              "\"a\" {\"k\":[\"x\"]} (null)");
}

TEST(Format, JoinsPathComponentsWithOneSlash) {
    const struct {
        const char *a, *b, *path;
    } cases[] = {
        {"a", "b", "a/b"},   {"a/", "b", "a/b"}, {"a", "/b", "a/b"},
        {"a/", "/b", "a/b"}, {"", "b", "b"},     {"", "/b", "/b"},
    };
    for (const auto& c : cases) EXPECT_EQ(text("%P%P", c.a, c.b), c.path);
}

TEST(Format, Quotes) {
    EXPECT_EQ(text("%q %#q %q", "a\t\"b\"", "it's", static_cast<BaseString*>(nullptr)), R"("a\t\"b\"" 'it''s' "")");
}

TEST(Format, ShowsQuantitiesInTheAskedUnit) {
    // %U takes two arguments, the quantity and a format that names the unit in brackets: 1852 m /
    // 1852 = 1.0 NM.
    EXPECT_EQ(text("%U|%s|%.1f|%k", Metres(1852), "%.1f [NM]"_S, Metres(5), Metres(5), Metres(5000)),
              "1.0 NM|5 m|5.0|5km");
    EXPECT_EQ(text("%s", BaseUnit<double, 0, 1, -1, 0, 0>(3)), "3 m/s");
}

TEST(Format, ShortensNumbersWithPrefixes) {
    // The prefix must suit the rounded number: 999.96 with one decimal would be 1000.0, so it
    // becomes 1.0k.
    const struct {
        const char* format;
        double value;
        const char* text;
    } cases[] = {
        {"%k", 999, "999"},       {"%k", 1000, "1k"},    {"%k", 0.002, "2m"},        {"%k", 0, "0"},
        {"%.1kB", 1500, "1.5kB"}, {"%4k", 12345, "12k"}, {"% .1k", 2.5e7, "25.0 M"}, {"%k", -5, "-5"},
        {"%.1k", 999.96, "1.0k"},
    };
    for (const auto& c : cases) EXPECT_EQ(text(c.format, c.value), c.text) << c.format << " of " << c.value;
    EXPECT_EQ(text("%k %k", -5L, BaseNumber::numberWithDouble(1852, unitKind::Distance)), "-5 2km");
}

TEST(Format, MendsWhatDoesNotFit) {
    EXPECT_EQ(text("%d", 1.5), "1.500000");
    EXPECT_EQ(text("%@", "text"), "text");
    EXPECT_EQ(text("a %d b"), "a %");
    EXPECT_EQ(text("%d", 1, 2), "12");
    // 1.5 can't be a width, so it is printed in place of the conversion as 1.500000, and the
    // unused 2 is appended.
    EXPECT_EQ(text("%*d", 1.5, 2), "1.5000002");
    EXPECT_EQ(text("%e%d", 7), "%d7") << "%e is no conversion of this dialect";
    EXPECT_EQ(text("%"), "");
}

TEST(Localization, FallsBackToTheKey) {
    LoggedMessages log;
    EXPECT_EQ(localizedText("kItems"_S), "kItems"_S);
    EXPECT_EQ(log.count("Untranslated string 'kItems'"), 1);
    // A count of 1 picks form 0, the counts 0 and 2 pick form 1.
    const char* const forms[] = {"kItems[1]", "kItems[0]", "kItems[1]"};
    for (uint32_t count = 0; count < 3; ++count)
        EXPECT_STREQ(localizedIndexedText("kItems"_S, count)->utf8(), forms[count]);
}

TEST(Localization, UsesATranslatedFormatOnlyWithTheSameConversions) {
    // "noch %s" has another conversion than the key's %d and "noch" has none, so both give way to
    // the key.
    const struct {
        BaseString* translated;
        const char* text;
    } cases[] = {
        {"kRemaining%d"_S, "kRemaining5"}, {"noch %d"_S, "noch 5"},  {"noch %s"_S, "kRemaining5"},
        {"noch"_S, "kRemaining5"},         {nullptr, "kRemaining5"},
    };
    for (const auto& c : cases)
        EXPECT_STREQ(formatWithLocalizedFormat("kRemaining%d", c.translated, 5)->utf8(), c.text);
}
