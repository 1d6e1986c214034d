/*
 * Carries a latitude and longitude from one ellipsoid to another by way of metres from the Earth's
 * centre. convertDatum chains the steps: out to Cartesian coordinates on the source ellipsoid, the
 * seven-parameter transform, then back to angles on the target. Heights count as zero on the way
 * in and are discarded on the way out.
 */
#include "geography/coordinates/DatumShift.h"

namespace {

/// ν: from the surface along the vertical to the axis, in metres.
double transverseRadius(double sineOfLatitude, const Ellipsoid& ellipsoid) {
    return ellipsoid.a / std::sqrt(1 - ellipsoid.eccentricitySquared * sineOfLatitude * sineOfLatitude);
}

EarthCentredPoint earthCentred(const BaseGeoPoint& point, const Ellipsoid& ellipsoid) {
    const double latitude = point.latitude * degreesToRadians, longitude = point.longitude * degreesToRadians;
    const double sine = std::sin(latitude), radius = transverseRadius(sine, ellipsoid);
    const double toAxis = radius * std::cos(latitude);
    return {toAxis * std::cos(longitude), toAxis * std::sin(longitude),
            radius * (1 - ellipsoid.eccentricitySquared) * sine};
}

BaseGeoPoint onSurface(const EarthCentredPoint& point, const Ellipsoid& ellipsoid) {
    const double toAxis = std::hypot(point.x, point.y), e2 = ellipsoid.eccentricitySquared;
    // Exact for a point on the surface, where z / toAxis is (1 − e²) · tan(latitude). A shifted
    // point lies somewhat off the surface, so the loop corrects the guess.
    double latitude = std::atan2(point.z, (1 - e2) * toAxis);
    for (int i = 0; i < 3; ++i) {
        const double sine = std::sin(latitude);
        latitude = std::atan2(point.z + e2 * transverseRadius(sine, ellipsoid) * sine, toAxis);
    }
    return {std::atan2(point.y, point.x) * radiansToDegrees, latitude * radiansToDegrees};
}

}  // namespace

EarthCentredPoint helmertTransform(const EarthCentredPoint& point, const HelmertParameters& parameters, bool inverse) {
    const double sign = inverse ? -1 : 1;
    const double scale = 1 + sign * parameters.scale * 1e-6;
    const double rx = sign * parameters.rx * degreesToRadians;
    const double ry = sign * parameters.ry * degreesToRadians;
    const double rz = sign * parameters.rz * degreesToRadians;
    // The matrix takes the rotations as small: each angle stands for its sine, and 1 for each
    // cosine. Negated parameters therefore undo the transform only approximately.
    return {sign * parameters.tx + scale * (point.x - rz * point.y + ry * point.z),
            sign * parameters.ty + scale * (rz * point.x + point.y - rx * point.z),
            sign * parameters.tz + scale * (-ry * point.x + rx * point.y + point.z)};
}

BaseGeoPoint convertDatum(const BaseGeoPoint& point, const Ellipsoid& source, const Ellipsoid& target,
                          const HelmertParameters& parameters, bool inverse) {
    return onSurface(helmertTransform(earthCentred(point, source), parameters, inverse), target);
}
