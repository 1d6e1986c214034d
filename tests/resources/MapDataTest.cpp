// What the data maker has made, held against facts that are known from elsewhere.

#include <GL/glew.h>
#include <gmock/gmock.h>

#include <fstream>
#include <map>
#include <set>
#include <sstream>

#include "core/geometry/MultiPolygonsT.h"
#include "core/io/BaseFile.h"
#include "core/io/StoragePaths.h"
#include "core/sql/SQLCursor.h"
#include "core/text/Format.h"
#include "fixtures/OffscreenGL.h"
#include "geography/tiles/TileCubic.h"
#include "vectordataengine/codec/ProtobufEngine.h"
#include "vectordataengine/database/VectorDatabaseMetadata.h"
#include "vectordataengine/database/decompression.h"
#include "vectordataengine/database/tileSearch.h"
#include "vectordataengine/messages/Aero.h"
#include "vectordataengine/messages/Elevation.h"
#include "vectordataengine/messages/Geo.h"
#include "vectordataengine/messages/VectorTile.h"

namespace {

// Metres in a foot. Altitudes are stored in metres, while many of the expected numbers are in
// feet.
constexpr double foot = 0.3048;

SQLWrapper* embedded(BaseString* name) {
    return SQLWrapper::open(StoragePaths::filePathFromResources(name), SQLMode::ReadOnly);
}
SQLWrapper* layer(int number) {
    return SQLWrapper::open(formatted("%s/layer_%d.vtdb", SAMPLE_WORLD, number), SQLMode::ReadOnly);
}

CubicGeoPointT<double> onFace(BaseGeoPoint position) { return position.toCartesian().toCubic(anyFace); }
TileCubic* tileAt(BaseGeoPoint position, int lod) { return make<TileCubic>(onFace(position), lod); }

/// The rows of a point table in the tile around a position.
template <class Message>
std::vector<Retained<Message>> pointsNear(SQLWrapper* database, const char* table, BaseGeoPoint position, int lod) {
    // The points of a tile have ids in one unbroken range, so a single BETWEEN, which includes
    // both ends, finds them without comparing coordinates.
    const MortonRange range = mortonRangeOfTile(tileAt(position, lod));
    std::vector<Retained<Message>> points;
    BaseBuffer* data = nullptr;
    // The cursor is given the address of data and fills it anew for each row, so a row is parsed
    // before the cursor moves on.
    for (SQLCursor row(database, formatted("SELECT data FROM %s WHERE id BETWEEN ? AND ?", table), range.first,
                       range.last, &data);
         row.hasRow; ++row)
        points.push_back(parseProtobufMessage<Message>(data));
    return points;
}

BaseBuffer* contentOf(SQLWrapper* database, TileCubic* tile) {
    BaseBuffer* blob = nullptr;
    // Tiles are found by their one packed id, unlike the rows of point tables, which are found by
    // a range of ids.
    database->executeQuery("SELECT data FROM tiles WHERE id = ?"_S, tile->packedId(), &blob);
    return decompressBlob(blob, BrotliCompression);
}

class MapData : public testing::Test {
protected:
    MapData() {
        // This runs before the body of each test, so the message classes are registered before
        // anything is parsed.
        for (const auto ensure : {ensureVectorTileMessagesRegistered, ensureAeroMessagesRegistered,
                                  ensureGeoMessagesRegistered, ensureElevationMessagesRegistered})
            ensure();
    }

