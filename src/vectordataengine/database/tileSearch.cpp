#include "vectordataengine/database/tileSearch.h"

#include <sqlite3.h>

#include "core/logging/log.h"
#include "core/sql/SQLCursor.h"
#include "geography/tiles/TileCubic.h"

namespace {

/// The tile that one query asks for.
struct SearchedTile {
    int level;
    CartesianBoundingBox box;
};

/// The coordinates of a row of an area table, or those around all rows below a node of its tree.
enum Column { MinX, MaxX, MinY, MaxY, MinZ, MaxZ, MinLod, MaxLod, ColumnCount };

/// Gives the query the tile of that id, and returns SQLite's code. Nothing may be thrown through SQLite: its connection
/// would stay locked.
int setSearchedTile(sqlite3_rtree_query_info* query, uint64_t packedId) {
    BaseAutoreleaseInstance pool;
    try {
        const auto* tile = make<TileCubic>(packedId);
        query->pUser = new SearchedTile{tile->lod, tile->cartesianBoundingBox()};
        query->xDelUser = [](void* searched) { delete static_cast<SearchedTile*>(searched); };
        return SQLITE_OK;
    } catch (const std::bad_alloc&) {
        return SQLITE_NOMEM;
    } catch (...) {
        return SQLITE_MISUSE;  // the id names no tile
    }
}

uint8_t levelOf(double coordinate) { return static_cast<uint8_t>(BaseNumberValue::fromDouble(coordinate).intValue()); }

int overlapOf(const sqlite3_rtree_dbl* area, const SearchedTile& tile) {
    const auto& [min, max] = tile.box;
    const bool isVisible = levelOf(area[MinLod]) <= tile.level && tile.level <= levelOf(area[MaxLod]) &&
                           area[MaxX] > min.x && area[MinX] < max.x && area[MaxY] > min.y && area[MinY] < max.y &&
                           area[MaxZ] > min.z && area[MinZ] < max.z;
    if (!isVisible) return NOT_WITHIN;
    const bool isInside = area[MinX] >= min.x && area[MaxX] <= max.x && area[MinY] >= min.y && area[MaxY] <= max.y &&
                          area[MinZ] >= min.z && area[MaxZ] <= max.z;
    return isInside ? FULLY_WITHIN : PARTLY_WITHIN;
}

int testAgainstTile(sqlite3_rtree_query_info* query) {
    if (query->nParam != 1 || query->nCoord != ColumnCount) return SQLITE_MISUSE;
    if (!query->pUser) {
        // Not from `aParam`: a double loses the low bits of a deep tile's id, which are its level and face.
        const auto id = static_cast<uint64_t>(sqlite3_value_int64(query->apSqlParam[0]));
        if (const int result = setSearchedTile(query, id); result != SQLITE_OK) return result;
    }
    query->rScore = query->iLevel;
    // Also below a node that lies inside the tile: each row has levels of its own.
    query->eWithin = overlapOf(query->aCoord, *static_cast<SearchedTile*>(query->pUser));
    return SQLITE_OK;
}

}  // namespace

bool registerTileSearch(SQLWrapper* database, BaseString* functionName) {
    if (!database) return false;
    const auto lock = database->scopedLock();
    if (!database->connection()) return false;
    // SQLite refuses to replace a function while any query runs.
    int32_t found = 0;
    const SQLCursor known(database, "SELECT 1 FROM pragma_function_list WHERE name=?"_S, functionName, &found);
    if (known.hasRow) return true;
    const int result =
        sqlite3_rtree_query_callback(database->connection(), functionName->utf8(), testAgainstTile, nullptr, nullptr);
    if (result != SQLITE_OK) logError("sqlite3_rtree_query_callback returned %d", result);
    return result == SQLITE_OK;
}

MortonRange mortonRangeOfTile(const TileCubic* tile) {
    const auto first = static_cast<int64_t>(tile->cubicPointForLocalPoint({0, 0}).mortonID());
    return {first, first + (int64_t{1} << (60 - 2 * tile->lod)) - 1};
}
