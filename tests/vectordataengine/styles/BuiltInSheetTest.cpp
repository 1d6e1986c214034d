/*
 * Runs the style sheet that comes with the program through the style engine and checks what it
 * yields for given features. The fixture loads the sheet and supplies the callbacks that its
 * conditions ask; tests then choose a theme, a level and a dictionary of fields, and look at the
 * icons, colours, labels and orders that result. One test also runs the sheet in a Lua state of
 * its own, to compare the tables as written with the message definitions.
 */
#include <gmock/gmock.h>

#include "StyleSheetFixture.h"
#include "core/containers/BaseSet.h"
#include "core/images/BaseImage.h"
#include "core/io/StoragePaths.h"
#include "corelua/LuaWrapper.h"
#include "fixtures/LoggedMessages.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

// Sections to be checked in each theme, separated by single spaces. A name with a dot is that of a
// message class, and the checks below depend on this.
constexpr const char* sectionNames =
    "HPK VMap0.bnd_political_boundary_l Aero.Mora Geo.BuildupArea Geo.Locality Geo.Peak Geo.Landmark OSM.Ocean "
    "OSM.Water OSM.Highway OSM.Waterway OSM.Railway OSM.Boundary CurrentWeather TestLayer SatelliteImages "
    "TileCacheInfoLoader CachedTilesZoneLoader MeridiansAndParallels Aero.Waypoint Aero.Airspace Aero.Notam "
    "Aero.Ashtam Aero.Snowtam Aero.AdvisoryActivity Obstacles RouteLeg RoutePoint cachedData ExtendedTrackSymbol "
    "AircraftGuides Traffic Widgets Aero.WeatherStation Trail Camera UniverseBackground EarthBackground "
    "ElevationChart Raycaster TerrainShader TerrainShaderLightVE TerrainAwareness StyledLinesAnim";

// Keeps the sheet loaded and lets a test decide through validity which state its notams are in.
class BuiltInSheetTest : public StyleSheetFixture {
protected:
    BuiltInSheetTest() {
        loadSheet("RES:map_base_style.lua");
        engine->registerCallback("Aero.Waypoint", "has_orientation", [](BaseBuffer* feature) {
            // An airport without main_orientation parses to 0 and so counts as one without
            // orientation.
            return parseProtobufMessage<Aero::Waypoint>(feature)->main_orientation != 0;
        });
        // The name is captured by value because the loop variable is gone when the callback runs.
        // Validity is read through this at each call, so a test can change it without loading the
        // sheet again. The answer for "ad_displayed" is true in any state.
        for (const std::string name : {"active", "inactive", "expired", "ad_displayed"})
            engine->registerCallback("Aero.Notam", name.c_str(),
                                     [this, name](BaseBuffer*) { return name == validity || name == "ad_displayed"; });
    }

    /// The icon of each style without its suffix; "line" for one that has none.
    std::vector<std::string> icons(BaseString* className, BaseDictionary* fields, uint8_t lod = 8) {
        std::vector<std::string> names;
        for (Style* style : stylesOf(className, fields, lod)) {
            const std::string_view file = style->file() ? style->file()->view() : "line";
            names.emplace_back(file.substr(0, file.find('@')));
        }
        return names;
    }

    // Looks at a style and, recursively, at its parts. A missing part ends the recursion, and a
    // missing file or font is allowed, but one that is named must exist as a resource. The parts
    // describe the same feature, so their "field" is looked up in the same message class.
    static void expectResourcesAndFields(Style* style, BaseString* className) {
        if (!style) return;
        for (BaseString* file : {style->file(), style->font()})
            EXPECT_TRUE(!file || StoragePaths::findResourceInsideFile(file).data()) << file->utf8();
        if (BaseString* field = style->dictionary()->stringForKey("field"_S)) {
            EXPECT_TRUE(ProtobufEngine::sharedInstance()->getDefinition(className).fieldNamed(field)) << field->utf8();
        }
        for (Style* part : {style->label(), style->label2(), style->right(), style->borders(), style->filling()})
            expectResourcesAndFields(part, className);
    }

