// Holds our positions against those of GeographicLib, all over the globe.
#include <gtest/gtest.h>

#include <GeographicLib/Geodesic.hpp>
#include <GeographicLib/MGRS.hpp>
#include <GeographicLib/UTMUPS.hpp>
#include <random>

#include "geography/coordinates/MilitaryGrid.h"
#include "geography/coordinates/UniversalGrids.h"
#include "geography/geodesy/GeoCalculus.h"

using GeographicLib::Geodesic;
using GeographicLib::MGRS;
using GeographicLib::UTMUPS;

namespace {

double bearingError(double a, double b) { return std::abs(degreesFrom(-180, a - b)); }

/// Positions all over the globe, with poles, equator and antimeridian among them.
class RandomPositions {
public:
    // One draw in five takes longitude and latitude from the lists, since uniform draws would
    // hardly ever hit a pole or the antimeridian exactly. pick includes both its ends, 0 and 4, so
    // it serves for the one-in-five choice as well as for the index into five entries.
    BaseGeoPoint next() {
        constexpr double longitudes[] = {-180, -90, 0, 90, 180}, latitudes[] = {-90, -45, 0, 45, 90};
        const bool special = pick(generator) == 0;
        return special ? BaseGeoPoint{longitudes[pick(generator)], latitudes[pick(generator)]}
                       : BaseGeoPoint{longitude(generator), latitude(generator)};
    }
    double bearing() { return longitude(generator) + 180; }

private:
    // The fixed seed repeats the same sequence in each run, so a failure can be reproduced.
    // Positions and bearings draw from this one generator, and an added draw shifts those after
    // it.
    std::mt19937 generator{2020};
    std::uniform_int_distribution<int> pick{0, 4};
    std::uniform_real_distribution<double> longitude{-180, 180}, latitude{-90, 90};
};

}  // namespace

TEST(GeographicLib, AgreesOnTheEllipsoid) {
    const Geodesic& earth = Geodesic::WGS84();
    RandomPositions positions;
    double worstDistance = 0, worstBearing = 0, worstDestination = 0;
    for (int i = 0; i < 20000; ++i) {
        const BaseGeoPoint a = positions.next(), b = positions.next();
        double distance, azimuth1, azimuth2;
        const double arc =
            earth.Inverse(a.latitude, a.longitude, b.latitude, b.longitude, distance, azimuth1, azimuth2);
        // Inverse returns the arc in degrees. Points that nearly coincide have no steady bearing,
        // and nearly opposite ones can be joined by several ways of almost equal length, so
        // neither kind is compared.
        const bool hasOneShortestWay = arc > 1e-6 && arc < 178;
        if (hasOneShortestWay) {
            double ours, initialBearing, finalBearing;
            GeoCalculus::inverseGeodeticVincenty(a, b, &ours, &initialBearing, &finalBearing);
            worstDistance = std::max(std::abs(ours - distance), worstDistance);
            worstBearing =
                std::max({bearingError(initialBearing, azimuth1), bearingError(finalBearing, azimuth2), worstBearing});
        }

        // A value from 0 to 360 times 1e5 gives lengths of up to 36,000 km, well over half way
        // round the globe. No case is left out here, since start, bearing and length lead to one
        // destination.
        const double bearing = positions.bearing(), length = positions.bearing() * 1e5;
        double latitude, longitude, miss;
        earth.Direct(a.latitude, a.longitude, bearing, length, latitude, longitude);
        BaseGeoPoint destination;
        GeoCalculus::directGeodeticVincenty(a, length, bearing, &destination, nullptr);
        // The gap is measured in metres because longitudes of one place may differ by 360 degrees,
        // or by anything at a pole.
        earth.Inverse(latitude, longitude, destination.latitude, destination.longitude, miss);
        worstDestination = std::max(miss, worstDestination);
    }
    EXPECT_LT(worstDistance, 0.0005);
    EXPECT_LT(worstBearing, 1e-6);
    EXPECT_LT(worstDestination, 0.0005);
}

