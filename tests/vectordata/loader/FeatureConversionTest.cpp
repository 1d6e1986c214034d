/*
 * Checks which drawing elements a loader makes of point, line and area features under a given
 * style. Each test writes a one-section Lua sheet, then passes either an encoded message to
 * convertPointFeature or ready geometry to convertGeometryFeatures, and reads the elements out of
 * the results. The loader is a member that some tests replace midway; the helpers look it up when
 * they are called, so a result belongs to the loader set at that moment. No source is opened, as
 * the conversions are called directly.
 */
#include <algorithm>
#include <set>

#include "LoaderTest.h"
#include "core/geometry/BasePolygonT.h"
#include "fixtures/TilesInMemory.h"
#include "geography/magnetism/MagneticDeclinationManager.h"
#include "vectordata/loader/tables/GeoObjectsLoader.h"
#include "vectorengine/data/VectorEngineLineData.h"
#include "vectorengine/data/VectorEngineLineListData.h"
#include "vectorengine/data/VectorEnginePointData.h"
#include "vectorengine/data/VectorEngineStyledPolygonData.h"
#include "vectorengine/data/VectorEngineTextData.h"

namespace {

using testing::ElementsAre;
using Line = BasePolygonT<VEVector3d>;

class FeatureConversion : public LoaderTest {
protected:
    // The table goes in unchanged after "Test = ", so it needs its own braces. Each call loads a
    // new sheet in place of the previous one.
    VectorLoaderAbstract::Style* style(const std::string& table) {
        useStyles("Test = " + table);
        return styles->firstStyle("Test"_S);
    }

    /// The one element that the loader makes of a point, or null.
    template <class Element>
    Element* point(VectorLoaderAbstract::Style* pointStyle, BaseString* className, BaseDictionary* fields,
                   const BaseGeoPoint& place = {-100, 47}) {
        auto* results = make<BaseDictionary>();
        // The class name serves twice: the fields are encoded as that message, and the loader is
        // told to read them as such. 77 is the feature id that an icon has to carry.
        loader->convertPointFeature(place.toCartesian().toCubic(anyFace), pointStyle, encoded(className, fields),
                                    className, 77, results);
        const auto elements = elementsOf<Element>(results);
        return elements.empty() ? nullptr : elements.front();
    }

    /// Through points of the tile.
    Line* line(std::initializer_list<BasePointT<double>> points) {
        // Local coordinates run from 0 to 1 across the tile, but values outside that range are
        // allowed and give points beyond its edges.
        auto* result = make<Line>();
        for (const auto& local : points) result->appendPoint(tile->cartesianPointForLocalPoint(local));
        return result;
    }
    Line* area(int id, std::initializer_list<BasePointT<double>> corners) {
        Line* ring = line(corners);
        ring->closeRing();
        // The id is attached to the ring object, not to its points, so it stays when a test
        // changes the points afterwards.
        BaseObject::storedValues(ring)->setObjectForKey(id, "unique_id"_S);
        return ring;
    }

    // Only lines and areas refer to this tile. The default place of point() lies far from it, at
    // longitude -100, which does no harm because convertPointFeature gets no tile.
    TileCubic* const tile = tileAt({8, 47}, 7);
    VectorLoaderAbstract* loader = make<VectorDatabaseLoader>(nullptr, VEDataKind::kUserWaypoint);
};

TEST_F(FeatureConversion, AnIconCarriesItsLabelsAndTheIdOfItsFeature) {
    auto* iconStyle = style(R"({file = "a.png", width = 24, order = 7, interactive = true,
                                label = {field = "idtext", size = 11, color = 0x102030},
                                label2 = {field = "elevation", uformat = "%.0f [ft]"}})");
    // The elevation is in metres: 304.8 / 0.3048 = 1000 ft. Only the start of the second label is
    // compared, since the unit follows the number.
    auto* icon =
        point<VectorEnginePointData>(iconStyle, "Aero.Waypoint"_S, Dict("idtext"_S, "LSZH"_S, "elevation"_S, 304.8));
    ASSERT_TRUE(icon);
    EXPECT_EQ(icon->iconKey->view(), "a.png");
    EXPECT_EQ(icon->iconSize, 24);
    EXPECT_EQ(icon->order, 7);
    EXPECT_EQ(icon->objectId, 77);
    EXPECT_EQ(icon->kind, VEDataKind::kUserWaypoint);
    EXPECT_NEAR(toDouble(icon->position).toGeoPoint().longitude, -100, 1e-4);
    EXPECT_EQ(icon->label.text->view(), "LSZH");
    EXPECT_EQ(icon->label.color, colorFromTransparencyARGB(0x102030));
    EXPECT_THAT(std::string(icon->secondLabel.text->view()), testing::StartsWith("1000"));

