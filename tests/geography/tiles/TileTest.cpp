/*
 * Pins down three tile grids by exact keys, packed numbers, bounds and paths, and by one property
 * check that runs over each of them. That check, expectConsistentGrid, takes a tile factory per
 * grid and climbs from a fine tile through parent() until there is none. The remaining cases
 * belong to one grid each: which input makes a constructor throw TileConstructException, which
 * tile owns a position on an edge, and which tiles an area query returns. Tile lists are mostly
 * compared as text through keys(), so their order counts too.
 */
#include <gtest/gtest.h>

#include <random>
#include <set>

#include "core/containers/BaseDictionary.h"
#include "geography/tiles/TileCubic.h"
#include "geography/tiles/TileOrbelk.h"
#include "geography/tiles/TileTarsivex.h"

namespace {

std::string keys(BaseArray* tiles) {
    std::string text;
    // A space follows each key, the last one too, which is why the expected lists end in a space.
    for (auto* tile : ItemsOf<TileAbstract>(tiles)) text += std::string(tile->key()->view()) + " ";
    return text;
}

std::string numbers(BaseArray* array) { return std::string(BaseObject::toString(array)->view()); }

void expectBounds(TileAbstract* tile, const BaseGeoRect& expected) {
    const BaseGeoRect bounds = tile->geoBounds();
    EXPECT_NEAR(bounds.west, expected.west, 1e-9) << tile->key()->utf8();
    EXPECT_NEAR(bounds.south, expected.south, 1e-9) << tile->key()->utf8();
    EXPECT_NEAR(bounds.east, expected.east, 1e-9) << tile->key()->utf8();
    EXPECT_NEAR(bounds.north, expected.north, 1e-9) << tile->key()->utf8();
}

/// Whatever the grid: a tile is named by its key and its number, is one of its parent's children and holds its points.
template <class Tile, class MakeTile>
void expectConsistentGrid(MakeTile tileAt, int deepest) {
    std::mt19937 random(1);
    // The sine of the latitude is drawn evenly, not the latitude itself, so the points spread
    // evenly over the sphere instead of crowding at the poles.
    std::uniform_real_distribution<double> longitudes(-180, 180), sines(-1, 1);
    for (int i = 0; i < 200; i++) {
        BaseAutoreleaseInstance pool;
        const BaseGeoPoint point{longitudes(random), std::asin(sines(random)) * radiansToDegrees};
        Tile* tile = tileAt(point, deepest);
        while (tile) {
            const char* key = tile->key()->utf8();
            // The path has folders and an extension around the key, so the constructor must find
            // the key inside it.
            ASSERT_TRUE(make<Tile>(tile->path(100, ".png"_S))->isEqual(tile)) << key;
            ASSERT_TRUE(tileAt(point, tile->getLod())->isEqual(tile)) << key;
            Tile* parent = tile->parent();
            ASSERT_TRUE(!parent || parent->children()->containsObject(tile)) << key;
            tile = parent;
        }
    }
}

TileCubic* cubicTileAt(const BaseGeoPoint& point, int lod) {
    return make<TileCubic>(point.toCartesian().toCubic(anyFace), lod);
}
TileOrbelk* orbelkTileAt(const BaseGeoPoint& point, int level) { return make<TileOrbelk>(point, level); }
TileTarsivex* tarsivexTileAt(const BaseGeoPoint& point, int lod) { return make<TileTarsivex>(point, lod); }

}  // namespace

TEST(Tile, EveryGridIsConsistent) {
    expectConsistentGrid<TileCubic>(cubicTileAt, 27);
    expectConsistentGrid<TileOrbelk>(orbelkTileAt, -7);
    expectConsistentGrid<TileTarsivex>(tarsivexTileAt, 20);
}

TEST(TileCubic, NamesFilesAndRows) {
    auto* tile = make<TileCubic>("3_4_5_2"_S);
    // The number holds the level in the low 5 bits, the face in the next 3, then row and column
    // with 3 bits each at level 3: 3 | 4 << 5 | (5 << 3 | 2) << 8 = 10883.
    EXPECT_EQ(tile->packedId(), 10883u);
    EXPECT_TRUE(make<TileCubic>(uint64_t{10883})->isEqual(tile));
    const struct {
        int folders;
        const char* path;
    } cases[] = {{0, "3_4_5_2.pbf"}, {100, "26/3_4_5_2.pbf"}, {-100, "/26/3_4_5_2.pbf"}};
    for (const auto& c : cases) EXPECT_STREQ(tile->path(c.folders, ".pbf"_S)->utf8(), c.path);
    // The constructor takes the column before the row, but the key puts the row first, in
    // hexadecimal and padded to the width of the level's highest index: row 163 is 0A3, column 496
    // is 1F0.
    EXPECT_STREQ(make<TileCubic>(12, 3, 496, 163)->key()->utf8(), "12_3_0A3_1F0");
    EXPECT_STREQ(make<TileCubic>(9, 0, 511, 0)->key()->utf8(), "9_0_000_1FF");
}

