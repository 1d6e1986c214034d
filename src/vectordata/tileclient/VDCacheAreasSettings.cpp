/*
 * Keeps named areas, each a location with a radius, in a table in memory and in a file in the
 * documents directory. A change runs on the table at once, waits in unwrittenChanges_ and then
 * runs on the file through DiskWriter, in the same order; load turns the table into the dictionary
 * that readers get. Where the file can't be opened or written, timers try again, and its content
 * is read back when the two may differ. The table's lock guards the queue and this exchange. Saved
 * or renamed routes renew their areas.
 */
#include "vectordata/tileclient/VDCacheAreasSettings.h"

#include <cmath>

#include "aeronautics/routes/RouteOutline.h"
#include "aeronautics/routes/routeNotifications.h"
#include "core/formats/BaseMD5.h"
#include "core/io/BaseFile.h"
#include "core/io/DiskWriter.h"
#include "core/io/StoragePaths.h"
#include "core/logging/log.h"
#include "core/notifications/NotificationCenter.h"
#include "core/objects/SharedInstanceHolder.h"
#include "core/remote/RemoteClass.h"
#include "core/sql/SQLCursor.h"
#include "core/sql/inTransaction.h"
#include "core/sql/isOutOfReach.h"
#include "core/text/numberText.h"
#include "core/threads/BaseEventLoop.h"
#include "core/threads/BaseTimer.h"
#include "core/threads/logExceptions.h"
#include "core/values/BaseBuffer.h"
#include "core/values/UnitText.h"
#include "core/values/unitKind.h"
#include "geography/geodesy/GeoCalculus.h"

namespace {

// Name and timestamp are both unique. A route's area is found again by its timestamp, so storing
// it under a new name replaces the row with the old one.
constexpr BaseString* schema =
    R"(CREATE TABLE "areas"("name" TEXT PRIMARY KEY, "location" TEXT, "type" INTEGER, "radius" REAL_m, "timestamp" REAL_s) WITHOUT ROWID;
CREATE UNIQUE INDEX areaTimestamps ON areas(timestamp);)"_S;

enum Timer : uint8_t { openingTimer, writingTimer };

/// In one step this removes both the row of that name and the row of that timestamp.
constexpr BaseString* insertion = R"(INSERT OR REPLACE INTO "areas" VALUES(?,?,?,?,?))"_S;

bool hasReadableAreas(SQLWrapper* database) {
    BaseArray* rows = nullptr;
    return database->hasColumn("areas"_S, "timestamp"_S) && database->executeQuery("SELECT * FROM `areas`"_S, &rows);
}

BaseString* filePath() {
    return StoragePaths::documentsDirectory()->stringByAppendingPathComponent("user_cached_areas.db"_S);
}

SQLWrapper* openDatabase() {
    DiskWriter::finish();
    return SQLWrapper::openWithCreationQuery(filePath(), SQLMode::KeepDamagedFile, schema, hasReadableAreas);
}

/// Null where a point has no position.
BaseString* locationOf(std::span<const CartesianGeoPointT<double>> points) {
    std::string ids;
    for (const auto& point : points) {
        const uint64_t id = point.toCubic(anyFace).mortonID();
        if (id == CubicGeoPointT<double>::invalidMortonID) return nullptr;
        ids += (ids.empty() ? "" : ",") + std::to_string(id);
    }
    return str(ids);
}

UnitVectorPolygon* pointsOfLocation(BaseString* location) {
    auto* points = make<UnitVectorPolygon>();
    for (BaseString* part : *location->componentsSeparatedByString(","_S)) {
        // A part that is no number becomes -1, as unsigned 18446744073709551615, which the check
        // below leaves out along with the invalid number itself.
        const auto id = static_cast<uint64_t>(BaseString::longLongValue(part, -1));
        if (id < CubicGeoPointT<double>::invalidMortonID)
            points->appendPoint(CubicGeoPointT<double>::fromMortonID(id).toCartesian());
    }
    return points;
}

/// The column turns text that reads as a number into one, and "007" would be the same area as "7". Bytes stay.
BaseObject* timestampOfWaypoint(BaseString* name) {
    const std::string_view text = name->trim()->view();
    // Waypoints have no time, so the name fills that column and keeps it unique. Only a name that
    // is a number from end to end needs bytes: in "12A" the scan ends after 2 of 3 characters, so
    // it stays text.
    const auto number = numberText::scanDouble(text);
    if (number && number->length == text.size()) return BaseBuffer::bufferWithBytes(name->utf8(), name->length());
    return name;
}

