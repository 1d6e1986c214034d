#include "geography/GPXDocument.h"

#include <gtest/gtest.h>

#include <fstream>

#include "fixtures/TemporaryFolder.h"

namespace {

/// The document that the text gives when it is read from a file.
BaseDictionary* read(std::string_view text) {
    const TemporaryFolder folder;
    const std::string path = folder.path("Flüge.gpx");
    std::ofstream(platform::filePath(path), std::ios::binary) << text;
    return GPXDocument::dictionaryFromFile(str(path));
}

std::string textAt(BaseKeyPathStorageObject* root, const char* keyPath) {
    auto* const text = root ? cast<BaseString>(root->valueForKeyPath(str(keyPath))) : nullptr;
    return text ? std::string(text->view()) : "(none)";
}

}  // namespace

TEST(GPXDocument, NestsTextsAndAttributesUnderTheirNames) {
    auto* const document = read(R"(<?xml version="1.0" encoding="UTF-8"?>
<gpx version="1.1" creator="Planner &amp; Co" xmlns="http://www.topografix.com/GPX/1/1">
  <metadata>
    <name>Alps</name>
    <author><name>Ann</name><email id="ann" domain="example.org"/><link href="http://example.org"><text>Home</text></link></author>
    <copyright author="Ann"><year>2020</year></copyright>
    <time>2020-05-17T08:30:00Z</time>
    <bounds minlat="46" minlon="6" maxlat="47"/>
    <extensions><userDefinedSpeed>120</userDefinedSpeed></extensions>
  </metadata>
  <wpt lat="46.20" lon="6.10"><ele>0430</ele><time>yesterday</time></wpt>
  <rte>
    <name>Geneva to Sion</name>
    <extensions><plan><fuel>80</fuel></plan></extensions>
    <rtept lat="46.238" lon="6.109"><name>LSGG</name>
      <extensions><planned_altitude>2500</planned_altitude></extensions></rtept>
    <rtept lat="46.219"/>
    <rtept lon="7.3"/>
  </rte>
  <trk><name>Flown</name><trkseg><trkpt lat="1" lon="2"/><trkpt lat="3" lon="4"/></trkseg><trkseg/></trk>
</gpx>)");
    const struct {
        const char *keyPath, *text;
    } cases[] = {
        {"version", "1.1"},
        {"creator", "Planner & Co"},
        {"xmlns", "http://www.topografix.com/GPX/1/1"},
        {"metadata.name", "Alps"},
        {"metadata.author.name", "Ann"},
        {"metadata.author.email", "ann@example.org"},
        {"metadata.author.link.url", "http://example.org"},
        {"metadata.author.link.text", "Home"},
        {"metadata.copyright.author", "Ann"},
        {"metadata.copyright.year", "2020"},
        {"metadata.time", "2020-05-17T08:30:00Z"},
        {"metadata.bounds.maxlat", "47"},
        {"metadata.bounds.maxlon", "(none)"},
        {"metadata.extensions.extensions.userDefinedSpeed", "120"},
        {"waypoints.0.lat", "46.20"},
        {"waypoints.0.ele", "0430"},
        {"waypoints.0.time", "1970-01-01T00:00:00Z"},
        {"routes.0.name", "Geneva to Sion"},
        {"routes.0.extensions.extensions.plan.fuel", "80"},
        {"routes.0.waypoints.0.name", "LSGG"},
        {"routes.0.waypoints.0.extensions.planned_altitude", "2500"},
        {"routes.0.waypoints.1.lat", "46.219"},
        {"routes.0.waypoints.2.lon", "(none)"},
        {"tracks.0.name", "Flown"},
        {"tracks.0.segments.0.waypoints.1.lon", "4"},
    };
    for (const auto& c : cases) EXPECT_EQ(textAt(document, c.keyPath), c.text) << c.keyPath;
    EXPECT_EQ(document->arrayForKey("routes"_S)->count(), 1u);
    EXPECT_EQ(cast<BaseArray>(document->valueForKeyPath("routes.0.waypoints"_S))->count(), 3u);
    EXPECT_EQ(cast<BaseArray>(document->valueForKeyPath("tracks.0.segments"_S))->count(), 2u);
}

TEST(GPXDocument, TakesAnIncompleteDocument) {
    auto* const document =
        read("<gpx creator='x'><metadata><author><name>Ann</name><email id='ann'/></author></metadata></gpx>");
    ASSERT_TRUE(document);
    EXPECT_EQ(textAt(document, "creator"), "(none)");
    EXPECT_EQ(textAt(document, "metadata.author.name"), "Ann");
    EXPECT_EQ(textAt(document, "metadata.author.email"), "(none)");
    for (BaseString* list : {"routes"_S, "tracks"_S, "waypoints"_S}) {
        ASSERT_TRUE(document->objectForKey<BaseArray>(list)) << list->view();
        EXPECT_EQ(document->arrayForKey(list)->count(), 0u);
    }
}

TEST(GPXDocument, ReadsOtherEncodingsAndPrefixes) {
    const auto inUTF16 = [](std::u16string_view text, bool isBigEndian) {
        std::string bytes;
        for (const char16_t unit : text) {
            const char high = static_cast<char>(unit >> 8), low = static_cast<char>(unit & 0xFF);
            bytes.append({isBigEndian ? high : low, isBigEndian ? low : high});
        }
        return bytes;
    };
    const std::u16string_view wide =
        u"<?xml version='1.0' encoding='UTF-16'?><gpx><rte><name>Z\u00FCrich \U0001F6E9</name></rte></gpx>";
    const std::pair<std::string, const char*> cases[] = {
        {inUTF16(u"\uFEFF" + std::u16string(wide), false), "Zürich 🛩"},
        {inUTF16(u"\uFEFF" + std::u16string(wide), true), "Zürich 🛩"},
        {inUTF16(wide, false), "Zürich 🛩"},
        {"<?xml version=\"1.0\" encoding=\"ISO-8859-1\"?><gpx><rte><name>Z\xFCrich \x96 G\xE4u</name></rte></gpx>",
         "Zürich – Gäu"},
        {"<?xml version='1.0' encoding='ISO-8859-15'?><gpx><rte><name>S\xBDur \xA4</name></rte></gpx>", "Sœur €"},
        {"<?xml version='1.0' encoding='UTF-8'?><gpx><rte><name>Z\xFCrich Gäu</name></rte></gpx>", "Zürich Gäu"},
        {"<g:gpx xmlns:g='x'><g:rte><g:name>Gäu</g:name></g:rte></g:gpx>", "Gäu"},
    };
    for (const auto& [bytes, name] : cases) EXPECT_EQ(textAt(read(bytes), "routes.0.name"), name);
}

TEST(GPXDocument, RefusesWhatIsNoGPX) {
    for (const char* text : {"", "<kml/>", "<gpx version='1.1'>", "\x89PNG"}) EXPECT_FALSE(read(text)) << text;
    EXPECT_FALSE(GPXDocument::dictionaryFromFile("/nowhere/flight.gpx"_S));
}

TEST(GPXDocument, TakesANameWithDotsAsOneKey) {
    std::string name = "a";
    for (int i = 0; i < 5500; ++i) name += ".a";
    auto* const document =
        read("<gpx><wpt lat='1' lon='2'><extensions><" + name + ">x</" + name + "></extensions></wpt></gpx>");
    auto* const extensions = cast<BaseDictionary>(document->valueForKeyPath("waypoints.0.extensions"_S));
    EXPECT_STREQ(orEmpty(extensions)->stringForKey(str(name), ""_S)->utf8(), "x");
}
