/*
 * Writes small SQLite databases of points, areas and tiles into a temporary folder and checks what
 * the loader makes of them. Each test fills the writer first; source() then finishes the file and
 * opens it for reading, and loaderOf() puts a loader for one kind of data on top. The results are
 * compared by their keys, by icon labels or by the row numbers of areas. The settings that filter
 * features are changed while a loader is open, to see that it follows them.
 */
#include "vectordata/loader/tables/VectorDatabaseLoader.h"

#include "../LoaderTest.h"
#include "aeronautics/aeronauticSettings.h"
#include "core/values/BaseFormatters.h"
#include "fixtures/ChangedSettings.h"
#include "fixtures/LoggedMessages.h"
#include "fixtures/TemporaryFolder.h"
#include "fixtures/bytesOf.h"
#include "geography/geodesy/GeoCalculus.h"
#include "vectordata/contentSettings.h"
#include "vectordata/sources/VDLocalDatabaseSource.h"
#include "vectorengine/data/PolygonWithHoles.h"
#include "vectorengine/data/VectorEnginePointData.h"
#include "vectorengine/data/VectorEngineStyledPolygonData.h"
#include "writer/TileBuilder.h"
#include "writer/VectorDatabaseWriter.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

class LocalDatabase : public LoaderTest {
protected:
    LocalDatabase() {
        // The names in brackets are the message classes the tests store. A waypoint shows from
        // level 3 on and takes its label from the field idtext, and Aero.Notam has two styles, one
        // for an icon and one for a line.
        useStyles(R"(["Aero.Waypoint"] = {file = "a.png", minlod = 3, interactive = true, label = {field = "idtext"}},
                     ["Aero.Airspace"] = {width = 1}, ["Aero.Notam"] = {{file = "a.png"}, {width = 1}},
                     ["OSM.Water"] = {color = 1})");
    }

    VDLocalDatabaseSource* source(BaseString* table = nullptr) {
        // The writer is finished before a source reads the file, so a test has to add its rows
        // before its first call of source() or loaderOf(). A later call finds no connection and
        // leaves the file as it is.
        if (database.connection()) database.finish();
        return make<VDLocalDatabaseSource>(str(folder.path("test.vtdb")), table);
    }
    VectorDatabaseLoader* loaderOf(VEDataKind kind) { return opened(make<VectorDatabaseLoader>(source(), kind)); }

    // The row goes to the point table that was added last, so the order of addPointTable() and
    // addWaypoint() decides where a waypoint ends up.
    void addWaypoint(const BaseGeoPoint& place, BaseString* name, BaseString* type) {
        database.addPoint(place, message("Aero.Waypoint"_S, Dict("idtext"_S, name, "type"_S, type)));
    }
    // The area is a right triangle with legs of 0.1 degrees from its south-western corner, small
    // enough to lie within one tile of the fixture's level.
    void addAirspace(double west, double south, BaseString* type, int minLod = 0) {
        database.addArea({{{west, south}, {west + 0.1, south}, {west, south + 0.1}}},
                         message("Aero.Airspace"_S, Dict("type"_S, type)), minLod);
    }
    /// A row of the table "areas" that is found everywhere.
    void addAreaRow(int id, BaseBuffer* blob) {
        // The three ranges from -1 to 1 take in every point of the unit sphere, and 0 to 27 are
        // the levels. The blob goes in as given, so a test can store damaged bytes under a row
        // number it knows.
        database.connection()->executeQuery("INSERT INTO areas VALUES(?, -1, 1, -1, 1, -1, 1, 0, 27, ?)"_S, id, blob);
    }

    // Works for icons whose style gives them a label, as that of Aero.Waypoint does.
    static std::vector<std::string> labelsOf(BaseDictionary* results) {
        std::vector<std::string> labels;
        for (auto* icon : elementsOf<VectorEnginePointData>(results)) labels.emplace_back(icon->label.text->view());
        return labels;
    }
    // A feature id is the row number with bit 62 set as well. The exclusive or takes that bit off,
    // so row 2 arrives as 2^62 + 2 and is returned as 2; an id without the bit would come out huge
    // and fail the comparison.
    static std::vector<int64_t> rowsOf(BaseDictionary* results) {
        std::vector<int64_t> rows;
        for (auto* areas : elementsOf<VectorEngineStyledPolygonData>(results))
            for (auto* id : *areas->featureIds) rows.push_back(id->longLongValue() ^ int64_t{1} << 62);
        return rows;
    }

    const TemporaryFolder folder;
    const BaseAutoreleaseInstance pool;  // closes the file before its folder goes
    VectorDatabaseWriter database{folder.path("test.vtdb")};
    ChangedSettings settings;
    // A level 5 tile is roughly three degrees wide, so it holds everything the tests place near 8
    // east and 47 north, and nothing at 30 east or 70 west.
    TileCubic* const tile = tileAt({8.05, 47.05}, 5);
};

