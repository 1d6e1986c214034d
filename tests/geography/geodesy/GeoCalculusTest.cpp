/*
 * Checks distances, bearings, arcs, buffers and lengths on the earth for several geodetic methods.
 * Small wrappers turn the output parameters of the inverse and direct problem into return values.
 * Most tests hold one calculation against another: a way is travelled and measured back, a simpler
 * method is compared with Vincenty, and points of arcs or buffers are measured from their centre
 * or line. Many inputs lie at the antimeridian, at a pole or opposite each other, where plain
 * arithmetic on degrees breaks down.
 */
#include "geography/geodesy/GeoCalculus.h"

#include <gtest/gtest.h>

using enum GeodeticMethod;
using Vector = CartesianGeoPointT<double>;

namespace {

constexpr GeodeticMethod allMethods[] = {GreatCircle, Vincenty, FlatMidLatitude, FlatLatitudeSeries, Vectors};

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
    // Starts as no position, so a destination that is not written shows up as not a number.
    BaseGeoPoint destination;
    GeoCalculus::directGeodetic(start, distance, bearing, &destination, finalBearing, method);
    return destination;
}

// Wraps the difference before taking its size: 359.9 and 0.1 differ by 0.2 degrees, not by 359.8.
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
                EXPECT_GE(end.longitude, -180);
                EXPECT_LE(end.longitude, 180);
                EXPECT_NEAR(way.distance, 20000, 0.5);
                EXPECT_LT(bearingError(way.initialBearing, bearing), 0.001);
                EXPECT_LT(bearingError(way.finalBearing, finalBearing), 0.001);
                // The final bearing is the course onwards at the end, not the one back. Meridians
                // converge, so it may drift a little: going east at latitude 46 by about 0.19
                // degrees in 20 km.
                EXPECT_LT(bearingError(way.finalBearing, bearing), 0.3);
            }
}

TEST(GeoCalculus, AWayMayBeginAtAPole) {
    for (const GeodeticMethod method : {GreatCircle, Vincenty})
        for (const double pole : {-90.0, 90.0})
            for (const double longitude : {-171.0, -60.0, 0.0, 167.0}) {
                // At a pole the bearing depends on the longitude given for it, here -30. The test
                // fixes no bearing, but demands that both directions of the calculation use the
                // same convention.
                const BaseGeoPoint start{-30, pole}, end{longitude, pole / 90 * 78};
                const Way way = inverse(start, end, method);
                const BaseGeoPoint found = direct(start, way.distance, way.initialBearing, method);
                // Measures the gap in metres, because near a pole a large difference in longitude
                // can be a short way.
                EXPECT_LT(inverse(found, end, method).distance, 1)
                    << "method " << int(method) << " from " << pole << " to " << longitude;
            }
}

TEST(GeoCalculus, SphereAndPlaneStayCloseToTheEllipsoid) {
    const struct {
        GeodeticMethod method;
        double share;
    } cases[] = {{GreatCircle, 0.006}, {FlatMidLatitude, 0.006}, {FlatLatitudeSeries, 0.0001}, {Vectors, 0.006}};
    for (const double latitude : {0.0, 30.0, 60.0, -45.0})
        for (const auto& c : cases) {
            // Just 0.3 degrees of longitude apart, but across the antimeridian. At the equator the
            // way is about 40 km, so a share of 0.006 allows 240 m and 0.0001 allows 4 m.
            const BaseGeoPoint from{179.9, latitude}, to{-179.8, latitude + 0.2};
            const double exact = inverse(from, to, Vincenty).distance;
            EXPECT_NEAR(inverse(from, to, c.method).distance, exact, exact * c.share)
                << "method " << int(c.method) << " at " << latitude;
        }
}

