/*
 * Wraps single elements in a property list header, parses them and compares the result as JSON
 * with sorted keys. A damaged list gives null, shown as "nothing". One test starts from objects,
 * writes them as a property list and reads them back, which ties the parser to the library's own
 * writer.
 */
#include "core/formats/PropertyListParser.h"

#include <gtest/gtest.h>

#include "core/containers/BaseDictionary.h"
#include "core/objects/Description.h"
#include "core/values/BaseBuffer.h"

namespace {

const std::string header = "<?xml version=\"1.0\"?>\n<!DOCTYPE plist PUBLIC \"x\">\n<plist version=\"1.0\">\n";

BaseObject* parse(const std::string& document) {
    return PropertyListParser::parsePropertyList(BaseBuffer::bufferWithBytes(document.data(), document.size()));
}

/// As JSON; "nothing" for a damaged list.
std::string valueOf(const std::string& element) {
    // Adds the closing tag of the list itself, so an element left open runs into it.
    BaseObject* value = parse(header + element + "</plist>\n");
    return value ? BaseObject::toString(value, describe::JSON | describe::Compact | describe::SortKeys)->utf8()
                 : "nothing";
}

}  // namespace

TEST(PropertyListParser, ReadsTheElementsOfTheFormat) {
    // The first case shows that a number's closing tag need not match its opening one. In strings,
    // backslash escapes are decoded while entities such as &amp; stay as they are, and data
    // arrives as its undecoded text, line break included.
    const struct {
        const char* element;
        const char* value;
    } cases[] = {
        {"<dict> <key>a</key> <integer>5</real> <key>b</key><array><true/><false /></array> </dict>",
         R"({"a":5,"b":[true,false]})"},
        {"<array/>", "[]"},
        {"<dict/>", "{}"},
        {"<string/>", R"("")"},
        {"<string>a &amp; b\\n\\u00e9</string>", R"("a &amp; b\né")"},
        {"<data>AQ\nID</data>", R"("AQ\nID")"},
        {"<real>-1.5e3</real>", "-1500"},
    };
    for (const auto& c : cases) EXPECT_EQ(valueOf(c.element), c.value) << c.element;
}

TEST(PropertyListParser, TakesBackWhatObjectsWrite) {
    BaseDictionary* route = Dict("name"_S, "Bern"_S, "active"_S, true, "legs"_S, Array(1.5, 2));
    EXPECT_EQ(valueOf(BaseObject::toString(route, describe::PropertyList)->utf8()),
              R"({"active":true,"legs":[1.5,2],"name":"Bern"})");
}

TEST(PropertyListParser, RefusesDamagedLists) {
    const char* elements[] = {
        "",
        "<dict><key>a</key></dict>",
        "<dict><string>a</string></dict>",
        "<array><integer>x</integer></array>",
        "<string>\\x</string>",
        "<string>a",
        "<data>a",
        "<true/> x",
    };
    for (const char* element : elements) EXPECT_EQ(valueOf(element), "nothing") << element;
    // The element is sound, but without the XML header the list is refused.
    EXPECT_EQ(parse("<plist><true/></plist>"), nullptr);
    EXPECT_EQ(parse("<?xml"), nullptr);
    EXPECT_EQ(PropertyListParser::parsePropertyList(nullptr), nullptr);

    std::string deep;
    // The arrays are never closed. The parser has to give up on them without using up the stack.
    for (int i = 0; i < 100000; ++i) deep += "<array>";
    EXPECT_EQ(valueOf(deep), "nothing");
}
