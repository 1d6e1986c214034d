/*
 * Checks the numbers behind the national grids against surveyed points and worked examples, then
 * against themselves by converting there and back. A grid conversion consists of a datum shift
 * between ellipsoids and a projection onto the plane, and the tests take these steps both together
 * and apart, so a failure points to one of them. Tolerances are in metres for grid coordinates and
 * in degrees for positions, where longitude needs a wider one the farther a place is from the
 * equator.
 */
#include "geography/coordinates/NationalGrids.h"

#include <gtest/gtest.h>

namespace {

constexpr double degrees(double whole, double minutes, double seconds) { return whole + minutes / 60 + seconds / 3600; }

void expectNear(const GridPoint& point, double easting, double northing, double tolerance) {
    EXPECT_NEAR(point.easting, easting, tolerance);
    EXPECT_NEAR(point.northing, northing, tolerance);
}

}  // namespace

TEST(NationalGrids, MeetTheControlPointsOfTheirSurveys) {
    const struct {
        const char* place;
        const NationalGrid& grid;
        // The tolerance is in metres and belongs to the point. The British ones are wide because a
        // shift with seven parameters fits that old survey to within a few metres.
        double longitude, latitude, easting, northing, tolerance;
    } cases[] = {
        {"Scilly", britishGrid, -6.29977752014, 49.92226393730, 91492.146, 11318.804, 5.5},
        {"Plymouth", britishGrid, -4.10864563561, 50.43885825610, 250359.811, 62016.569, 5},
        {"Dublin, Spire", irishGrid, -6.26026, 53.34980, 315904, 234671, 1},
        {"Norrbotten", swedishRT90, degrees(21, 2, 5.101575), degrees(67, 5, 26.452769), 1727060.905, 7453389.762, 0.2},
        {"Jämtland", swedishRT90, degrees(16, 14, 59.594626), degrees(63, 32, 14.761735), 1522128.637, 7047738.415,
         0.1},
        {"Norrbotten", sweref99TM, degrees(21, 2, 5.101575), degrees(67, 5, 26.452769), 761811.242, 7454204.638, 0.5},
        {"Jämtland", sweref99TM, degrees(16, 14, 59.594626), degrees(63, 32, 14.761735), 562140.337, 7046077.605, 0.01},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.place);
        expectNear(geoToNationalGrid({c.longitude, c.latitude}, c.grid), c.easting, c.northing, c.tolerance);
        // Starts from the surveyed numbers and not from those just calculated, so errors in the
        // two directions can't cancel out. At latitude 50 the limits below amount to about 11 m in
        // longitude and 5.6 m in latitude.
        const BaseGeoPoint back = nationalGridToGeo({c.easting, c.northing}, c.grid);
        EXPECT_NEAR(back.longitude, c.longitude, 1.5e-4);
        EXPECT_NEAR(back.latitude, c.latitude, 5e-5);
    }
}

TEST(NationalGrids, BritishProjectionMeetsItsWorkedExample) {
    const BaseGeoPoint caisterWaterTower{degrees(1, 43, 4.5177), degrees(52, 39, 27.2531)};
    // The example's angles already refer to the Airy ellipsoid, so the projection is called
    // directly. A datum shift, some 100 m in Britain, would miss the tolerance by far.
    expectNear(geoToTransverseMercator(caisterWaterTower, britishGrid.projection, airy1830), 651409.903, 313177.270,
               0.15);
}

TEST(NationalGrids, NewZealand1949MeetsItsControlPoints) {
    const struct {
        double longitude, latitude, easting, northing;
    } cases[] = {{172.739194, -34.444066, 2487100.638, 6751049.719},
                 {172.723106, -40.512409, 2486533.395, 6077263.661},
                 {169.172062, -46.651295, 2216746.425, 5388508.765}};
    for (const auto& c : cases) {
        // The control points are given in the 1949 datum, while geoToNZMG takes WGS84 and
        // newZealand1949ToGeo returns it, so the angles are shifted first. The last argument false
        // applies the parameters forwards.
        const BaseGeoPoint position =
            convertDatum({c.longitude, c.latitude}, international1924, wgs84, nzgd1949ToWGS84, false);
        expectNear(geoToNZMG(position), c.easting, c.northing, 0.06);
        const BaseGeoPoint back = newZealand1949ToGeo({c.easting, c.northing});
        EXPECT_NEAR(back.longitude, position.longitude, 1e-6);
        EXPECT_NEAR(back.latitude, position.latitude, 1e-6);
    }
}

