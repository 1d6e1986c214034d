/*
 * Checks a map projection whose x axis runs through a centre along a given azimuth, with y growing
 * to the left of it. The points to project are placed 10 km from the centre by the geodesic
 * calculation, which makes it the measure for the projection. One test compares with coordinates
 * known beforehand, the other projects points and takes them back for many azimuths.
 */
#include "geography/geodesy/ObliqueMercator.h"

#include <gtest/gtest.h>

#include "geography/geodesy/GeoCalculus.h"

namespace {

BaseGeoPoint tenKilometresFrom(const BaseGeoPoint& centre, double bearing) {
    BaseGeoPoint point;
    GeoCalculus::directGeodetic(centre, 10000, bearing, &point, nullptr, GeodeticMethod::Vincenty);
    return point;
}

void expectAt(const BasePointT<Metres>& point, double x, double y, double tolerance) {
    EXPECT_NEAR(double(point.x), x, tolerance);
    EXPECT_NEAR(double(point.y), y, tolerance);
}

}  // namespace

TEST(ObliqueMercator, MeasuresAlongItsLineAndToTheLeftOfIt) {
    // This is 10000 * cos 45°: north lies 45 degrees to the left of a line towards the north-east,
    // so x and y are equal and both positive.
    constexpr double diagonal = 7071.07;
    // From 179.95 the north-eastern point lies about 0.066 degrees further east, which is across
    // the 180th meridian.
    for (const BaseGeoPoint& centre : {BaseGeoPoint{6, 46}, BaseGeoPoint{179.95, -17}, BaseGeoPoint{-179.95, 0}}) {
        SCOPED_TRACE(testing::Message() << centre.longitude << " " << centre.latitude);
        const BaseGeoPoint northEast = tenKilometresFrom(centre, 45), north = tenKilometresFrom(centre, 0);
        const ObliqueMercator projection(centre, 45);
        expectAt(projection.projectPoint(centre), 0, 0, 0.001);
        expectAt(projection.projectPoint(northEast), 10000, 0, 0.001);
        expectAt(projection.projectPoint(north), diagonal, diagonal, 0.05);
        // Azimuth 225 is the same line walked the other way, so only the sign of x changes.
        expectAt(ObliqueMercator(centre, 225).projectPoint(northEast), -10000, 0, 0.001);
        expectAt(ObliqueMercator(centre, northEast).projectPoint(northEast), 10000, 0, 0.001);
    }
}

TEST(ObliqueMercator, FindsEveryPointAgainWhateverTheAzimuth) {
    for (const BaseGeoPoint& centre : {BaseGeoPoint{179.95, -17}, BaseGeoPoint{6, 46}, BaseGeoPoint{6, 1e-4}})
        for (const double azimuth : {0.0, 30.0, 90.0, 135.0, 180.0, 270.0, 359.0})
            for (const double bearing : {10.0, 100.0, 260.0}) {
                const ObliqueMercator projection(centre, azimuth);
                expectAt(projection.projectPoint(centre), 0, 0, 0.001);
                const BaseGeoPoint point = tenKilometresFrom(centre, bearing);
                const BasePointT<Metres> projected = projection.projectPoint(point);
                // x and y depend on the azimuth but the distance from the centre doesn't, so one
                // expectation serves for all combinations.
                EXPECT_NEAR(std::hypot(double(projected.x), double(projected.y)), 10000, 0.05) << azimuth;
                const BaseGeoPoint found = projection.unprojectPoint(projected);
                // The longitude may come back as -179.99 for 180.01, hence the wrapped difference.
                EXPECT_NEAR(degreesFrom(-180, found.longitude - point.longitude), 0, 1e-9) << azimuth;
                EXPECT_NEAR(found.latitude, point.latitude, 1e-9) << azimuth;
            }
}