    /// Looks at the tables as they are written: compiling drops an unknown name without a word.
    static void expectKnownNames(BaseObject* table, BaseString* className) {
        // Whatever is neither array nor dictionary counts as empty here, so the recursion ends by
        // itself.
        for (BaseObject* child : *orEmpty(cast<BaseArray>(table))) expectKnownNames(child, className);
        auto* keys = orEmpty(cast<BaseDictionary>(table));
        // Only entries under a number are followed as nested tables; those under a name belong to
        // the style itself.
        for (const auto& [key, child] : *keys)
            if (cast<BaseNumber>(key)) expectKnownNames(child, className);

        auto* codec = ProtobufEngine::sharedInstance();
        for (BaseString* filter : {"filtmap"_S, "range"_S})
            for (const auto& [key, value] : *keys->dictionaryForKey(filter)) {
                const auto* field = codec->getDefinition(className).fieldNamed(cast<BaseString>(key));
                // Returns from this call only; the tables around it are still checked.
                ASSERT_TRUE(field) << cast<BaseString>(key)->utf8();
                // A string field is compared with free text, so there are no enumeration names to
                // look up.
                if (field->second.type == protobuf::FieldType::String) continue;
                // A filter may give one value or a list, so a single one is wrapped. Names that
                // begin with a slash are exempt from the lookup.
                for (auto* name : ItemsOf<BaseString>(cast<BaseArray>(value) ? cast<BaseArray>(value) : Array(value)))
                    EXPECT_TRUE(name->hasPrefix("/"_S) ||
                                codec->enumerationForName(field->second.typeName).numberForName(name))
                        << name->utf8();
            }
    }

    // The only state besides "ad_displayed" for which the notam callbacks answer true.
    std::string validity = "active";
};

}  // namespace

TEST_F(BuiltInSheetTest, AllThatItNamesExistsInEveryTheme) {
    LoggedMessages log;
    auto* lua = make<LuaWrapper>(true);
    LuaObject* module = nullptr;
    // The function parseUnit has to be defined before the sheet runs in this bare state, hence the
    // order of the two calls.
    ASSERT_TRUE(LuaWrapper::execute(lua, "parseUnit = tonumber"_S) &&
                LuaWrapper::execute(lua, "RES:map_base_style.lua"_S, {&module}));
    // Classes that must have no styles in the satellite theme.
    BaseArray* notInPhotograph =
        Array("Geo.BuildupArea"_S, "OSM.Ocean"_S, "OSM.Water"_S, "OSM.Highway"_S, "OSM.Waterway"_S, "OSM.Railway"_S);

    for (BaseString* theme : {"light"_S, "dark"_S, "satellite"_S}) {
        chooseTheme(theme == "dark"_S, theme == "satellite"_S ? 2 : 0);
        ASSERT_TRUE(engine->loadStyle());
        // The second Lua state knows nothing of the engine's theme, so it is set there as well.
        LuaWrapper::execute(lua, "local M, theme = ...; M.setTheme(theme, false)"_S, {module, theme});
        for (BaseString* name : *str(sectionNames)->componentsSeparatedByString(" "_S)) {
            SCOPED_TRACE(std::string(theme->view()) + " " + name->utf8());
            StyleList* styles = engine->stylesForClass(name);
            // Works both ways: the listed classes must have no styles in the satellite theme, and
            // any other combination must have some.
            ASSERT_EQ(styles == nullptr, theme == "satellite"_S && notInPhotograph->containsObject(name));
            if (!styles) continue;
            const bool hasMessage = BaseString::countOfByte(name, '.');
            for (Style* style : *styles) {
                expectResourcesAndFields(style, name);
                EXPECT_GE(style->order(), hasMessage ? 1000 : 0);
                // A set without members is what remains when compiling has dropped all names of a
                // filter.
                for (const auto& [field, criterion] : *style->dictionary()->dictionaryForKey("filtmap"_S))
                    EXPECT_TRUE(!cast<BaseSet>(criterion) || cast<BaseSet>(criterion)->count());
            }
            BaseObject* tables = nullptr;
            // Fetches the section from the separate state, before the engine's compiling has
            // touched it.
            LuaWrapper::execute(lua, "local M, name = ...; return M.getSectionStyle(name)"_S, {module, name, &tables});
            if (hasMessage) expectKnownNames(tables, name);
        }
    }
    // Catches errors that the engine only logs, and prints the messages if there are any.
    EXPECT_EQ(log.count("Lua") + log.count("styles of"), 0) << testing::PrintToString(log.messages());
}