TEST(GeographicLib, AgreesOnUniversalGrids) {
    RandomPositions positions;
    double worstInZone = 0, worstInWideZone = 0, worstBack = 0, worstPolar = 0;
    for (int i = 0; i < 50000; ++i) {
        const BaseGeoPoint position = positions.next();
        int zone;
        bool northern;
        GridPoint expected;
        UTMUPS::Forward(position.latitude, position.longitude, zone, northern, expected.easting, expected.northing);
        const auto distanceTo = [&](const GridPoint& point) {
            return std::hypot(point.easting - expected.easting, point.northing - expected.northing);
        };
        // Positions beyond the latitudes of UTM come in polar coordinates. Only their latitude is
        // compared on the way back, as at a pole any longitude names the same place.
        if (zone == UTMUPS::UPS) {
            worstPolar = std::max(distanceTo(geoToUPS(position).place), worstPolar);
            const BaseGeoPoint back = polarGridToGeo(expected, !northern);
            worstPolar = std::max(std::abs(back.latitude - position.latitude) * metresPerDegree, worstPolar);
            continue;
        }
        const auto ours = geoToUTM(position, true);
        ASSERT_TRUE(ours);
        ASSERT_EQ(ours->zone, zone) << position.longitude << " " << position.latitude;
        // The middle meridian of zone 31 is 6 * 31 - 183 = 3, and a regular zone reaches 3 degrees
        // to either side. Longitude 180 belongs to zone 1 with its meridian at -177, so the plain
        // difference of 357 puts it among the wide zones too.
        const bool wideZone = std::abs(position.longitude - (6 * zone - 183)) > 3;
        double& worst = wideZone ? worstInWideZone : worstInZone;
        worst = std::max(distanceTo(ours->place), worst);
        if (wideZone) continue;
        // The way back starts from the library's grid point and not from ours, so that errors of
        // the two directions can't cancel each other out.
        const BaseGeoPoint back = transverseMercatorToGeo(expected, utmGridForZone(zone, !northern), wgs84);
        worstBack = std::max(std::abs(back.latitude - position.latitude) * metresPerDegree, worstBack);
        // A degree of longitude shrinks with the cosine of the latitude, to half its length at 60
        // degrees.
        worstBack = std::max(std::abs(back.longitude - position.longitude) * metresPerDegree *
                                 std::cos(position.latitude * degreesToRadians),
                             worstBack);
    }
    EXPECT_LT(worstInZone, 0.12);
    EXPECT_LT(worstInWideZone, 1.1);  // 6 degrees from the meridian, in Norway and Svalbard
    EXPECT_LT(worstBack, 0.25);
    EXPECT_LT(worstPolar, 1e-6);
}

TEST(GeographicLib, AgreesOnMilitaryReferences) {
    RandomPositions positions;
    double worst = 0;
    for (int i = 0; i < 20000; ++i) {
        const BaseGeoPoint position = positions.next();
        int zone;
        bool northern;
        double easting, northing;
        std::string reference;
        UTMUPS::Forward(position.latitude, position.longitude, zone, northern, easting, northing);
        // Five digits for each axis name a square of one metre, so some of the distance measured
        // below comes from the reference itself.
        MGRS::Forward(zone, northern, easting, northing, position.latitude, 5, reference);

        const auto ours = parseMGRS(reference);
        ASSERT_TRUE(ours.succeeded()) << reference << ": " << ours.fault.reason->view();
        double miss;
        Geodesic::WGS84().Inverse(position.latitude, position.longitude, ours.position.latitude,
                                  ours.position.longitude, miss);
        worst = std::max(miss, worst);

        // At a cell's border the projections' difference of up to a metre decides.
        MGRS::Forward(zone, northern, easting, northing, position.latitude, 3, reference);
        // remainder measures to the nearest multiple of 100 on either side: an easting of 499,999
        // gives -1, so its position is left out.
        const double toBorder =
            std::min(std::abs(std::remainder(easting, 100)), std::abs(std::remainder(northing, 100)));
        if (toBorder < 2) continue;
        // The library writes zones below 10 with a leading zero, which our format lacks, so its 04
        // is compared as 4.
        ASSERT_EQ(formatMGRS(position, 3)->view(), reference.substr(reference.starts_with('0') ? 1 : 0));
    }
    EXPECT_LT(worst, 10);
}
