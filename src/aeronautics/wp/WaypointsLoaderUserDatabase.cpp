#include "aeronautics/wp/WaypointsLoaderUserDatabase.h"

#include <set>

#include "aeronautics/wp/waypointNotifications.h"
#include "core/io/BaseFile.h"
#include "core/io/dataFolders.h"
#include "core/logging/log.h"
#include "core/notifications/NotificationCenter.h"
#include "core/sql/copyInMemory.h"
#include "core/sql/inTransaction.h"
#include "core/sql/isOutOfReach.h"
#include "core/threads/BaseAsyncLambda.h"
#include "core/threads/BaseTimer.h"
#include "geography/waypointKeys.h"
#include "vectorengine/data/VEDataKind.h"

using Loader = WaypointsLoaderUserDatabase;

namespace {

constexpr BaseString* creationScript = R"(
CREATE TABLE waypoints (id INTEGER PRIMARY KEY, waypoint_id TEXT, waypoint_name TEXT, waypoint_type INTEGER,
    waypoint_longitude REAL_deg, waypoint_latitude REAL_deg, waypoint_elevation REAL_ft,
    waypoint_elevation_meters REAL_m, waypoint_country TEXT, waypoint_state TEXT, waypoint_channel TEXT,
    waypoint_frequency TEXT, data TEXT, main_runway_orientation INTEGER, weight INTEGER, user_tag TEXT,
    timestamp REAL_s, custom INTEGER, geoindex INTEGER, waypoint_morton INTEGER);
CREATE TABLE runways (id INTEGER PRIMARY KEY, waypoint_id TEXT, rw_id TEXT, rw_orientation INTEGER, wid_ft INTEGER,
    len_ft INTEGER, sfc_ty INTEGER, "user_tag" TEXT, "custom" INTEGER);
CREATE TABLE airports_frequencies (id INTEGER PRIMARY KEY, waypoint_id TEXT, type TEXT, description TEXT,
    frequency_mhz TEXT, "user_tag" TEXT, "custom" INTEGER);
CREATE TABLE zones (id INTEGER PRIMARY KEY, zone_name TEXT, zone_class INTEGER, zone_identifier TEXT, zone_lower TEXT,
    zone_upper TEXT, zone_polygon TEXT, zone_min_lon double, zone_min_lat double, zone_max_lon double,
    zone_max_lat double, zone_country TEXT, zone_min_alt INTEGER, zone_max_alt INTEGER, label_lon double,
    label_lat double, "user_tag" TEXT, "timestamp" double, "country" TEXT, "custom" integer, geoindextl INTEGER,
    geoindexbr INTEGER);
CREATE TABLE airspaces_files (id INTEGER PRIMARY KEY, user_tag TEXT, file_type TEXT, file_content BLOB);
CREATE INDEX "waypoints_morton_idx" ON "waypoints"("waypoint_morton");)"_S;

/// Statements that make the table's indexes anew, also those of its keys: where another program replaces rows, it
/// counts on them.
BaseString* indexesOfTable(SQLWrapper* file) {
    BaseString* statements = nullptr;
    file->executeQuery(R"(
        SELECT group_concat(sql || ';', '') FROM (
            SELECT sql FROM sqlite_master WHERE type = 'index' AND tbl_name LIKE 'waypoints'
            UNION ALL
            SELECT 'CREATE UNIQUE INDEX waypoints_key_' || list.seq || ' ON waypoints(' ||
                group_concat('"' || replace(key.name, '"', '""') || '"') || ')'
            FROM pragma_index_list('waypoints') AS list, pragma_index_info(list.name) AS key
            WHERE list.origin != 'c' GROUP BY list.seq))"_S,
                       &statements);
    return orEmpty(statements);
}

