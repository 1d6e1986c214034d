/*
 * Checks how a table's JSON metadata decides which cubic tiles are in range. checkFor() parses the
 * text into the check that is then called with tiles, and tileAt() makes the tile of a level that
 * holds a place. One test limits levels and names a bounding tile, the other draws rings of
 * longitude and latitude.
 */
#include "vectordata/loader/tables/TileRangeCheck.h"

#include <gtest/gtest.h>

#include "core/formats/JSONParser.h"
#include "core/text/Format.h"

namespace {

TileRangeCheck checkFor(const char* metadata) {
    return TileRangeCheck(cast<BaseDictionary>(JSONParser::parseJSON(str(metadata), false)));
}

TileCubic* tileAt(const BaseGeoPoint& place, int lod) {
    return make<TileCubic>(place.toCartesian().toCubic(anyFace), lod);
}

TEST(TileRangeCheck, LevelsComeFirstAndThenTheBoundingTile) {
    // The bounding tile is level 5 on face 2 with hexadecimal coordinates. Tile (6, 2, 22, 21) has
    // the parent (11, 10), which is B and A, so the text names the second coordinate first.
    const auto check = checkFor(R"({"min_lod":4, "max_lod":8, "bounding_tile":"5_2_A_B"})");
    // This tile and the next are outside the bounding tile too, so their results show that the
    // level is judged first.
    EXPECT_EQ(check(make<TileCubic>(3, 2, 2, 2)), kTileBelowMinLod);
    EXPECT_EQ(check(make<TileCubic>(9, 0, 0, 0)), kTileAboveMaxLod);
    EXPECT_EQ(check(make<TileCubic>(6, 2, 22, 21)), kTileInRange);
    EXPECT_EQ(check(make<TileCubic>(6, 2, 24, 21)), kTileOutsideArea);
    EXPECT_EQ(check(make<TileCubic>(4, 2, 5, 5)), kTileOutsideArea) << "the bounding tile's parent";
    EXPECT_EQ(checkFor("{}")(make<TileCubic>(27, 5, 0, 0)), kTileInRange);
    EXPECT_THROW(checkFor(R"({"bounding_tile":"x"})"), TileConstructException);
}

TEST(TileRangeCheck, ATileIsInRangeWhereTheShapeReachesIntoIt) {
    const char* withHole = "[[5,45],[11,45],[11,49],[5,49]], [[7,46],[9,46],[9,48],[7,48]]";
    const char* overAntimeridian = "[[170,-20],[-170,-20],[-170,-10],[170,-10]]";
    // The upper edge follows the parallel of 78 degrees. A great circle from 80 to 160 east would
    // pass beyond 80 degrees at 120 east and take in the case at latitude 79.
    const char* continent = "[[-10,20],[80,20],[160,20],[160,78],[80,78],[-10,78]]";
    const char* wholeWorld = "[[-180,-90],[180,-90],[180,90],[-180,90]]";
    // The hole holds the whole level 9 tile at 8 east, but a level 3 tile is some eleven degrees
    // wide and reaches the land around it.
    const struct {
        const char* rings;
        BaseGeoPoint place;
        int lod;
        bool inRange;
    } cases[] = {
        {withHole, {6, 47}, 0, true},
        {withHole, {6, 47}, 20, true},
        {withHole, {8, 47}, 9, false},
        {withHole, {8, 47}, 3, true},
        {withHole, {12, 47}, 9, false},
        {withHole, {-174, -47}, 1, false},
        {overAntimeridian, {180, -15}, 8, true},
        {overAntimeridian, {-172, -15}, 8, true},
        {overAntimeridian, {0, -15}, 8, false},
        {continent, {0, 90}, 0, true},
        {continent, {120, 77}, 8, true},
        {continent, {120, 79}, 8, false},
        {continent, {-100, 60}, 4, false},
        {wholeWorld, {8, 47}, 0, true},
        {wholeWorld, {-120, -60}, 9, true},
    };
    for (const auto& c : cases) {
        const auto check = checkFor(formatted(R"({"shape":{"coordinates":[%s]}})", c.rings)->utf8());
        EXPECT_EQ(check(tileAt(c.place, c.lod)), c.inRange ? kTileInRange : kTileOutsideArea)
            << c.rings << " at " << c.place.longitude << ", " << c.place.latitude << " level " << c.lod;
    }
}

}  // namespace