    // As a member of the base class it exists before the constructor of OffRouteAltitudes starts
    // to read rows, and it lasts until the test is over.
    BaseAutoreleaseInstance pool;
};

TEST_F(MapData, EmbeddedDatabasesStayBelow15Megabytes) {
    int64_t bytes = 0;
    for (BaseString* name : {"airspaces.vtdb"_S, "mora.vtdb"_S, "vmap0_borders.vtdb"_S, "waypoints.vtdb"_S}) {
        // A database that can't be opened ends the test here, before its size could enter the sum.
        ASSERT_TRUE(embedded(name)) << name->utf8();
        bytes += BaseFile::fileSizeAtPath(StoragePaths::filePathFromResources(name));
    }
    EXPECT_LT(bytes, 15'000'000);
}

TEST_F(MapData, ZurichIsALargeAirportWithThreeRunways) {
    SQLWrapper* database = embedded("waypoints.vtdb"_S);
    EXPECT_EQ(intValueOfObject(make<VectorDatabaseMetadata>(database)->valueForKey("min_lod"_S, "waypoints_2"_S)), 2);
    // At level 14 the edge of a cube face is divided into 16,384 tiles of roughly 600 m, so the
    // tile around the airport should hold no other waypoint.
    const auto found = pointsNear<Aero::Waypoint>(database, "waypoints_2", {8.5481, 47.4581}, 14);
    ASSERT_EQ(found.size(), 1u);
    EXPECT_STREQ(found[0]->idtext->utf8(), "LSZH");
    EXPECT_NEAR(found[0]->elevation, 1417 * foot, 0.01);
    EXPECT_EQ(found[0]->main_orientation, 155u);
    std::vector<std::string> runways;
    for (auto* runway : ItemsOf<Aero::Runway>(found[0]->runways)) runways.push_back(runway->identifier->utf8());
    // ElementsAre compares the order as well, so the runways must be stored sorted like this.
    EXPECT_THAT(runways, testing::ElementsAre("10/28", "14/32", "16/34"));
}

TEST_F(MapData, AnAirportBesideALargerOneComesLater) {
    SQLWrapper* database = embedded("waypoints.vtdb"_S);
    const BaseGeoPoint annemasse{6.2684, 46.1920};  // its code would hide Geneva's
    // Both lookups are needed: an empty result from the first table would also be what an airport
    // gives that is missing altogether.
    EXPECT_THAT(pointsNear<Aero::Waypoint>(database, "waypoints_1", annemasse, 14), testing::IsEmpty());
    const auto found = pointsNear<Aero::Waypoint>(database, "waypoints_1_from_6", annemasse, 14);
    ASSERT_EQ(found.size(), 1u);
    EXPECT_STREQ(found[0]->idtext->utf8(), "LFLI");
}

using Corner = std::pair<int, int>;  ///< west and south of a degree

Corner cornerOf(const BaseGeoPoint& position) {
    // Rounding goes down, not towards zero: longitude -73.9 belongs to the cell that begins at
    // -74. A plain cast would give -73, and would merge the cells on both sides of the equator and
    // of Greenwich.
    return {static_cast<int>(std::floor(position.longitude)), static_cast<int>(std::floor(position.latitude))};
}

/// The lines of a table of the project, in columns.
std::vector<std::vector<std::string>> readTable(const char* name) {
    std::vector<std::vector<std::string>> table;
    // A file that can't be opened gives an empty table and no error, so a caller that loops over
    // the rows should check their number.
    std::ifstream file(std::string(PROJECT_DATA "/") + name);
    for (std::string line; std::getline(file, line);) {
        if (line.starts_with('#')) continue;
        std::istringstream values(line);
        table.emplace_back();
        // Two tabs in a row give an empty column, which keeps the later ones at their index. An
        // empty column at the very end of a line is dropped.
        for (std::string value; std::getline(values, value, '\t');) table.back().push_back(value);
    }
    return table;
}

// Reads the whole table of safe altitudes into a map before each test, keyed by the southwest
// corner of the one-degree cell in which each number stands.
class OffRouteAltitudes : public MapData {
protected:
    OffRouteAltitudes() {
        uint64_t id = 0;
        BaseBuffer* data = nullptr;
        // The key comes from the position that is encoded in the id. Two rows in the same cell
        // would overwrite each other, which shows as a wrong number of cells in the first test.
        for (SQLCursor row(embedded("mora.vtdb"_S), "SELECT id, data FROM mora"_S, &id, &data); row.hasRow; ++row)
            cells[cornerOf(CubicGeoPointT<double>::fromMortonID(id).toCartesian().toGeoPoint())] =
                parseProtobufMessage<Aero::Mora>(data);
    }

