// Vincenty's solutions on the WGS84 ellipsoid: T. Vincenty, "Direct and inverse solutions of geodesics on the ellipsoid
// with application of nested equations", Survey Review 1975. The names follow his text.
#include <numbers>

#include "core/logging/log.h"
#include "geography/geodesy/GeoCalculus.h"

namespace {

// These three describe one ellipsoid and can only change together: the polar radius is the
// equatorial one times 1 - flattening, the second eccentricity squared is 1 / (1 - flattening)² -
// 1.
constexpr double polarRadius = 6378137 * 0.9966471893352525;
constexpr double flattening = 0.0033528106647474805;
constexpr double secondEccentricitySquared = 0.006739496742276474;
constexpr int mostIterations = 99;

double squared(double x) { return x * x; }

/// Sine and cosine of the latitude on the sphere that the ellipsoid is mapped to.
struct ReducedLatitude {
    double sine, cosine;

    explicit ReducedLatitude(double latitude) {
        // At 90 degrees the tangent is huge but finite, because pi / 2 has no exact double: the
        // sine becomes 1 and the cosine nearly 0, with no special case.
        const double tangent = (1 - flattening) * std::tan(latitude);
        cosine = 1 / std::sqrt(1 + tangent * tangent);
        sine = tangent * cosine;
    }
};

/// A stretch of a geodesic on that sphere.
struct Arc {
    double length = 0;            ///< σ in radians
    double sine = 0, cosine = 0;  ///< of σ
    double cosineOfMidpoint = 0;  ///< cos 2σm, counted from the equator

    /// How much the stretch on the ellipsoid differs from σ.
    double excess(double B) const {
        // Reads the sine, cosine and midpoint but not the length, so the caller must have set all
        // three for the current σ.
        const double cosineOfDouble = 2 * squared(cosineOfMidpoint) - 1;
        return B * sine *
               (cosineOfMidpoint + B / 4 *
                                       (cosine * cosineOfDouble -
                                        B / 6 * cosineOfMidpoint * (4 * squared(sine) - 3) * (2 * cosineOfDouble - 1)));
    }

    /// How much the difference of longitudes on the ellipsoid falls short of that on the sphere.
    double longitudeShortfall(double sineOfAlpha, double squaredCosineOfAlpha) const {
        const double C = flattening / 16 * squaredCosineOfAlpha * (4 + flattening * (4 - 3 * squaredCosineOfAlpha));
        return (1 - C) * flattening * sineOfAlpha *
               (length + C * sine * (cosineOfMidpoint + C * cosine * (2 * squared(cosineOfMidpoint) - 1)));
    }
};

}  // namespace

void GeoCalculus::inverseGeodeticVincenty(const BaseGeoPoint& from, const BaseGeoPoint& to, double* distance,
                                          double* initialBearing, double* finalBearing) {
    double latitude1 = from.latitude * degreesToRadians;
    const double latitude2 = to.latitude * degreesToRadians;
    // May exceed half a turn: from 179.9 to -179.9 it is -359.8 degrees. That does no harm, as
    // lambda is used through its sine and cosine.
    const double longitudes = (to.longitude - from.longitude) * degreesToRadians;

    if (from.latitude + to.latitude == 0 && std::abs(to.longitude - from.longitude) == 180) {
        logWarning("Course and distance between antipodal points is undefined");
        // All ways are equally long. A small step from the exact opposite chooses one, and must not cross the pole.
        constexpr double step = 1e-5;
        latitude1 += latitude1 + step > std::numbers::pi / 2 ? -step : step;
    }
    constexpr double tolerance = 5e-11;
    const double turn = std::abs(longitudes);
    // Has to come before the loop, where equal points would give 0 / 0 for the sine of alpha. The
    // tolerance is about 0.3 mm on the ground.
    if (std::abs(latitude1 - latitude2) < tolerance &&
        (turn < tolerance || std::abs(turn - 2 * std::numbers::pi) < tolerance)) {
        if (initialBearing || finalBearing) logWarning("Points 1 and 2 are identical- course undefined");
        for (double* output : {distance, initialBearing, finalBearing})
            if (output) *output = 0;
        return;
    }

    const ReducedLatitude U1(latitude1), U2(latitude2);
    const double sines = U1.sine * U2.sine, cosines = U1.cosine * U2.cosine;
    double lambda = longitudes, correction = 0;
    double squaredCosineOfAlpha = 0;
    Arc arc{};
    int iterations = 0;
    // Looks for the difference of longitudes on the sphere that belongs to the given one on the
    // ellipsoid. For 90 degrees along the equator lambda starts at 1.570796, becomes 1.576063
    // after one pass and settles at 1.576081. NaN fails the comparison at the end, so it leaves
    // after one pass.
    do {
        const double sineOfLambda = std::sin(lambda), cosineOfLambda = std::cos(lambda);
        arc.sine = std::sqrt(squared(U2.cosine * sineOfLambda) +
                             squared(U1.cosine * U2.sine - U1.sine * U2.cosine * cosineOfLambda));
        arc.cosine = sines + cosines * cosineOfLambda;
        arc.length = std::atan2(arc.sine, arc.cosine);
        const double sineOfAlpha = cosines * sineOfLambda / arc.sine;
        squaredCosineOfAlpha = 1 - squared(sineOfAlpha);
        // Along the equator the squared cosine is 0 and can't be a divisor. Both sines are 0
        // there, and so is the result.
        arc.cosineOfMidpoint = squaredCosineOfAlpha > 0 ? arc.cosine - 2 * sines / squaredCosineOfAlpha : 2 * sines;
        const double next = longitudes + arc.longitudeShortfall(sineOfAlpha, squaredCosineOfAlpha);
        correction = std::abs(next - lambda);
        lambda = next;
    } while (correction > tolerance && ++iterations < mostIterations);

    // The counter rises only after a pass that still moved too far, so converging in the very last
    // pass leaves it at 98 and logs nothing. The last estimate is returned either way.
    if (iterations == mostIterations) logWarning("Algorithm did not converge");

    if (distance) {
        // Along the equator k1 and B are 0 and A is 1, so the 1.576081 from above times the polar
        // radius gives 10018754 m, a quarter of the equator.
        const double root = std::sqrt(1 + squaredCosineOfAlpha * secondEccentricitySquared);
        const double k1 = (root - 1) / (root + 1);
        const double A = (1 + squared(k1) / 4) / (1 - k1), B = k1 * (1 - 3 * squared(k1) / 8);
        *distance = polarRadius * A * (arc.length - arc.excess(B));
    }
    if (!initialBearing && !finalBearing) return;
    // Taken anew, because the loop moves lambda on after its last use of the sine and cosine.
    const double sineOfLambda = std::sin(lambda), cosineOfLambda = std::cos(lambda);
    if (initialBearing)
        *initialBearing =
            bearingOf(U2.cosine * sineOfLambda, U1.cosine * U2.sine - U1.sine * U2.cosine * cosineOfLambda);
    // The direction of travel on arrival, not the way back: going east along the equator it is 90
    // at both ends.
    if (finalBearing)
        *finalBearing = bearingOf(U1.cosine * sineOfLambda, U1.cosine * U2.sine * cosineOfLambda - U1.sine * U2.cosine);
}

