// Sea, lakes, rivers, borders and runways.

#include "datamaker/aerodromes.h"
#include "datamaker/databases.h"
#include "datamaker/lakes.h"
#include "datamaker/vectorTiles.h"
#include "datamaker/water.h"
#include "vectordataengine/messages/OSM.h"
#include "vectordataengine/messages/VMap0.h"

namespace {

using Kind = MapFeature::Kind;
using Corners = Outline::Corners;
using Shapes = std::vector<Shape>;

// The deepest level that the base map is cut to. Runways also begin there, so they show on no
// coarser level.
constexpr int deepestLod = 6;

/// The sources rank their shapes by the scale from which on a map should show them: the lower, the earlier.
struct RankRange {
    int first, last;
    int firstLod;

    // Both ends count, so neighbouring ranges such as 0 to 2 and 3 to 4 share no shape and lose no
    // whole rank between them.
    bool holds(const Shape& shape) const {
        return first <= shape.number("scalerank") && shape.number("scalerank") <= last;
    }
};

/// One feature of all shapes that pass the test.
template <class Test>
MapFeature featureOf(MapFeature feature, const Shapes& shapes, Corners corners, Test test) {
    // Each part becomes an outline of its own, so a lake's shore and the islands in it lie side by
    // side in one feature. A feature has one set of attributes and one first level, which is why
    // the callers make one for each class of shapes.
    for (const Shape& shape : shapes)
        if (test(shape))
            for (const auto& part : shape.parts) feature.outlines.emplace_back(part, corners);
    return feature;
}

// The caller brings the attributes, since both databases hold the same seas under different
// message classes.
MapFeature seas(const Sources& sources, ProtobufMessage* attributes) {
    return featureOf({Kind::Area, attributes}, readWater(sources, Water::Seas), Corners::Rounded,
                     [](const Shape&) { return true; });
}

void addLakes(const Sources& sources, std::vector<MapFeature>& features) {
    auto* lake = make<OSM::Water>();  // without a name: the sources have none, or have lost its accented letters
    lake->type = OSM::WaterType::lake;
    const Lakes lakes = readLakes(sources);
    const auto all = [](const Shape&) { return true; };
    features.push_back(featureOf({Kind::Area, lake}, lakes.major, Corners::Rounded, all));
    // Both features share one attributes object, and the minor lakes wait until level 3.
    features.push_back(featureOf({Kind::Area, lake, {}, 3}, lakes.minor, Corners::Rounded, all));
}

MapFeature runways(const Sources& sources) {
    auto* attributes = make<OSM::Highway>();
    attributes->name = "runway"_S;
    MapFeature feature{Kind::Lines, attributes, {}, deepestLod};
    for (const PlacedWaypoint& aerodrome : readAerodromes(sources))
        for (const auto& line : surveyedRunways(aerodrome)) feature.outlines.emplace_back(line, Corners::Sharp);
    return feature;
}

void addRivers(const Sources& sources, std::vector<MapFeature>& features) {
    // The widths are not measured: they only let a style tell great rivers from small ones.
    const struct {
        RankRange ranks;
        float width;
    } classes[] = {{{0, 2, 0}, 400}, {{3, 4, 1}, 400}, {{5, 6, 2}, 150}, {{7, 8, 3}, 60}, {{9, 99, 4}, 20}};
    // Read once and sifted for each class. A river of rank 6 falls into the third: width 150, from
    // level 2. Ranks 3 and 4 are as wide as 0 to 2, but start a level later.
    const Shapes shapes = readShapefile(sources.naturalEarth + "rivers_lake_centerlines", {"scalerank"});
    for (const auto& rivers : classes) {
        auto* river = make<OSM::Waterway>();
        river->type = OSM::WaterwayType::river;
        river->width = rivers.width;
        features.push_back(featureOf({Kind::Lines, river, {}, rivers.ranks.firstLod}, shapes, Corners::Rounded,
                                     [&](const Shape& shape) { return rivers.ranks.holds(shape); }));
    }
}

MapFeature nationalBorders(const Sources& sources, ProtobufMessage* attributes, bool onWater) {
    return featureOf({Kind::Lines, attributes},
                     readShapefile(sources.naturalEarth + "admin_0_boundary_lines_land", {"featurecla", "type"}),
                     Corners::Sharp, [&](const Shape& shape) {
                         const std::string& kind = shape.text("featurecla");
                         const bool isBorder = !kind.ends_with(" limit") && kind != "ForgetMagics";
                         // Only the type "Land" counts as land; anything else, even an empty type,
                         // counts as water. So a border that passes the test above belongs to
                         // exactly one of the two values of onWater.
                         return isBorder && (shape.text("type") != "Land") == onWater;
                     });
}

void addStateBorders(const Sources& sources, ProtobufMessage* attributes, std::vector<MapFeature>& features) {
    // Each range gets its own feature with the same attributes object: a line of rank 4 starts at
    // level 3. Lines whose class does not end in " boundary" are dropped, whatever their rank.
    const Shapes shapes =
        readShapefile(sources.naturalEarth + "admin_1_states_provinces_lines", {"scalerank", "featurecla"});
    // Here rank 0 means that nobody gave one, which befell the smallest divisions.
    for (const RankRange ranks : {RankRange{1, 2, 2}, {3, 5, 3}, {6, 7, 4}, {8, 99, 5}, {0, 0, 5}})
        features.push_back(featureOf(
            {Kind::Lines, attributes, {}, ranks.firstLod}, shapes, Corners::Sharp,
            [&](const Shape& shape) { return ranks.holds(shape) && shape.text("featurecla").ends_with(" boundary"); }));
}

OSM::Boundary* boundary(uint32_t adminLevel, bool maritime) {
    auto* attributes = make<OSM::Boundary>();
    attributes->admin_level = adminLevel;
    attributes->maritime = maritime;
    return attributes;
}

VMap0::bnd_political_boundary_l* politicalBoundary(VMap0::Usage usage) {
    auto* attributes = make<VMap0::bnd_political_boundary_l>();
    attributes->feature = VMap0::FACC::FA000;
    attributes->usage = usage;
    return attributes;
}

}  // namespace

