/*
 * Cuts one map feature into tiles, writes them to a temporary database, reads level 1 back and
 * measures on the unit sphere what would be drawn. drawnAtLevel1() makes that round trip, and the
 * tests compare its sums with areas and lengths worked out by formula. Pieces lost or doubled at
 * the edges of tiles thus show up as a wrong sum.
 */
#include "datamaker/vectorTiles.h"

#include <gtest/gtest.h>

#include <numbers>

#include "core/sql/SQLCursor.h"
#include "fixtures/TemporaryFolder.h"
#include "geography/polygons/Triangulator.h"
#include "vectordataengine/codec/ProtobufEngine.h"
#include "vectordataengine/messages/OSM.h"

namespace {

using Vector = CartesianGeoPointT<double>;

/// What the tiles of one level draw on the unit sphere.
struct Drawn {
    double area = 0, length = 0;
    double deepestDip = 0;  ///< of the middle of a triangle below the surface
};

void addArea(MultiPolygonsT<CubicGeoPointT<double>>* rings, Drawn& drawn) {
    std::vector<Vector> corners;
    // The indices of the triangles count through the points of all rings in turn, so the corners
    // are gathered in that order.
    for (auto* ring : *rings)
        for (std::size_t i = 0; i < ring->pointCount(); ++i) corners.push_back(ring->pointAt(i).toCartesian());
    const std::vector<int32_t> triangles = triangulatePolygonsWithHoles(rings);
    for (std::size_t i = 0; i < triangles.size(); i += 3) {
        const Vector a = corners[triangles[i]], b = corners[triangles[i + 1]], c = corners[triangles[i + 2]];
        drawn.area += (b - a).cross(c - a).length() / 2;
        // The mean of the corners is the middle of the flat triangle, and 1 less its length is how
        // far it lies below the sphere.
        drawn.deepestDip = std::max(drawn.deepestDip, 1 - (a + b + c).length() / 3);
    }
}

Drawn drawnAtLevel1(const MapFeature& feature) {
    TileSet tiles;
    cutIntoTiles({feature}, 1, tiles);
    TemporaryFolder folder;
    VectorDatabaseWriter database(folder.path("tiles.vtdb"));
    tiles.writeTo(database);

    Drawn drawn;
    BaseBuffer* blob = nullptr;
    // SQLite binds & tighter than =, so this compares the low five bits of the id, which hold the
    // level.
    for (SQLCursor row(database.connection(), "SELECT data FROM tiles WHERE id & 31 = 1 AND data != 0"_S, &blob);
         row.hasRow; ++row) {
        auto* tile = parseProtobufMessage<VectorTile::Tile>(decompressBlob(blob, BrotliCompression));
        for (auto* polyline : *tile->sections->objectAtIndex(0)->polylines) {
            if (feature.kind != MapFeature::Kind::Lines)
                addArea(polyline->toCubicMultiPolygons(tile, false, true), drawn);
            for (auto* line : *polyline->toCartesianMultiPolygons(tile, false))
                for (std::size_t i = 1; i < line->pointCount(); ++i)
                    drawn.length += (line->pointAt(i) - line->pointAt(i - 1)).length();
        }
    }
    return drawn;
}

// The ring runs clockwise. With west and east swapped, as in box(20, 0, 0, 40), it runs the other
// way round and cuts a hole.
Outline box(double west, double south, double east, double north) {
    return {{{west, south}, {west, north}, {east, north}, {east, south}, {west, south}}, Outline::Corners::Sharp};
}

// On the unit sphere the area is the width times the difference of the sines of the latitudes: 360
// degrees from pole to pole give 4 pi.
double areaOfBox(double width, double south, double north) {
    return width * degreesToRadians * (std::sin(north * degreesToRadians) - std::sin(south * degreesToRadians));
}

TEST(MadeVectorTiles, AreasKeepTheirSizeAndStayOnTheGlobe) {
    BaseAutoreleaseInstance pool;
    ensureOSMMessagesRegistered();
    const struct {
        const char* where;
        std::vector<Outline> rings;
        double area;
    } cases[] = {
        {"across the 180th meridian", {box(160, -20, 180, 60), box(-180, -20, -150, 60)}, areaOfBox(50, -20, 60)},
        {"around a pole", {box(-180, -90, 180, -40)}, areaOfBox(360, -90, -40)},
        {"on a corner of the cube", {box(30, 20, 60, 50)}, areaOfBox(30, 20, 50)},
        {"all but an island",
         {box(-180, -90, 180, 90), box(20, 0, 0, 40)},
         areaOfBox(360, -90, 90) - areaOfBox(20, 0, 40)},
    };
    constexpr double pixel = std::numbers::pi / 2 / 2048;
    for (const auto& c : cases) {
        const Drawn drawn = drawnAtLevel1({MapFeature::Kind::Area, make<OSM::Ocean>(), c.rings});
        EXPECT_NEAR(drawn.area, c.area, c.area * 0.004) << c.where;
        EXPECT_LT(drawn.deepestDip, 2 * pixel) << c.where;
    }
}

TEST(MadeVectorTiles, LinesAreDrawnOnceAndFromTheirLevelOn) {
    BaseAutoreleaseInstance pool;
    ensureOSMMessagesRegistered();
    // The line keeps to its longitudes as given, 340 degrees by way of 0 rather than 20 over the
    // antimeridian, and follows the parallel, which makes it about 4.55 long.
    MapFeature parallel{
        MapFeature::Kind::Lines, make<OSM::Boundary>(), {{{{-170, 40}, {170, 40}}, Outline::Corners::Sharp}}, 1};
    EXPECT_NEAR(drawnAtLevel1(parallel).length, 340 * degreesToRadians * std::cos(40 * degreesToRadians), 0.005);
    parallel.firstLod = 2;
    EXPECT_EQ(drawnAtLevel1(parallel).length, 0);
}

// By the pixel size used above, 90 / 2048 or about 0.044 degrees, a box of 0.04 is too small and
// one of 0.2 is not.
TEST(MadeVectorTiles, WhatIsSmallerThanAPixelIsDropped) {
    BaseAutoreleaseInstance pool;
    ensureOSMMessagesRegistered();
    EXPECT_EQ(drawnAtLevel1({MapFeature::Kind::Area, make<OSM::Water>(), {box(10, 10, 10.04, 10.04)}}).area, 0);
    EXPECT_GT(drawnAtLevel1({MapFeature::Kind::Area, make<OSM::Water>(), {box(10, 10, 10.2, 10.2)}}).area, 0);
}

}  // namespace