    // Without the label's field the icon must still be made, only with no text.
    icon = point<VectorEnginePointData>(iconStyle, "Aero.Waypoint"_S, Dict());
    ASSERT_TRUE(icon);
    EXPECT_FALSE(icon->label.text);
}

TEST_F(FeatureConversion, ALabelAloneNeedsATextAndKeepsBelowItsHighestLatitude) {
    BaseDictionary* named = Dict("name"_S, "Rigi"_S);
    auto* byField = style(R"({maxlat = 60, label = {field = "name"}})");
    // A label without an icon doesn't take over the feature's 77.
    EXPECT_EQ(point<VectorEngineTextData>(byField, "Geo.Peak"_S, named)->objectId, noIdentifier);
    EXPECT_FALSE(point<VectorEngineTextData>(byField, "Geo.Peak"_S, Dict()));
    // The limit counts on both hemispheres and includes its own value: with maxlat = 60, latitude
    // -60 still gets a label and -61 gets none.
    EXPECT_TRUE(point<VectorEngineTextData>(byField, "Geo.Peak"_S, named, {8, -60}));
    EXPECT_FALSE(point<VectorEngineTextData>(byField, "Geo.Peak"_S, named, {8, -61}));

    loader = make<VectorDatabaseLoader>(nullptr, VEDataKind::kMoraGrid);
    // A text in the style goes before the field it names, so "own" is shown although the feature
    // has a name.
    auto* text = point<VectorEngineTextData>(style(R"({label = {field = "name", text = "own"}})"), "Geo.Peak"_S, named);
    EXPECT_EQ(text->text->view(), "own");
    EXPECT_EQ(text->declutterPriority, -1);
}

TEST_F(FeatureConversion, AnOrientedIconTurnsWithItsRunwayItsBearingOrTheCompass) {
    auto* oriented = style(R"({file = "a.png", oriented = true})");
    const auto angle = [&](BaseString* className, BaseDictionary* fields) {
        return point<VectorEnginePointData>(oriented, className, fields)->rotation;
    };
    // The sources of the angle have an order: main_orientation hides mag_dec, and mag_dec hides
    // the computed declination, which is taken at the default place of point().
    EXPECT_EQ(angle("Aero.Waypoint"_S, Dict("main_orientation"_S, 140, "mag_dec"_S, 3.5)), 140);
    EXPECT_EQ(angle("Aero.Waypoint"_S, Dict("mag_dec"_S, -3.5)), -3.5);
    EXPECT_NEAR(angle("Aero.Waypoint"_S, Dict()),
                MagneticDeclinationManager::sharedManager()->declinationAt({-100, 47}), 1e-3);
    EXPECT_EQ(angle("Geo.Landmark"_S, Dict("bearing"_S, 75)), 75);
    EXPECT_EQ(angle("Geo.Peak"_S, Dict()), 0);
}

