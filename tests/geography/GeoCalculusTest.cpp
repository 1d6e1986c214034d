/*
 * Exercises the two geodetic problems, finding the way between two points and finding where a way
 * leads, with five methods of calculation. Two small wrappers turn results written through
 * pointers into return values, so a test can feed the end of a direct calculation into the inverse
 * one. Vincenty's distance is the yardstick for the other methods, fixed lengths check antipodal
 * points, and input that is no position has to come out as NaN.
 */
#include "geography/GeoCalculus.h"

#include <gtest/gtest.h>

using enum GeodeticMethod;

namespace {

// Nothing ties this list to the enum: a method left out here is silently skipped by the tests that
// loop over it.
constexpr GeodeticMethod allMethods[] = {GreatCircle, Vincenty, FlatMidLatitude, FlatLatitudeSeries, UnitVectors};

struct Way {
    double distance, initialBearing, finalBearing;
};

Way inverse(const BaseGeoPoint& from, const BaseGeoPoint& to, GeodeticMethod method) {
    Way way{};
    GeoCalculus::inverseGeodetic(from, to, &way.distance, &way.initialBearing, &way.finalBearing, method);
    return way;
}

BaseGeoPoint direct(const BaseGeoPoint& start, double distance, double bearing, GeodeticMethod method,
                    double* finalBearing = nullptr) {
    BaseGeoPoint destination;
    GeoCalculus::directGeodetic(start, distance, bearing, &destination, finalBearing, method);
    return destination;
}

double bearingError(double a, double b) { return std::abs(degreesFrom(-180, a - b)); }

}  // namespace

TEST(GeoCalculus, EveryMethodFindsTheWayBackToWhereItWent) {
    for (const GeodeticMethod method : allMethods)
        for (const BaseGeoPoint& start : {BaseGeoPoint{10, 46}, BaseGeoPoint{179.95, -45}, BaseGeoPoint{-179.95, 0}})
            for (const double bearing : {0.0, 45.0, 90.0, 200.0, 315.0}) {
                SCOPED_TRACE(testing::Message()
                             << "method " << int(method) << " from " << start.longitude << " on " << bearing);
                double finalBearing;
                const BaseGeoPoint end = direct(start, 20000, bearing, method, &finalBearing);
                const Way way = inverse(start, end, method);
                // Going 20 km east from 179.95 at 45° south adds about 0.25° of longitude, so the
                // end has to be wrapped to about -179.8 instead of coming out as 180.2.
                EXPECT_GE(end.longitude, -180);
                EXPECT_LE(end.longitude, 180);
                EXPECT_NEAR(way.distance, 20000, 0.5);
                EXPECT_LT(bearingError(way.initialBearing, bearing), 0.001);
                EXPECT_LT(bearingError(way.finalBearing, finalBearing), 0.001);
                // The bearing may turn a little on the way: 20 km east at latitude 46 spans about
                // 0.26° of longitude, and times the sine of 46° that is a turn of 0.19°.
                EXPECT_LT(bearingError(way.finalBearing, bearing), 0.3);
            }
}

TEST(GeoCalculus, SphereAndPlaneStayCloseToTheEllipsoid) {
    const struct {
        GeodeticMethod method;
        // Allowed error as a part of the Vincenty distance: at the equator the two points are
        // about 40 km apart, so 0.006 allows 240 m and 0.0001 allows 4 m.
        double share;
    } cases[] = {{GreatCircle, 0.006}, {FlatMidLatitude, 0.006}, {FlatLatitudeSeries, 0.0001}, {UnitVectors, 0.006}};
    for (const double latitude : {0.0, 30.0, 60.0, -45.0})
        for (const auto& c : cases) {
            // The points lie on both sides of the 180° meridian, 0.3° apart; a method that
            // subtracts longitudes without wrapping would see 359.7°.
            const BaseGeoPoint from{179.9, latitude}, to{-179.8, latitude + 0.2};
            const double exact = inverse(from, to, Vincenty).distance;
            EXPECT_NEAR(inverse(from, to, c.method).distance, exact, exact * c.share)
                << "method " << int(c.method) << " at " << latitude;
        }
}

