#pragma once

#include <cmath>

constexpr double degreesToRadians = 0.017453292519943295;
constexpr double radiansToDegrees = 57.29577951308232;

/// Length of one degree of a great circle on the Earth's sphere.
constexpr double metresPerDegree = 111226.3;

/// The same direction by whole turns, within [lowest, lowest + 360). NaN stays NaN, infinity becomes it.
inline double degreesFrom(double lowest, double degrees) {
    if (degrees >= lowest && degrees < lowest + 360) return degrees;
    const double reduced = degrees - std::floor((degrees - lowest) / 360) * 360;
    // A value just below a whole turn can be rounded out of the range, on either side.
    return reduced < lowest || reduced >= lowest + 360 ? lowest : reduced;
}

/// The bearing of a direction, in degrees clockwise from north within [0, 360).
inline double bearingOf(double east, double north) {
    return degreesFrom(0, std::atan2(east, north) * radiansToDegrees);
}
