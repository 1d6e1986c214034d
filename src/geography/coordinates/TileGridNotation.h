#pragma once

#include "geography/coordinates/CoordinateFormats.h"

// Positions as the name of a map tile and a pixel in it, counted from the tile's south-west corner: for finding out
// what the map shows.

/// Which level of each tile grid a position is written with.
struct TileLevels {
    int32_t orbelk = -1, tarsivex = 15, cubic = 12;
};

/// Null when the grid has no such level.
BaseString* formatTileGrid(CoordinatesFormat format, const BaseGeoPoint& point, const TileLevels& levels,
                           BaseString* separator);
/// A name that is no tile of the grid throws a `TileConstructException`, but for the Orbelk grid.
PositionReading parseTileGrid(CoordinatesFormat format, std::string_view tile, double x, double y);
