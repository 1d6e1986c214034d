/*
 * Turns the downloaded list of activities into rows of an SQL table and answers the map's queries
 * from them. At first the rows come from the file, if it opens. A list that differs from the
 * latest one is built as a fresh database in memory, shown instead, and then copied to the file. A
 * copy that fails is tried again at the next refresh. One mutex covers both the switch and the
 * storing, and row ids are carried over from the table shown before.
 */
#include "aeronautics/briefing/PrivateNotamsDatabase.h"

#include <map>

#include "aeronautics/aeronauticSettings.h"
#include "aeronautics/briefing/PrivateNotamsCache.h"
#include "core/logging/log.h"
#include "core/notifications/NotificationCenter.h"
#include "core/objects/Description.h"
#include "core/objects/SharedInstanceHolder.h"
#include "core/sql/SQLCursor.h"
#include "core/values/Units.h"
#include "geography/elevation/ElevationProfile.h"
#include "geography/elevation/ElevationSampler.h"
#include "geography/geodesy/GeoCalculus.h"

namespace {

// The position is the activity number that the service sends, and the name becomes part of an
// icon's file name. So the order must stay as it is.
constexpr const char* activityNames[] = {
    "Other",      "UAV",        "Aerobatic",         "AerialWork",    "Glider",    "ParachuteJumping",
    "FreeFlight", "AirBalloon", "RadiosondeBalloon", "ModelAircraft", "Fireworks", "Fire",
    "Smoke"};

BaseGeoPoint centreOf(BaseDictionary* activity) {
    return BaseGeoPoint::fromDictionaryKeys(activity, "longitude"_S, "latitude"_S);
}

// Three decimals of a degree are about 100 m: 48.12345 and 11.5 give "48.123x11.500". The text is
// stored with the row and later compared by RowIds, so another format would make known activities
// look moved.
BaseString* placeOf(BaseDictionary* activity) {
    const BaseGeoPoint centre = centreOf(activity);
    return formatted("%.3fx%.3f", centre.latitude, centre.longitude);
}

/// NaN where there is none, and for a text that can't be read.
double timeOf(BaseDictionary* activity, BaseString* key) {
    return BaseDate::secondsFromString(activity->stringForKey(key));
}

/// A day without a time counts until it is over.
double endOf(BaseDictionary* activity) {
    constexpr std::size_t lengthOfDay = 10;  // as "2031-03-12"
    constexpr double secondsPerDay = 86400;
    // The empty default lets trim() work where there is no end. The NaN from timeOf() then
    // survives the sum.
    BaseString* text = activity->stringForKey("end"_S, ""_S);
    return timeOf(activity, "end"_S) + (text->trim()->length() == lengthOfDay ? secondsPerDay : 0);
}

/// From an item of the service's list.
bool insertActivity(SQLWrapper* database, BaseDictionary* activity, int64_t rowId) {
    const auto [longitude, latitude] = centreOf(activity);
    // With 0.0 as the first argument, std::max turns a NaN into 0 as well as a negative radius.
    const double miles = std::max(0.0, activity->doubleForKey("radius"_S));
    // Half the sides of the box around the circle, in degrees. A radius of 6 NM is about 0.1
    // degrees of latitude; at 60 degrees north it takes 0.2 degrees of longitude, as the meridians
    // are half as far apart there.
    const double halfHeight = miles * metresPerNauticalMile / metresPerDegree;
    const double halfWidth = halfHeight / std::cos(latitude * degreesToRadians);
    const double begin = timeOf(activity, "start"_S), end = endOf(activity);
    // A NaN in one of the four makes the sum NaN, so a single test will do. The activity still
    // gets its row.
    if (std::isnan(begin + end + longitude + latitude))
        logWarning("The times or the place of an activity can't be read: %@", activity);

    // The values follow the order of the column list, so the two must change together. The radius
    // stays in nautical miles, the service's "aircraft_type" lands in activity_type, and
    // detailed_periods gets a list with one period, as [[begin,end]].
    return database->executeQuery(
        "INSERT INTO notams (id,isOwner,notam_id,activity_type,number_of_aircraft,location_unique_id,radius,"
        "max_elevation,elevation_mode,latitude,longitude,min_lon,max_lon,min_lat,max_lat,begin_period,end_period,"
        "modified,raw_notam,detailed_periods) VALUES (?,?,?,?,?,?,?,?,?,?,?,?,?,?,?,?,?,?,?,?);"_S,
        rowId, activity->boolForKey("owned"_S), activity->longLongForKey("notam_id"_S),
        activity->intForKey("aircraft_type"_S), activity->intForKey("number_of_aircraft"_S), placeOf(activity), miles,
        activity->doubleForKey("max_elevation"_S, NAN),
        activity->intForKey("max_elevation_type"_S) > 1 ? "AGL" : "AMSL", latitude, longitude, longitude - halfWidth,
        longitude + halfWidth, latitude - halfHeight, latitude + halfHeight, begin, end, timeOf(activity, "modified"_S),
        activity->stringForKey("message"_S, ""_S),
        BaseObject::toString(Array(Array(begin, end)), describe::JSON | describe::Compact));
}

/// The row ids by which the map knows its activities: a tap asks for one while the next list comes. So each activity
/// keeps its own, and none goes to another one. The service may list an identifier several times, for several places.
class RowIds {
public:
    RowIds(SQLWrapper* database, int64_t latest) : latest_(latest) {
        BaseString *identifier = nullptr, *place = nullptr;
        int64_t rowId = 0;
        for (SQLCursor row(database, "SELECT id, notam_id, location_unique_id FROM notams ORDER BY id"_S, &rowId,
                           &identifier, &place);
             row.hasRow; ++row) {
            // The column is TEXT, so the identifier is turned back into the number that take()
            // looks up.
            known_.emplace(BaseString::longLongValue(identifier), Known{orEmpty(place), rowId});
            // Ids read from a file may be higher than the counter, which starts at 0. New ones
            // must lie above both.
            latest_ = std::max(latest_, rowId);
        }
    }

