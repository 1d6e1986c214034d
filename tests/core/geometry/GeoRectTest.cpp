/*
 * Checks rectangles of longitude and latitude, above all where they cross the antimeridian. East
 * may exceed 180 so that it stays at or above west: 170 to -170 is held as 170 to 190. Growing,
 * joining, comparing and listing cells all depend on that form, and the exact rectangle 0 to 360
 * stands for the whole circle. A rectangle without arguments is invalid and contains nothing.
 */
#include <gtest/gtest.h>

#include "core/containers/BaseDictionary.h"
#include "core/geometry/BaseGeoRect.h"

namespace {

// Compares edge by edge with a tolerance of a few units in the last place. NaN equals nothing, so
// this cannot be used for invalid rectangles.
void expectRect(const BaseGeoRect& rect, const BaseGeoRect& expected) {
    EXPECT_DOUBLE_EQ(rect.west, expected.west);
    EXPECT_DOUBLE_EQ(rect.south, expected.south);
    EXPECT_DOUBLE_EQ(rect.east, expected.east);
    EXPECT_DOUBLE_EQ(rect.north, expected.north);
}

constexpr BaseGeoRect wholeWorld{0, -90, 360, 90};

}  // namespace

TEST(GeoRect, ContainsPositionsOverTheAntimeridian) {
    const BaseGeoRect pacific{170, -10, 190, 10};
    // -175 is the same as 185 and lies between 170 and 190, and -170 is 190, which belongs to the
    // rectangle as its edge.
    EXPECT_TRUE(pacific.containsPoint({-175, 0}));
    EXPECT_TRUE(pacific.containsPoint({-170, 10}));
    EXPECT_FALSE(pacific.containsPoint({-169, 0}));
    EXPECT_FALSE(pacific.containsPoint({-175, 10.1}));
    EXPECT_TRUE(wholeWorld.containsPoint({-12345, 0}));
    EXPECT_FALSE(BaseGeoRect().containsPoint({0, 0}));
}

TEST(GeoRect, OnlyTheWholeWorldIs360Wide) {
    BaseGeoRect rect{-180, -90, 180, 90};
    rect.normalizeLongitudes();
    // From -180 to 180 collapses to a width of 0 because both ends are the same meridian. Callers
    // that mean the whole circle have to use 0 to 360.
    EXPECT_EQ(rect.east, -180);
    rect = wholeWorld;
    rect.normalizeLongitudes();
    expectRect(rect, wholeWorld);
}

TEST(GeoRect, GrowsTheShorterWayRoundTheEarth) {
    BaseGeoRect rect;
    rect.extendWithPoint({std::nan(""), 0});
    EXPECT_FALSE(rect.isValid());
    rect.extendWithPoint({175, 10});
    // Going east from 175 to -170 takes 15 degrees, going west 345, so east becomes 190.
    rect.extendWithPoint({-170, -10});
    expectRect(rect, {175, -10, 190, 10});
    // All meridians meet at the pole, so it raises north and leaves the longitudes alone.
    rect.extendWithPoint({0, 90});
    expectRect(rect, {175, -10, 190, 90});
}

TEST(GeoRect, JoinedRectanglesBecomeTheWholeWorldWhenTheyCloseTheCircle) {
    BaseGeoRect rect;
    rect.extendWithRect({170, 0, 190, 10});
    // Moved by a full turn this is 185 to 200, which overlaps 170 to 190. The next one becomes 199
    // to 369, and the last 368 to 535, which passes 170 + 360 = 530 and closes the circle.
    rect.extendWithRect({-175, -5, -160, 5});
    expectRect(rect, {170, -5, 200, 10});
    rect.extendWithRect({-161, 0, 9, 1});
    expectRect(rect, {170, -5, 369, 10});
    rect.extendWithRect({8, 0, 175, 1});
    EXPECT_TRUE(rect.isWholeWorld());
}

// The radius in metres comes to one degree of latitude. At 60 degrees north the cosine is 0.5, so
// the same distance takes two degrees of longitude.
TEST(GeoRect, SurroundsACircle) { expectRect(BaseGeoRect::aroundPoint({10, 60}, 111226.3), {8, 59, 12, 61}); }