// Vincenty's iteration is known to fail to converge for nearly opposite points, so this asks for a
// usable distance there. The two opposite points on the equator get a wide tolerance, as the
// result is less exact where the shortest way leads over a pole.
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
    // Tries opposite points on a grid of whole degrees. On a sphere they are all half a great
    // circle apart, and rounding may push a sine or cosine slightly past 1, which would give NAN;
    // ASSERT_NEAR fails on that.
    for (int latitude = -90; latitude <= 90; ++latitude)
        for (int longitude = -180; longitude <= 0; ++longitude) {
            const BaseGeoPoint from{double(longitude), double(latitude)}, to{longitude + 180.0, -double(latitude)};
            ASSERT_NEAR(inverse(from, to, Vectors).distance, 20020734, 10) << longitude << " " << latitude;
            ASSERT_NEAR(inverse(from, to, GreatCircle).distance, 20020734, 10) << longitude << " " << latitude;
        }
}

TEST(GeoCalculus, APointIsAtNoDistanceFromItself) {
    for (const GeodeticMethod method : allMethods)
        EXPECT_EQ(inverse({-180, 46}, {180, 46}, method).distance < 1e-6, true) << int(method);
    // Vincenty's formulas divide by the sine of the angular distance, which is 0 here. Distance
    // and both bearings must still be 0.
    const Way way = inverse({6, 46}, {6, 46}, Vincenty);
    EXPECT_EQ(way.distance, 0);
    EXPECT_EQ(way.initialBearing, 0);
    EXPECT_EQ(way.finalBearing, 0);
}

// A missing position, an infinite coordinate or distance and a bearing that is no number must all
// come out as NAN, so that an unusable input is not mistaken for a place.
TEST(GeoCalculus, WhatIsNoPositionGivesNoNumber) {
    const double infinity = std::numeric_limits<double>::infinity();
    for (const GeodeticMethod method : allMethods) {
        SCOPED_TRACE(int(method));
        EXPECT_TRUE(std::isnan(inverse({}, {6, 46}, method).distance));
        EXPECT_TRUE(std::isnan(inverse({6, 46}, {infinity, 46}, method).distance));
        EXPECT_TRUE(std::isnan(direct({6, 46}, infinity, 45, method).longitude));
        EXPECT_TRUE(std::isnan(direct({6, 46}, 1000, std::nan(""), method).latitude));
    }
}

TEST(GeoCalculus, BearingsHoldInBothHemispheres) {
    double finalBearing;
    const BaseGeoPoint end = direct({10, -45}, 500000, 45, Vectors, &finalBearing);
    EXPECT_GT(end.longitude, 10);
    EXPECT_GT(end.latitude, -45);
    // In the south a great circle heading north-east turns towards north: over 500 km about 4.4
    // degrees of longitude are crossed at a mean latitude near 43, which takes 3 degrees off the
    // bearing.
    EXPECT_NEAR(finalBearing, 42, 0.5);
    EXPECT_LT(bearingError(inverse({10, -45}, {10, -40}, Vectors).initialBearing, 0), 1e-9);

    // The equator is itself a great circle, so 10 degrees of arc are 10 degrees of longitude and
    // the bearing stays 90.
    const BaseGeoPoint east = direct({0, 0}, metresPerDegree * 10, 90, GreatCircle, &finalBearing);
    EXPECT_NEAR(east.longitude, 10, 1e-12);
    EXPECT_NEAR(finalBearing, 90, 1e-12);
}

TEST(GeoCalculus, TurnsAreNegativeToTheRight) {
    const struct {
        // The turn is the old bearing minus the new one, wrapped to start at -180: 350 - 10 = 340
        // becomes -20. Half a turn is therefore -180 in either direction, never 180.
        double from, to, turn;
    } cases[] = {{350, 10, -20}, {10, 350, 20}, {90, 270, -180}, {270, 90, -180}, {45, 45, 0}};
    for (const auto& c : cases) EXPECT_EQ(GeoCalculus::turnAngle(c.from, c.to), c.turn) << c.from << " to " << c.to;
}