    // Each known id is handed out once, as extract() removes its entry. Say rows 7 and 8 share an
    // identifier at places A and B. An item at B takes 8; a later one at C finds only 7 left and
    // takes it as moved; a third gets a new id.
    int64_t take(BaseDictionary* activity) {
        const auto [begin, end] = known_.equal_range(activity->longLongForKey("notam_id"_S));
        BaseString* place = placeOf(activity);
        auto known = std::find_if(begin, end, [=](const auto& entry) { return entry.second.place->isEqual(place); });
        if (known == end && std::distance(begin, end) == 1) known = begin;  // it was moved
        return known == end ? ++latest_ : known_.extract(known).mapped().rowId;
    }
    int64_t latest() const { return latest_; }

private:
    struct Known {
        Retained<BaseString> place;
        int64_t rowId;
    };
    std::multimap<int64_t, Known> known_;  ///< by the identifier
    int64_t latest_;
};

/// Infinite where the terrain is not known.
double highestGroundUnder(BaseDictionary* row) {
    constexpr double tolerance = 250;  // metres
    const double radius = PrivateNotamsDatabase::radiusOf(row);
    auto* circle = make<BasePolygonT<BaseGeoPoint>>();
    // The arc stops just short of a full turn, and closeRing() joins its ends.
    GeoCalculus::appendArcGeo(circle, BaseGeoPoint::fromDictionary(row), radius, radius, 0, 359.999, true, tolerance);
    circle->closeRing();
    const auto [lowest, highest] = ElevationSampler::sharedSampler()->elevationRangeInPolygon(circle);
    // An empty range, or one whose lowest value is the invalid mark, counts as unknown. Infinity
    // then makes the top too high rather than too low.
    return highest >= lowest && lowest > invalidElevation ? highest : INFINITY;
}

// A limit of 500 m above ground that rises to 300 m gives 500 + 304.8 + 300 = 1104.8 m. A missing
// limit counts as infinite.
double topOf(BaseDictionary* row) {
    constexpr double margin = 304.8;  // 1000 ft
    const bool isAboveGround = objectsAreEqual(row->objectForKey("elevation_mode"_S), "AGL"_S);
    return row->doubleForKey("max_elevation"_S, INFINITY) + margin + (isAboveGround ? highestGroundUnder(row) : 0);
}

}  // namespace

