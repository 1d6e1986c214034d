/*
 * Puts encoded features through the style matcher and checks which styles of a sheet take them, by
 * level, by field criteria and by callbacks. The table-driven cases load a sheet with section,
 * encode a dictionary as a Protobuf feature and count the styles that stylesOf returns. Attribute
 * look-ups and damaged bytes have tests of their own. The last test draws features at random and
 * compares the matcher with takesDecoded, a plain second implementation of the same rules. A sheet
 * has to be loaded before anything is matched, because loading it creates the engine.
 */
#include <cmath>
#include <random>

#include "StyleSheetFixture.h"
#include "core/containers/BaseSet.h"
#include "core/logging/BaseException.h"
#include "core/objects/BaseObjectWrapper.h"
#include "fixtures/LoggedMessages.h"
#include "fixtures/bytesOf.h"

namespace {

using StyleMatcherTest = StyleSheetFixture;

BaseString* const waypoint = "Aero.Waypoint"_S;

/// What a filter means, told the slow way: decode the masked fields into a dictionary and ask each criterion.
bool takesDecoded(VEStyleFactory::Style* style, BaseBuffer* feature) {
    // Levels and callbacks are not considered here, so a sheet compared with this function must
    // not depend on them. Its styles also need a filtmap, which is used below without a null
    // check.
    auto* codec = ProtobufEngine::sharedInstance();
    BaseDictionary* values = codec->parse(waypoint, ProtobufEngine::extractFields(feature, style->filterFields()));
    // An absent field is tested by its default value. Without this step it would not be in the
    // dictionary, and the loop would skip its criterion.
    codec->addDefaultValues(waypoint, values, style->filterFields());
    for (const auto& [field, value] : *values) {
        // Ranges are looked up here too, beside sets and patterns. A field without a criterion
        // matches none of the three casts and so refuses nothing.
        BaseObject* criterion = style->dictionary()->dictionaryForKey("filtmap"_S)->objectForKey(field);
        if (auto* set = cast<BaseSet>(criterion); set && !set->allObjects()->containsObject(value)) return false;
        // The pattern has to cover the whole text of the value, and numbers are turned into text
        // first, so 12 matches "1." and 1 does not.
        if (auto* pattern = cast<BaseString>(criterion);
            pattern && !BaseString::matchWholeRegex(BaseObject::toString(value, 4), pattern))
            return false;
        const double x = doubleValueOfObject(value);
        // The lower end belongs to the range and the upper end does not. NaN passes, since both
        // comparisons with it are false.
        if (auto* range = cast<BaseObjectWrapper<BaseRangeT<double>>>(criterion);
            range && (x < range->value.from || x >= range->value.to))
            return false;
    }
    return true;
}

}  // namespace

// Without bounds the levels 0 to 20 are shown. Level 255 passes whatever the bounds are, and a lod
// in a sub-table replaces both inherited bounds, so 1 to 9 shrinks to 3 alone.
TEST_F(StyleMatcherTest, LevelsIncludeBothEnds) {
    const struct {
        const char* table;
        std::vector<uint8_t> shown, hidden;
    } cases[] = {
        {"{minlod=5, maxlod=8}", {5, 8, 255}, {4, 9}},
        {"{}", {0, 20, 255}, {21, 254}},
        {"{minlod=1, maxlod=9, {lod=3}}", {3}, {2, 4}},
    };
    for (const auto& c : cases) {
        section(c.table);
        for (const uint8_t lod : c.shown) EXPECT_EQ(stylesOf(waypoint, Dict(), lod).size(), 1u) << c.table << +lod;
        for (const uint8_t lod : c.hidden) EXPECT_EQ(stylesOf(waypoint, Dict(), lod).size(), 0u) << c.table << +lod;
    }
}