TEST_F(BuiltInSheetTest, OrdersFallIntoTheirLayers) {
    EXPECT_EQ(engine->firstStyle("Aero.Waypoint"_S)->order(), 20199);
    const struct {
        BaseString* section;
        int layer;
    } cases[] = {{"TerrainShader"_S, 1},    {"SatelliteImages"_S, 2},
                 {"OSM.Ocean"_S, 3},        {"VMap0.bnd_political_boundary_l"_S, 4},
                 {"Aero.Mora"_S, 5},        {"HPK"_S, 6},
                 {"TerrainAwareness"_S, 8}, {"Aero.Airspace"_S, 14},
                 {"CurrentWeather"_S, 23}};
    // The first style of a section speaks for its layer.
    for (const auto& c : cases)
        EXPECT_EQ(engine->layerForOrder(static_cast<int32_t>(engine->firstStyle(c.section)->order())), c.layer)
            << c.section->utf8();
    // Integer division: all notam orders lie between 20000 and 20999, the same thousand as the
    // 20199 of the waypoint.
    for (Style* style : *engine->stylesForClass("Aero.Notam"_S)) EXPECT_EQ(style->order() / 1000, 20);

    BaseArray* layers = engine->getLayers();
    EXPECT_EQ(layers->count(), 13u);
    EXPECT_TRUE(layers->lastObject()->isEqual(Array(25, 25000, "kNone"_S, Array("3000 km"_S, 0.8, "160km"_S, 0.2))));
}

TEST_F(BuiltInSheetTest, WaypointsGrowWithTheLevel) {
    BaseString* name = "Aero.Waypoint"_S;
    BaseDictionary* airport = Dict("type"_S, "Airport"_S);
    EXPECT_THAT(icons(name, airport, 1), IsEmpty());
    EXPECT_THAT(icons(name, airport, 2), ElementsAre("small_town"));
    EXPECT_THAT(icons(name, airport, 3), ElementsAre("small_town"));
    EXPECT_THAT(icons(name, airport, 4), ElementsAre("airport_no_rw"));
    // With an orientation the callback has_orientation is true, which changes the icon from
    // "airport_no_rw" to "airport".
    EXPECT_THAT(icons(name, Dict("type"_S, "Airport"_S, "main_orientation"_S, 140)), ElementsAre("airport"));
    EXPECT_THAT(icons(name, Dict("type"_S, "Airport"_S, "closed_field"_S, true)), ElementsAre("airport_closed"));
    // Weight brings the label forward by a level: this airport has one at level 5, the one without
    // a weight only at level 6.
    BaseDictionary* large = Dict("type"_S, "Airport"_S, "weight"_S, 2);
    EXPECT_THAT(icons(name, large, 5), ElementsAre("airport_no_rw"));
    EXPECT_NE(stylesOf(name, large, 5).at(0)->label(), nullptr);
    EXPECT_EQ(stylesOf(name, airport, 5).at(0)->label(), nullptr);
    EXPECT_NE(stylesOf(name, airport, 6).at(0)->label(), nullptr);
    EXPECT_THAT(icons(name, Dict("type"_S, "VOR"_S), 5), ElementsAre("vor"));
    // From level 6 the compass rose is drawn as a second style beside the icon.
    EXPECT_THAT(icons(name, Dict("type"_S, "VOR"_S), 6), ElementsAre("vor", "rose_vor"));
}

TEST_F(BuiltInSheetTest, AirspacesGetBandAndLabelFromLevelFive) {
    // Gives the first matching style only; at(0) needs at least one.
    const auto style = [&](BaseString* type, uint8_t lod) {
        return stylesOf("Aero.Airspace"_S, Dict("type"_S, type), lod).at(0);
    };
    EXPECT_THAT(icons("Aero.Airspace"_S, Dict("type"_S, "CTR"_S), 3), IsEmpty());
    EXPECT_EQ(style("CTR"_S, 4)->label(), nullptr);
    Style* zone = style("CTR"_S, 5);
    // The key joins the file and its two colours, so the same line in other colours is another
    // texture.
    EXPECT_EQ(zone->textureKey()->view(), "dashed_line@D2x.png|000000ff,00ffffff");
    EXPECT_EQ(zone->right()->packedColor(), 0xA00000FF);
    // The band beside the border is plain colour without a texture.
    EXPECT_EQ(zone->right()->file(), nullptr);
    // The feature has no name, so the label shows its type.
    EXPECT_EQ(zone->label()->dictionary()->stringForKey("text"_S)->view(), "CTR");
    EXPECT_EQ(zone->misc()->intForKey("typemask"_S), 3);
    EXPECT_EQ(style("FIR"_S, 5)->label(), nullptr);  // a font without a text would be taken for an icon
}