PrivateNotamsDatabase* PrivateNotamsDatabase::shared() { return sharedInstance<PrivateNotamsDatabase>(); }

PrivateNotamsDatabase::PrivateNotamsDatabase(BaseString* folder)
    : Object(setting::advisoriesOnMap), folder_(folder), cache_(make<PrivateNotamsCache>(this)) {
    setRadiusEnabled(true);
    open(folder);
    // The file's own connection is kept apart, because show() later puts a list in memory in its
    // place, and storeLatest() must still reach the file.
    file_ = database();
}

PrivateNotamsDatabase::~PrivateNotamsDatabase() = default;

BaseString* PrivateNotamsDatabase::databasePath(BaseString* folder) const {
    return folder->stringByAppendingPathComponent("AdvisoryActivityV2.sql"_S);
}

// databaseOf() builds its table in memory from this script too. SQLite gives any type name
// containing REAL the same affinity, so the unit behind it doesn't change how a number is stored.
// The activity number is kept as text, and activityOf() reads it back as a number.
BaseString* PrivateNotamsDatabase::creationScript() const {
    return R"(
        CREATE TABLE notams (
            id INTEGER PRIMARY KEY, isOwner INTEGER, notam_id TEXT, activity_type TEXT, number_of_aircraft INTEGER,
            location_unique_id TEXT, max_elevation REAL_m, elevation_mode TEXT, latitude REAL_deg, longitude REAL_deg,
            radius REAL_NM, min_lon REAL_deg, max_lon REAL_deg, min_lat REAL_deg, max_lat REAL_deg,
            begin_period REAL_s, end_period REAL_s, detailed_periods TEXT, raw_notam TEXT, modified TEXT);
        CREATE INDEX location_id_idx ON notams (location_unique_id);
        CREATE INDEX notam_id_idx ON notams (notam_id);
        CREATE INDEX lat_idx ON notams (latitude);
        CREATE INDEX lon_idx ON notams (longitude);
        CREATE INDEX min_lon_idx ON notams (min_lon);
        CREATE INDEX max_lon_idx ON notams (max_lon);
        CREATE INDEX min_lat_idx ON notams (min_lat);
        CREATE INDEX max_lat_idx ON notams (max_lat);
        CREATE INDEX begin_period_idx ON notams (begin_period);
        CREATE INDEX end_period_idx ON notams (end_period);)"_S;
}

// Tests the centre of an activity, not its box as activitiesWithTopsInArea() does. Grouping leaves
// one row for each identifier, even where several of its places lie in the area.
BaseString* PrivateNotamsDatabase::areaQuery() const {
    return "SELECT * FROM notams WHERE ((?>begin_period OR isOwner=1) AND ?<end_period) AND longitude BETWEEN ? AND ? "
           "AND latitude BETWEEN ? AND ? group by notam_id;"_S;
}

void PrivateNotamsDatabase::refreshIfDue() {
    constexpr BaseGeoPoint anywhere{0, 0};
    const std::lock_guard lock(refreshing_);
    if (!file_) {
        file_ = openFile(folder_);
        // A file that opens late is shown only while no list has arrived, since its rows would
        // replace newer ones.
        if (file_ && !latest_) {
            show(file_);
            NotificationCenter::notifyOnMainThread(notification::advisoriesChanged, nullptr, cache_);
        }
    }
    storeLatest();
    // Called with the lock held. The answer arrives on the cache's own thread, where
    // registerPrivateNotams() waits for the same lock; on this thread it would block for good, as
    // the mutex is not recursive.
    cache_->updateForPosition(anywhere, INFINITY);
}

