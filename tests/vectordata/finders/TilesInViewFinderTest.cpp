/*
 * Places a camera over the globe and checks which tiles the finders of two grids, cubic and
 * Orbelk, have in view and which they prefetch. lookDown() sets the angle and the pose and then
 * updates, since the tiles are worked out in updateTilesInView(). tilesAt() picks the tiles over a
 * point: none means a gap, two an overlap. GlobeView is checked by itself, against a projection
 * worked out here.
 */
#include <gtest/gtest.h>

#include "core/notifications/NotificationCenter.h"
#include "geography/geodesy/GeoCalculus.h"
#include "geography/tiles/TileCubic.h"
#include "geography/tiles/TileOrbelk.h"
#include "vectordata/finders/AbstractTilesInViewFinder.h"
#include "vectordata/finders/CubicTilesInViewFinder.h"
#include "vectordata/finders/GlobeView.h"
#include "vectordata/finders/OrbelkTilesInViewFinder.h"

namespace {

using Vector = CartesianGeoPointT<double>;

void lookDown(AbstractTilesInViewFinder* finder, const BaseGeoPoint& place, double distance) {
    finder->setViewAngle(90);
    // The last argument points from the ground back to the camera. Equal to the place itself, it
    // is the vertical, so the camera looks straight down.
    finder->setCameraPose(place.toCartesian(), distance, place.toCartesian());
    finder->updateTilesInView();
}

bool holds(TileAbstract* tile, const Vector& point) {
    auto* cubic = cast<TileCubic>(tile);
    // A cubic tile is asked whether it contains the deepest tile at the point. An Orbelk tile is
    // compared with the tile of its own level there.
    return cubic ? cubic->containsTile(make<TileCubic>(point.toCubic(anyFace), TileCubic::deepestLod))
                 : tile->isEqual(make<TileOrbelk>(point.toGeoPoint(), tile->getLod()));
}

std::vector<TileAbstract*> tilesAt(AbstractTilesInViewFinder* finder, const Vector& point) {
    BaseAutoreleaseInstance pool;
    std::vector<TileAbstract*> tiles;
    for (auto* tile : *finder->tilesInView())
        if (holds(tile, point)) tiles.push_back(tile);
    return tiles;
}

TEST(TilesInViewFinder, TheGroundInViewHasOneTileOfEachGridUpToTheRimOfTheView) {
    const BaseGeoPoint places[] = {{8.5, 47.4}, {45.01, 35.2}, {179.99, -17}, {-70, 89.5}, {130, -68}};
    AbstractTilesInViewFinder* finders[] = {make<CubicTilesInViewFinder>(1024), make<OrbelkTilesInViewFinder>(512)};
    for (auto* finder : finders)
        for (const BaseGeoPoint& place : places)
            for (const double distance : {60e3, 700e3, 2000e3}) {
                BaseAutoreleaseInstance pool;
                lookDown(finder, place, distance);
                // The rim of a 90 degree view is 45 degrees off the vertical. By the law of sines,
                // asin((1 + d/R) sin 45) less 45 degrees is its distance as an angle at the
                // Earth's centre, about 23 degrees for 2000 km. Beyond some 2600 km the sine would
                // exceed 1, as the rim leaves the globe.
                const double rim =
                    (std::asin((1 + distance / earthRadius) * std::sqrt(0.5)) - std::atan(1)) * earthRadius;
                for (int step = 0; step < 90; ++step) {
                    Vector point;
                    // Every ninth point lies well inside the view, the others just within its rim,
                    // in directions 4 degrees apart.
                    GeoCalculus::directGeodeticCartesian(place.toCartesian(), step % 9 ? 0.999 * rim : 0.3 * rim,
                                                         step * 4 + 1, &point);
                    EXPECT_EQ(tilesAt(finder, point).size(), 1u)
                        << finder->getClass() << ' ' << place.longitude << ' ' << distance << ' ' << step;
                }
                EXPECT_TRUE(tilesAt(finder, place.toCartesian() * -1).empty());
                for (auto* tile : *finder->prefetchTiles()) EXPECT_FALSE(finder->tilesInView()->containsObject(tile));
            }
}

TEST(TilesInViewFinder, FromTheDistanceOfALevelTheTileUnderTheCameraHasThatLevel) {
    const BaseGeoPoint place{8.5, 47.4};
    auto* cubic = make<CubicTilesInViewFinder>(1024);
    auto* orbelk = make<OrbelkTilesInViewFinder>(512);
    cubic->setViewAngle(90);
    orbelk->setViewAngle(90);
    // Up to 13, the Orbelk level is 2 to the power of 13 less the level: 5 gives 256 and 13 gives
    // 1. For 15 it is -1.
    const struct { int level, orbelkLevel; } cases[] = {{5, 256}, {8, 32}, {12, 2}, {13, 1}, {15, -1}};
    for (const auto& c : cases) {
        lookDown(cubic, place, cubic->distanceForLevel(c.level));
        lookDown(orbelk, place, orbelk->distanceForLevel(c.level));
        EXPECT_EQ(tilesAt(cubic, place.toCartesian()).at(0)->getLod(), c.level);
        EXPECT_EQ(tilesAt(orbelk, place.toCartesian()).at(0)->getLod(), c.orbelkLevel);
    }
}

TEST(TilesInViewFinder, TheAreaRatioIsThatOfAProjectedPatch) {
    const Vector ground{1, 0, 0}, backward = BaseGeoPoint{10, 20}.toCartesian();
    const GlobeView view({ground, 2000e3, backward, {60, std::tan(60 * degreesToRadians)}, 1024}, 1024);
    const Vector camera = ground * (1 + 2000e3 / earthRadius);
    const auto projected = [&](const BaseGeoPoint& position) {
        const Vector ray = position.toCartesian() - camera;
        // Where the ray meets the plane through the Earth's centre at right angles to the view, on
        // which backward.dot(point) is 0.
        return camera - ray * (backward.dot(camera) / backward.dot(ray));
    };
    for (const auto [longitude, latitude] : {BaseGeoPoint{0, 0}, {-12, -9}, {5, -20}}) {
        constexpr double step = 1e-5;
        const Vector corner = projected({longitude, latitude});
        const Vector east = projected({longitude + step, latitude}), north = projected({longitude, latitude + step});
        // The patch is small enough to count as flat, and its width shrinks with the cosine of the
        // latitude.
        const double trueArea = std::pow(step * degreesToRadians, 2) * std::cos(latitude * degreesToRadians);
        EXPECT_NEAR(view.apparentAreaRatio(BaseGeoPoint{longitude, latitude}.toCartesian()),
                    (east - corner).cross(north - corner).length() / trueArea, 1e-3);
    }
    // From 2000 km up the horizon is acos(1 / 1.314), about 40 degrees, away, so 50 lies beyond
    // it.
    EXPECT_EQ(view.apparentAreaRatio(BaseGeoPoint{-50, 0}.toCartesian()), 0) << "behind the horizon";
}

TEST(TilesInViewFinder, OnlyAChangeOfTheTilesIsAnnounced) {
    auto* finder = make<CubicTilesInViewFinder>(1024);
    int changes = 0;
    NotificationCenter::subscribe(finder, notification::tilesInViewChanged,
                                  [&](NotificationMessage& message) { changes += message.sender() == finder; });
    EXPECT_EQ(finder->tilesInView()->count(), 0u);
    EXPECT_EQ(finder->inViewDigest(), nullptr);

    lookDown(finder, {8.5, 47.4}, 100e3);
    BaseString* digest = finder->inViewDigest();
    lookDown(finder, {8.5, 47.4}, 100e3);
    // A move of less than a metre changes no tile, so the one change counted is that of the first
    // view.
    lookDown(finder, {8.500001, 47.4}, 100e3);
    EXPECT_EQ(changes, 1);

    lookDown(finder, {12, 47.4}, 100e3);
    EXPECT_EQ(changes, 2);
    EXPECT_FALSE(digest->isEqual(finder->inViewDigest()));
    // The handler refers to a local variable, so it has to go before the test returns.
    NotificationCenter::unsubscribe(finder, notification::tilesInViewChanged);
}

TEST(TilesInViewFinder, FromFarAwayTheTopTilesDoAndAllFacesArePrefetched) {
    auto* cubic = make<CubicTilesInViewFinder>(1024);
    lookDown(cubic, {0, 0}, 1e8);
    // From here both sets together are the six faces of the cube, one tile each.
    EXPECT_EQ(cubic->tilesInView()->count() + cubic->prefetchTiles()->count(), 6u);
    EXPECT_TRUE(cubic->prefetchTiles()->containsObject(make<TileCubic>(0, 1, 0, 0)));

    auto* orbelk = make<OrbelkTilesInViewFinder>(512);
    lookDown(orbelk, {0, 0}, 1e12);
    ASSERT_EQ(orbelk->tilesInView()->count(), 1u);
    EXPECT_EQ(orbelk->tilesInView()->lastObject()->getLod(), TileOrbelk::wholeWorld);
}

TEST(TilesInViewFinder, AVeryWideWindowDoesNotPrefetchUpToTheHorizon) {
    auto* finder = make<CubicTilesInViewFinder>(1024);
    finder->setViewAngle(130);  // 3840 by 1080
    finder->setResolution(3840);
    const Vector place = BaseGeoPoint{8.5, 47.4}.toCartesian();
    finder->setCameraPose(place, 500, place);
    finder->updateTilesInView();
    // The view reaches about 1.1 km to the side, while the horizon is some 80 km off. The upper
    // bound keeps the prefetched tiles near the view.
    EXPECT_GT(finder->prefetchTiles()->count(), 4 * finder->tilesInView()->count());
    EXPECT_LT(finder->prefetchTiles()->count(), 64 * finder->tilesInView()->count());
}

TEST(TilesInViewFinder, ATiltedCameraSeesTheGroundAheadAndOneThatIsUnsetOrLooksAwaySeesNothing) {
    auto* finder = make<CubicTilesInViewFinder>(1024);
    const auto countFor = [&](double viewAngle, const Vector& backward) {
        finder->setViewAngle(viewAngle);
        finder->setCameraPose({1, 0, 0}, 100e3, backward);
        finder->updateTilesInView();
        return finder->tilesInView()->count();
    };
    // Backward points up and south, so the camera looks north and down at 45 degrees and, from 100
    // km up, meets the ground near latitude 0.9.
    EXPECT_GT(countFor(40, BaseGeoPoint{0, -45}.toCartesian()), 0u);
    EXPECT_EQ(tilesAt(finder, BaseGeoPoint{0.01, 0.9}.toCartesian()).size(), 1u);
    EXPECT_TRUE(tilesAt(finder, BaseGeoPoint{0.01, -0.9}.toCartesian()).empty());

    EXPECT_EQ(countFor(40, {-1, 0.1, 0}), 0u);
    // Looks 20 degrees above the horizontal. Half of the 40 degree view reaches down to the
    // horizontal, and the horizon lies about 10 degrees lower still.
    EXPECT_EQ(countFor(40, BaseGeoPoint{0, 110}.toCartesian()), 0u);
    EXPECT_EQ(countFor(40, {}), 0u);
    EXPECT_EQ(countFor(0, {1, 0, 0}), 0u);
}

}  // namespace