// Each row lists features that its one style must take and features it must refuse. Dict() is a
// feature without fields, so it shows what the defaults do: closed_field=false takes it, while
// from=1 refuses it because 0 is below 1. A name that the enum lacks, such as 'Typo', matches
// nothing, not even the default. The country 300 must not match 44, which is what is left of it in
// a single byte. A null in a sub-table removes the inherited criterion, filtfields decides which
// fields are tested, and a range takes precedence over a filtmap entry for the same field.
TEST_F(StyleMatcherTest, CriteriaChooseByTheValuesOfFields) {
    const auto type = [](BaseString* name) { return Dict("type"_S, name); };
    const auto name = [](BaseString* text) { return Dict("name"_S, text); };
    const auto elevation = [](double metres) { return Dict("elevation"_S, metres); };
    const struct {
        const char* keys;
        std::vector<BaseDictionary*> taken, refused;
    } cases[] = {
        {"filtmap={type={'Airport', 'Helipad', 'Typo'}}",
         {type("Airport"_S), type("Helipad"_S)},
         {type("Fix"_S), Dict()}},
        {"filtmap={type='Typo'}", {}, {Dict(), type("Airport"_S)}},
        {"filtmap={type='/VOR/'}", {type("VOR"_S)}, {type("VOR_DME"_S)}},
        {"filtmap={type='/.*DME/'}", {type("DME"_S), type("VOR_DME"_S)}, {type("VOR"_S)}},
        {"filtmap={type={}}", {}, {Dict()}},
        {"filtmap={closed_field=false}", {Dict()}, {Dict("closed_field"_S, true)}},
        {"filtmap={closed_field=1, elevation=100}",
         {Dict("closed_field"_S, true, "elevation"_S, 100.0)},
         {elevation(100)}},
        {"filtmap={country={300, 7}}", {Dict("country"_S, 300)}, {Dict("country"_S, 300 - 256)}},
        {"filtmap={name={'Bern', 'Sion'}}", {name("Sion"_S)}, {name("Sio"_S), Dict()}},
        {"filtmap={name='/B.*n/'}", {name("Bern"_S)}, {name("Berne"_S), Dict()}},
        {"filtmap={name='/'}", {name("/"_S)}, {Dict()}},
        {"filtmap={weight='/1./'}", {Dict("weight"_S, 12)}, {Dict("weight"_S, 1)}},
        {"filtmap={runways=1}", {}, {Dict("runways"_S, Array(Dict("length"_S, 1)))}},
        {"filtmap={type='VOR'}, {filtmap={type=null}}", {Dict()}, {}},
        {"filtmap={type='VOR', weight=1}, filtfields='weight'", {Dict("weight"_S, 1)}, {type("VOR"_S)}},
        {"range={elevation={from=1, to=30}}",
         {elevation(1), elevation(29.9), elevation(std::nan(""))},
         {elevation(30), Dict()}},
        {"range={elevation={to=-5}}", {elevation(-400)}, {Dict()}},
        {"range={type={from='DME', to='Tacan'}}, filtmap={type='Fix'}",
         {type("DME"_S)},
         {type("Tacan"_S), type("Fix"_S)}},
    };
    for (const auto& c : cases) {
        section(std::string("{") + c.keys + "}");
        for (auto* fields : c.taken) EXPECT_EQ(stylesOf(waypoint, fields).size(), 1u) << c.keys;
        for (auto* fields : c.refused) EXPECT_EQ(stylesOf(waypoint, fields).size(), 0u) << c.keys;
    }
}

// The suffixed name goes to the encoder, the section and the matcher alike, and 'VOR' must still
// be understood as a type of Aero.Waypoint.
TEST_F(StyleMatcherTest, ASuffixOfTheSectionsNameIsNoPartOfItsClass) {
    section("{filtmap={type='VOR'}}");
    EXPECT_EQ(stylesOf("Aero.Waypoint#poly"_S, Dict("type"_S, "VOR"_S)).size(), 1u);
}

TEST_F(StyleMatcherTest, CallbacksMayComeLateBeReplacedAndOutlastAReload) {
    LoggedMessages log;
    section("{{order=1, filtfct='long'}, {order=2, filtfct={'!long'}}}");
    const auto orders = [&](BaseString* name) {
        std::vector<int64_t> found;
        for (Style* style : stylesOf(waypoint, Dict("name"_S, name))) found.push_back(style->order());
        return found;
    };
    // While no callback is registered, neither the plain nor the negated condition refuses a
    // feature. Both styles ask for it, yet the message is logged once.
    EXPECT_EQ(orders("Bern"_S), (std::vector<int64_t>{1, 2}));
    EXPECT_EQ(log.count(R"(No "long" callback function for "Aero.Waypoint" Protobuf type)"), 1);

    engine->registerCallback("Aero.Waypoint", "long", [](BaseBuffer*) { return false; });
    // The same name under another message type must not answer for waypoints: if it did, order 1
    // would be found below instead of order 2.
    engine->registerCallback("Aero.Notam", "long", [](BaseBuffer*) { return true; });
    EXPECT_EQ(orders("Saint-Yan"_S), std::vector<int64_t>{2});

    // The length is that of the encoded feature. A tag byte and a length byte precede the name, so
    // "Saint-Yan" makes 11 bytes and passes, while "Bern" makes 6 and fails.
    engine->registerCallback("Aero.Waypoint", "long", [](BaseBuffer* feature) { return feature->length() > 8; });
    engine->postStyleChanged();
    engine->loadStyle();
    EXPECT_EQ(orders("Saint-Yan"_S), std::vector<int64_t>{1});
    EXPECT_EQ(orders("Bern"_S), std::vector<int64_t>{2});
}

