/*
 * Computes standard temperature, true airspeed, pressure altitude and the wind triangle, each by a
 * closed formula. The functions share constants but no state, so their order is free. The
 * temperature that the airspeed needs may come from the standard atmosphere function.
 */
#include "geography/AirDataComputer.h"

#include <algorithm>

#include "core/geometry/Angles.h"
#include "core/logging/log.h"

namespace {

constexpr double seaLevelTemperature = 288.15;
constexpr double seaLevelPressure = 101325;
constexpr double lapseRate = 0.0065;  // kelvin per metre
constexpr double feetPerMetre = 3.280839895013123;

}  // namespace

double AirDataComputer::isaTemperatureAtAltitude(double deviation, double altitude) {
    return seaLevelTemperature + deviation - lapseRate * altitude;
}

double AirDataComputer::tasFromIasAtAltitude(double indicatedAirspeed, double temperature, double altitude) {
    // The factor is per foot, hence the conversion. Above about 44,330 m the base turns negative
    // and the result is NaN.
    const double pressureRatio = std::pow(1 - 6.87559e-6 * altitude * feetPerMetre, 5.25588);
    const double temperatureRatio = temperature / seaLevelTemperature;
    // The quotient is the relative air density. At 3000 m and 268.65 K it is about 0.742, so 100
    // indicated becomes 116.
    return indicatedAirspeed / std::sqrt(pressureRatio / temperatureRatio);
}

double AirDataComputer::altitudeFromPressure(double altitude, double qnh) {
    constexpr double exponent = 0.19029495718363465;
    // At 100000 Pa the result is about 111 m above the given altitude.
    const double temperature = seaLevelTemperature * std::pow(seaLevelPressure / qnh, exponent);
    return altitude + (temperature - seaLevelTemperature) / lapseRate;
}

bool AirDataComputer::gsAndHeadingFromTasAndWindVector(double trueAirspeed, double course, double windSpeed,
                                                       double windDirection, double& groundSpeed, double& heading,
                                                       double& correction) {
    // Avoids 0 / 0 below.
    if (trueAirspeed == 0 && windSpeed == 0) {
        groundSpeed = 0;
        heading = course;
        correction = 0;
        return true;
    }
    const double windAngle = std::isnan(windDirection) ? 0 : (windDirection - course) * degreesToRadians;
    // Positive for wind from the right: 20 from 90 degrees, at airspeed 100 and course 0, gives
    // 0.2, or 11.5 degrees.
    const double sineOfCorrection = windSpeed / trueAirspeed * std::sin(windAngle);
    const double speed =
        trueAirspeed * std::sqrt(1 - sineOfCorrection * sineOfCorrection) - windSpeed * std::cos(windAngle);
    // Written as a negation to catch NaN too, which the root gives when the crosswind exceeds the
    // airspeed.
    if (!(speed >= 0)) {
        logDebug("Leg cannot be flown because wind is too strong");
        groundSpeed = 0;
        return false;
    }
    groundSpeed = speed;
    correction = std::asin(std::clamp(sineOfCorrection, -1.0, 1.0)) * radiansToDegrees;
    heading = degreesFrom(0, course + correction);
    return true;
}
