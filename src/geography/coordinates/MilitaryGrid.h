#pragma once

#include "geography/coordinates/PositionReading.h"

// The military grid reference system: letters name a square of 100 km in the universal grids, digits a place in it.

/// With 3 to 5 digits for each coordinate, which are cut, not rounded: the reference names the cell around the point.
BaseString* formatMGRS(const BaseGeoPoint& point, int32_t digits);

/// Letters in upper case; blanks don't matter. The position lies just inside the south-west corner of the cell.
PositionReading parseMGRS(std::string_view text);
