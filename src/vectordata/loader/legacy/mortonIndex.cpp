/*
 * Opens a waypoint file so that its rows can be found by a Morton number that fits their
 * positions. Column, index and values are checked first; if one is wrong, a changeable file is
 * renewed in a single transaction and then copied into memory. Whatever is still not current after
 * that, or belongs to a file that must not change, gets a temporary table instead.
 */
#include "vectordata/loader/legacy/mortonIndex.h"

#include "core/geometry/CubicGeoPointT.h"
#include "core/sql/copyInMemory.h"
#include "core/sql/isOutOfReach.h"
#include "geography/waypointKeys.h"

namespace {

// SQLite knows such a function only on the connection where it was registered, so the copy in
// memory needs it again. Null is passed through.
SQLWrapper* withMortonFunction(SQLWrapper* database) {
    const auto morton = [](SQLCallbackContext& call) {
        BaseGeoPoint position{call.wholeNumberArgument(0), call.wholeNumberArgument(1)};
        if (!position.isValid()) position = {};  // a latitude beyond the pole would lead to the other side of it
        const uint64_t id = position.toCartesian().toCubic(anyFace).mortonID();
        call.setResult(BaseNumberValue::fromInteger(static_cast<int64_t>(id)));
    };
    return database && database->registerLambda(morton, "morton"_S, 2) ? database : nullptr;
}

SQLWrapper* open(BaseString* path, uint16_t mode) {
    return withMortonFunction(SQLWrapper::open(path, mode | SQLMode::Unshared));
}

bool hasColumn(SQLWrapper* database) { return database->hasColumn("waypoints"_S, waypointKey::morton); }

bool hasIndex(SQLWrapper* database) {
    BaseString* definition = nullptr;
    return database->executeQuery(
        "SELECT sql FROM sqlite_master WHERE type='index' AND tbl_name='waypoints' AND name='waypoints_morton_idx'"_S,
        &definition);
}

/// A column of texts would be compared as such.
bool fitsAllRows(SQLWrapper* database) {
    // Counts the rows that don't fit. The test of the type also catches NULL, for which the
    // comparison with <> would yield NULL and not count.
    int64_t others = 0;
    return database->executeQuery(
               "SELECT count(*) FROM waypoints WHERE typeof(waypoint_morton) <> 'integer' "
               "OR waypoint_morton <> morton(waypoint_longitude, waypoint_latitude)"_S,
               &others) &&
           others == 0;
}

bool isCurrent(SQLWrapper* database) { return hasColumn(database) && hasIndex(database) && fitsAllRows(database); }

// After Refused, openWithMortonIndex gives up; after Impossible it goes on with a temporary table.
enum class Renewal { Done, Refused, Impossible };

/// On a connection of its own. Changes all or nothing.
Renewal renewInFile(BaseString* path) {
    SQLWrapper* database = open(path, SQLMode::ReadWrite);
    if (!database) return Renewal::Impossible;
    const auto run = [=](BaseString* sql) { return database->executeQuery(sql); };
    // BEGIN IMMEDIATE takes the write lock before anything is checked, so no other writer can come
    // between. IS NOT treats the NULLs of a new column as different and leaves fitting rows
    // untouched. The index is dropped first because its name may be in use on another table, where
    // hasIndex doesn't find it.
    const bool isChanged =
        run("PRAGMA busy_timeout = 100"_S) && run("BEGIN IMMEDIATE"_S) &&
        (hasColumn(database) || run("ALTER TABLE waypoints ADD COLUMN waypoint_morton INT"_S)) &&
        run("UPDATE waypoints SET waypoint_morton = morton(waypoint_longitude, waypoint_latitude) "
            "WHERE waypoint_morton IS NOT morton(waypoint_longitude, waypoint_latitude)"_S) &&
        (hasIndex(database) || (run("DROP INDEX IF EXISTS waypoints_morton_idx"_S) &&
                                run("CREATE INDEX waypoints_morton_idx ON waypoints(waypoint_morton)"_S)));
    // A column declared as text keeps texts even after the update; then nothing is committed and
    // the result is Impossible.
    const bool isDone = isChanged && fitsAllRows(database) && run("COMMIT"_S);
    const bool isRefused = !isChanged && !database->hasFileFailed();
    database->close();  // rolls back what is unfinished
    return isDone ? Renewal::Done : isRefused ? Renewal::Refused : Renewal::Impossible;
}

// Queries on this connection see only the columns selected here, so one that needs another column
// of "waypoints" needs it added to this list.
bool makeInMemory(SQLWrapper* database) {
    // To queries, a temporary table takes the place of the one in the file.
    return database->executeQuery(R"(
        PRAGMA temp_store = MEMORY;
        CREATE TEMP TABLE waypoints AS
            SELECT waypoint_id, waypoint_name, waypoint_type, main_runway_orientation,
                morton(waypoint_longitude, waypoint_latitude) AS waypoint_morton
            FROM main.waypoints;
        CREATE INDEX temp.waypoints_morton_idx ON waypoints(waypoint_morton);)"_S);
}

}  // namespace

SQLWrapper* openWithMortonIndex(BaseString* path, bool mayChangeFile) {
    if (mayChangeFile && isOutOfReach(path)) return nullptr;
    SQLWrapper* database = open(path, SQLMode::ReadOnly | (mayChangeFile ? 0 : SQLMode::Unchanging));
    if (database && mayChangeFile) {
        // The renewal must precede the copy, which would otherwise hold the old state.
        if (!isCurrent(database) && renewInFile(path) == Renewal::Refused) return nullptr;
        database = withMortonFunction(copyInMemory(database));
    }
    return database && (isCurrent(database) || makeInMemory(database)) ? database : nullptr;
}