bool isOfRoute(BaseDictionary* area, double timestamp) {
    auto* known = area->objectForKey<BaseNumber>("timestamp"_S);
    // A waypoint has text or bytes there and so doesn't match. Neither does NaN, which equals
    // nothing.
    return known && known->doubleValue() == timestamp;
}

/// The name may go on with the ends of the route, in parentheses.
bool isCalledAfter(BaseDictionary* area, BaseString* route) {
    const std::string_view name = area->stringForKey("name"_S, ""_S)->view(), routeName = orEmpty(route)->view();
    // From "Trip (A - B)" this compares "Trip". The last parenthesis counts, so "Trip (2) (A - B)"
    // gives "Trip (2)"; without one the cut leaves the whole name.
    return name == routeName || name.substr(0, name.rfind(" (")) == routeName;
}

const RemoteClass<VDCacheAreasSettings> remote{
    {"static VDCacheAreasSettings* shared()", &VDCacheAreasSettings::shared, describe::ByReference},
    {"void addOrUpdateWaypointNeighborhood(BaseString* waypointName, CartesianGeoPoint location, Distance radius)",
     [](VDCacheAreasSettings* settings, BaseString* name, BaseDictionary* location, double radius) {
         settings->addOrUpdateWaypointNeighborhood(name, CartesianGeoPointT<double>::fromDictionary(orEmpty(location)),
                                                   radius);
     }},
    {"void addOrUpdateRouteNeighborhood(Time timestamp, BaseString* routeName, BaseCartesianPolygon* routePoly, "
     "Distance radius)",
     &VDCacheAreasSettings::addOrUpdateRouteNeighborhood},
    {"void removeNeighborhood(BaseString* areaName)", &VDCacheAreasSettings::removeNeighborhood},
    {"BaseStringArray* getNeighborhoodNameList()", &VDCacheAreasSettings::getNeighborhoodNameList},
    {"BaseDictionary* getAllAreas()", &VDCacheAreasSettings::getAllAreas},
};

}  // namespace

VDCacheAreasSettings* VDCacheAreasSettings::shared() { return sharedInstance<VDCacheAreasSettings>(); }

void VDCacheAreasSettings::saveForTheNextStart() {
    auto* shared = static_cast<VDCacheAreasSettings*>(sharedInstanceHolder<VDCacheAreasSettings>().existingInstance());
    if (shared) shared->writeChangesSoon();
}

VDCacheAreasSettings::VDCacheAreasSettings()
    : table_(SQLWrapper::openWithCreationQuery(":memory:"_S, SQLMode::ReadWrite, schema)),
      areas_(make<BaseDictionary>()) {
    for (BaseString* name : {notification::routeRenamed, notification::routeSaved})
        NotificationCenter::subscribe(this, name, &VDCacheAreasSettings::followRoute);
    if (openFile()) return;
    // Runs every 15 seconds until the file can be opened, and then tells the listeners, for whom
    // the areas from the file are new.
    const auto tryAgain = [this] {
        if (!openFile()) return;
        BaseTimer::cancelTimer(this, openingTimer);
        announceChange(nullptr);
    };
    constexpr double pauseBetweenOpenings = 15;  // seconds
    BaseTimer::startTimer(pauseBetweenOpenings, this, tryAgain, openingTimer);
}

VDCacheAreasSettings::~VDCacheAreasSettings() = default;

/// Another program may hold the file for some seconds, and the areas in it must not count as given up for long.
bool VDCacheAreasSettings::openFile() {
    if (file_.get()) return true;
    BaseAutoreleaseInstance pool;
    isHeld_ = BaseFile::fileExistsAtPath(filePath()) && isOutOfReach(filePath());
    const Retained<SQLWrapper> opened = isHeld_ ? nullptr : openDatabase();
    const auto lock = table_->scopedLock();
    if (opened && !file_.get()) {
        file_.set(opened);
        // Reading the file replaces all that the table holds, so the changes made while the file
        // was out of reach are run on the table again before load, and written to the file
        // afterwards.
        isAheadOfFile_ = !readFile();
        if (isAheadOfFile_) tryAgainLater();
        for (const Statement& change : unwrittenChanges_) change(table_);
        load();
        if (!unwrittenChanges_.empty()) writeChangesSoon();
    }
    return file_.get() != nullptr;
}

void VDCacheAreasSettings::addOrUpdateWaypointNeighborhood(BaseString* waypointName,
                                                           const CartesianGeoPointT<double>& location, double radius) {
    BaseAutoreleaseInstance pool;
    BaseString* id = locationOf({&location, 1});
    if (!waypointName || !id || !std::isfinite(radius)) return;
    store(waypointName, id, kAreaTypeWaypoint, radius, timestampOfWaypoint(waypointName));
    logInfo("UserCachedArea %1@", Dict("Radius"_S, formatDoubleWithUnits(nullptr, radius, unitKind::Distance)));
}

