#pragma once

#include "geography/coordinates/CoordinateFormats.h"

// References to the universal transverse Mercator grid and to the polar grid around it.

/// Null beyond 84 north and 80 south, but for UPS.
BaseString* formatUniversalGrid(CoordinatesFormat format, const BaseGeoPoint& point, BaseString* separator);
PositionReading parseUniversalGrid(CoordinatesFormat format, std::string_view zone, const GridPoint& place);

/// The letter is a latitude band; S also reads as the southern hemisphere where the northing cannot lie in band S.
PositionReading utmToGeo(int64_t zone, char letter, const GridPoint& place);
/// The letter is a quarter of the polar regions, or N or S for a whole one.
PositionReading upsToGeo(char letter, const GridPoint& place);