TEST_F(FeatureConversion, PlacesPeaksAndLandmarksAreRankedForTheDeclutter) {
    loader = make<GeoObjectsLoader>(make<TilesInMemory>());
    // The expected numbers are a base for the type plus the population or altitude. A city of 500
    // gets 100'000'000 + 500 and a town 1'000'000 + 500. A village has the base 100'000 up to
    // 10'000 inhabitants and that of a town from 10'001 on. The peak gives 500'000 - 12.5 =
    // 499'987.5, cut to 499'987.
    const struct {
        BaseString* className;
        BaseDictionary* fields;
        int32_t priority;
    } cases[] = {
        {"Geo.Locality"_S, Dict("type"_S, "city"_S, "population"_S, 500), 100'000'500},
        {"Geo.Locality"_S, Dict("type"_S, "town"_S, "population"_S, 500), 1'000'500},
        {"Geo.Locality"_S, Dict("type"_S, "village"_S, "population"_S, 10'000), 110'000},
        {"Geo.Locality"_S, Dict("type"_S, "village"_S, "population"_S, 10'001), 1'010'001},
        {"Geo.Peak"_S, Dict("altitude"_S, -12.5), 499'987},
        {"Geo.Landmark"_S, Dict(), 10'000},
        {"Geo.Landmark"_S, Dict("type"_S, "church"_S), 200'000},
        {"Geo.Landmark"_S, Dict("type"_S, "seven_wonders"_S), 2'147'483'645},
        {"Aero.Waypoint"_S, Dict(), VectorEngineElementData::defaultDeclutterPriority},
    };
    auto* icon = style(R"({file = "a.png"})");
    for (const auto& c : cases)
        EXPECT_EQ(point<VectorEnginePointData>(icon, c.className, c.fields)->declutterPriority, c.priority);
}

TEST_F(FeatureConversion, TheLargerAerodromeKeepsItsCodeAndAHeliportGivesWayToAGreatCity) {
    auto* icon = style(R"({file = "a.png"})");
    const auto rankOf = [&](BaseString* className, BaseDictionary* fields) {
        return point<VectorEnginePointData>(icon, className, fields)->declutterPriority;
    };
    const auto aerodrome = [&](BaseString* type, int weight) {
        return rankOf("Aero.Waypoint"_S, Dict("type"_S, type, "weight"_S, weight));
    };
    // These four must be ranked before the loader is replaced below, because rankOf uses the
    // current one and aerodromes and cities come from different loaders.
    const int32_t large = aerodrome("Airport"_S, 2), medium = aerodrome("Airport"_S, 1),
                  small = aerodrome("Airport"_S, 0), heliport = aerodrome("Helipad"_S, 0);
    loader = make<GeoObjectsLoader>(make<TilesInMemory>());
    const auto city = [&](int population) {
        return rankOf("Geo.Locality"_S, Dict("type"_S, "city"_S, "population"_S, population));
    };
    const int32_t ranks[] = {large, medium, small, city(8'000'000), heliport, city(300'000)};
    // Sorting by greater also accepts equal neighbours, so the set in the next check is needed to
    // rule out ties.
    EXPECT_TRUE(std::ranges::is_sorted(ranks, std::greater())) << testing::PrintToString(ranks);
    EXPECT_EQ(std::set(std::begin(ranks), std::end(ranks)).size(), std::size(ranks));
}

TEST_F(FeatureConversion, TheStyleChoosesTheKindOfLine) {
    // Three, two and two points. The middle line has no length, which the kinds of line treat
    // differently.
    BaseArray* lines = Array(line({{0, 0}, {0.5, 0}, {1, 0}}), line({{0.3, 0.3}, {0.3, 0.3}}), line({{0, 1}, {1, 1}}));
    const auto convert = [&](const char* table) {
        return loader->convertGeometryFeatures(lines, style(table), tile)->lastObject();
    };

    auto* list = cast<VectorEngineLineListData>(convert("{simple = true, file = 'a.png'}"));
    ASSERT_TRUE(list);
    // A line list takes pairs of points: 0-1 and 1-2 for the first line, 3-4 for the one without
    // length, 5-6 for the last. No pair joins two lines.
    EXPECT_THAT(std::vector(list->indices().begin(), list->indices().end()), ElementsAre(0, 1, 1, 2, 3, 4, 5, 6));

    auto* plain = cast<VectorEngineSimpleLineData>(convert("{width = 2, checker = 9, borders = {width = 4}}"));
    ASSERT_TRUE(plain);
    EXPECT_EQ(plain->indexCount, 2u) << "the line without length gives no strip";
    EXPECT_EQ(plain->checkerSize, 9);
    EXPECT_EQ(plain->border.width, 4);

    auto* styled = cast<VectorEngineStyledLineData>(convert("{width = 2, line2d = true, right = {width = 5}}"));
    ASSERT_TRUE(styled);
    EXPECT_FALSE(styled->line.is3D || styled->borderIsOnBothSides);
    const auto vertices = styled->vertices();
    // Two vertices for each of the 3 + 2 points of the lines that have a length. So vertex 4 is
    // the first at the end of the first line, and vertex 6 starts the other line.
    ASSERT_EQ(vertices.size(), 10u);
    // The points lie nearly on a straight line, so the direct distance can stand for the length
    // along it.
    EXPECT_NEAR(vertices[4].u, (vertices[4].position - vertices[0].position).length(), 1e-6);
    EXPECT_EQ(vertices[6].u, 0) << "each line counts its length anew";
}

TEST_F(FeatureConversion, AreasInsideTheTileShareAnElementAndEachThatReachesOutHasItsOwn) {
    auto* halfTheWorld = area(6, {{0.5, 0.5}, {0.5, 0.9}});
    // The closing point has to go before another corner is added, and the ring is closed again
    // afterwards. The new corner is given by longitude and latitude as it lies on the far side of
    // the globe.
    halfTheWorld->removeLastPoints(1);
    halfTheWorld->appendPoint(BaseGeoPoint{-150, 20}.toCartesian());
    halfTheWorld->closeRing();
    // 1 and 3 lie inside the tile, 2 crosses its edge and 4 covers it whole. 5 only seems to touch
    // it: its box starts at 0.8, but its near side runs along x + y = 2.3, while the tile's corner
    // has 1 + 1 = 2. It must give no element.
    BaseArray* areas =
        Array(area(1, {{0.1, 0.1}, {0.2, 0.1}, {0.2, 0.2}}), area(2, {{0.9, 0.5}, {1.2, 0.4}, {1.2, 0.6}}),
              area(3, {{0.5, 0.5}, {0.6, 0.5}, {0.6, 0.6}}), area(4, {{-2, -1}, {3, -1}, {0.5, 4}}),
              area(5, {{0.8, 1.5}, {1.5, 0.8}, {1.5, 1.5}}), halfTheWorld);
    auto* airspace = style(
        R"({width = 2, misc = {typemask = 3}, filling = {color = 0x80112233}, label = {text = "TMZ", color = 0x102030}})");
    const auto elements =
        elementsOf<VectorEngineStyledPolygonData>(loader->convertGeometryFeatures(areas, airspace, tile));

    std::vector<std::vector<int>> ids;
    for (auto* element : elements) {
        ids.emplace_back();
        for (auto* id : *element->featureIds) ids.back().push_back(id->intValue());
    }
    // Areas that reach out come first, in the order given, and the shared element of those inside
    // comes last.
    ASSERT_THAT(ids, ElementsAre(ElementsAre(2), ElementsAre(4), ElementsAre(6), ElementsAre(1, 3)));
    EXPECT_EQ(elements[0]->color, colorFromTransparencyARGB(0x80112233));
    EXPECT_EQ(elements[0]->typeMask, 3);
    EXPECT_EQ(elements[0]->outlineLabel->text->view(), "TMZ");
    EXPECT_EQ(elements[0]->outlineLabel->backgroundColor, colorFromTransparencyARGB(0x102030));
    EXPECT_EQ(elements[0]->mergeGroup, elements[3]->mergeGroup);

    auto* neighbour = make<TileCubic>(tile->lod, tile->face, tile->x + 1, tile->y);
    // Area 2 is the first element here as well, since area 1 doesn't reach this tile. Both tiles
    // must give it the same hash, so that it can be recognised as one and the same area.
    EXPECT_EQ(elementsOf<VectorEngineStyledPolygonData>(loader->convertGeometryFeatures(areas, airspace, neighbour))
                  .at(0)
                  ->contentHash,
              elements[0]->contentHash);
    // With neither a filling nor a label in this style, not even the areas inside the tile give an
    // element.
    EXPECT_EQ(loader->convertGeometryFeatures(areas, style("{width = 2, color = 0xFF000000}"), tile)->count(), 0u);
}

}  // namespace