TEST(TileCubic, RefusesWhatIsNoTile) {
    // Level 3 has the indices 0 to 7 and the faces end at 5. 268 and 100000000 would turn into the
    // valid values 12 and 0 if they were cut to 8 and 32 bits.
    for (BaseString* key :
         {"28_0_0_0"_S, "3_6_0_0"_S, "3_0_0_8"_S, "3_0_0"_S, "268_0_0_0"_S, "3_0_0_100000000"_S, ""_S})
        EXPECT_THROW(make<TileCubic>(key), TileConstructException) << key->utf8();
    // At level 3 the number fills 14 bits, so a bit at position 40 belongs to no field.
    EXPECT_THROW(make<TileCubic>(uint64_t{3} | uint64_t{1} << 40), TileConstructException);
    EXPECT_THROW(make<TileCubic>(CubicGeoPointT<double>{0, 1.0001, 0}, 3), TileConstructException);
    EXPECT_THROW(make<TileCubic>(CubicGeoPointT<double>{0, NAN, 0}, 3), TileConstructException);
    EXPECT_THROW(make<TileCubic>(CubicGeoPointT<double>{6, 0, 0}, 3), TileConstructException);
}

TEST(TileCubic, FarEdgeOfAFaceBelongsToTheLastTile) {
    // A coordinate of 1 times 8 columns gives 8, one past the last index, and has to end up in
    // tile 7.
    EXPECT_EQ(make<TileCubic>(CubicGeoPointT<double>{0, 1, 1}, 3)->key()->view(), "3_0_7_7");
}

TEST(TileCubic, KnowsItsBounds) {
    // This face lies across the antimeridian, so its east stays above 180 rather than wrapping to
    // -135 and falling below its west.
    expectBounds(make<TileCubic>(0, 1, 0, 0), {135, -45, 225, 45});
    expectBounds(make<TileCubic>(1, 1, 0, 1), {135, 0, 180, 45});
    EXPECT_EQ(make<TileCubic>(0, 4, 0, 0)->cartesianBoundingBox().max.z, 1);
    // Two levels up, column 5 >> 2 = 1 and row 7 >> 2 = 1 name the outer tile; the next line
    // differs only in the face.
    EXPECT_TRUE(make<TileCubic>(2, 0, 1, 1)->containsTile(make<TileCubic>(4, 0, 5, 7)));
    EXPECT_FALSE(make<TileCubic>(2, 1, 1, 1)->containsTile(make<TileCubic>(4, 0, 5, 7)));

    auto* tile = make<TileCubic>(5, 2, 7, 9);
    const BasePointT<double> local = tile->localPointForCubicPoint(tile->cubicPointForLocalPoint({0.25, 0.75}));
    EXPECT_DOUBLE_EQ(local.x, 0.25);
    EXPECT_DOUBLE_EQ(local.y, 0.75);
    // The point is on face 3 and the tile on face 2, which is answered with NaN and not with an
    // exception.
    EXPECT_TRUE(std::isnan(tile->localPointForCubicPoint({3, 0.5, 0.5}).x));
}

TEST(TileCubic, CoversAPartOfAFace) {
    // A tile is 0.25 wide at level 2. The right side at 0.5 only touches column 2, which is
    // therefore left out.
    EXPECT_EQ(keys(TileCubic::tilesInFaceRect({0.1, 0.2, 0.5, 0.3}, 2, 5)), "2_5_0_0 2_5_0_1 2_5_1_0 2_5_1_1 ");
    EXPECT_THROW(TileCubic::tilesInFaceRect({0.5, 0, 1.5, 1}, 2, 5), TileConstructException);
    EXPECT_EQ(make<TileCubic>(0, 0, 0, 0)->allTilesInArea(BaseGeoRect{0, 0, 10, 10}.toDictionary(), 0, 3)->count(), 0u);
}

