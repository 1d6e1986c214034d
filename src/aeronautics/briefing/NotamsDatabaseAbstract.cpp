#include "aeronautics/briefing/NotamsDatabaseAbstract.h"

#include <set>

#include "core/io/dataFolders.h"
#include "core/io/writableCachePath.h"
#include "core/notifications/NotificationCenter.h"
#include "core/sql/SQLWrapper.h"
#include "core/text/Format.h"

NotamsDatabaseAbstract::NotamsDatabaseAbstract(BaseString* name) : radiusKey_(formatted("%S_radius", name)) {}

NotamsDatabaseAbstract::~NotamsDatabaseAbstract() = default;

SQLWrapper* NotamsDatabaseAbstract::database() { return database_.get(); }

void NotamsDatabaseAbstract::show(SQLWrapper* database) { database_.set(database); }

void NotamsDatabaseAbstract::open(BaseString* folder) {
    show(openFile(folder));
    NotificationCenter::notifyOnMainThread(notification::airspaceStyleChanged, nullptr, this);
    NotificationCenter::notifyOnMainThread(notification::briefingNotamsChanged, nullptr, this);
}

SQLWrapper* NotamsDatabaseAbstract::openFile(BaseString* folder) const {
    constexpr double day = 86400;
    BaseString* path = writableCachePath(databasePath(folder ? folder : briefingsFolderPath()));
    SQLWrapper* opened =
        SQLWrapper::openWithCreationQuery(path, SQLMode::Replaceable | SQLMode::Keep8Statements, creationScript());
    if (opened) opened->executeQuery("DELETE FROM notams WHERE end_period < ?;"_S, BaseDate::currentTime() - day);
    return opened;
}

BaseDictionary* NotamsDatabaseAbstract::getNotamById(int64_t rowId) {
    BaseDictionary* row = nullptr;
    if (SQLWrapper* file = database()) file->executeQuery("SELECT * FROM notams WHERE id=?"_S, rowId, &row);
    return row;
}

BaseString* NotamsDatabaseAbstract::areaQuery() const {
    return "SELECT * FROM notams WHERE (?>begin_period AND ?<end_period) AND longitude BETWEEN ? AND ? AND latitude "
           "BETWEEN ? AND ? group by notam_id;"_S;
}

BaseArray* NotamsDatabaseAbstract::getNotamsInArea(const BaseGeoRect& area) {
    BaseDate *start = windowStart_.get(), *end = windowEnd_.get();
    if (!start || !end) {
        start = BaseDate::date();
        end = BaseDate::dateByAddingSeconds(start, lookAhead);
    }
    return rowsAtLongitudes(area, [&](SQLWrapper* file, double west, double east, BaseArray* rows) {
        file->executeQuery(areaQuery(), end->seconds(), start->seconds(), west, east, area.south, area.north, rows);
    });
}

BaseArray* NotamsDatabaseAbstract::rowsAtLongitudes(
    const BaseGeoRect& area, const std::function<void(SQLWrapper*, double, double, BaseArray*)>& query) {
    auto* rows = make<BaseArray>();
    SQLWrapper* file = database();
    if (!file) return rows;

    const auto lock = file->scopedLock();
    std::set<int64_t> taken;
    for (const double turn : {0, -360, 360}) {
        auto* found = make<BaseArray>();
        query(file, area.west + turn, area.east + turn, found);
        for (auto* row : ItemsOf<BaseDictionary>(found))
            if (taken.insert(row->longLongForKey("id"_S)).second) rows->addObject(row);
    }
    return rows;
}

void NotamsDatabaseAbstract::setTimeWindow(BaseDate* start, BaseDate* end) {
    windowStart_.set(start);
    windowEnd_.set(end);
}

BaseArray* NotamsDatabaseAbstract::activitiesWithTopsInArea(const BaseGeoRect&, double, double) { return nullptr; }

BaseString* NotamsDatabaseAbstract::iconNameForRow(BaseDictionary*) { return nullptr; }

bool NotamsDatabaseAbstract::isRadiusEnabled() const {
    return ConfigurationManager::sharedInstance()->getBoolValue(radiusKey_);
}

void NotamsDatabaseAbstract::setRadiusEnabled(bool isEnabled) {
    ConfigurationManager::sharedInstance()->setValue(radiusKey_, isEnabled);
}