/// Gives the table what it lacks where another program has made it, as SQLite's `.import` does from a CSV file. What is
/// new stands behind the rest, so that the same file can be imported again. True if there was anything.
bool completeTable(SQLWrapper* file) {
    std::set<std::string, std::less<>> present;  // without capitals, which SQLite ignores too
    auto* quoted = make<BaseArray>();
    for (auto* column : ItemsOf<BaseString>(file->getColumnNames("waypoints"_S))) {
        present.emplace(column->lowercaseString()->view());
        quoted->addObject(SQLWrapper::quotedIdentifier(column));
    }
    for (BaseString* column : {waypointKey::identifier, waypointKey::longitude, waypointKey::latitude})
        if (!present.contains(column->view())) return false;

    std::string changes;
    if (!present.contains("id")) {
        BaseString* columns = BaseString::componentsJoinedByString(quoted, ", "_S);
        changes = formatted(
                      "ALTER TABLE waypoints RENAME TO imported_waypoints;"
                      "CREATE TABLE waypoints(%S, id INTEGER PRIMARY KEY);"
                      "INSERT INTO waypoints(%S) SELECT %S FROM imported_waypoints;"
                      "DROP TABLE imported_waypoints;%S",
                      columns, columns, columns, indexesOfTable(file))
                      ->view();
    }
    for (const char* column : {"waypoint_name", "waypoint_type", "waypoint_elevation", "waypoint_country",
                               "waypoint_state", "data", "main_runway_orientation", "weight", "user_tag", "custom"})
        if (!present.contains(column)) changes += formatted("ALTER TABLE waypoints ADD COLUMN %s;", column)->view();
    return !changes.empty() && inTransaction(file, [&] { return file->executeQuery(str(changes)); });
}

/// Triggers keep the identities, since the host writes over a connection of its own. SQLite gives the number of a
/// deleted row to the next one, while a row that is replaced stays the same waypoint.
constexpr BaseString* additions = R"(
CREATE INDEX IF NOT EXISTS waypoints_identifier_idx ON waypoints(waypoint_id);
CREATE INDEX IF NOT EXISTS waypoints_place_idx ON waypoints(waypoint_latitude, waypoint_longitude);
DROP TABLE IF EXISTS waypoint_identities;
CREATE TABLE waypoint_identities (waypoint INTEGER PRIMARY KEY, identity TEXT UNIQUE);
INSERT INTO waypoint_identities SELECT id, hex(randomblob(8)) FROM waypoints;
CREATE TRIGGER waypoint_made AFTER INSERT ON waypoints
    WHEN NOT EXISTS (SELECT 1 FROM waypoint_identities WHERE waypoint=NEW.id)
    BEGIN INSERT INTO waypoint_identities VALUES (NEW.id, hex(randomblob(8))); END;
CREATE TRIGGER waypoint_deleted AFTER DELETE ON waypoints
    BEGIN DELETE FROM waypoint_identities WHERE waypoint=OLD.id; END;
CREATE TRIGGER waypoint_renumbered AFTER UPDATE OF id ON waypoints
    BEGIN UPDATE waypoint_identities SET waypoint=NEW.id WHERE waypoint=OLD.id; END;)"_S;

/// Not where the host has made the table anew: the triggers go with it.
bool keepsIdentities(SQLWrapper* file) {
    bool isThere = false;
    return file->executeQuery("SELECT count(*) FROM sqlite_master WHERE name='waypoint_made';"_S, &isThere) && isThere;
}

/// Ids from here on are the user's: no other file has them.
constexpr int64_t firstUserId = 2000000000;

/// A host may store its rows anew at each start, under the ids from before they were moved. Such a row takes the place
/// of the one that was moved, if that tells of the same waypoint; otherwise it stays where it is.
bool moveIdsOfUserRows(SQLWrapper* file) {
    bool isCustom = false;
    if (!file->executeQuery("SELECT custom FROM waypoints LIMIT 1"_S, &isCustom) || !isCustom) return true;
    const auto moveIdsIn = [=](const char* table) {
        BaseString* sql = formatted(
            "UPDATE OR REPLACE %s AS latest SET id=id+?1 WHERE id < ?1 AND NOT EXISTS (SELECT 1 FROM %s AS moved "
            "WHERE moved.id=latest.id+?1 AND moved.waypoint_id IS NOT latest.waypoint_id)",
            table, table);
        return file->executeQuery(sql, firstUserId);
    };
    moveIdsIn("airports_frequencies");
    moveIdsIn("runways");
    // The identity of a waypoint that is replaced stays.
    return file->executeQuery(
               "DELETE FROM waypoint_identities WHERE waypoint IN (SELECT latest.id FROM waypoints AS latest "
               "JOIN waypoints AS moved ON moved.id=latest.id+? AND moved.waypoint_id IS latest.waypoint_id)"_S,
               firstUserId) &&
           moveIdsIn("waypoints");
}

