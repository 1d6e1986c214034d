#pragma once

#include "geography/coordinates/CoordinateFormats.h"
#include "geography/coordinates/PositionReading.h"

// Positions as two angles, latitude first: decimal degrees, or degrees with minutes and seconds behind the letter of
// the hemisphere. What a text says beyond its format, such as seconds where minutes are asked for, counts too.

/// The longitude lies in [-180, 180).
BaseString* formatAngles(CoordinatesFormat format, const BaseGeoPoint& point, BaseString* separator);

/// Letters in upper case. Whether the angles are within their range is for the caller to check, but for latitudes with
/// a letter.
PositionReading parseAngles(CoordinatesFormat format, std::string_view latitude, std::string_view longitude);
