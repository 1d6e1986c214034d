#pragma once

#include <cstdint>

class BaseString;
class SQLWrapper;
class TileCubic;

/// Lets queries of area tables say "WHERE `id` MATCH in_tile(?)" with the packed id of a `TileCubic`: they find the
/// rows whose box overlaps the tile's and whose levels include its level. Once for each connection is enough, and more
/// often does no harm. False, with an error in the log, when SQLite refuses.
bool registerTileSearch(SQLWrapper* database, BaseString* functionName);

/// The ids that a Morton table has for the points of one tile, both ends included.
struct MortonRange {
    int64_t first, last;
};
MortonRange mortonRangeOfTile(const TileCubic* tile);