/// The same at the moment when the host stores a row, over a connection of its own.
void letRowsReplaceMovedOnes(SQLWrapper* file) {
    for (const char* table : {"airports_frequencies", "runways", "waypoints"}) {
        bool isThere = false;
        BaseString *trigger = formatted("%s_stored_anew", table), *moved = formatted("NEW.id+%d", firstUserId);
        file->executeQuery("SELECT count(*) FROM sqlite_master WHERE name=?;"_S, trigger, &isThere);
        if (isThere || file->hasFileFailed() || !file->hasColumn(str(table), waypointKey::identifier)) continue;
        BaseString* keepIdentity = formatted(
            "DELETE FROM waypoint_identities WHERE waypoint=NEW.id; "
            "UPDATE waypoint_identities SET waypoint=NEW.id WHERE waypoint=%S;",
            moved);
        file->executeQuery(formatted(
            "CREATE TRIGGER %S AFTER INSERT ON %s WHEN EXISTS "
            "(SELECT 1 FROM %s WHERE id=%S AND waypoint_id IS NEW.waypoint_id) "
            "BEGIN %S DELETE FROM %s WHERE id=%S; END",
            trigger, table, table, moved, std::string_view(table) == "waypoints" ? keepIdentity : ""_S, table, moved));
    }
}

std::vector<int64_t> idsOf(WaypointRecords* rows) {
    std::vector<int64_t> ids;
    for (BaseDictionary* row : *rows) ids.push_back(row->longLongForKey("id"_S));
    return ids;
}

}  // namespace

Loader* Loader::openUserDatabase() {
    auto* loader = make<Loader>();
    return loader->open(userWaypointDatabasePath()) ? loader : nullptr;
}

Loader::WaypointsLoaderUserDatabase() : Object(static_cast<uint8_t>(VEDataKind::kUserWaypoint)) {}

bool Loader::open(BaseString* path) {
    if (BaseString::getLength(path) == 0) return false;  // a database in memory would lose what the user enters
    path_ = path;
    if (BaseFile::fileExistsAtPath(path) && isOutOfReach(path))
        tellAgainLater();
    else if (!openOrMake())
        return false;
    for (BaseString* name : {notification::userWaypointsChanged, notification::userAirspacesChanged})
        NotificationCenter::subscribe(this, name, [this](NotificationMessage&) { followFile(); });
    return true;
}

bool Loader::openOrMake() {
    SQLWrapper* file =
        SQLWrapper::openWithCreationQuery(path_, SQLMode::KeepDamagedFile | SQLMode::Keep8Statements, creationScript);
    if (!file) return false;
    use(file);
    logInfo("Loaded user database at path %S", path_);
    return true;
}

void Loader::use(SQLWrapper* file) {
    // What can't be changed at once, since others read or write the file, is left for the next time.
    file->executeQuery("PRAGMA busy_timeout = 100"_S);
    if (completeTable(file))  // others may have read the file before
        runAsync([] { NotificationCenter::notifyOnMainThread(notification::userWaypointsChanged); });
    if (!keepsIdentities(file)) inTransaction(file, [=] { return file->executeQuery(additions); });
    letRowsReplaceMovedOnes(file);
    const uint64_t identity = identityOfPresentFile();
    const bool isAnother = !database() || identity != fileIdentity_;
    if (isAnother && !file->hasFileFailed())
        inTransaction(file, [=] { return moveIdsOfUserRows(file); });  // later the host knows the rows by their ids
    file->executeQuery("PRAGMA busy_timeout = 5000"_S);
    fileIdentity_ = identity;
    if (!known_.get()) remember(file);  // before anybody asks: another program may hold it at any moment
    useFile(file);
}

uint64_t Loader::identityOfPresentFile() const {
    return platform::fileStatus(BaseFile::genericPathToOS(path_)->view()).identity;
}

bool Loader::followFile() {
    BaseAutoreleaseInstance pool;
    if (!BaseFile::fileExistsAtPath(path_)) return true;  // to open it would make an empty one
    if (isWaiting_ || isOutOfReach(path_)) {
        useKnownContent();
        return false;
    }
    if (!database()) return openOrMake();
    if (SQLWrapper* file = SQLWrapper::open(path_, SQLMode::Unshared | SQLMode::Keep8Statements)) use(file);
    rememberSoon();
    return true;
}