void PrivateNotamsDatabase::registerPrivateNotams(AreaCache* cache) {
    BaseArray* activities = cache->cachedObjects();
    const std::lock_guard lock(refreshing_);
    if (!activities || objectsAreEqual(activities, latest_)) return;
    SQLWrapper* filled = databaseOf(activities);
    // The latest list stays as it was, so the same answer is tried again when it next comes.
    if (!filled) return;
    // Must come before storeLatest(), which copies whatever database() returns at that moment.
    show(filled);
    latest_ = activities;
    isStored_ = false;
    storeLatest();
}

// Reads the ids from the rows still shown, so it must run before show(), with the lock held.
// Returns null if the database in memory can't be created.
SQLWrapper* PrivateNotamsDatabase::databaseOf(BaseArray* activities) {
    RowIds rowIds(database(), latestRowId_);
    SQLWrapper* filled = SQLWrapper::openWithCreationQuery(":memory:"_S, SQLMode::Keep8Statements, creationScript());
    for (auto* activity : ItemsOf<BaseDictionary>(filled ? activities : nullptr)) {
        BaseAutoreleaseInstance pool;
        // The test for cancelled comes first, so that such an activity uses up no row id. A row
        // that fails is logged, and the others still go in.
        if (!activity->boolForKey("cancelled"_S) && !insertActivity(filled, activity, rowIds.take(activity)))
            logError("unable to insert notam %@\n", activity);
    }
    latestRowId_ = rowIds.latest();
    return filled;
}

// Needs the lock. Without a file, or after a failed copy, the flag stays false, and the next
// refreshIfDue() tries again.
void PrivateNotamsDatabase::storeLatest() {
    if (latest_ && !isStored_) isStored_ = file_ && file_->replaceContent(database());
}

BaseArray* PrivateNotamsDatabase::activitiesWithTopsInArea(const BaseGeoRect& area, double beginBefore,
                                                           double endAfter) {
    BaseArray* activities = rowsAtLongitudes(area, [&](SQLWrapper* file, double west, double east, BaseArray* rows) {
        // Two boxes overlap if each begins before the other ends, so a circle counts even if its
        // centre is outside the area. Activities with a radius of 999 NM or more are left out.
        // West and east come from rowsAtLongitudes(), not from the area.
        file->executeQuery(
            "SELECT id,radius,notam_id,isOwner,begin_period,end_period,latitude,longitude,max_elevation,elevation_mode,"
            "location_unique_id,min_lon,max_lon,min_lat,max_lat,activity_type,number_of_aircraft,raw_notam FROM notams "
            "WHERE radius<999 AND ((?>begin_period OR isOwner=1) AND ?<end_period) "
            "AND (min_lat<? AND ?<max_lat AND min_lon<? AND ?<max_lon);"_S,
            beginBefore, endAfter, area.north, area.south, east, west, rows);
    });
    // Worked out for each query, so a top above ground follows the terrain known at that time.
    for (auto* row : ItemsOf<BaseDictionary>(activities))
        row->setDoubleForKey(topOf(row), "maximum_altitude_amsl_with_margin"_S, unitKind::Distance);
    return activities;
}

BaseString* PrivateNotamsDatabase::iconNameForRow(BaseDictionary* row) {
    return formatted("kAdvisoryActivity%s@2x.png", activityNames[activityOf(row)]);
}

int32_t PrivateNotamsDatabase::activityOf(BaseDictionary* row) {
    const int32_t number = row->intForKey("activity_type"_S);
    return number >= 0 && number < std::ssize(activityNames) ? number : 0;
}

double PrivateNotamsDatabase::radiusOf(BaseDictionary* row) {
    return row->doubleForKey("radius"_S) * metresPerNauticalMile;
}
