#pragma once

#include "core/text/BaseString.h"

namespace setting {
/// A `SensorManagerMode`.
inline constexpr BaseString* sensorsMode = "SensorsMode2"_S;
/// Whether take-offs and landings are written down.
inline constexpr BaseString* recordsFlightTimes = "kDetectTakeOffBasedOnSpeed"_S;
/// Where the vehicle was last, in degrees.
inline constexpr BaseString* lastLatitude = "last_valid_latitude"_S;
inline constexpr BaseString* lastLongitude = "last_valid_longitude"_S;
}  // namespace setting