TEST(GeoCalculus, OppositePointsHaveADistanceAndAWay) {
    const struct {
        BaseGeoPoint from, to;
        double distance;  ///< half a meridian
        double tolerance;
    } cases[] = {
        {{0, 90}, {180, -90}, 20003931.5, 100},
        {{0, -90}, {180, 90}, 20003931.5, 100},
        {{10, 45}, {-170, -45}, 20003931.5, 100},
        {{0, 0}, {180, 0}, 20003931.5, 130000},
    };
    for (const auto& c : cases)
        EXPECT_NEAR(inverse(c.from, c.to, Vincenty).distance, c.distance, c.tolerance) << c.from.latitude;
    for (int latitude = -90; latitude <= 90; ++latitude)
        for (int longitude = -180; longitude <= 0; ++longitude) {
            // Adding 180 to a longitude from -180 to 0 stays within range and, with the latitude
            // negated, gives the exact antipode. On a sphere such pairs are all equally far apart,
            // here half the circumference for a radius of about 6372.8 km. ASSERT_NEAR also fails
            // on NaN, and it stops at the first bad pair of more than 32000.
            const BaseGeoPoint from{double(longitude), double(latitude)}, to{longitude + 180.0, -double(latitude)};
            ASSERT_NEAR(inverse(from, to, UnitVectors).distance, 20020734, 10) << longitude << " " << latitude;
            ASSERT_NEAR(inverse(from, to, GreatCircle).distance, 20020734, 10) << longitude << " " << latitude;
        }
}

TEST(GeoCalculus, APointIsAtNoDistanceFromItself) {
    // Longitudes -180 and 180 name the same meridian. The comparison is false for NaN too, so a
    // method that breaks down at zero distance fails here.
    for (const GeodeticMethod method : allMethods)
        EXPECT_EQ(inverse({-180, 46}, {180, 46}, method).distance < 1e-6, true) << int(method);
    const Way way = inverse({6, 46}, {6, 46}, Vincenty);
    EXPECT_EQ(way.distance, 0);
    EXPECT_EQ(way.initialBearing, 0);
    EXPECT_EQ(way.finalBearing, 0);
}

TEST(GeoCalculus, WhatIsNoPositionGivesNoNumber) {
    const double infinity = std::numeric_limits<double>::infinity();
    for (const GeodeticMethod method : allMethods) {
        SCOPED_TRACE(int(method));
        // A default-constructed point has to count as no position; taken for 0, 0 it would give a
        // plausible distance.
        EXPECT_TRUE(std::isnan(inverse({}, {6, 46}, method).distance));
        EXPECT_TRUE(std::isnan(inverse({6, 46}, {infinity, 46}, method).distance));
        EXPECT_TRUE(std::isnan(direct({6, 46}, infinity, 45, method).longitude));
        EXPECT_TRUE(std::isnan(direct({6, 46}, 1000, std::nan(""), method).latitude));
    }
}

TEST(GeoCalculus, BearingsHoldInBothHemispheres) {
    double finalBearing;
    const BaseGeoPoint end = direct({10, -45}, 500000, 45, UnitVectors, &finalBearing);
    EXPECT_GT(end.longitude, 10);
    EXPECT_GT(end.latitude, -45);
    // The path spans about 4.4° of longitude around a mean latitude of 43.4° south; times the sine
    // of that latitude this is a turn of 3°, from 45 to 42.
    EXPECT_NEAR(finalBearing, 42, 0.5);
    EXPECT_LT(bearingError(inverse({10, -45}, {10, -40}, UnitVectors).initialBearing, 0), 1e-9);

    // Ten degrees come out to 1e-12 only if metresPerDegree is based on the same radius as the
    // GreatCircle method.
    const BaseGeoPoint east = direct({0, 0}, metresPerDegree * 10, 90, GreatCircle, &finalBearing);
    EXPECT_NEAR(east.longitude, 10, 1e-12);
    EXPECT_NEAR(finalBearing, 90, 1e-12);
}

TEST(GeoCalculus, TurnsAreNegativeToTheRight) {
    const struct {
        // From 350 to 10 is 20° to the right, hence -20. A half turn has no side and gives -180 in
        // both directions, not 180.
        double from, to, turn;
    } cases[] = {{350, 10, -20}, {10, 350, 20}, {90, 270, -180}, {270, 90, -180}, {45, 45, 0}};
    for (const auto& c : cases) EXPECT_EQ(GeoCalculus::turnAngle(c.from, c.to), c.turn) << c.from << " to " << c.to;
}