void GeoCalculus::directGeodeticVincenty(const BaseGeoPoint& start, double distance, double bearing,
                                         BaseGeoPoint* destination, double* finalBearing) {
    const double course = bearing * degreesToRadians;
    const double sineOfCourse = std::sin(course), cosineOfCourse = std::cos(course);
    const ReducedLatitude U1(start.latitude * degreesToRadians);
    const double sineOfAlpha = U1.cosine * sineOfCourse;
    const double squaredCosineOfAlpha = 1 - squared(sineOfAlpha);
    const double squaredU = squaredCosineOfAlpha * secondEccentricitySquared;
    const double A = 1 + squaredU / 16384 * (4096 + squaredU * (-768 + squaredU * (320 - 175 * squaredU)));
    const double B = squaredU / 1024 * (256 + squaredU * (-128 + squaredU * (74 - 47 * squaredU)));

    // The angle from the geodesic's crossing of the equator to the start. Twice this plus the
    // length gives the midpoint term in the loop.
    const double fromEquator = std::atan2(U1.sine, U1.cosine * cosineOfCourse);
    const double sphericalLength = distance / (polarRadius * A);
    constexpr double tolerance = 1e-12;
    Arc arc{.length = sphericalLength};
    double correction = 0;
    int iterations = 0;
    do {
        arc.sine = std::sin(arc.length);
        arc.cosine = std::cos(arc.length);
        arc.cosineOfMidpoint = std::cos(2 * fromEquator + arc.length);
        // Starts from the uncorrected length in each pass, so that corrections replace each other
        // and don't add up.
        const double next = sphericalLength + arc.excess(B);
        correction = std::abs(next - arc.length);
        arc.length = next;
    } while (correction > tolerance && ++iterations < mostIterations);

    // Its negative is the northward part of the direction on arrival. Due north from the equator
    // that is the cosine of σ, which turns negative beyond the pole, and the final bearing becomes
    // 180.
    const double t = U1.sine * arc.sine - U1.cosine * arc.cosine * cosineOfCourse;
    if (destination) {
        // The second argument is never negative, so the latitude stays within 90 degrees even when
        // the way crosses a pole; lambda then takes up the half turn.
        const double latitude = std::atan2(U1.sine * arc.cosine + U1.cosine * arc.sine * cosineOfCourse,
                                           (1 - flattening) * std::sqrt(squared(sineOfAlpha) + squared(t)));
        const double lambda =
            std::atan2(arc.sine * sineOfCourse, U1.cosine * arc.cosine - U1.sine * arc.sine * cosineOfCourse);
        // Subtracted here and added in the inverse solution, since this goes from the sphere back
        // to the ellipsoid.
        const double longitudes = lambda - arc.longitudeShortfall(sineOfAlpha, squaredCosineOfAlpha);
        destination->latitude = latitude * radiansToDegrees;
        destination->longitude = degreesFrom(-180, start.longitude + longitudes * radiansToDegrees);
    }
    if (finalBearing) *finalBearing = bearingOf(sineOfAlpha, -t);
}