TEST_F(LocalDatabase, TheSourceServesOneTableOfTilesWhateverItsName) {
    database.addPointTable("points"_S, Aero::Waypoint::className);
    // The quotation marks and the dashes would end the name or start a comment in SQL, so each
    // statement that reads this table must quote its name.
    database.addTileTable("ti\"les\" --"_S);
    database.addTile(1, bytesOf("blob"));
    // A row without a blob stands for an empty tile, which is answered with the empty_tile_data of
    // the table's metadata.
    database.addTile(2, nullptr);
    database.describe("ti\"les\" --"_S, Dict("empty_tile_data"_S, "nothing"_S));
    // Tile 3 gets a number where a blob belongs and counts as having no data, like tile 4, which
    // has no row at all. Inside the quoted name each quotation mark is doubled.
    database.connection()->executeQuery(R"(INSERT INTO "ti""les"" --" VALUES(3, 1);
        CREATE TABLE pieces(id INTEGER, data BLOB);
        INSERT INTO pieces VALUES(1, x'61'), (2, x'78'), (1, x'6263');)"_S);

    auto* tiles = source();
    ASSERT_TRUE(tiles->open());
    EXPECT_THAT(keysOf(tiles->getMetadata()), ElementsAre("ti\"les\" --"));
    EXPECT_EQ(tiles->readTileData(1)->view(), "blob");
    EXPECT_EQ(tiles->readTileData(2)->view(), "nothing");
    EXPECT_FALSE(tiles->readTileData(3));
    EXPECT_FALSE(tiles->readTileData(4));
    EXPECT_EQ(tiles->getTileChecksum(tile)->view(), "0");

    // Naming the table picks it over the tile table found otherwise. Tile 1 has two rows, "a" and
    // "bc", which are joined to "abc" although the row of tile 2 lies between them.
    auto* pieces = source("pieces"_S);
    ASSERT_TRUE(pieces->open());
    EXPECT_EQ(pieces->readTileData(1)->view(), "abc");
    EXPECT_FALSE(pieces->readTileData(3));
}

TEST_F(LocalDatabase, AFileThatIsNoVectorDatabaseDoesNotOpen) {
    // This has to run before source() is called, while the writer still has its connection.
    database.connection()->executeQuery("DROP TABLE metadata; CREATE TABLE other(a);"_S);
    EXPECT_FALSE(source()->open());
    writeBytesToFile(bytesOf("<html>"), str(folder.path("page.vtdb")));
    for (const char* name : {"page.vtdb", "missing.vtdb"})
        EXPECT_FALSE(make<VectorDatabaseLoader>(make<VDLocalDatabaseSource>(str(folder.path(name))), VEDataKind::kOSM)
                         ->openSource());
}

TEST_F(LocalDatabase, SectionsMayNameTheirClassByItsRowInTheClassTable) {
    // The section names its class by the number 2. The rows of the class table count from one, so
    // 2 is OSM.Water, the second name given to addClassTable() below.
    TileBuilder builder(tile, 100, {{"OSM.Water", 2}});
    builder.addArea(message("OSM.Water"_S), {{{0, 0}, {50, 0}, {0, 50}}});
    database.addClassTable({"Geo.Peak", "OSM.Water"});
    database.addTileTable("tiles"_S, Dict("compression"_S, "lzma"_S, "package_unique_id"_S, "p"_S));
    database.addTile(tile->packedId(), builder.encoded());
    EXPECT_THAT(keysOf(load(loaderOf(VEDataKind::kOSM), tile)), ElementsAre("p.tiles.OSM.Water"));
}