TEST(TileOrbelk, SnapsToTheGridOfItsLevel) {
    // A positive level is the tile's edge in sixteenths of a degree. Columns are counted from
    // -176, so with the 32 degrees of level 512 the longitude 0 falls into the tile from -16 to
    // 16. Longitude 185 wraps to -175 first.
    const struct {
        double longitude, latitude;
        int level;
        double west, south;
    } cases[] = {
        {16.7, 36.3, 16, 16, 36}, {16.7, 36.3, 1, 16.6875, 36.25}, {0, 0, 512, -16, 0},
        {0, 0, 256, 0, 0},        {185, 0, 128, -176, 0},          {0, -91, 64, 0, -92},
    };
    for (const auto& c : cases) {
        auto* tile = make<TileOrbelk>(BaseGeoPoint{c.longitude, c.latitude}, c.level);
        EXPECT_EQ(tile->corner.longitude, c.west) << c.level;
        EXPECT_EQ(tile->corner.latitude, c.south) << c.level;
    }
    // The two zeros compare equal but differ in their bits, so a hash of the raw bits would
    // separate equal tiles.
    EXPECT_EQ(orbelkTileAt({-0.0, -0.0}, 1)->hash(), orbelkTileAt({0, 0}, 1)->hash());
}

TEST(TileOrbelk, RefusesWhatIsNoTile) {
    for (const int level : {3, 16384}) EXPECT_THROW(orbelkTileAt({0, 0}, level), TileConstructException);
    EXPECT_THROW(orbelkTileAt({0, 90}, 1), TileConstructException);
    // Snapped to 2 degrees this tile would span -92 to -90 and lie wholly beyond the pole, while
    // the 4 degree tile accepted above reaches up to -88.
    EXPECT_THROW(orbelkTileAt({0, -91}, 32), TileConstructException);
    EXPECT_THROW(orbelkTileAt({NAN, 0}, 32), TileConstructException);
    EXPECT_THROW(make<TileOrbelk>("16_5"_S), TileConstructException);
}

TEST(TileOrbelk, NamesFilesAndRows) {
    // Keys keep four decimals, so 16.0312 is slightly below the corner 16.03125. Rounding down
    // would land one tile too far west, at 16.0.
    auto* rounded = make<TileOrbelk>("0_16.0312_36.0312"_S);
    EXPECT_EQ(rounded->corner.longitude, 16.03125);
    EXPECT_STREQ(orbelkTileAt({16.04, 36.1}, 0)->key()->utf8(), "0_16.0312_36.0938");
    // Negative positions also round down, to -0.0625 and not towards zero.
    EXPECT_STREQ(orbelkTileAt({-0.01, 36.5}, 1)->key()->utf8(), "1_-0.0625_36.5000");
    EXPECT_STREQ(orbelkTileAt({16, 36}, 16)->path(1, ".png"_S)->utf8(), "16/36/16_16.0000_36.0000.png");
    // Column 192 is 16 + 176 and row 126 is 36 + 90, both in tiles of one degree.
    EXPECT_EQ(orbelkTileAt({16, 36}, 16)->packedId(), 9u | 192u << 5 | 126u << 14);
    EXPECT_EQ(orbelkTileAt({16, 36}, 8192)->packedId(), 0u);
}

TEST(TileOrbelk, ListsItsLevels) {
    auto* tile = orbelkTileAt({0, 0}, 1);
    EXPECT_TRUE(tile->lodList(1, 16)->isEqual(Array(1, 2, 4, 8, 16)));
    EXPECT_TRUE(tile->lodList(-2, 2)->isEqual(Array(-2, -1, 0, 1, 2)));
    EXPECT_TRUE(tile->lodList(16, 1)->isEqual(Array(16, 8, 4, 2, 1)));
    // The list ends at the coarsest level, 8192, however large the limit is.
    EXPECT_TRUE(tile->lodList(4096, INT32_MAX)->isEqual(Array(4096, 8192)));
}