// Widgets is no Protobuf type, and filtfields=false lets its criteria be read without looking up a
// message of that name.
TEST_F(StyleMatcherTest, AttributesAreTestedAsFarAsTheyAreGiven) {
    StyleList* styles = section(
        "{filtfields=false, {order=1, filtmap={type={'a', 'b'}}, range={size={to=5}}}, {order=2, "
        "filtmap={type='/[a-c]/'}}}",
        "Widgets"_S);
    // No size is given, so the range on size is not tested and the first style wins. With size 5
    // the excluded upper end refuses it, and the second style is found.
    EXPECT_EQ(engine->getStyle("Widgets"_S, "b"_S)->order(), 1);
    EXPECT_EQ(engine->getStyle("Widgets"_S, "b"_S, Dict("size"_S, 5))->order(), 2);
    EXPECT_EQ(engine->getStyle("Widgets"_S, "c"_S)->order(), 2);
    int index = 0;
    // Without a feature there is nothing to test, and the first style is returned.
    EXPECT_EQ(engine->findStyleForObject(3, styles, nullptr, nullptr, index)->order(), 1);
    EXPECT_EQ(engine->findStyleForAttributes(3, nullptr, Dict(), index), nullptr);

    LoggedMessages log;
    EXPECT_EQ(engine->getStyle("Widgets"_S, "d"_S), nullptr);
    EXPECT_EQ(log.count("No style d in collection Widgets"), 1);
}

// The second style has no criteria, yet it must not be found either: damage rejects the feature as
// a whole and is logged once, not once per style.
TEST_F(StyleMatcherTest, ADamagedFeatureIsLoggedAndHasNoStyle) {
    section("{{filtmap={name='Bern'}}, {}}");
    // The first literal is split because the B of "Bern" is a hexadecimal digit and would be read
    // as part of the escape before it. The views are made from plain literals and end at the first
    // zero byte, so a case containing one would be cut short. The first case announces nine bytes
    // where four follow.
    for (const std::string_view bytes : {"\x12\x09"
                                         "Bern",
                                         "\x0A\x7F", "\x18\x80", "\x0B"}) {
        LoggedMessages log;
        EXPECT_TRUE(stylesOfBytes(waypoint, bytesOf(bytes), 8).empty());
        EXPECT_EQ(log.count("Unexpected"), 1);
    }
    // Here the name is complete, and it is the field after it, unknown to the message, whose
    // announced bytes are missing. That must not cost the feature its styles.
    BaseBuffer* withCutUnknownField = bytesOf(
        "\x12\x04"
        "Bern"
        "\xE2\x01\x7F");
    EXPECT_EQ(stylesOfBytes(waypoint, withCutUnknownField, 8).size(), 2u);
}

TEST_F(StyleMatcherTest, AgreesWithDecodedDictionariesAndSurvivesNoise) {
    StyleList* styles = section(R"({
        {filtmap={type={'Airport', 'VOR', 'OilRig'}}},
        {filtmap={type='/.*Field/', closed_field=false}},
        {filtmap={name={'a', ''}, weight={0, 300}}},
        {filtmap={idtext='/b+/'}, range={elevation={from=-1, to=2}}},
        {filtmap={location=1 << 40}, range={type={from='DME'}}}})");
    // The fixed seed repeats the same sequence of numbers on each run, so a failure can be
    // reproduced.
    std::mt19937 random(5);
    const auto oneOf = [&](BaseArray* values) {
        // The index runs up to the count itself, one past the last element: for two values it is
        // 0, 1 or 2.
        return values->objectAtIndex(static_cast<uint32_t>(random() % (values->count() + 1)));
    };
    const auto encoded = [&] {
        // The values sit close to the criteria of the sheet: 44 is 300 cut to one byte, -1.0 and
        // 2.0 are the two ends of the elevation range, and "ab" only partly matches the pattern
        // for idtext.
        BaseDictionary* fields =
            Dict("type"_S, oneOf(Array(1, 6, 9, 12, 27, -1)), "closed_field"_S, oneOf(Array(true)), "name"_S,
                 oneOf(Array("a"_S, "ab"_S)), "idtext"_S, oneOf(Array("bb"_S, "ab"_S)), "weight"_S,
                 oneOf(Array(44, 300)), "elevation"_S, oneOf(Array(-1.0, 2.0, -3.5)), "location"_S,
                 oneOf(Array(int64_t{1} << 40, 1)), "remarks"_S, oneOf(Array("a"_S)));
        return std::string(ProtobufEngine::sharedInstance()->serializeDictionary(fields, waypoint)->view());
    };

    for (int turn = 0; turn < 500; ++turn) {
        BaseAutoreleaseInstance inner;
        std::string bytes = encoded();
        if (turn % 2) bytes += encoded();  // the later value of a field counts
        BaseBuffer* feature = bytesOf(bytes);
        std::vector<Style*> expected;
        for (Style* style : *styles)
            if (takesDecoded(style, feature)) expected.push_back(style);
        // Comparing the lists checks the order of the styles as well as the choice. The hex dump
        // shows the failing feature.
        ASSERT_EQ(stylesOfBytes(waypoint, feature, 8), expected) << feature->hexDump()->utf8();

        // Each tenth turn goes on to the noise. The emptiness check also keeps the modulo below
        // from dividing by zero.
        if (turn % 10 || bytes.empty()) continue;
        bytes[random() % bytes.size()] = static_cast<char>(random());
        // A changed byte may leave a valid feature or a broken one, so the result is left open and
        // just the absence of an exception is checked.
        EXPECT_NO_THROW(stylesOfBytes(waypoint, bytesOf(bytes), 8));
    }
}