void Loader::avoidWaiting() {
    SQLWrapper* known = known_.get();
    if (known && database() != known && isOutOfReach(path_)) useKnownContent();
}

void Loader::useKnownContent() {
    if (SQLWrapper* known = known_.get()) useFile(known);
    tellAgainLater();
}

void Loader::tellAgainLater() {
    constexpr double pause = 2;  // seconds
    if (isWaiting_.exchange(true)) return;
    const auto tellOnceInReach = [this] {
        if (isOutOfReach(path_)) return;
        BaseTimer::cancelTimer(this, Telling);
        isWaiting_ = false;
        if (followFile()) NotificationCenter::notifyOnMainThread(notification::userWaypointsChanged);
    };
    BaseTimer::startTimer(pause, this, tellOnceInReach, Telling);
}

void Loader::rememberSoon() {
    constexpr double pause = 1;  // seconds: there may be many changes in a row
    const auto rememberPresent = [this] {
        BaseAutoreleaseInstance pool;
        remember(database());
    };
    BaseTimer::startTimer(pause, this, rememberPresent, Remembering, BaseTimer::OneShot);
}

void Loader::remember(SQLWrapper* file) {
    BaseAutoreleaseInstance pool;
    if (isOutOfReach(path_)) return rememberSoon();
    const auto lock = file->scopedLock();  // somebody may close it
    if (SQLWrapper* copy = file->connection() ? copyInMemory(file) : nullptr) known_.set(copy);
}

BaseString* Loader::columnList() {
    // Only some hosts mark the rows as the user's.
    return formatted(
        "id, waypoint_id, waypoint_name, waypoint_type, waypoint_longitude, waypoint_latitude, waypoint_elevation, "
        "main_runway_orientation, weight, ifnull(custom, 1) AS custom, user_tag, %d as wp_source",
        sourceNumber);
}

WaypointRecords* Loader::rowsOfField(BaseString* table, BaseString* identifier) {
    return select(formatted("SELECT * FROM %S WHERE waypoint_id=?;", table), identifier);
}

std::vector<int64_t> Loader::rowsIn(const SearchBox& box) {
    // Longitudes may be stored from 0 to 360 as well. Positions that are texts sort behind all numbers.
    return idsOf(
        select("SELECT id FROM waypoints WHERE (waypoint_latitude BETWEEN ?1 AND ?2 OR waypoint_latitude >= '') "
               "AND replace(waypoint_latitude, ',', '.') + 0 BETWEEN ?1 AND ?2 "
               "AND (replace(waypoint_longitude, ',', '.') + 0 BETWEEN ?3 AND ?4 "
               "OR replace(waypoint_longitude, ',', '.') - 360 BETWEEN ?3 AND ?4);"_S,
               box.south, box.north, box.west, box.east));
}

std::vector<int64_t> Loader::rowsNamed(BaseString* identifier) {
    return idsOf(select("SELECT id FROM waypoints WHERE waypoint_id=?;"_S, identifier));
}

BaseString* Loader::identityOf(int64_t id, BaseString* identifier) {
    return orEmpty(select("SELECT identity FROM waypoint_identities JOIN waypoints ON id=waypoint "
                          "WHERE id IN (?1, ?1+?2, ?1-?2) AND waypoint_id=?3 ORDER BY id LIMIT 1;"_S,
                          id, firstUserId, identifier)
                       ->lastObject())
        ->stringForKey("identity"_S);
}

BaseDictionary* Loader::recordOf(BaseString* identity) {
    BaseString* sql = formatted(
        "SELECT %S FROM waypoints WHERE id=(SELECT waypoint FROM waypoint_identities WHERE identity=?);", columnList());
    BaseDictionary* record = select(sql, identity)->lastObject();
    return record ? extraAttributes(record) : nullptr;
}

BaseString* Loader::customCategoryName(int32_t index) {
    SQLWrapper* file = database();
    if (!file || !file->hasColumn("waypoints_category"_S, "wpcat_name"_S)) return nullptr;
    return orEmpty(select("SELECT wpcat_name FROM waypoints_category WHERE wpcat_id=?;"_S, index)->lastObject())
        ->stringForKey("wpcat_name"_S);
}