TEST_F(LocalDatabase, ThePointsOfATileComeFromAllTablesInRangeAndFollowTheFilter) {
    database.addPointTable("large"_S, Aero::Waypoint::className, Dict("compression"_S, "zlib"_S));
    addWaypoint({8.05, 47.05}, "LSZH"_S, "Airport"_S);
    addWaypoint({30, 47}, "ELSEWHERE"_S, "Airport"_S);
    // This table starts at level 5, so the fixture's tile sees it and the parent at level 4 does
    // not.
    database.addPointTable("small"_S, Aero::Waypoint::className, Dict("min_lod"_S, 5));
    addWaypoint({8.06, 47.05}, "KLO"_S, "VOR"_S);
    auto* loader = loaderOf(VEDataKind::kBuiltinWaypoint);

    // A key begins with the package id of the metadata, which neither table has, hence the (null).
    EXPECT_THAT(keysOf(load(loader, tile)), ElementsAre("(null).large.icons", "(null).small.icons"));
    EXPECT_THAT(labelsOf(load(loader, tile)), UnorderedElementsAre("LSZH", "KLO"));
    BaseDictionary* coarser = load(loader, tile->parent());
    EXPECT_THAT(labelsOf(coarser), ElementsAre("LSZH"));
    // The object id is the Morton code of the waypoint's place, so it can be worked out here
    // without reading the database.
    EXPECT_EQ(static_cast<uint64_t>(elementsOf<VectorEnginePointData>(coarser).at(0)->objectId),
              (BaseGeoPoint{8.05, 47.05}.toCartesian().toCubic(anyFace).mortonID()));
    // The table itself has no lowest level; the icon is missing at level 2 because its style
    // starts at 3.
    EXPECT_THAT(labelsOf(load(loader, tileAt({8, 47}, 2))), IsEmpty());

    // Uses up the updates that came before, so that the 1 below belongs to the change of setting
    // alone.
    updates();
    // The setting is a mask with one bit for each type. With only the bit of VOR set, the airport
    // LSZH drops out.
    settings.set(setting::shownWaypointTypes, 1 << static_cast<int>(Aero::WaypointType::VOR));
    EXPECT_EQ(updates(), 1);
    EXPECT_THAT(labelsOf(load(loader, tile)), ElementsAre("KLO"));
    settings.set(setting::builtInWaypointsShown, false);
    EXPECT_THAT(labelsOf(load(loader, tile)), IsEmpty());
}

TEST_F(LocalDatabase, AreasAreFoundByPlaceAndLevelAndFollowTheFilter) {
    database.addAreaTable("areas"_S, Aero::Airspace::className, Dict("compression"_S, "brotli"_S));
    addAirspace(8, 47, "CTR"_S);
    // Row 2 exists from level 5 on, so the parent tile at level 4 finds row 1 only. Row 3, at 70
    // west, is in neither tile.
    addAirspace(8, 47, "Danger"_S, 5);
    addAirspace(-70, 10, "CTR"_S);
    auto* loader = loaderOf(VEDataKind::kBuiltinAirspaces);

    EXPECT_THAT(keysOf(load(loader, tile)), ElementsAre("(null).areas.VectorEngineStyledPolygonData"));
    EXPECT_THAT(rowsOf(load(loader, tile)), UnorderedElementsAre(1, 2));
    EXPECT_THAT(rowsOf(load(loader, tile->parent())), ElementsAre(1));

    updates();
    // The mask holds the bit of Danger but not that of CTR, so row 2 stays and row 1 goes.
    settings.set(setting::shownAirspaceTypes, 1 << 29 | 1 << static_cast<int>(Aero::AirspaceType::Danger));
    EXPECT_EQ(updates(), 1);
    EXPECT_THAT(rowsOf(load(loader, tile)), ElementsAre(2));
}

TEST_F(LocalDatabase, ARingInAnotherIsAHoleAndOneBesideItAnIsland) {
    const auto square = [](double west, double south, double side) {
        return std::vector<BaseGeoPoint>{
            {west, south}, {west + side, south}, {west + side, south + side}, {west, south + side}};
    };
    database.addAreaTable("areas"_S, Aero::Airspace::className);
    // The first ring contains the second, which contains the third. The second is cut out of the
    // first, the third is land again inside that hole, and the equal pair to the east gives two
    // areas: five rings make four polygons and one hole.
    database.addArea({square(8, 47, 0.1), square(8.02, 47.02, 0.06), square(8.04, 47.04, 0.02), square(8.2, 47, 0.1),
                      square(8.2, 47, 0.1)},
                     message("Aero.Airspace"_S, Dict("type"_S, "CTR"_S)));
    const auto areas = elementsOf<VectorEngineStyledPolygonData>(load(loaderOf(VEDataKind::kBuiltinAirspaces), tile));
    ASSERT_EQ(areas.size(), 1u);
    ASSERT_EQ(areas[0]->polygons->count(), 4u) << "a ring that comes twice is no hole in itself";
    // Latitude 47.05 runs through the middle of all five rings, so the longitude alone decides. At
    // 8.05 the point is in the hole of polygon 0 and therefore in polygon 1.
    const auto isIn = [&](uint32_t area, double longitude) {
        return PolygonWithHoles::areaContains(areas[0]->polygons->objectAtIndex(area),
                                              toFloat(BaseGeoPoint{longitude, 47.05}.toCartesian()));
    };
    EXPECT_TRUE(isIn(0, 8.01) && !isIn(0, 8.05) && isIn(0, 8.09) && isIn(1, 8.05) && isIn(2, 8.25));
}