TEST(GeoCalculus, ArcsKeepWithinTheirTolerance) {
    const Vector centre = BaseGeoPoint{179.95, 46}.toCartesian();
    const auto circle = [&](double radius, double tolerance) {
        auto* const points = make<BasePolygonT<Vector>>();
        // Ends just short of 360, because 0 and 360 are the same bearing and would leave the arc's
        // extent open.
        GeoCalculus::appendArc(points, centre, radius, radius, 0, 359.999, true, tolerance);
        return points;
    };
    const struct {
        double radius, tolerance;
        // A chord may depart from the arc by the tolerance, so a step is at most 2 * acos(1 -
        // tolerance / radius). For 1000 m and 10 m that is 16.2 degrees, which makes 23 steps and
        // 24 points. With a tolerance above the radius steps stay at 60 degrees, hence 7 points.
        size_t points;
    } cases[] = {{1000, 10, 24}, {1000, 2000, 7}, {100000, 100, 72}};
    for (const auto& c : cases) {
        const auto* const points = circle(c.radius, c.tolerance);
        EXPECT_EQ(points->pointCount(), c.points);
        for (const Vector& point : points->points()) {
            double distance;
            GeoCalculus::inverseGeodeticCartesian(centre, point, &distance);
            EXPECT_NEAR(distance, c.radius, 1.1);
        }
    }
    // A tolerance of 0 would ask for endless points; their number must stay bounded.
    EXPECT_LT(circle(1000, 0)->pointCount(), 30000u);
}

TEST(GeoCalculus, ArcsTurnTheWayTheyAreAsked) {
    const struct {
        double start, end;
        bool clockwise;
        // The bearing halfway shows which way round the arc went. From 90 counterclockwise to 90.5
        // it covers 359.5 degrees, so its middle is 90 - 179.75, which is 270.25.
        double middle;
    } cases[] = {{350, 10, true, 0}, {10, 350, false, 0}, {10, 350, true, 180}, {90, 90.5, false, 270.25}};
    for (const auto& c : cases) {
        auto* const points = make<BasePolygonT<BaseGeoPoint>>();
        GeoCalculus::appendArcGeo(points, {179.95, 46}, 50000, 100000, c.start, c.end, c.clockwise, 1);
        double distance, bearing;
        // Also sets distance, so each check of the distance belongs to the call right before it.
        const auto bearingTo = [&](size_t index) {
            GeoCalculus::inverseGeodetic({179.95, 46}, points->pointAt(index), &distance, &bearing);
            return bearing;
        };
        EXPECT_LT(bearingError(bearingTo(0), c.start), 1e-6);
        // The radius grows from 50 km at the first point to 100 km at the last.
        EXPECT_NEAR(distance, 50000, 0.1);
        EXPECT_LT(bearingError(bearingTo(points->pointCount() - 1), c.end), 1e-6);
        EXPECT_NEAR(distance, 100000, 0.1);
        EXPECT_LT(bearingError(bearingTo(points->pointCount() / 2), c.middle), 5) << c.start << " to " << c.end;
    }
}

TEST(GeoCalculus, BuffersHoldWhatIsNearTheirLine) {
    constexpr double distance = 10000;
    for (const double longitude : {8.0, 179.5})
        for (const BufferStyle style : {BufferStyle::Square, BufferStyle::Round}) {
            SCOPED_TRACE(testing::Message() << "from " << longitude << ", style " << int(style));
            // The second line ends at 180.5, beyond the antimeridian.
            const BaseGeoPoint start{longitude, 47}, end{longitude + 1, 47.5};
            auto* const line = make<BasePolygonT<Vector>>();
            line->appendPoint(start.toCartesian());
            line->appendPoint(end.toCartesian());
            auto* const areas = GeoCalculus::offsetPolygon(line, distance, style);
            ASSERT_EQ(areas->count(), 1u);
            auto* const area = areas->objectAtIndex(0);
            EXPECT_TRUE(area->isClosed());

            const Way way = inverse(start, end, Vincenty);
            // Walks along the line, then turns right by 90 degrees from the course at that place.
            // A negative value for across leads to the left.
            const auto contains = [&](double along, double across) {
                double there;
                const BaseGeoPoint foot = direct(start, along, way.initialBearing, Vincenty, &there);
                return area->containsPoint(direct(foot, across, there + 90, Vincenty).toCartesian());
            };
            constexpr double metres = 2;
            for (const double along : {0.0, way.distance / 2, way.distance})
                for (const double side : {-1.0, 1.0}) {
                    EXPECT_TRUE(contains(along, side * (distance - metres)));
                    EXPECT_FALSE(contains(along, side * (distance + metres)));
                }
            // Both styles reach the full distance past the end of the line. The margins are wider
            // here than at the sides, since a round end is made of chords.
            EXPECT_TRUE(contains(way.distance + distance * 0.98, 0));
            EXPECT_FALSE(contains(way.distance + distance * 1.01, 0));
            // This point is 0.9 * 1.41 = 1.27 times the distance away from the end, so it lies in
            // the corner that a square end has and a round one lacks.
            EXPECT_EQ(contains(way.distance + distance * 0.9, distance * 0.9), style == BufferStyle::Square);
        }
}

