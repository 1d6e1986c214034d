/*
 * Converts between degrees and metres in a transverse Mercator grid, by power series in the
 * distance from the grid's meridian. Both directions rest on meridianArc: the forward one takes
 * the arc at the point's latitude, the backward one inverts the arc to find a latitude on the
 * meridian and corrects from there. Curvature supplies the radii and series terms at whichever
 * latitude is in use.
 */
#include "geography/coordinates/TransverseMercator.h"

namespace {

/// The ellipsoid's radii of curvature at a latitude, and the terms of the series there.
struct Curvature {
    // The order of declaration matters: the two squares are initialised from cosine and tangent,
    // which must be set before them.
    double cosine, tangent, tangentSquared, etaSquared;
    double transverse, meridian;  ///< ν and ρ, metres

    Curvature(double latitude, const Ellipsoid& ellipsoid)
        : cosine(std::cos(latitude)),
          tangent(std::tan(latitude)),
          tangentSquared(tangent * tangent),
          etaSquared(ellipsoid.secondEccentricitySquared * cosine * cosine) {
        const double sine = std::sin(latitude), flattened = 1 - ellipsoid.eccentricitySquared * sine * sine;
        transverse = ellipsoid.a / std::sqrt(flattened);
        // Dividing ν by the flattened term once more gives the power of 3/2 that ρ needs.
        meridian = transverse * (1 - ellipsoid.eccentricitySquared) / flattened;
    }
};

/// The latitude that a meridian's length leads to.
double footpointLatitude(double length, const Ellipsoid& ellipsoid) {
    constexpr int newtonSteps = 5;
    // The first guess treats the radius at the equator as constant along the meridian.
    double latitude = length / (ellipsoid.a * (1 - ellipsoid.eccentricitySquared));
    // Newton's method: ρ is the rate at which the arc grows with latitude, so the missing length
    // over ρ is the missing angle. The number of steps is fixed, without a test for convergence.
    for (int i = 0; i < newtonSteps; ++i)
        latitude += (length - meridianArc(latitude, ellipsoid)) / Curvature(latitude, ellipsoid).meridian;
    return latitude;
}

}  // namespace

double meridianArc(double latitude, const Ellipsoid& ellipsoid) {
    double length = ellipsoid.arc[0] * latitude, sign = -1;
    // The terms are sines of 2, 4, 6 and 8 times the latitude, subtracted and added in turn. The
    // sum is odd, so southern latitudes give negative lengths.
    for (int i = 1; i < 5; ++i, sign = -sign) length += sign * ellipsoid.arc[i] * std::sin(2 * i * latitude);
    return length;
}

GridPoint geoToTransverseMercator(const BaseGeoPoint& point, const TransverseMercatorGrid& grid,
                                  const Ellipsoid& ellipsoid) {
    const double latitude = point.latitude * degreesToRadians;
    const Curvature at(latitude, ellipsoid);
    const double T = at.tangentSquared, C = at.etaSquared;
    // The way along the parallel, as an angle: x in metres is this times ν.
    const double longitudes = (point.longitude - grid.origin.longitude) * degreesToRadians;
    // The longitude difference is not wrapped, so the point must be on the same turn as the
    // origin: 179 against -177 counts as 356 degrees, not 4.
    const double x = longitudes * at.cosine, x2 = x * x;
    const double scale = grid.scaleFactor * at.transverse;
    const double fromOrigin =
        meridianArc(latitude, ellipsoid) - meridianArc(grid.origin.latitude * degreesToRadians, ellipsoid);
    const double east3 = (1 - T + C) / 6, east5 = (5 - 18 * T + T * T + 14 * C - 58 * T * C) / 120;
    const double north4 = (5 - T + 9 * C + 4 * C * C) / 24,
                 north6 = (61 - 58 * T + T * T + 270 * C - 330 * T * C) / 720;
    // The easting has odd powers of x and the northing even ones, so points mirrored in the
    // meridian share a northing. On the meridian x is 0 and only the false easting and the scaled
    // arc remain.
    return {grid.falseEasting + scale * x * (1 + x2 * (east3 + x2 * east5)),
            grid.falseNorthing + grid.scaleFactor * fromOrigin +
                scale * at.tangent * x2 * (0.5 + x2 * (north4 + x2 * north6))};
}

BaseGeoPoint transverseMercatorToGeo(const GridPoint& point, const TransverseMercatorGrid& grid,
                                     const Ellipsoid& ellipsoid) {
    const double origin = meridianArc(grid.origin.latitude * degreesToRadians, ellipsoid);
    // The footpoint is the latitude on the meridian with the same northing. False northing and
    // scale are removed before the origin's arc is added, the reverse of the forward order.
    const double footpoint =
        footpointLatitude((point.northing - grid.falseNorthing) / grid.scaleFactor + origin, ellipsoid);
    const Curvature at(footpoint, ellipsoid);
    const double T = at.tangentSquared, C = at.etaSquared;
    const double x = (point.easting - grid.falseEasting) / (grid.scaleFactor * at.transverse), x2 = x * x;
    const double north4 = (5 + 3 * T + C - 4 * C * C - 9 * T * C) / 24;
    const double north6 = (61 + 90 * T + 45 * T * T + 46 * C - 252 * T * C - 90 * T * T * C) / 720;
    const double east3 = (1 + 2 * T + C) / 6, east5 = (5 + 28 * T + 24 * T * T + 6 * C + 8 * T * C) / 120;
    // The correction has the sign of the tangent, so off the meridian the latitude moves from the
    // footpoint towards the equator.
    const double latitude =
        footpoint - at.tangent * at.transverse / at.meridian * x2 * (0.5 - x2 * (north4 - x2 * north6));
    const double longitudes = x * (1 - x2 * (east3 - x2 * east5)) / at.cosine;
    // The longitude may pass 180 either way, as for a place more than 3 degrees west of -177;
    // utmToGeo wraps it.
    return {grid.origin.longitude + longitudes * radiansToDegrees, latitude * radiansToDegrees};
}