TEST(NationalGrids, SwissFormulasMeetTheirWorkedExample) {
    const BaseGeoPoint rigi{degrees(8, 43, 49.79), degrees(46, 2, 38.87)};
    expectNear(geoToSwissGrid(rigi), 699999.76, 99999.97, 0.01);
    // These rounded numbers differ from the exact result by 0.24 m, which fits into the 1e-5
    // degrees allowed below, about 0.8 m in longitude at this latitude.
    const BaseGeoPoint back = swissToGeo({700000, 100000});
    EXPECT_NEAR(back.longitude, rigi.longitude, 1e-5);
    EXPECT_NEAR(back.latitude, rigi.latitude, 1e-5);
}

TEST(NationalGrids, ADatumShiftLeadsBackToWithinTwoCentimetres) {
    // In degrees, about 1.8e-7.
    constexpr double twoCentimetres = 0.02 / metresPerDegree;
    const struct {
        const HelmertParameters& parameters;
        const Ellipsoid& ellipsoid;
        BaseGeoPoint position;
    } cases[] = {{wgs84ToOSGB1936, airy1830, {-2, 53}},
                 {wgs84ToIreland1965, airyModified1849, {-8, 53}},
                 {sweref99ToRT90, bessel1841, {18, 60}},
                 {nzgd1949ToWGS84, international1924, {174, -41}}};
    for (const auto& c : cases) {
        const BaseGeoPoint shifted = convertDatum(c.position, wgs84, c.ellipsoid, c.parameters, false);
        // The way back swaps the ellipsoids and passes true to reverse the same parameters.
        // Reversing a seven-parameter shift by its signs is an approximation, so a small remainder
        // is allowed.
        const BaseGeoPoint back = convertDatum(shifted, c.ellipsoid, wgs84, c.parameters, true);
        // Twice the limit, because a degree of longitude at latitude 60 is half as long as one of
        // latitude.
        EXPECT_NEAR(back.longitude, c.position.longitude, 2 * twoCentimetres);
        EXPECT_NEAR(back.latitude, c.position.latitude, twoCentimetres);
    }
}

TEST(TransverseMercator, IsExactOnItsMeridianAndCloseBesideIt) {
    const TransverseMercatorGrid grid = sweref99TM.projection;
    // On the central meridian the offset is exactly zero and the false easting of 500000 is left,
    // so equality holds without a tolerance.
    EXPECT_EQ(geoToTransverseMercator({15, 62}, grid, wgs84).easting, 500000);
    // Tolerances in metres: a tenth of a millimetre on the meridian, but 0.25 m at 3° to either
    // side, where the projection's series has terms to neglect.
    const struct { double longitude, tolerance; } cases[] = {{15, 1e-4}, {12, 0.25}, {18, 0.25}};
    for (const auto& c : cases)
        for (const double latitude : {0.0, 30.0, 62.0, -45.0}) {
            const BaseGeoPoint back =
                transverseMercatorToGeo(geoToTransverseMercator({c.longitude, latitude}, grid, wgs84), grid, wgs84);
            // Turns metres into degrees of longitude, which grow shorter with the cosine: at
            // latitude 62 the same distance spans about 2.1 times as many degrees as at the
            // equator.
            EXPECT_NEAR(back.longitude, c.longitude,
                        c.tolerance / metresPerDegree / std::cos(latitude * degreesToRadians));
            EXPECT_NEAR(back.latitude, latitude, c.tolerance / metresPerDegree);
        }
}

TEST(TransverseMercator, MeridianIsMeasuredFromTheEquatorToThePole) {
    EXPECT_EQ(meridianArc(0, wgs84), 0);
    // A quarter of the meridian; twice this length is the 20003931.5 m between opposite points on
    // the ellipsoid.
    EXPECT_NEAR(meridianArc(90 * degreesToRadians, wgs84), 10001965.729, 0.001);
}

TEST(NationalGrids, ComeBackWithinAMetreFarFromTheirMeridian) {
    constexpr double metre = 0.9e-5;  // degrees
    for (const NationalGrid& grid : {sweref99TM, swedishRT90}) {
        // At 24° east these places are 9° from the 15° meridian of sweref99TM, three times as far
        // as in the test above, which is where a short series would drift.
        for (const double latitude : {56.0, 65.8, 68.5}) {
            const BaseGeoPoint back = nationalGridToGeo(geoToNationalGrid({24, latitude}, grid), grid);
            EXPECT_NEAR(back.longitude, 24, metre / std::cos(latitude * degreesToRadians)) << latitude;
            EXPECT_NEAR(back.latitude, latitude, metre) << latitude;
        }
    }
}
