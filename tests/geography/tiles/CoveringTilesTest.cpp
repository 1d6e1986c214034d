/*
 * Checks the set of tiles that covers a circle in both directions: points spread inside it must be
 * covered, and tiles of the finest level must not lie far outside. The set also has to contain the
 * coarser tiles above these, ordered from coarse to fine.
 */
#include "geography/tiles/coveringTiles.h"

#include <gtest/gtest.h>

#include "geography/geodesy/GeoCalculus.h"
#include "geography/tiles/TileCubic.h"

TEST(CoveringTiles, ReachEveryPointOfAnAreaAndLittleElse) {
    constexpr int level = 7;
    constexpr double radius = 300'000, tileDiagonal = 150'000;
    // A corner of the cube, a pole, the 180th meridian.
    for (const BaseGeoPoint centre : {BaseGeoPoint{45, 35.26}, {0, 90}, {180, -17}}) {
        BaseAutoreleaseInstance pool;
        auto* tiles = tilesCoveringPolygons(GeoCalculus::circleAround(centre.toCartesian(), radius, 10), level);
        for (int i = 0; i < 400; ++i) {
            BaseGeoPoint inside;
            // The square root spreads the points evenly over the area, from the centre to 299.7
            // km, and turning by 137.5 degrees keeps them from lining up.
            GeoCalculus::directGeodetic(centre, radius * 0.999 * std::sqrt(i / 399.0), i * 137.5, &inside);
            for (auto* tile = make<TileCubic>(inside.toCartesian().toCubic(anyFace), level); tile;
                 tile = tile->parent())
                ASSERT_TRUE(tiles->containsObject(tile)) << inside.description()->utf8();
        }
        int lastLevel = 0;
        for (TileCubic* tile : *tiles) {
            // exchange hands back the level of the tile before and stores this one.
            EXPECT_GE(tile->lod, std::exchange(lastLevel, tile->lod));
            double distance = 0;
            GeoCalculus::inverseGeodeticCartesian(centre.toCartesian(), tile->cartesianPointForLocalPoint({0.5, 0.5}),
                                                  &distance);
            // Only the finest tiles are held to the limit of 375 km from the centre to their
            // middle, since coarser ones are too large for it.
            EXPECT_TRUE(tile->lod < level || distance < radius + tileDiagonal / 2);
        }
    }
}
