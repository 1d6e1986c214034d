#pragma once

/// The arithmetic of flight planning: standard atmosphere, airspeeds and wind.
///
/// Altitudes are metres, temperatures kelvin, pressures pascal, angles degrees. Speeds may have any unit, one for all
/// of a call. Any thread may call.
class AirDataComputer {
public:
    /// Temperature of the standard atmosphere, shifted by a deviation. It keeps falling above the tropopause.
    static double isaTemperatureAtAltitude(double deviation, double altitude);

    static double tasFromIasAtAltitude(double indicatedAirspeed, double temperature, double altitude);

    /// The pressure altitude of an altitude that was measured with this setting of the altimeter.
    static double altitudeFromPressure(double altitude, double qnh);

    /// What to steer for a course, and how fast that leads over the ground. The wind blows from its direction; NaN
    /// means against the course. False when the wind is too strong: the ground speed is then 0, and heading and
    /// correction are left as they were.
    static bool gsAndHeadingFromTasAndWindVector(double trueAirspeed, double course, double windSpeed,
                                                 double windDirection, double& groundSpeed, double& heading,
                                                 double& correction);
};