void VDCacheAreasSettings::addOrUpdateRouteNeighborhood(double timestamp, BaseString* routeName,
                                                        UnitVectorPolygon* route, double radius) {
    BaseAutoreleaseInstance pool;
    BaseString* ids = route ? locationOf(route->points()) : ""_S;
    // NaN or infinity in either number makes the sum not finite, so one test covers both. A null
    // route is stored with a location that has no points.
    if (routeName && ids && std::isfinite(timestamp + radius))
        store(routeName, ids, kAreaTypeRoute, radius, boxed(timestamp));
}

void VDCacheAreasSettings::removeNeighborhood(BaseString* areaName) {
    change(areaName, [name = Retained(areaName)](SQLWrapper* database) {
        return database->executeQuery("DELETE FROM `areas` WHERE `name`=?"_S, name.get());
    });
}

void VDCacheAreasSettings::store(BaseString* name, BaseString* location, AreaType type, double radius,
                                 BaseObject* timestamp) {
    // The values are retained because the statement runs again later, on the file or on a table
    // read anew. For that reason it must give the same result when repeated.
    change(name, [=, name = Retained(name), location = Retained(location),
                  timestamp = Retained(timestamp)](SQLWrapper* database) {
        return database->executeQuery(insertion, name.get(), location.get(), type, radius, timestamp.get());
    });
}

void VDCacheAreasSettings::change(BaseString* name, const Statement& statement) {
    BaseAutoreleaseInstance pool;
    // A change is accepted while another program holds the file, since it can be written later. If
    // the file can't be opened for another reason, the table stays as it is.
    if (openFile() || isHeld_) {
        const auto lock = table_->scopedLock();  // so that the file gets all changes in the same order
        BaseDictionary* before = getAllAreas();
        statement(table_);
        load();
        // With the file open, a change that alters nothing need not be written. Without it the
        // change is queued in any case, because the table doesn't show what the file holds: a name
        // to be removed may be only there.
        if (!file_.get() || !objectsAreEqual(before, getAllAreas())) {
            unwrittenChanges_.push_back(statement);
            writeChangesSoon();
        }
    }
    announceChange(name);
}

std::optional<VDCacheAreasSettings::Statement> VDCacheAreasSettings::nextChange() {
    const auto lock = table_->scopedLock();
    // Hands out a copy and leaves the change in the queue, so that it can run on the file without
    // the lock and isn't lost if that fails.
    return unwrittenChanges_.empty() ? std::nullopt : std::optional(unwrittenChanges_.front());
}

void VDCacheAreasSettings::writeChanges() {
    if (!openFile()) return;
    SQLWrapper* file = file_.get();
    while (const std::optional<Statement> change = nextChange()) {
        bool isWritten = false;
        runLoggingExceptions("Saving an area", [&] { isWritten = file->canBeWritten() && (*change)(file); });
        // If the file can't be read either, the change stays first in the queue for the next
        // attempt. If only this change failed, it is given up below, and reading the file again
        // takes it out of the table.
        if (!isWritten && !hasReadableAreas(file)) return tryAgainLater();
        const auto lock = table_->scopedLock();
        unwrittenChanges_.pop_front();
        if (!isWritten) isAheadOfFile_ = true;
    }
    if (!isAheadOfFile_) return;
    if (!hasReadableAreas(file)) return tryAgainLater();  // before the lock, for which the host's thread may wait
    {
        const auto lock = table_->scopedLock();
        // Changes came in meanwhile, which reading the file would wipe from the table. Each has
        // asked for another round of writing, and isAheadOfFile_ stays set for it.
        if (!unwrittenChanges_.empty()) return;
        isAheadOfFile_ = !readFile();
    }
    announceChange(nullptr);
}

void VDCacheAreasSettings::writeChangesSoon() {
    DiskWriter::write([self = Retained(this)] { self->writeChanges(); });
}

void VDCacheAreasSettings::tryAgainLater() {
    constexpr double pause = 5;  // seconds
    BaseTimer::startTimer(
        pause, this, [this] { writeChangesSoon(); }, writingTimer, BaseTimer::OneShot);
}

void VDCacheAreasSettings::announceChange(BaseString* name) {
    NotificationCenter::notify(notification::userAreasChanged, Dict("area"_S, name), this);
}

