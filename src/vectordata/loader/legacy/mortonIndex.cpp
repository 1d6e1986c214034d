#include "vectordata/loader/legacy/mortonIndex.h"

#include "core/geometry/CubicGeoPointT.h"
#include "core/sql/SQLWrapper.h"
#include "geography/geodesy/GeoCalculus.h"
#include "geography/waypointKeys.h"

namespace {

bool hasMortonColumn(SQLWrapper* database) { return database->hasColumn("waypoints"_S, waypointKey::morton); }

bool hasIndex(SQLWrapper* database) {
    BaseString* definition = nullptr;
    return database->executeQuery(
        "SELECT sql FROM sqlite_master WHERE type='index' AND tbl_name='waypoints' AND name='waypoints_morton_idx'"_S,
        &definition);
}

bool isFilled(SQLWrapper* database) {
    int64_t missing = 0;
    return database->executeQuery("SELECT count(*) FROM `waypoints` WHERE `waypoint_morton` IS NULL"_S, &missing) &&
           missing == 0;
}

bool fitsFirstRow(SQLWrapper* database) {
    constexpr double tolerance = 1;  // metres
    BaseGeoPoint position{0, 0};
    int64_t mortonID = 0;
    if (!database->executeQuery("SELECT `waypoint_longitude`, `waypoint_latitude`, `waypoint_morton` FROM `waypoints` "
                                "WHERE `waypoint_longitude` + `waypoint_latitude` IS NOT NULL LIMIT 1"_S,
                                &position.longitude, &position.latitude, &mortonID))
        return true;
    const auto indexed = CubicGeoPointT<double>::fromMortonID(static_cast<uint64_t>(mortonID)).toCartesian();
    return (indexed - position.toCartesian()).length() * earthRadius < tolerance;
}

void morton(SQLCallbackContext& call) {
    const BaseGeoPoint position{call.doubleArgument(0), call.doubleArgument(1)};
    const uint64_t mortonID = position.toCartesian().toCubic(anyFace).mortonID();
    call.setResult(BaseNumberValue::fromInteger(static_cast<int64_t>(mortonID)));
}

}  // namespace

bool isMortonIndexCurrent(SQLWrapper* database) {
    BaseAutoreleaseInstance pool;
    return hasMortonColumn(database) && hasIndex(database) && isFilled(database) && fitsFirstRow(database);
}

bool rebuildMortonIndex(BaseString* path) {
    BaseAutoreleaseInstance pool;
    SQLWrapper* database = SQLWrapper::open(path, SQLMode::ReadWrite | SQLMode::Unshared);
    if (!database) return false;
    const auto run = [=](BaseString* sql) { return database->executeQuery(sql); };
    const bool isRebuilt =
        database->registerLambda(morton, "morton"_S, 2) && run("BEGIN IMMEDIATE"_S) &&
        run("DROP INDEX IF EXISTS `waypoints_morton_idx`"_S) &&
        (hasMortonColumn(database) || run("ALTER TABLE `waypoints` ADD COLUMN `waypoint_morton` INT"_S)) &&
        run("UPDATE `waypoints` SET `waypoint_morton`=`morton`(`waypoint_longitude`, `waypoint_latitude`)"_S) &&
        run("CREATE INDEX `waypoints_morton_idx` ON `waypoints`(`waypoint_morton`)"_S) && run("COMMIT"_S);
    database->close();  // rolls back what is unfinished
    return isRebuilt;
}

bool makeMortonIndexInMemory(SQLWrapper* database) {
    // To queries, a temporary table takes the place of the one in the file.
    return database->registerLambda(morton, "morton"_S, 2) && database->executeQuery(R"(
        PRAGMA temp_store = MEMORY;
        CREATE TEMP TABLE waypoints AS
            SELECT waypoint_id, waypoint_name, waypoint_type, main_runway_orientation, waypoint_longitude,
                waypoint_latitude, morton(waypoint_longitude, waypoint_latitude) AS waypoint_morton
            FROM main.waypoints;
        CREATE INDEX temp.waypoints_morton_idx ON waypoints(waypoint_morton);)"_S);
}