TEST(GeoRect, ShrinksAndGrowsOverTheAntimeridian) {
    expectRect(BaseGeoRect{10, 40, 20, 50}.insetBy(1, 2), {11, 42, 19, 48});
    // -179 stands for 181, which grows by 2 to 183.
    expectRect(BaseGeoRect{170, 40, -179, 50}.insetBy(-2, -1), {168, 39, 183, 51});
}

TEST(GeoRect, LongitudeRelationTellsHowRangesMeet) {
    // In these rows 0x10 is set where the ranges share a stretch and 0x08 where the other lies
    // inside. Equal ranges give 0x1C, but the whole circle against itself gives 0x1B. From 25 to
    // 375 the other range overlaps both ends of 10 to 30 and leaves a gap between, which gives
    // 0x10 alone.
    const struct {
        double west, east, otherWest, otherEast;
        int relation;
    } cases[] = {
        {10, 30, 10, 30, 0x1C},  {10, 30, 10, 20, 0x1B}, {10, 30, 15, 20, 0x1B},  {10, 30, 15, 30, 0x1B},
        {10, 30, 10, 40, 0x14},  {10, 30, 0, 30, 0x14},  {10, 30, 0, 40, 0x14},   {10, 30, 0, 20, 0x11},
        {10, 30, 30, 380, 0x11}, {10, 30, 20, 40, 0x12}, {10, 30, 20, 370, 0x12}, {10, 30, 25, 375, 0x10},
        {10, 30, 30, 370, 0x00}, {10, 30, 30, 40, 0x00}, {10, 30, 0, 10, 0x00},   {10, 30, 40, 50, 0x00},
        {10, 30, 20, 20, 0x08},  {10, 30, 40, 40, 0x00}, {10, 10, 10, 10, 0x0C},  {10, 10, 10, 20, 0x04},
        {10, 10, 0, 10, 0x04},   {10, 10, 0, 20, 0x04},  {10, 10, 20, 30, 0x00},  {170, 190, -175, -170, 0x1B},
        {0, 360, 10, 30, 0x1B},  {10, 30, 0, 360, 0x14}, {0, 360, 0, 360, 0x1B},
    };
    for (const auto& c : cases) {
        const BaseGeoRect rect{c.west, 0, c.east, 1}, other{c.otherWest, 0, c.otherEast, 1};
        EXPECT_EQ(rect.longitudeRelation(other), c.relation)
            << c.west << ".." << c.east << " and " << c.otherWest << ".." << c.otherEast;
    }
}

TEST(GeoRect, TouchingIsNoIntersection) {
    const BaseGeoRect rect{0, 0, 10, 10};
    EXPECT_TRUE(rect.intersects({9, 9, 20, 20}));
    EXPECT_FALSE(rect.intersects({10, 0, 20, 10}));
    EXPECT_FALSE(rect.intersects({0, 10, 10, 20}));
    // A rectangle without width has no area to share, even when it lies inside.
    EXPECT_FALSE(rect.intersects({5, 0, 5, 10}));
    EXPECT_FALSE(rect.intersects(BaseGeoRect()));
}

TEST(GeoRect, ListsTheDegreeCellsThatItTouches) {
    // A cell's number is (row + 90) * 360 + column + 180, from the latitude and longitude rounded
    // down. Latitude and longitude -0.5 give 89 * 360 + 179 = 32219.
    EXPECT_TRUE((BaseGeoRect{-0.5, -0.5, 0.5, 0.5}.degreeCellIds()->isEqual(Array(32219, 32220, 32579, 32580))));
    EXPECT_TRUE((BaseGeoRect{179.5, -90, 180.5, -89}.degreeCellIds()->isEqual(Array(0, 359))));
    // The columns have to be limited, since a width of 1e9 would list the circle over and over. At
    // 1e18 adding 1 no longer changes a double, so a loop in steps of one degree would not end.
    for (const double west : {0.0, 1e18})
        EXPECT_EQ((BaseGeoRect{west, 0, west + 1e9, 1}.degreeCellIds()->count()), 361u) << west;
    EXPECT_EQ(BaseGeoRect().degreeCellIds()->count(), 0u);
}

TEST(GeoRect, IsReadFromADictionaryInNormalForm) {
    expectRect(BaseGeoRect::fromDictionary(BaseGeoRect{170, -10, -170, 10}.toDictionary()), {170, -10, 190, 10});
    EXPECT_FALSE(BaseGeoRect::fromDictionary(Dict("west"_S, 1)).isValid());
}