void writeBaseMap(const Sources& sources, const std::string& path) {
    ensureOSMMessagesRegistered();
    std::vector<MapFeature> features;
    features.push_back(seas(sources, make<OSM::Ocean>()));
    addLakes(sources, features);
    addRivers(sources, features);
    addStateBorders(sources, boundary(4, false), features);
    // Two features, because the maritime flag sits in the attributes and so holds for a whole
    // feature.
    for (const bool onWater : {false, true})
        features.push_back(nationalBorders(sources, boundary(2, onWater), onWater));
    features.push_back(runways(sources));
    TileSet tiles;
    cutIntoTiles(features, deepestLod, tiles);

    // Opened only when the sources are read and the tiles cut, so a source that can't be read
    // throws before the database is begun.
    VectorDatabaseWriter database(path, editionTime);
    database.describe(nullptr, identityOf("basemap", "Base map"));
    tiles.writeTo(database);
    database.finish();
}

void writeBorders(const Sources& sources, const std::string& path) {
    ensureVMap0MessagesRegistered();
    auto* ocean = make<VMap0::bnd_ocean_a>();
    ocean->feature = VMap0::FACC::BA040;
    std::vector<MapFeature> features;
    features.push_back(seas(sources, ocean));
    addStateBorders(sources, politicalBoundary(VMap0::Usage::Primary_1stOrder), features);
    // Only the borders on land: unlike the base map, this database gets no second feature for
    // those on water.
    features.push_back(nationalBorders(sources, politicalBoundary(VMap0::Usage::International), false));

    const std::vector<std::string> classNames = {"VMap0.bnd_ocean_a", "VMap0.bnd_political_boundary_a",
                                                 "VMap0.bnd_political_boundary_l"};
    TileBuilder::ClassIds classIds;
    // The numbers follow the place in classNames, counted from 1, so bnd_political_boundary_l is
    // 3. The tiles are cut with these numbers and the class table is made from the same list: a
    // new name belongs at its end if the others are to keep theirs.
    for (uint32_t i = 0; i < classNames.size(); ++i) classIds[classNames[i]] = i + 1;
    TileSet tiles;
    // Level 3 is the last one here, so the state borders whose ranges begin at 4 or 5 have no
    // level to appear on.
    cutIntoTiles(features, 3, tiles, classIds);

    VectorDatabaseWriter database(path, editionTime);
    database.describe(nullptr, identityOf("borders", "World borders"));
    database.addClassTable(classNames);
    tiles.writeTo(database);
    database.finish();
}