TEST_F(BuiltInSheetTest, EveryNotamInForceHasOneSignAndNoExpiredOneAny) {
    BaseString* name = "Aero.Notam"_S;
    // Goes through all numbers up to 210, whether or not they have a name, so that no subject is
    // left without a sign.
    for (int32_t subject = 0; subject <= 210; ++subject) {
        auto signs = icons(name, Dict("code23"_S, subject, "radius"_S, 5));
        // The outline of the area is a style of its own and is not counted as a sign.
        std::erase(signs, "line");
        EXPECT_EQ(signs.size(), 1u) << subject;
    }
    // With radius 30 the same kind of notam shows nothing at all, whereas a radius of 5 gave a
    // sign above.
    EXPECT_THAT(icons(name, Dict("code23"_S, "LA"_S, "radius"_S, 30)), IsEmpty());
    EXPECT_THAT(icons(name, Dict("code23"_S, "WP"_S)), ElementsAre("activity_parachute", "line"));
    EXPECT_THAT(icons(name, Dict("code23"_S, "OL"_S, "mode"_S, "Obstacle"_S)), ElementsAre("obstacle_lit"));
    EXPECT_THAT(icons(name, Dict("code23"_S, "MR"_S, "code45"_S, "LC"_S, "mode"_S, "Airport"_S)),
                ElementsAre("warning_closed"));
    // In airspace mode this subject leaves only the outline.
    EXPECT_THAT(icons(name, Dict("code23"_S, "RR"_S, "mode"_S, "Airspace"_S)), ElementsAre("line"));

    validity = "inactive";
    // A notam that is not active yet is still drawn, but in grey.
    EXPECT_EQ(stylesOf(name, Dict("code23"_S, "LA"_S)).at(0)->packedColor(), 0x808080u);
    validity = "expired";
    // Expired notams must vanish in each of these modes, although "ad_displayed" still answers
    // true.
    for (int32_t mode = 0; mode <= 4; ++mode)
        for (BaseString* subject : {"LA"_S, "WP"_S, "OB"_S})
            EXPECT_THAT(icons(name, Dict("code23"_S, subject, "mode"_S, mode)), IsEmpty());
}

TEST_F(BuiltInSheetTest, ThemesFallBackToTheDaysValues) {
    // Map type 2 wins over dark: the third case expects the same colours as the light one, because
    // that theme sets none of its own here.
    const struct {
        bool dark;
        int mapType;
        uint32_t universe;
        float textureBlue;
    } cases[] = {{false, 0, 0x3D7DD3, 0xD0}, {true, 1, 0x102030, 0xAA}, {true, 2, 0x3D7DD3, 0xD0}};
    for (const auto& c : cases) {
        chooseTheme(c.dark, c.mapType);
        engine->loadStyle();
        EXPECT_EQ(engine->firstStyle("UniverseBackground"_S)->packedColor(), c.universe);
        // One file comes with its folder and one without, so the style has to be found by the file
        // name alone.
        for (BaseString* file : {"/tmp/vmap0_borders.vtdb"_S, "mora.vtdb"_S}) {
            ColorRGBA color;
            // Starts as false, so the borders file passes only if the call really switches it on.
            bool enable = false;
            ASSERT_TRUE(engine->getTextureStyle(file, color, enable));
            // The components run from 0 to 1, hence the factor 255.
            EXPECT_FLOAT_EQ(color.b * 255, c.textureBlue);
            EXPECT_EQ(enable, file != "mora.vtdb"_S);
        }
    }
}

TEST_F(BuiltInSheetTest, TheSharedEngineAnswersPopUpsAndCharts) {
    // Replaces the fixture's engine, since findStyleForProtobuf takes no engine as an argument.
    // The callbacks registered by the constructor belong to the former engine, so nothing below
    // may depend on them.
    engine = VectorEngineLuaStyle::sharedInstance();
    ASSERT_TRUE(engine->loadStyle());
    EXPECT_EQ(findStyleForProtobuf("Aero.Airspace"_S, Dict("type"_S, "Danger"_S))->packedColor(), 0xFF0000u);
    EXPECT_EQ(findStyleForProtobuf("Unknown.Class"_S, Dict()), nullptr);
    EXPECT_TRUE(engine->getStyle("ElevationChart"_S, "Sky"_S)->dictionary()->containsKey("color2"_S));
    EXPECT_EQ(engine->firstStyle("TerrainShader"_S)->misc()->arrayForKey("colElevTable"_S)->count(), 20u);
    EXPECT_EQ(engine->firstStyle("TerrainAwareness"_S)->misc()->doubleForKey("tolerance"_S), 100);
    EXPECT_EQ(engine->stylesForClass("Traffic"_S)->count(), 21u);

    BaseImage* icon = engine->iconImageForType("Aero.WeatherStation"_S, "imc"_S);
    ASSERT_NE(icon, nullptr);
    EXPECT_EQ(icon->pixelRow(16)[16].value(), 0xFF1818D0);
    // The top byte is alpha: the icon is opaque at pixel 16, 16 and fully transparent in its
    // corner.
    EXPECT_EQ(icon->pixelRow(0)[0].value() >> 24, 0u);
    // A section without such an icon gives null, not an empty image.
    EXPECT_EQ(engine->iconImageForType("Camera"_S, "any"_S), nullptr);
}