TEST(TileOrbelk, CoversAnAreaWithEachTileOnce) {
    auto* any = orbelkTileAt({0, 0}, 1);
    EXPECT_EQ(keys(any->tilesInArea({0, 0, 30, 10}, 512)), "512_-16.0000_0.0000 512_16.0000_0.0000 ");
    // 360 degrees are no multiple of 32, so the twelfth column, 176 to 208, runs past the
    // antimeridian and overlaps the first one at -176. Both are listed.
    EXPECT_EQ(keys(any->tilesInArea({170, 0, 200, 10}, 512)),
              "512_144.0000_0.0000 512_176.0000_0.0000 512_-176.0000_0.0000 ");
    EXPECT_EQ(keys(any->tilesInArea({-180, 0, -170, 10}, 256)), "256_176.0000_0.0000 256_-176.0000_0.0000 ");
    EXPECT_EQ(keys(any->tilesInArea({170, 0, 190, 1}, 128)),
              "128_168.0000_0.0000 128_176.0000_0.0000 128_-176.0000_0.0000 ");
    EXPECT_EQ(any->tilesInArea(BaseGeoRect(), 1), nullptr);
    // 45 tiles of 8 degrees are one full row, so a huge span is cut to a single turn.
    EXPECT_EQ(any->tilesInArea({1e18, 0, 2e18, 1}, 128)->count(), 45u) << "ends also where longitudes have no degrees";
    for (const int level : {64, 128, 256, 512, 1024, 2048, 4096, 8192}) {
        BaseAutoreleaseInstance pool;
        std::set<std::string_view> distinct;
        auto* tiles = any->tilesInArea({0, -90, 360, 90}, level);
        for (auto* tile : *tiles) distinct.insert(tile->key()->view());
        EXPECT_EQ(distinct.size(), tiles->count()) << level;
        const double edge = TileOrbelk::edgeForLevel(level);
        // A count that divides by the columns of a full row shows that no row is partly filled:
        // level 512 has ceil(360 / 32) = 12 of them.
        EXPECT_EQ(tiles->count() % static_cast<uint32_t>(std::ceil(360 / edge)), 0u) << level;
    }
}

TEST(TileTarsivex, MergesColumnsTowardsThePoles) {
    const std::vector<std::vector<uint32_t>> widths = {
        {2, 1, 1, 1, 1, 1, 1, 2},
        {4, 2, 2, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 2, 2, 4},
        {8, 4, 4, 2, 2, 2, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 2, 2, 2, 4, 4, 8},
    };
    for (int lod = 4; lod <= 6; lod++)
        for (uint32_t y = 0; y < widths[lod - 4].size(); y++)
            EXPECT_EQ(TileTarsivex::columnWidth(lod, y), widths[lod - 4][y]) << lod << " " << y;
}

TEST(TileTarsivex, HoldsPositionsUpToThePolesAndTheAntimeridian) {
    EXPECT_STREQ(tarsivexTileAt({16.6, 36.2}, 5)->key()->utf8(), "A_0B_11");
    expectBounds(make<TileTarsivex>("A_B_11"_S), {11.25, 33.75, 22.5, 45});
    auto* polar = tarsivexTileAt({16.6, -85}, 5);
    // The longitude falls into column 17, but the row at the pole merges four columns, so x is the
    // first of 16 to 19.
    EXPECT_EQ(polar->x, 16u);
    expectBounds(polar, {0, -90, 45, -78.75});
    EXPECT_EQ(tarsivexTileAt({0, 90}, 5)->geoBounds().north, 90);
    // Adding 180 to this longitude rounds to exactly 360 in a double, which would give the column
    // 1 << 20, one past the last.
    EXPECT_EQ(tarsivexTileAt({179.99999999999997, 0}, 20)->x, (1u << 20) - 1);
}

TEST(TileTarsivex, RefusesWhatIsNoTile) {
    // Column 2 is inside a merged group of four in this row and starts no tile.
    EXPECT_THROW(make<TileTarsivex>(2, 0, 5), TileConstructException);
    EXPECT_THROW(make<TileTarsivex>(0, 0, 21), TileConstructException);
    // Level letters run from V for 0 to Z for 4 and go on with A for 5, so Q stands for 21, one
    // above the limit.
    for (BaseString* key : {"Q_0_0"_S, "A_0"_S, "A_0_100000000"_S, ""_S})
        EXPECT_THROW(make<TileTarsivex>(key), TileConstructException) << key->utf8();
    EXPECT_THROW(tarsivexTileAt({NAN, 0}, 5), TileConstructException);
}

TEST(TileTarsivex, CoversAreasOverTheAntimeridian) {
    auto* world = make<TileTarsivex>("V_0_0"_S);
    EXPECT_EQ(keys(world->children()), "W_0_0 W_0_1 ");
    EXPECT_EQ(keys(world->tilesInArea({170, 0, 190, 45}, 3)), "Y_2_7 Y_2_0 ");
    // Two rows of 8 tiles, four of 16 and ten of 32 make 400.
    EXPECT_EQ(world->tilesInArea({0, -90, 360, 90}, 5)->count(), 400u);
    EXPECT_EQ(numbers(world->lodList(2, 0)), numbers(Array(2, 1, 0)));
}
