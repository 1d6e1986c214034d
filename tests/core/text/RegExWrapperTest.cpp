/*
 * Checks searching, whole matches and replacing with regular expressions on BaseString. A match
 * comes back as an array with the matched text first and its groups after it, or as null; groups()
 * flattens that into one string which a table can hold. Replacing hands the same kind of array to
 * a function that returns the new text, or fills in a template with $1 and $&. The last tests
 * cover the reuse of compiled patterns, invalid patterns and very long texts.
 */
#include "core/text/RegExWrapper.h"

#include <gtest/gtest.h>

#include "core/containers/BaseArray.h"
#include "core/text/BaseMutableString.h"

namespace {

/// The groups, each followed by a ";"; "none" without a match.
std::string groups(BaseTypedArray<BaseString>* found) {
    if (!found) return "none";
    std::string text;
    for (BaseString* group : *found) text.append(group->view()).append(";");
    return text;
}

}  // namespace

TEST(RegEx, FindsTheFirstMatchAnywhere) {
    // A group that took no part, such as (y)? on "12x", still gets an empty entry, so the numbers
    // of later groups hold. Under (?b) the plus is a plain character.
    const struct {
        const char *text, *pattern, *groups;
    } cases[] = {
        {"12x", "([0-9]+)(y)?x", "12x;12;;"},
        {"a 12 34", "([0-9]+)", "12;12;"},
        {"none here", "[0-9]", "none"},
        {"ABC", "(?i)abc", "ABC;"},
        {"ABC", "abc", "none"},
        {"ab", "(?:a)(b)", "ab;b;"},
        {"a+b", "(?b)a+b", "a+b;"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(groups(BaseString::matchRegex(str(c.text), str(c.pattern))), c.groups) << c.pattern;
    EXPECT_EQ(BaseString::matchRegex(nullptr, "a"_S), nullptr);
    EXPECT_EQ(BaseString::matchRegex("a"_S, nullptr), nullptr);
}

TEST(RegEx, MatchesWholeTexts) {
    // A search would be content with the first alternative "a"; a whole match has to go on to
    // "ab".
    EXPECT_EQ(groups(BaseString::matchWholeRegex("ab"_S, "a|ab"_S)), "ab;");
    EXPECT_EQ(groups(BaseString::matchWholeRegex("abc"_S, "a|ab"_S)), "none");
}

TEST(RegEx, ReplacesMatches) {
    const auto bracketed = [](BaseTypedArray<BaseString>* found) { return formatted("<%S>", found->objectAtIndex(0)); };
    // x* matches nothing at three places in "éa": before, between and after the letters, but not
    // between the two bytes of é. After the first replacement ^ must not match again at the second
    // a.
    const struct {
        const char *text, *pattern, *result;
    } cases[] = {
        {"a12b3", "[0-9]+", "a<12>b<3>"},
        {"éa", "x*", "<>é<>a<>"},
        {"aa", "^a", "<a>a"},
        {"", "a", ""},
    };
    for (const auto& c : cases)
        EXPECT_STREQ(BaseString::replaceRegexMatches(str(c.text), str(c.pattern), bracketed)->utf8(), c.result);
    // A null from the function leaves the match as it was.
    EXPECT_STREQ(BaseString::replaceRegexMatches("a1"_S, "[0-9]"_S, [](auto*) { return nullptr; })->utf8(), "a1");
    EXPECT_STREQ(BaseString::stringByReplacingRegex("k=v"_S, "(\\w)=(\\w)"_S, "$2=$1 ($&)"_S)->utf8(), "v=k (k=v)");
}

TEST(RegEx, CompilesAPatternOnceUnlessItCanChange) {
    BaseString* pattern = str("a+");
    EXPECT_EQ(BaseString::regex(pattern), BaseString::regex(pattern));
    auto* changing = make<BaseMutableString>("a"_S);
    EXPECT_NE(BaseString::matchRegex("a"_S, changing), nullptr);
    // A compiled "a" kept for this object would still match here.
    changing->setString("b"_S);
    EXPECT_EQ(BaseString::matchRegex("a"_S, changing), nullptr);
}

TEST(RegEx, ThrowsForAnInvalidPattern) { EXPECT_THROW(BaseString::matchRegex("a"_S, "("_S), std::regex_error); }

TEST(RegEx, SurvivesLongTexts) {
    const std::string letters(100'000, 'a');
    EXPECT_EQ(groups(BaseString::matchRegex(str(letters + "b"), "((a)*)b$"_S)), letters + "b;" + letters + ";a;");
    EXPECT_EQ(BaseString::replaceRegexMatches(str(letters), "a"_S, [](auto*) { return "b"_S; })->view(),
              std::string(100'000, 'b'));
}
