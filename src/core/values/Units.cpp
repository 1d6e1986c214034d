#include "core/values/Units.h"

#include <iterator>

namespace {

constexpr Unit scalarUnits[] = {{1, 1, "", ""}};
constexpr Unit massUnits[] = {{1, 1, "kg", ""}};
constexpr Unit distanceUnits[] = {{1, 1, "m", ""},
                                  {1000, 0.001, "km", ""},
                                  {0.3048, 3.280839895013123, "ft", ""},
                                  {1852, 0.0005399568034557236, "NM", "nmi"},
                                  {1609.344, 0.0006213711922373339, "SM", "mi"},
                                  {30.48, 0.03280839895013123, "FlightLevel", ""},
                                  {6372797.560856, 1.5691695687030094e-07, "MeanEarthRadius", ""},
                                  {111226.3, 8.990679362704684e-06, "MeanEarthDegree", ""}};
constexpr Unit perDistanceUnits[] = {{1, 1, "/m", "per_m"},
                                     {0.0005399568034557236, 1852, "/NM", "per_NM"},
                                     {8.990679362704684e-06, 111226.3, "/MeanEarthDegree", ""}};
constexpr Unit areaUnits[] = {{1, 1, "m²", "m2"},
                              {1000000, 1e-06, "km²", "km2"},
                              {40612548751652.18, 2.4622931353435888e-14, "MeanEarthSteradian", ""}};
constexpr Unit densityUnits[] = {{1, 1, "kg/m³", "kg_per_m3"}};
constexpr Unit speedUnits[] = {{1, 1, "m/s", "mps,m_per_s"},
                               {0.2777777777777778, 3.6, "km/h", "kmh,km_per_h"},
                               {0.5144444444444445, 1.9438444924406046, "kts", ""},
                               {0.00508, 196.85039370078738, "ft/min", "ft_per_min"},
                               {0.44704, 2.236936292054402, "MPH", ""}};
constexpr Unit timeUnits[] = {{1, 1, "s", ""},
                              {60, 0.016666666666666666, "min", ""},
                              {3600, 0.0002777777777777778, "hour", ""},
                              {86400, 1.1574074074074073e-05, "day", ""},
                              {0.001, 1000, "ms", ""}};
constexpr Unit accelerationUnits[] = {{1, 1, "m/s²", "m_per_s2"}, {9.80665, 0.10197162129779283, "G", ""}};
constexpr Unit frequencyUnits[] = {{1, 1, "Hz", ""}, {1000, 0.001, "kHz", ""}, {1000000, 1e-06, "MHz", ""}};
constexpr Unit temperatureUnits[] = {{1, 1, "K", ""}, {1, 1, "°C", "degC"}, {0.5555555555555556, 1.8, "°F", "degF"}};
constexpr Unit pressureUnits[] = {
    {1, 1, "Pa", ""}, {100, 0.01, "hPa", ""}, {3386.38, 0.0002953005864669647, "inHg", ""}};
constexpr Unit angleUnits[] = {{1, 1, "°", "deg"},
                               {57.29577951308232, 0.017453292519943295, "rad", ""},
                               {360, 0.002777777777777778, "Revolution", ""},
                               {0.016666666666666666, 60, "arcmin", ""},
                               {0.0002777777777777778, 3600, "arcsec", ""}};
constexpr Unit angleRateUnits[] = {{1, 1, "°/s", "deg_per_s"}, {57.29577951308232, 0.017453292519943295, "rad/s", ""}};
constexpr Unit perAngleUnits[] = {{1, 1, "/°", "per_deg"},
                                  {0.017453292519943295, 57.29577951308232, "/rad", "per_rad"}};
constexpr Unit massFlowRateUnits[] = {{1, 1, "kg/s", "kg_per_s"}, {0.0002777777777777777, 3600, "kg/h", "kg_per_h"}};
constexpr Unit otherUnits[] = {{1, 1, "[?]", ""}};

/// In the order of `unitKind::Kind`.
constexpr std::span<const Unit> units[] = {
    scalarUnits, massUnits,      distanceUnits,     perDistanceUnits,  areaUnits,        densityUnits,
    speedUnits,  timeUnits,      accelerationUnits, frequencyUnits,    temperatureUnits, pressureUnits,
    angleUnits,  angleRateUnits, perAngleUnits,     massFlowRateUnits, otherUnits};

}  // namespace

std::span<const Unit> unitsOfKind(uint8_t kind) {
    return units[kind < std::size(units) ? kind : uint8_t{unitKind::Other}];
}