bool VDCacheAreasSettings::readFile() {
    BaseAutoreleaseInstance pool;
    const bool isRead = inTransaction(table_, [this] {
        table_->executeQuery("DELETE FROM areas"_S);
        BaseString *name = nullptr, *location = nullptr;
        int32_t type = 0;
        double radius = 0;
        BaseObject* timestamp = nullptr;
        SQLCursor area(file_.get(), "SELECT name,location,type,radius,timestamp FROM areas"_S, &name, &location, &type,
                       &radius, &timestamp);
        for (; area.hasRow; ++area) table_->executeQuery(insertion, name, location, type, radius, timestamp);
        // False if the cursor stopped before the last row, so that a partial copy isn't taken for
        // the file's content.
        return area.isAtEnd;
    });
    load();
    return isRead;
}

void VDCacheAreasSettings::load() {
    BaseAutoreleaseInstance pool;
    BaseArray* rows = nullptr;
    if (!table_->executeQuery("SELECT * FROM `areas`"_S, &rows)) return;
    // Filled before it is set, so that readers don't see half of the areas; those who have the
    // former one keep it unchanged.
    auto* areas = make<BaseDictionary>();
    for (auto* row : ItemsOf<BaseDictionary>(rows)) {
        using namespace describe;
        row->setObjectForKey(BaseMD5::md5HexOfObject(row, JSON | Compact | SortKeys), "md5"_S);
        areas->setObjectForKey(row, row->stringForKey("name"_S, ""_S));
    }
    areas_.set(areas);
}

void VDCacheAreasSettings::followRoute(NotificationMessage& message) {
    auto* route = dynamic_cast<RouteOutline*>(message.data->objectForKey("route"_S));
    if (!route) return;
    const double timestamp = BaseString::doubleValue(route->getOriginalTimestamp(), std::nan(""));
    for (auto* area : ItemsOf<BaseDictionary>(getAllAreas()->allValues())) {
        if (!isOfRoute(area, timestamp)) continue;
        // Timestamps are unique, so the first match settles it. With the name unchanged the area
        // just takes the route's present points.
        if (isCalledAfter(area, route->getName())) return coverRoute(route, timestamp);
        // The route has a new name, or is a copy of the one that the area is for.
        const Retained owner(message.data.get());  // of the route
        const auto cover = [=, self = Retained(this), area = Retained(area)] {
            const bool isStillThere = owner && self->getAllAreas()->containsKey(area->stringForKey("name"_S));
            if (isStillThere) self->coverRoute(route, timestamp);
        };
        // If a copy still has the area's name, the area is that copy's and is left alone.
        // Otherwise the route was renamed, and coverRoute replaces the row by its timestamp.
        return DiskWriter::write([=, area = Retained(area)] {
            BaseAutoreleaseInstance pool;
            for (BaseString* copy : *route->namesOfCopies())
                if (isCalledAfter(area, copy)) return;
            BaseEventLoop::sharedInstance()->runOnMainThread(cover);
        });
    }
}

void VDCacheAreasSettings::coverRoute(RouteOutline* route, double timestamp) {
    BaseString* base = formatted("%s (%s)", orEmpty(route->getName()), orEmpty(route->getDescription(true)));
    BaseString* name = base;
    const auto isTaken = [&] {
        auto* area = getAllAreas()->objectForKey<BaseDictionary>(name);
        return area && !isOfRoute(area, timestamp);
    };
    // With "Trip (A - B)" taken by another area, this tries "Trip (A - B) 2", then 3. The route's
    // own area doesn't count as taken, since storing replaces it.
    for (int number = 2; isTaken(); ++number) name = formatted("%S %d", base, number);
    addOrUpdateRouteNeighborhood(timestamp, name, unitVectorsOf(route->getWaypointsPolygon()), routeHalfWidth);
}

AreaShape* VDCacheAreasSettings::polygonsOfArea(BaseDictionary* area) {
    constexpr double tolerance = 10;  // metres
    BaseAutoreleaseInstance pool;
    UnitVectorPolygon* points = pointsOfLocation(area->stringForKey("location"_S, ""_S));
    const double radius = area->doubleForKey("radius"_S);
    // Written this way, the test also catches NaN. keep carries the result out of the pool, which
    // ends with this method.
    if (points->pointCount() == 0 || !(radius > 0)) return pool.keep(make<AreaShape>());
    if (area->intForKey("type"_S) == kAreaTypeRoute) return pool.keep(corridorAlong(points, radius));
    return pool.keep(GeoCalculus::circleAround(points->pointAt(0), radius, tolerance));
}
