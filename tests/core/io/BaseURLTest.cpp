#include "core/io/BaseURL.h"

#include <gtest/gtest.h>

#include "core/containers/BaseArray.h"
#include "core/objects/Description.h"

namespace {

std::string roundTrip(const char* text, bool normalize = false) {
    return BaseURL::urlWithString(str(text), normalize)->absoluteString()->utf8();
}

}  // namespace

TEST(BaseURL, TakesAURLApartAndPutsItTogetherAgain) {
    const char* text = "https://anna:secret@example.org:8080/maps/europe/alps.db?zoom=9&day#layer/hills";
    auto* url = BaseURL::urlWithString(str(text));
    const struct {
        BaseString* key;
        const char* value;
    } parts[] = {
        {"scheme"_S, "https"},         {"user"_S, "anna"},        {"pass"_S, "secret"},
        {"host"_S, "example.org"},     {"port"_S, "8080"},        {"pathBase"_S, "/maps/europe/"},
        {"pathRelative"_S, "alps.db"}, {"query"_S, "zoom=9&day"},
    };
    for (const auto& part : parts) EXPECT_STREQ(url->parts->stringForKey(part.key)->utf8(), part.value);
    EXPECT_EQ(url->parts->arrayForKey("fragment"_S)->count(), 2u);
    EXPECT_STREQ(url->absoluteString()->utf8(), text);

    url->setAuthority("bob@example.org"_S);
    EXPECT_EQ(url->parts->stringForKey("pass"_S), nullptr) << "the password was another user's";
}

TEST(BaseURL, ComposesTheUsualForms) {
    const struct {
        const char *text, *composed;
    } cases[] = {
        {"http://example.org", "http://example.org/"},
        {"http://example.org/a/b/", "http://example.org/a/b/"},
        {"mailto:anna@example.org", "mailto:///anna@example.org"},
        {"/a/b", "/a/b"},
        {"", ""},
    };
    for (const auto& c : cases) EXPECT_EQ(roundTrip(c.text), c.composed);
}

TEST(BaseURL, ACopyIsDescribedByTheSameText) {
    BaseString* text = "https://example.org:8443/a/b.txt?c=d"_S;
    EXPECT_EQ(BaseObject::toString(BaseURL::urlWithString(text)->copy(ShareValues), describe::Display)->view(),
              text->view());
}

TEST(BaseURL, NormalizingNeverLeavesTheHost) {
    EXPECT_EQ(roundTrip("http://host/../.evil.example/x", true), "http://host/.evil.example/x");
    const struct {
        const char *path, *normalized;
    } cases[] = {{"/a/./b/../c/", "/a/c"}, {"a/../../b", "b"}, {"/", ""}, {"/../..", ""}, {"a//b", "a/b"}};
    for (const auto& c : cases) EXPECT_STREQ(BaseURL::normalizedPath(str(c.path))->utf8(), c.normalized) << c.path;
}

TEST(BaseURL, QueriesArePercentEncoded) {
    EXPECT_STREQ(BaseURL::queryStringFromDictionary(Dict("a&b"_S, "x y"_S))->utf8(), "a%26b=x%20y");
    EXPECT_STREQ(BaseURL::queryStringFromDictionary(Dict())->utf8(), "");
}
