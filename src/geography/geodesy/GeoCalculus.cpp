/*
 * Solves the two basic tasks of navigation: distance and bearings between two points, and the
 * point reached from a start by distance and bearing. The public functions choose a formula by
 * method: on the sphere by trigonometry or by vectors, on the ellipsoid by Vincenty, or on a flat
 * map around the middle latitude. The versions for geographic and Cartesian points convert and
 * hand over to each other, each solving the methods that the other passes on. Angles are in
 * degrees, distances in metres, and outputs that aren't wanted may be null.
 */
#include "geography/geodesy/GeoCalculus.h"

#include <algorithm>

using Vector = CartesianGeoPointT<double>;

namespace {

void store(double* output, double value) {
    if (output) *output = value;
}

// Takes the distance from half the chord, which stays exact for near points. From 0 north 0 east
// to 0 north 90 east, half the chord is sin 45 = 0.707, whose arc sine doubled is 90 degrees.
void inverseGreatCircle(const BaseGeoPoint& from, const BaseGeoPoint& to, double* distance, double* initialBearing,
                        double* finalBearing) {
    const double latitude1 = from.latitude * degreesToRadians, latitude2 = to.latitude * degreesToRadians;
    // Needs no wrapping at the antimeridian: a full turn changes neither sine nor cosine, and the
    // sign of the half angle's sine is lost in the square.
    const double longitudes = (to.longitude - from.longitude) * degreesToRadians;
    const double cos1 = std::cos(latitude1), cos2 = std::cos(latitude2);
    if (distance) {
        const double halfLatitudes = std::sin((latitude1 - latitude2) / 2), halfLongitudes = std::sin(longitudes / 2);
        // Rounding can lift this just above 1 for opposite points, where the arc sine would be
        // NaN; hence the limit below.
        const double halfChord =
            std::sqrt(halfLatitudes * halfLatitudes + cos1 * cos2 * halfLongitudes * halfLongitudes);
        *distance = 2 * std::asin(std::min(halfChord, 1.0)) * earthRadius;
    }
    if (!initialBearing && !finalBearing) return;
    const double sin1 = std::sin(latitude1), sin2 = std::sin(latitude2);
    const double sine = std::sin(longitudes), cosine = std::cos(longitudes);
    store(initialBearing, bearingOf(cos2 * sine, cos1 * sin2 - sin1 * cos2 * cosine));
    // The direction of travel on arrival, not the way back: both components are those of the
    // bearing from the end to the start with their signs turned.
    store(finalBearing, bearingOf(cos1 * sine, cos1 * sin2 * cosine - sin1 * cos2));
}

void directGreatCircle(const BaseGeoPoint& start, double distance, double bearing, BaseGeoPoint* destination,
                       double* finalBearing) {
    const double angle = distance / metresPerDegree * degreesToRadians, course = bearing * degreesToRadians;
    const double latitude = start.latitude * degreesToRadians;
    const double sin1 = std::sin(latitude), cos1 = std::cos(latitude);
    // The clamp keeps rounding near a pole from making the arc sine, and the root for the final
    // bearing, NaN.
    const double sin2 = std::clamp(sin1 * std::cos(angle) + cos1 * std::sin(angle) * std::cos(course), -1.0, 1.0);
    // The arc tangent of two arguments also finds differences beyond 90 degrees, as on a way
    // across a pole, which an arc sine would fold back.
    const double longitudes = std::atan2(std::sin(course) * std::sin(angle),
                                         cos1 * std::cos(angle) - sin1 * std::sin(angle) * std::cos(course));
    if (destination) {
        destination->latitude = std::asin(sin2) * radiansToDegrees;
        destination->longitude = degreesFrom(-180, start.longitude + longitudes * radiansToDegrees);
    }
    if (finalBearing) {
        // The positive root is right, since a latitude lies within 90 degrees of the equator and
        // its cosine is not negative.
        const double cos2 = std::sqrt(1 - sin2 * sin2);
        *finalBearing = bearingOf(std::sin(longitudes) * cos1, std::cos(longitudes) * sin2 * cos1 - cos2 * sin1);
    }
}

/// Metres per degree on the ellipsoid.
double metresPerLatitude(double latitude) {
    const double angle = latitude * degreesToRadians;
    return 111132.09 - 566.05 * std::cos(2 * angle) + 1.2 * std::cos(4 * angle);
}
// Shrinks from 111321 m at the equator to 55802 m at 60 degrees and to nothing at the poles.
double metresPerLongitude(double latitude) {
    const double angle = latitude * degreesToRadians;
    return 111415.13 * std::cos(angle) - 94.55 * std::cos(3 * angle) + 0.12 * std::cos(5 * angle);
}

// A straight line on a flat map keeps its bearing, so both ends get the same one. 3000 m east and
// 4000 m north give 5000 m.
void inverseFlat(double east, double north, double* distance, double* initialBearing, double* finalBearing) {
    store(distance, std::sqrt(north * north + east * east));
    if (!initialBearing && !finalBearing) return;
    const double bearing = bearingOf(east, north);
    store(initialBearing, bearing);
    store(finalBearing, bearing);
}

void inverseFlatMidLatitude(const BaseGeoPoint& from, const BaseGeoPoint& to, double* distance, double* initialBearing,
                            double* finalBearing) {
    const double middle = (from.latitude + to.latitude) / 2 * degreesToRadians;
    // The wrapped difference takes the short way over the antimeridian: from 179.5 to -179.5 is 1
    // degree east. With a middle latitude of 60 that degree counts half.
    inverseFlat(degreesFrom(-180, to.longitude - from.longitude) * std::cos(middle) * metresPerDegree,
                (to.latitude - from.latitude) * metresPerDegree, distance, initialBearing, finalBearing);
}

void directFlatMidLatitude(const BaseGeoPoint& start, double east, double north, BaseGeoPoint& destination) {
    const double latitudes = north / metresPerDegree;
    // The latitudes are solved first, since the middle of the way sets the length of a degree of
    // longitude. This is the same middle that the inverse uses, so the two undo each other away
    // from the poles.
    const double middle = (start.latitude + latitudes / 2) * degreesToRadians;
    destination.latitude = start.latitude + latitudes;
    destination.longitude = degreesFrom(-180, start.longitude + east / (metresPerDegree * std::cos(middle)));
}

// The length of a degree depends on the middle latitude, which depends on the result. A first
// guess with the mean degree is therefore refined once by the series before the end point is
// computed.
void directFlatLatitudeSeries(const BaseGeoPoint& start, double east, double north, BaseGeoPoint& destination) {
    const double roughMiddle = start.latitude + north / metresPerDegree / 2;
    const double middle = start.latitude + north / metresPerLatitude(roughMiddle) / 2;
    destination.latitude = start.latitude + north / metresPerLatitude(middle);
    destination.longitude = degreesFrom(-180, start.longitude + east / metresPerLongitude(middle));
}

/// The angle between two unit vectors in radians. Near points take the chord, where the arc cosine loses its digits.
double angleBetween(const Vector& a, const Vector& b) {
    const Vector chord = a - b;
    const double squaredChord = chord.dot(chord);
    // The limit is a chord of 0.032, or about 1.8 degrees. Up to there the chord is shorter than
    // the arc by less than 0.005 percent.
    return squaredChord < 0.001 ? std::sqrt(squaredChord) : std::acos(std::clamp(a.dot(b), -1.0, 1.0));
}

/// The horizontal directions at a point; NaN at a pole.
struct LocalAxes {
    Vector east, north;

