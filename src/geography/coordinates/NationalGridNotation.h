#pragma once

#include "geography/coordinates/CoordinateFormats.h"

// References to the grids of Ireland, Great Britain, New Zealand, Switzerland and Sweden, in metres. With zones,
// letters name a square of 100 km and the numbers count from its corner.

/// The point lies in the format's area.
BaseString* formatNationalGrid(CoordinatesFormat format, const BaseGeoPoint& point, BaseString* separator);
/// The two numbers as the format writes them, which for Sweden is the northing first; the zone in upper case.
PositionReading parseNationalGrid(CoordinatesFormat format, std::string_view zone, const GridPoint& numbers);

PositionReading irishGridToGeo(const GridPoint& place);
PositionReading irishGridZoneToGeo(char zone, const GridPoint& place);
PositionReading britishGridToGeo(const GridPoint& place);
PositionReading britishGridZoneToGeo(std::string_view zone, const GridPoint& place);
PositionReading nzmgToGeo(const GridPoint& place);
PositionReading nztmToGeo(const GridPoint& place);
PositionReading swissGridToGeo(const GridPoint& place);
PositionReading rt90ToGeo(const GridPoint& place);
PositionReading sweref99ToGeo(const GridPoint& place);