    // It is rounded because the division may end just below the whole number: 5730.24 m must give
    // 18,800 and not 18,799. A corner without a cell throws.
    int feetAt(const Corner& corner) { return static_cast<int>(std::lround(cells.at(corner)->safe_altitude / foot)); }
    bool clears(const BaseGeoPoint& position, double metres) {
        // Ground above 5000 ft, or 1524 m, needs 2000 ft of clearance, and lower ground 1000 ft. A
        // hill of 1500 m thus needs a number of at least 1804.8 m, one of 1600 m at least 2209.6
        // m.
        const double clearance = (metres > 5000 * foot ? 2000 : 1000) * foot;
        return cells.at(cornerOf(position))->safe_altitude >= metres + clearance;
    }

    std::map<Corner, Retained<Aero::Mora>> cells;
};

TEST_F(OffRouteAltitudes, StandInTheirCellsAndFitTheGround) {
    // That is 360 degrees of longitude by 150 of latitude, from 60° south to the North Pole.
    ASSERT_EQ(cells.size(), 360u * 150) << "each number stands in its own cell; Antarctica has none";
    // The label gives thousands of feet and, raised, the hundreds: 18⁸ is the 18,800 ft that the
    // same cell has below.
    EXPECT_EQ(cells.at({6, 45})->label->view(), "18⁸");
    const struct {
        const char* place;
        Corner corner;
        int feet;
    } cases[] = {{"Mont Blanc", {6, 45}, 18'800},
                 {"New York", {-74, 40}, 5900},
                 {"Singapore", {103, 1}, 6000},
                 {"Karelia", {32, 63}, 3200},
                 {"at sea", {-41, 30}, 2100}};
    for (const auto& c : cases) EXPECT_EQ(feetAt(c.corner), c.feet) << c.place;
}

TEST_F(OffRouteAltitudes, ClearSummitsAndAerodromes) {
    const auto summits = readTable("summits.tsv");
    // Without this, a missing or shortened file would let the loop pass with little or nothing
    // checked.
    EXPECT_GT(summits.size(), 400u);
    // The columns are latitude, longitude, height in metres and name. BaseGeoPoint takes the
    // longitude first, hence the swapped indices.
    for (const auto& summit : summits)
        EXPECT_TRUE(clears({std::stod(summit[1]), std::stod(summit[0])}, std::stod(summit[2]))) << summit[3];

    std::vector<std::string> tooLow;
    for (const auto& line : readTable("airports.tsv")) {
        // Runways have rows of their own, with an empty first column and a digit in the second.
        // They are recognised first, so that their other columns are never read as numbers.
        const bool isRunway = line[0].empty() && line[1].find_first_of("0123456789") != std::string::npos;
        if (isRunway || std::stod(line[2]) < -60) continue;
        // Here the columns are latitude, longitude, elevation in feet and name.
        if (!clears({std::stod(line[3]), std::stod(line[2])}, std::stod(line[4]) * foot)) tooLow.push_back(line[5]);
    }
    const char* const withWrongElevations[] = {"Rio Arraias Airport",
                                               "Rio Ouro Airport",
                                               "Fazenda São Marcus Airport",
                                               "Yedi Airport",
                                               "Brubaker Heliport",
                                               "Fazenda Bahia Airport",
                                               "Zhangjiajie Hehua International Airport"};
    // The list must match exactly and in the order of the file, so the test also fails when one of
    // these airports begins to clear.
    EXPECT_THAT(tooLow, testing::ElementsAreArray(withWrongElevations));
}

TEST_F(OffRouteAltitudes, ClearTheRelief) {
    // Level 4 has 16 by 16 tiles on each of the six faces, 1536 in all. Each has 256 by 256
    // heights, which are looked at in 64 by 64 blocks of 4 by 4.
    constexpr int lod = 4, side = 256, step = 4, lowest = 250;  // metres, which every number clears
    std::set<Corner> tooLow;
    for (int face = 0; face < 6; ++face)
        for (int index = 0; index < 1 << 2 * lod; ++index) {
            // Releases what each tile needed before the next one is read. In the pool of the
            // fixture, all 1536 decoded tiles would pile up until the end of the test.
            BaseAutoreleaseInstance tilePool;
            // The index holds the column in its upper four bits and the row in its lower four: 35
            // is column 2, row 3.
            auto* tile = make<TileCubic>(lod, face, index >> lod, index % (1 << lod));
            auto* terrain = parseProtobufMessage<Elevation::Tile>(contentOf(layer(5), tile));
            // The heights are stored filtered by row, so this must come before valuesOf reads
            // them.
            terrain->undoRowFilter({side, side});
            const auto heights = valuesOf(terrain->matrice);
            for (int y = 0; y < side; y += step)
                for (int x = 0; x < side; x += step) {
                    int height = 0;  // as even as the source, which has one in 9 km
                    // One counter runs through the 16 cells of a block: i = 6 is one row down and
                    // two columns to the right.
                    for (int i = 0; i < step * step; ++i) height += heights[(y + i / step) * side + x + i % step];
                    height /= step * step;
                    if (height < lowest) continue;
                    // The middle of the block in coordinates of the tile, which run from 0 to 1:
                    // the first block has its middle at 2 / 256.
                    const BasePointT<double> middle{(x + step / 2.0) / side, (y + step / 2.0) / side};
                    const BaseGeoPoint place = tile->cartesianPointForLocalPoint(middle).toGeoPoint();
                    // The latitude is compared first because there are no cells south of 60°
                    // south, and clears would throw for them.
                    if (place.latitude >= -60 && !clears(place, height)) tooLow.insert(cornerOf(place));
                }
        }
    // A set is sorted by west and then by south, so the expected corners have to be listed in that
    // order.
    EXPECT_THAT(tooLow,
                testing::ElementsAre(Corner{-130, 69}, Corner{-129, 69}, Corner{6, 29}, Corner{96, 34}, Corner{97, 34}))
        << "where the relief has hills that don't exist";
}

TEST_F(MapData, InventedAirspacesAndWaypointsSayThatTheyAreSamples) {
    std::set<Aero::AirspaceType> kinds;
    BaseBuffer* data = nullptr;
    for (SQLCursor row(embedded("airspaces.vtdb"_S), "SELECT data FROM airspaces"_S, &data); row.hasRow; ++row) {
        // The message is wrapped twice: the row holds a feature, and its attributes hold the
        // encoded airspace.
        auto* airspace =
            parseProtobufMessage<Aero::Airspace>(parseProtobufMessage<VectorTile::Feature>(data)->attributes);
        EXPECT_THAT(airspace->name->utf8(), testing::StartsWith("SAMPLE "));
        EXPECT_LT(airspace->lower_alt, airspace->upper_alt) << airspace->name->utf8();
        kinds.insert(airspace->type);
    }
    EXPECT_EQ(kinds.size(), 20u);

    // A tile of level 3 is an eighth of a face wide, more than a thousand kilometres, so it holds
    // waypoints of several types.
    const auto navigationAids = pointsNear<Aero::Waypoint>(embedded("waypoints.vtdb"_S), "waypoints_1", {10, 46.5}, 3);
    EXPECT_TRUE(std::ranges::any_of(navigationAids, [](auto& aid) { return aid->type == Aero::WaypointType::VOR; }));
    // Other waypoints must carry the mark in both name and identifier. For an airport it is enough
    // that one of the two lacks it.
    for (const auto& aid : navigationAids)
        EXPECT_EQ(aid->name->hasPrefix("SAMPLE "_S) && aid->idtext->hasPrefix("SAMPLE "_S),
                  aid->type != Aero::WaypointType::Airport);
}

TEST_F(MapData, BordersNameTheirClassesByTheClassTable) {
    SQLWrapper* database = embedded("vmap0_borders.vtdb"_S);
    std::vector<std::string> classes;
    auto* tile = parseProtobufMessage<VectorTile::Tile>(contentOf(database, tileAt({8, 47}, 2)));
    for (auto* section : ItemsOf<VectorTile::Section>(tile->sections)) {
        // It starts as null for each section, so the name of the previous one can't be taken for
        // that of an id without a row.
        BaseString* name = nullptr;
        database->executeQuery("SELECT data FROM protobuf_classes WHERE id = ?"_S, section->attribute_message_id,
                               &name);
        classes.push_back(orEmpty(name)->utf8());
    }
    EXPECT_THAT(classes, testing::ElementsAre("VMap0.bnd_ocean_a", "VMap0.bnd_political_boundary_l"));
}

TEST_F(MapData, WaterAndHeightsLieWhereTheyBelong) {
    // An empty water means dry land, and the heights are in metres. Several places lie close to a
    // pole or to the 180th meridian, on either side of it, where the conversion to faces and tiles
    // is most easily wrong.
    const struct {
        const char* name;
        BaseGeoPoint position;
        const char* water;
        int lowest, highest;
    } places[] = {
        {"Flevoland", {5.5, 52.45}, "", -20, 20},
        {"North Sea", {3, 56}, "OSM.Ocean", 0, 0},
        {"Lake Geneva", {6.6, 46.45}, "OSM.Water", 200, 1000},
        {"Lake Zurich", {8.70, 47.23}, "OSM.Water", 200, 1000},
        {"Lake Neuchâtel", {6.85, 46.9}, "OSM.Water", 200, 1000},
        {"Tibet", {88, 34.3}, "", 4500, 5800},
        {"Qattara", {27, 29.6}, "", -140, -20},
        {"North Pole", {10, 89.99}, "OSM.Ocean", 0, 0},
        {"South Pole", {179.99, -89.9}, "", 2600, 3000},
        {"Chukotka", {-179.999, 67}, "", 100, 1200},
    };
    for (const auto& place : places) {
        std::string water;
        auto* tile = parseProtobufMessage<VectorTile::Tile>(contentOf(layer(0), tileAt(place.position, 5)));
        for (auto* section : ItemsOf<VectorTile::Section>(tile->sections))
            for (auto* area : ItemsOf<VectorTile::PolyLine>(section->polylines)) {
                // Counts the rings around the place. One means that it lies in the water; an
                // island in a lake lies within both the shore and the ring of the hole, which
                // makes two, and is land.
                int rings = 0;
                for (auto* ring : *area->toCubicMultiPolygons(tile, true, false))
                    rings += ring->containsPoint(onFace(place.position));
                if (section->shapeType == VectorTile::ShapeType::Polygons && rings == 1)
                    water += section->attribute_message_class->view();
            }
        // The names are strung together, so a place that two areas of water cover fails too.
        EXPECT_EQ(water, place.water) << place.name;

        // The terrain is looked up at level 4 and the water at level 5, so each needs its own
        // tile.
        TileCubic* terrainTile = tileAt(place.position, 4);
        auto* terrain = parseProtobufMessage<Elevation::Tile>(contentOf(layer(5), terrainTile));
        terrain->undoRowFilter({256, 256});
        const auto [x, y] = terrainTile->localPointForCubicPoint(onFace(place.position));
        // Each coordinate is cut to a whole cell before the row is multiplied. With x = 0.25 and y
        // = 0.5 this is row 128, column 64, index 32,832; a fraction left in the row would shift
        // the column.
        const int height = valuesOf(terrain->matrice)[static_cast<int>(y * 256) * 256 + static_cast<int>(x * 256)];
        EXPECT_TRUE(place.lowest <= height && height <= place.highest) << place.name << " at " << height;
    }
}

TEST_F(MapData, TerrainHasItsSummitsAtAllLevels) {
    constexpr int smoothed = 300;  // metres, where it lies at the edge of a tile
    for (const auto& summit : readTable("summits.tsv")) {
        const BaseGeoPoint position{std::stod(summit[1]), std::stod(summit[0])};
        // At level 0 a cell is roughly 39 km wide, and a plain average over it would lie far below
        // a sharp summit. The coarse levels pass only if they keep the peaks.
        for (int lod = 0; lod <= 4; ++lod) {
            BaseAutoreleaseInstance tilePool;
            TileCubic* tile = tileAt(position, lod);
            auto* terrain = parseProtobufMessage<Elevation::Tile>(contentOf(layer(5), tile));
            terrain->undoRowFilter({256, 256});
            const auto [x, y] = tile->localPointForCubicPoint(onFace(position));
            const int height = valuesOf(terrain->matrice)[static_cast<int>(y * 256) * 256 + static_cast<int>(x * 256)];
            EXPECT_GE(height, std::stoi(summit[2]) - smoothed) << summit[3] << " at level " << lod;
        }
    }
}

TEST_F(MapData, TheSlopesOfATerrainTileLeadToTheCellsOfItsNeighbour) {
    for (const int lod : {2, 4}) {
        TileCubic* west = tileAt({-0.1, 42.6}, lod);  // the Pyrenees
        // The neighbour is sought on the same face, so a place chosen here must not lie in the
        // last column of tiles of its face.
        auto* east = make<TileCubic>(lod, west->face, west->x + 1, west->y);
        const auto heightsOf = [&](TileCubic* tile) {
            auto* terrain = parseProtobufMessage<Elevation::Tile>(contentOf(layer(5), tile));
            terrain->undoRowFilter({256, 256});
            return valuesOf(terrain->matrice);
        };
        const auto left = heightsOf(west), right = heightsOf(east);
        for (int row = 0; row < 256; ++row) {
            // The last two columns of the western tile give a slope, which is continued across the
            // edge. With 980 and 1000, the eastern tile should begin with about 1020 and 1040. If
            // the tiles shared a column or left one out, steep rows would miss this.
            const int last = left[row * 256 + 255], slope = last - left[row * 256 + 254];
            EXPECT_NEAR(right[row * 256], last + slope, 3) << lod << ", row " << row;
            EXPECT_NEAR(right[row * 256 + 1], last + 2 * slope, 4) << lod << ", row " << row;
        }
    }
}

TEST_F(MapData, ATownHasItsNameAtItsDot) {
    for (const int lod : {3, 5, 6}) {
        // The places of all towns that aren't hidden. They are whole numbers within the tile, so
        // they can be compared exactly.
        std::set<std::pair<int, int>> dots;
        int namesApart = 0;
        auto* tile = parseProtobufMessage<VectorTile::Tile>(contentOf(layer(7), tileAt({8.55, 47.38}, lod)));
        auto* section = tile->sections->objectAtIndex(0);
        const auto forEachTown = [&](auto visit) {
            // Points and attributes belong together by index: attribute i describes point i.
            for (uint32_t i = 0; i < section->points->count(); ++i) {
                auto* point = section->points->objectAtIndex(i);
                visit(parseProtobufMessage<Geo::Locality>(section->attributes->objectAtIndex(i)),
                      std::pair(point->x, point->y));
            }
        };
        forEachTown([&](Geo::Locality* town, const auto& place) {
            if (!town->hidden) dots.insert(place);
        });
        // This needs a second pass, because a hidden entry may stand before the one that has the
        // dot.
        forEachTown([&](Geo::Locality* town, const auto& place) {
            if (!town->hidden) return;
            ++namesApart;
            EXPECT_TRUE(dots.contains(place)) << town->name->utf8() << " at level " << lod;
        });
        // Guards against a tile without hidden entries, for which the check above would never run.
        EXPECT_GT(namesApart, 0) << lod;
    }
}

/// The names in the tile around a position.
std::set<std::string> townsAround(int lod, BaseGeoPoint position = {8.55, 47.38}) {
    std::set<std::string> names;
    auto* tile = parseProtobufMessage<VectorTile::Tile>(contentOf(layer(7), tileAt(position, lod)));
    for (auto* section : ItemsOf<VectorTile::Section>(tile->sections))
        for (BaseBuffer* bytes : *section->attributes)
            names.insert(orEmpty(parseProtobufMessage<Geo::Locality>(bytes)->name.get())->utf8());
    return names;
}

// A town that is absent at one level and present at a higher one has its first level pinned
// between the two.
TEST_F(MapData, LargeTownsComeFirst) {
    EXPECT_TRUE(townsAround(2).contains("Zürich"));
    EXPECT_FALSE(townsAround(2).contains("Zug"));
    EXPECT_TRUE(townsAround(5).contains("Zug"));
    // From here on the tile is chosen around the town itself, so that a missing name is due to the
    // level and not to the place.
    EXPECT_FALSE(townsAround(5, {8.54, 47.52}).contains("Bülach"));
    EXPECT_TRUE(townsAround(7, {8.54, 47.52}).contains("Bülach"));
    EXPECT_TRUE(townsAround(7, {15.28, -4.26}).contains("Brazzaville")) << "beside a larger one";
    EXPECT_FALSE(townsAround(6, {-73.95, 40.65}).contains("Brooklyn"));
    EXPECT_TRUE(townsAround(7, {-73.95, 40.65}).contains("Brooklyn")) << "a suburb comes last";
}

TEST_F(MapData, ATownOfBothSourcesStandsOnceAndWhereItIs) {
    const BaseGeoPoint goteborg{11.97, 57.71}, merida{-71.16, 8.59}, southOfMerida{-71.13, 8.40};
    EXPECT_TRUE(townsAround(7, goteborg).contains("Göteborg"));
    // The names come as a set, which hides repetitions. A second entry is therefore noticed by its
    // other spelling, or, as with Merida, by standing in a neighbouring tile.
    EXPECT_FALSE(townsAround(7, goteborg).contains("Goteborg"));
    EXPECT_TRUE(townsAround(7, merida).contains("Merida"));
    EXPECT_FALSE(townsAround(7, southOfMerida).contains("Merida"));
}

using SatellitePicture = OffscreenGL;

TEST_F(SatellitePicture, HasItsFirstRowWhereVIsHighest) {
    const auto colorAt = [](BaseGeoPoint position, int lod = 1) {
        // The colour is returned by value, so it outlives what this pool releases.
        BaseAutoreleaseInstance pool;
        constexpr int side = 1024, headerSize = 52;
        TileCubic* tile = tileAt(position, lod);
        BaseBuffer* texture = contentOf(layer(6), tile);
        // The data begins after the header, so both pointer and length leave it out. OpenGL
        // refuses a length that doesn't fit the format: ETC2 takes 8 bytes for 4 by 4 pixels, here
        // 524,288 in all.
        glCompressedTexImage2D(GL_TEXTURE_2D, 0, GL_COMPRESSED_RGB8_ETC2, side, side, 0,
                               static_cast<GLsizei>(texture->length() - headerSize), texture->bytes() + headerSize);
        std::vector<std::array<uint8_t, 4>> pixels(side * side);
        // Reading the texture back makes OpenGL decompress it, with red, green, blue and alpha as
        // the four bytes of a pixel.
        glGetTexImage(GL_TEXTURE_2D, 0, GL_RGBA, GL_UNSIGNED_BYTE, pixels.data());
        const auto [x, y] = tile->localPointForCubicPoint(onFace(position));
        // The first row in memory is the one with the highest y, so y is turned round: 0.75 lies
        // in row 256. The heights of the terrain aren't turned.
        return pixels[static_cast<int>((1 - y) * side) * side + static_cast<int>(x * side)];
    };
    const auto sahara = colorAt({25, 24}), congo = colorAt({23, 1}), mediterranean = colorAt({18, 35});
    EXPECT_TRUE(sahara[0] > 150 && sahara[0] > sahara[2]);
    EXPECT_TRUE(congo[1] > congo[0] && congo[1] > congo[2]);
    EXPECT_TRUE(mediterranean[2] > mediterranean[0] && mediterranean[2] > mediterranean[1]);
    const auto lake = colorAt({6.85, 46.9}, 4), shore = colorAt({6.75, 46.95}, 4);
    EXPECT_TRUE(lake[2] > lake[1] && shore[2] < shore[1]) << "lakes that the photograph blurs are painted in";
    const auto oahu = colorAt({-158, 21.47}, 2);
    EXPECT_LT(oahu[2], oahu[1]) << "and so are islands that it misses";
}

}  // namespace