    /// At a pole, those of longitude 0.
    explicit LocalAxes(const Vector& point) {
        // This is the cosine of the latitude for a unit vector, and dividing by it gives east unit
        // length. At a pole it is 0, so east has to be chosen.
        const double toAxis = std::hypot(point.x, point.y);
        east = toAxis > 0 ? Vector{-point.y / toAxis, point.x / toAxis, 0} : Vector{0, 1, 0};
        north = point.cross(east);
    }
};

}  // namespace

void GeoCalculus::inverseGeodetic(const BaseGeoPoint& from, const BaseGeoPoint& to, double* distance,
                                  double* initialBearing, double* finalBearing, GeodeticMethod method) {
    switch (method) {
        case GeodeticMethod::GreatCircle:
            return inverseGreatCircle(from, to, distance, initialBearing, finalBearing);
        case GeodeticMethod::Vincenty:
            return inverseGeodeticVincenty(from, to, distance, initialBearing, finalBearing);
        case GeodeticMethod::FlatMidLatitude:
            return inverseFlatMidLatitude(from, to, distance, initialBearing, finalBearing);
        case GeodeticMethod::FlatLatitudeSeries:
            return inverseGeodeticLatitudeSeries(from, to, distance, initialBearing, finalBearing);
        case GeodeticMethod::Vectors:
            return inverseGeodeticCartesian(from.toCartesian(), to.toCartesian(), distance, initialBearing,
                                            finalBearing, method);
    }
}