TEST(GeoCalculus, BuffersReachOverThePoles) {
    for (const double pole : {-90.0, 90.0}) {
        auto* const line = make<BasePolygonT<Vector>>();
        // The two longitudes are opposite meridians, so the line from 88 degrees to 88 degrees
        // runs straight over the pole.
        for (const double longitude : {30.0, -150.0})
            line->appendPoint(BaseGeoPoint{longitude, pole / 90 * 88}.toCartesian());
        auto* const areas = GeoCalculus::offsetPolygon(line, 10000, BufferStyle::Round);
        ASSERT_EQ(areas->count(), 1u) << pole;
        const auto contains = [&](const BaseGeoPoint& point) {
            return areas->objectAtIndex(0)->containsPoint(point.toCartesian());
        };
        EXPECT_TRUE(contains({0, pole}));
        // Longitude 120 is at right angles to the line. 0.08 degrees from the pole are about 8.9
        // km, inside the 10 km, while 0.1 degrees are about 11.2 km and outside.
        EXPECT_TRUE(contains({120, pole / 90 * 89.92}));
        EXPECT_FALSE(contains({120, pole / 90 * 89.9}));
    }
}

TEST(GeoCalculus, BuffersOfNothingAreEmpty) {
    auto* const line = make<BasePolygonT<Vector>>();
    EXPECT_EQ(GeoCalculus::offsetPolygon(line, 1000, BufferStyle::Round)->count(), 0u);
    // A single point still makes no line. The result is an empty collection, not null.
    line->appendPoint({});
    EXPECT_EQ(GeoCalculus::offsetPolygon(line, 1000, BufferStyle::Round)->count(), 0u);

    auto* const leg = make<BasePolygonT<Vector>>();
    for (const double longitude : {6.0, 7.0}) leg->appendPoint(BaseGeoPoint{longitude, 46}.toCartesian());
    // The leg itself is valid, so the distance alone decides: zero, negative, far too large or not
    // a number all give no area.
    for (const double distance : {0.0, -5.0, 1e30, std::nan("")})
        EXPECT_EQ(GeoCalculus::offsetPolygon(leg, distance, BufferStyle::Round)->count(), 0u) << distance;
}

TEST(GeoCalculus, LengthIsTheSumOfAllLegs) {
    auto* const line = make<BasePolygonT<BaseGeoPoint>>();
    EXPECT_EQ(GeoCalculus::polylineLength(nullptr, Vincenty), 0);
    for (const BaseGeoPoint& point : {BaseGeoPoint{179, 0}, BaseGeoPoint{-179, 0}, BaseGeoPoint{-179, 1}}) {
        // Here the line holds its first point alone, which has no leg and so no length.
        if (line->pointCount() == 1) {
            EXPECT_EQ(GeoCalculus::polylineLength(line, Vincenty), 0);
        }
        line->appendPoint(point);
    }
    // Two degrees across the antimeridian and one to the north. Going the long way round would
    // give 358 instead of 2.
    EXPECT_NEAR(GeoCalculus::polylineLength(line, GreatCircle), 3 * metresPerDegree, 0.5);
}