TEST_F(LocalDatabase, AFeatureWithAPositionIsAnIconAndWithARadiusACircleTooAndDamagedRowsCostOnlyThemselves) {
    const VEVector3d centre = BaseGeoPoint{8.05, 47.05}.toCartesian();
    const auto row = [](BaseDictionary* fields) { return encoded("VectorTile.Feature"_S, fields); };
    const uint64_t position = centre.toCubic(anyFace).mortonID();
    auto* someLine = TileBuilder::polyLineOf({{{0, 0}, {1, 0}, {0, 1}}});
    // One row after the other tests a different kind of damage, and rows 5 and 6 are good. If a
    // bad row ended the query, these last two would be missing.
    database.addAreaTable("areas"_S, Aero::Notam::className);
    addAreaRow(1, bytesOfHex("32 7F 00"));
    addAreaRow(2, row(Dict("polyline"_S, someLine, "affine_trans_id"_S, 715'827'883)));
    // The faces of the cube are numbered 0 to 5, so 6 names none.
    addAreaRow(3, row(Dict("polyline"_S, someLine, "face"_S, 6)));
    // The row refers to a class by number, but this database has no class table to look it up in.
    addAreaRow(4, row(Dict("mortonID"_S, position, "attribute_message_class"_S, 1)));
    addAreaRow(5, row(Dict("mortonID"_S, position)));
    addAreaRow(6, row(Dict("mortonID"_S, position, "radius"_S, 9260, "other_lod_ids"_S, Array(11, 12))));
    auto* loader = loaderOf(VEDataKind::kNotam);

    LoggedMessages log(LogLevel::Error);
    BaseDictionary* results = load(loader, tile);
    // Four rows are bad, yet one error naming the file is all that may be logged.
    EXPECT_THAT(log.messages(), ElementsAre(testing::HasSubstr("test.vtdb")));
    EXPECT_EQ(elementsOf<VectorEnginePointData>(results).size(), 2u);
    ASSERT_THAT(rowsOf(results), ElementsAre(6));

    auto* circle = elementsOf<VectorEngineStyledPolygonData>(results).at(0);
    EXPECT_TRUE(circle->geometries.at(0).isValid);
    // The ids at other levels are kept under the feature id of the circle, in the order in which
    // they were stored.
    EXPECT_EQ(circle->otherLevelIds->objectForKey(circle->featureIds->lastObject())->intAtIndex(1), 12);
    // The points lie on the unit sphere, so their distance from the centre times the earth's
    // radius is the radius of the circle. At this size chord and arc hardly differ.
    for (const VEVector3& point : circle->polygons->lastObject()->points())
        EXPECT_NEAR((toDouble(point) - centre).length() * earthRadius, 9260, 2);
}

TEST_F(LocalDatabase, ACancelledWorkerLeavesItsRowsAndTheDatabaseToTheOthers) {
    database.addPointTable("points"_S, Aero::Waypoint::className);
    addWaypoint({8.05, 47.05}, "LSZH"_S, "Airport"_S);
    auto* loader = loaderOf(VEDataKind::kUserWaypoint);
    // The same loader is used again afterwards: a query left open or a lock still held by the
    // cancelled worker would spoil the second load.
    EXPECT_TRUE(givesUpWhenCancelled(loader, tile));
    EXPECT_THAT(labelsOf(load(loader, tile)), ElementsAre("LSZH"));
}

TEST_F(LocalDatabase, AreasMayBeStoredAsUnitVectors) {
    BaseArray *x = Array(), *y = Array(), *z = Array();
    // The three arrays run in parallel, so each corner must add exactly one number to each of
    // them.
    for (const BaseGeoPoint& corner : {BaseGeoPoint{8, 47}, {8.1, 47}, {8, 47.1}}) {
        x->addObject(boxed(corner.toCartesian().x));
        y->addObject(boxed(corner.toCartesian().y));
        z->addObject(boxed(corner.toCartesian().z));
    }
    database.addAreaTable("areas"_S, Aero::Airspace::className);
    // The metadata names the message that the rows are decoded as, so this has to be set for the
    // row below to be understood.
    database.describe("areas"_S, Dict("protobuf_class"_S, "VectorXyz.Feature"_S));
    addAreaRow(9, encoded("VectorXyz.Feature"_S,
                          Dict("attributes"_S, encoded("Aero.Airspace"_S, Dict("type"_S, "CTR"_S)), "polyline"_S,
                               Dict("lines"_S, Array(Dict("x"_S, x, "y"_S, y, "z"_S, z))))));
    EXPECT_THAT(rowsOf(load(loaderOf(VEDataKind::kBuiltinAirspaces), tile)), ElementsAre(9));
}

TEST_F(LocalDatabase, OnlyTheLoaderOfPeaksFollowsTheUnitOfHeights) {
    // This loader stays unused but open beside the next one, so a count of 1 means that just one
    // of the two answers the new unit.
    loaderOf(VEDataKind::kOSM);
    EXPECT_THAT(keysOf(load(loaderOf(VEDataKind::kGeoObjects), tile)), IsEmpty());
    settings.set(setting::heightUnit, "some other"_S);
    EXPECT_EQ(updates(), 1);
}

}  // namespace