void GeoCalculus::inverseGeodeticCartesian(const Vector& from, const Vector& to, double* distance,
                                           double* initialBearing, double* finalBearing, GeodeticMethod method) {
    // Vectors must be solved here and not passed on, since inverseGeodetic hands that method back
    // to this function.
    if (method != GeodeticMethod::Vectors)
        return inverseGeodetic(from.toGeoPoint(), to.toGeoPoint(), distance, initialBearing, finalBearing, method);
    store(distance, angleBetween(from, to) * earthRadius);
    if (!initialBearing && !finalBearing) return;
    // Perpendicular to the plane of the great circle and the same at both ends. Its length doesn't
    // matter, as the bearing depends only on the ratio of its components.
    const Vector normal = from.cross(to);
    if (initialBearing) *initialBearing = bearingOnGreatCircle(from, normal);
    if (finalBearing) *finalBearing = bearingOnGreatCircle(to, normal);
}

void GeoCalculus::inverseGeodeticLatitudeSeries(const BaseGeoPoint& from, const BaseGeoPoint& to, double* distance,
                                                double* initialBearing, double* finalBearing) {
    const double middle = (from.latitude + to.latitude) / 2;
    inverseFlat(degreesFrom(-180, to.longitude - from.longitude) * metresPerLongitude(middle),
                (to.latitude - from.latitude) * metresPerLatitude(middle), distance, initialBearing, finalBearing);
}

void GeoCalculus::directGeodetic(const BaseGeoPoint& start, double distance, double bearing, BaseGeoPoint* destination,
                                 double* finalBearing, GeodeticMethod method) {
    switch (method) {
        case GeodeticMethod::GreatCircle:
            return directGreatCircle(start, distance, bearing, destination, finalBearing);
        case GeodeticMethod::Vincenty:
            return directGeodeticVincenty(start, distance, bearing, destination, finalBearing);
        case GeodeticMethod::FlatMidLatitude:
        case GeodeticMethod::FlatLatitudeSeries: {
            // The course stays constant on a flat map; a bearing of -90 is given back as 270.
            store(finalBearing, degreesFrom(0, bearing));
            if (!destination) return;
            const double course = bearing * degreesToRadians;
            const auto solve =
                method == GeodeticMethod::FlatMidLatitude ? directFlatMidLatitude : directFlatLatitudeSeries;
            return solve(start, distance * std::sin(course), distance * std::cos(course), *destination);
        }
        case GeodeticMethod::Vectors: {
            Vector end;
            directGeodeticCartesian(start.toCartesian(), distance, bearing, &end, finalBearing, method);
            if (destination) *destination = end.toGeoPoint();
        }
    }
}

void GeoCalculus::directGeodeticCartesian(const Vector& start, double distance, double bearing, Vector* destination,
                                          double* finalBearing, GeodeticMethod method) {
    if (method != GeodeticMethod::Vectors) {
        BaseGeoPoint end;
        directGeodetic(start.toGeoPoint(), distance, bearing, destination ? &end : nullptr, finalBearing, method);
        if (destination) *destination = end.toCartesian();
        return;
    }
    const LocalAxes axes(start);
    const double course = bearing * degreesToRadians;
    // The axis about which the start turns towards the bearing. At 0 north 0 east with bearing 90
    // it is the north direction, and a turn about it leads east along the equator. It points the
    // same way as start cross end, which bearingOnGreatCircle relies on.
    const Vector normal = axes.north * std::sin(course) - axes.east * std::cos(course);
    const Vector end = start.rotatedAroundAxis(normal, distance / metresPerDegree);
    if (destination) *destination = end;
    if (finalBearing) *finalBearing = bearingOnGreatCircle(end, normal);
}

// The way runs along normal cross point, whose east part is the normal's north part and whose
// north part is the normal's east part negated. On the equator, a normal towards the north pole
// gives 90.
double GeoCalculus::bearingOnGreatCircle(const Vector& point, const Vector& normal) {
    const LocalAxes axes(point);
    return bearingOf(normal.dot(axes.north), -normal.dot(axes.east));
}

// Turns to the left are positive and those to the right negative: from 350 to 10 gives -20, from
// 10 to 350 gives 20. Exactly half a turn gives -180.
double GeoCalculus::turnAngle(double fromBearing, double toBearing) {
    const double clockwise = degreesFrom(0, toBearing - fromBearing);
    return (clockwise <= 180 ? 0 : 360) - clockwise;
}
