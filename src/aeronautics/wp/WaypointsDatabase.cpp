/*
 * Merges the waypoints of several files into one set of answers. Each query turns its flags into a
 * set of types, takes a snapshot of the loaders from loadersOf(), asks them one after the other
 * without holding a lock, and filters or sorts what they return. Opening files has locks of its
 * own, while mutex_ guards just the current loaders and the filters, so queries can go on during a
 * reload. The filters mirror the settings, and a stored change of them is announced once.
 */
#include "aeronautics/wp/WaypointsDatabase.h"

#include <algorithm>

#include "aeronautics/aeronauticSettings.h"
#include "aeronautics/wp/WaypointsLoaderUserDatabase.h"
#include "aeronautics/wp/WaypointsLoaderVector.h"
#include "aeronautics/wp/waypointNotifications.h"
#include "core/io/CloudFoldersManager.h"
#include "core/io/dataFolders.h"
#include "core/logging/log.h"
#include "core/notifications/NotificationCenter.h"
#include "core/objects/SharedInstanceHolder.h"
#include "core/values/Units.h"
#include "geography/geodesy/GeoCalculus.h"
#include "geography/waypointKeys.h"
#include "vectorengine/data/VEDataKind.h"

namespace {

ConfigurationManager* settings() { return ConfigurationManager::sharedInstance(); }

/// Null, with a warning, for a file that can't be used.
WaypointsLoaderAbstract* openLoader(BaseString* path, VEDataKind kind) {
    WaypointsLoaderAbstract* loader = nullptr;
    // A path that ends in .vtdb doesn't end in .db, so at most one of the two tests holds.
    if (path->hasSuffix(".db"_S)) loader = make<WaypointsLoaderLegacy>();
    if (path->hasSuffix(".vtdb"_S)) loader = make<WaypointsLoaderVector>();
    if (!loader) {
        logWarning("Unsupported database format at path %S. Will be ignored", path);
        return nullptr;
    }
    if (!loader->open(path)) {
        logWarning("An error occured while loading database at path %S. Will be ignored", path);
        return nullptr;
    }
    // The kind makes no difference but to this log line.
    if (kind == VEDataKind::kBuiltinWaypoint)
        logInfo("Loaded built-in database at path %S", path);
    else
        logInfo("Loaded cloud database at path %S", path);
    return loader;
}

/// Metres.
double minimumRunwayLength(int32_t filter) {
    // The index is the filter's number: 3 stands for 2000 ft, which is 609.6 m. A number out of
    // range sets no minimum.
    constexpr double feet[] = {0, 1000, 1500, 2000, 2500, 3000, 4000, 5000, 7000, 10000};
    return filter >= 0 && filter < std::ssize(feet) ? feet[filter] * metresPerFoot : 0;
}

}  // namespace

WaypointsDatabase* WaypointsDatabase::shared() { return sharedInstance<WaypointsDatabase>(); }

WaypointsDatabase::WaypointsDatabase() : WaypointsDatabase(CloudFoldersManager::sharedManager()) {}

WaypointsDatabase::WaypointsDatabase(CloudFoldersManager* folders) : folders_(folders) {
    openSources();
    userLoader();  // makes the user's file, which the map's loaders look for
    // Comes after the first load, which therefore announces nothing.
    NotificationCenter::subscribe(this, notification::cloudFoldersChanged,
                                  [this](NotificationMessage&) { reloadSources(); });
    followFilterSettings();
    registerPayloadGetter(this);
}

// Defined here because the header only declares the class of the user's loader, and releasing it
// needs the whole type.
WaypointsDatabase::~WaypointsDatabase() = default;

// Sources

void WaypointsDatabase::reloadSources() {
    // The new loaders are in place and the locks released before subscribers hear of it, so a
    // query from a subscriber finds the new files.
    openSources();
    announceChange();
}

void WaypointsDatabase::announceChange() { NotificationCenter::notify(notification::waypointsChanged, nullptr, this); }

void WaypointsDatabase::openSources() {
    BaseAutoreleaseInstance pool;
    // Held for the whole reload. The files are opened into local variables, and mutex_ is taken
    // only for the exchange at the end, so that queries needn't wait for the disk.
    const std::lock_guard onlyOne(opening_);
    Retained<WaypointsLoaderAbstract> builtIn;
    Loaders cloud;
    BaseArray* localFiles = orEmpty(waypointDatabaseFiles());
    for (BaseString* path :
         ItemsOf<BaseString>(folders_->localFilesOfKind("waypoints"_S, "__Current_Group__"_S, true))) {
        const bool isLocal = localFiles->containsObject(path);
        // Of the files that waypointDatabaseFiles() lists, those in the .db format are passed
        // over, and one whose path ends in waypoints.vtdb becomes the built-in source. A file of
        // that name that isn't listed counts as a cloud file like the rest.
        if (isLocal && path->hasSuffix(".db"_S)) continue;
        if (isLocal && path->hasSuffix("waypoints.vtdb"_S))
            builtIn = openLoader(path, VEDataKind::kBuiltinWaypoint);
        else if (auto* loader = openLoader(path, VEDataKind::kCloudWaypoint))
            cloud.emplace_back(loader);
    }
    // The copy in the resources stands in when no built-in file could be opened. Once open it is
    // kept for later reloads; after a failure the next reload tries again.
    if (!builtIn && !embedded_)
        embedded_ =
            openLoader(orEmpty(StoragePaths::filePathFromResources("waypoints.vtdb"_S)), VEDataKind::kBuiltinWaypoint);

    const std::lock_guard lock(mutex_);
    builtIn_ = builtIn ? builtIn : embedded_;
    // Queries that are under way hold references of their own to the old loaders and finish with
    // them.
    cloud_ = std::move(cloud);
}

Retained<WaypointsLoaderUserDatabase> WaypointsDatabase::userLoader() {
    const std::lock_guard onlyOne(openingUser_);
    if (!user_) user_ = WaypointsLoaderUserDatabase::openUserDatabase();
    return user_;
}

WaypointsDatabase::Loaders WaypointsDatabase::loadersOf(uint32_t sources) {
    Retained<WaypointsLoaderUserDatabase> user;
    // Done before mutex_ is taken, since this may open a file, and other queries would have to
    // wait for it.
    if (sources & User) user = userLoader();
    const std::lock_guard lock(mutex_);
    // The order is built-in, cloud, user. It decides which source wins wherever the first answer
    // is taken, and the order of search results.
    Loaders loaders;
    if (sources & BuiltIn && builtIn_) loaders.push_back(builtIn_);
    if (sources & Cloud) loaders.insert(loaders.end(), cloud_.begin(), cloud_.end());
    if (user) loaders.emplace_back(user);
    return loaders;
}

// Queries

WaypointRecords* WaypointsDatabase::getWaypointsAround(const BaseGeoPoint& location, double radius, uint32_t sources,
                                                       uint32_t typeFilter, BaseArray* typeList) {
    const WaypointTypes types = wantedTypes(typeFilter, typeList);
    auto* records = make<WaypointRecords>();
    // Records are put together as they come: a place that two sources know appears twice.
    for (const auto& loader : loadersOf(sources))
        records->addObjectsFromArray(loader->waypointsAround(location, radius, types));
    if (typeFilter & ByRunways) applyRunwayFilter(records);
    const auto distanceOf = [](BaseObject* record) {
        return static_cast<BaseDictionary*>(record)->doubleForKey("current_distance"_S);
    };
    // Each loader contributes its records in one block, so only a sort over all of them brings the
    // nearest to the front. It relies on the distance that the loaders write into each record.
    records->sortUsingComparator([&](BaseObject* a, BaseObject* b) { return distanceOf(a) < distanceOf(b); });
    return records;
}

WaypointRecords* WaypointsDatabase::search(BaseString* text, uint32_t searchFlags, uint32_t sources,
                                           BaseString* country, uint32_t typeFilter, BaseArray* typeList) {
    const WaypointTypes types = wantedTypes(typeFilter, typeList);
    auto* records = make<WaypointRecords>();
    // The results stay in the order of the sources and aren't ranked here.
    for (const auto& loader : loadersOf(sources))
        records->addObjectsFromArray(loader->searchText(text, searchFlags, country, types));
    if (typeFilter & ByRunways) applyRunwayFilter(records);
    return records;
}

BaseDictionary* WaypointsDatabase::findWaypointNear(BaseString* identifier, const BaseGeoPoint& location,
                                                    double radius) {
    BaseAutoreleaseInstance pool;
    BaseDictionary* nearest = nullptr;
    Retained<WaypointsLoaderAbstract> itsSource;
    for (const auto& loader : loadersOf(AllSources)) {
        // By place, since thousands of small fields have no identifier.
        for (BaseDictionary* record : *loader->waypointsAround(location, radius, {})) {
            if (!record->stringForKey(waypointKey::identifier, ""_S)->isEqual(identifier)) continue;
            const double distance = record->doubleForKey("current_distance"_S);
            // The radius shrinks with each hit. After one at 1200 m, only nearer records count,
            // and the next loader is asked for 1200 m instead of the original radius. At equal
            // distances the earlier source wins.
            if (!(distance < radius)) continue;
            nearest = record;
            itsSource = loader;
            radius = distance;
        }
    }
    // The source that found the record completes it, then the details are added. The pool would
    // release the result on return if it weren't kept.
    return nearest ? pool.keep(addDetails(itsSource->extraAttributes(nearest))) : nullptr;
}

BaseDictionary* WaypointsDatabase::addDetails(BaseDictionary* record, uint32_t sources) {
    // The caller's record stays as it is. Null is treated like an empty record, so the result is
    // never null.
    auto* detailed = static_cast<BaseDictionary*>(orEmpty(record)->copy(ShareValues));
    Loaders loaders = loadersOf(sources);
    // The record's own source moves to the front, and the others keep their order behind it.
    std::ranges::stable_partition(loaders, [=](const auto& loader) { return loader->isSourceOf(detailed); });
    for (const auto& loader : loaders) {
        BaseDictionary* details = loader->details(detailed);
        detailed->addEntriesFromDictionary(details);
        // Details come from one source alone; those of several are never mixed. An empty answer
        // passes the question on to the next loader.
        if (details->count() > 0) break;
    }
    return detailed;
}

BaseString* WaypointsDatabase::identityOfUserWaypoint(int64_t id, BaseString* identifier) {
    const Retained<WaypointsLoaderUserDatabase> user = userLoader();
    return user ? user->identityOf(id, identifier) : nullptr;
}

bool WaypointsDatabase::followUserFile() {
    const Retained<WaypointsLoaderUserDatabase> user = userLoader();
    // Without an open user's file there is nothing to follow, and the answer is true.
    return !user || user->followFile();
}

BaseDictionary* WaypointsDatabase::findUserWaypoint(BaseString* identity) {
    const Retained<WaypointsLoaderUserDatabase> user = userLoader();
    BaseDictionary* record = user ? user->recordOf(identity) : nullptr;
    // Null has to be caught here, because addDetails() would make a record of it and a deleted
    // waypoint would seem to exist.
    return record ? addDetails(record) : nullptr;
}

BaseString* WaypointsDatabase::customCategoryName(int32_t index) {
    const Retained<WaypointsLoaderUserDatabase> user = userLoader();
    return user ? user->customCategoryName(index) : nullptr;
}

BaseDictionary* WaypointsDatabase::payloadForFeature(uint8_t loaderType, uint64_t mortonId) {
    // The first loader with a payload answers; the others return null for features that aren't
    // theirs.
    for (const auto& loader : loadersOf(AllSources))
        if (BaseDictionary* payload = loader->payloadForFeature(loaderType, mortonId)) return payload;
    return nullptr;
}

// Filters

void WaypointsDatabase::followFilterSettings() {
    // Reads the setting once at the start and again whenever it changes. Only a value that differs
    // from the current filter is announced.
    const auto follow = [this](BaseString* key, auto read) {
        changeFilters(read);
        settings()->addObserver(this, key, [this, read](ConfigurationMessage&) {
            if (changeFilters(read)) announceChange();
        });
    };
    follow(setting::shownWaypointTypes, [](Filters& filters) {
        filters.mask = static_cast<uint32_t>(settings()->getIntegerValue(setting::shownWaypointTypes));
    });
    follow(setting::shortestRunway,
           [](Filters& filters) { filters.runways = settings()->getIntValue(setting::shortestRunway); });
    follow(setting::onlyPavedRunways,
           [](Filters& filters) { filters.pavedOnly = settings()->getBoolValue(setting::onlyPavedRunways); });
}

template <class Change>
bool WaypointsDatabase::changeFilters(Change change) {
    // The change runs under mutex_, so it must not call filters() or anything else that locks it:
    // the mutex isn't recursive and the thread would wait for itself.
    const std::lock_guard lock(mutex_);
    const Filters before = filters_;
    change(filters_);
    return filters_ != before;
}

WaypointsDatabase::Filters WaypointsDatabase::filters() {
    const std::lock_guard lock(mutex_);
    return filters_;
}

void WaypointsDatabase::setFilteredMask(uint32_t mask, bool store) {
    // The filter changes before the setting is stored. The observer of the setting then finds no
    // difference and stays silent, which leaves one announcement. Without storing, the change is
    // neither written nor announced.
    const bool isChanged = changeFilters([=](Filters& filters) { filters.mask = mask; });
    if (!isChanged || !store) return;
    settings()->setValue(setting::shownWaypointTypes, mask);
    announceChange();
}

void WaypointsDatabase::setRunwaysFilter(int32_t filter, bool pavedOnly, bool store) {
    // Both values change in one step, before either is stored, so that no query sees one without
    // the other and neither observer announces a change of its own.
    const bool isChanged = changeFilters([=](Filters& filters) {
        filters.runways = filter;
        filters.pavedOnly = pavedOnly;
    });
    if (!isChanged || !store) return;
    settings()->setValue(setting::shortestRunway, filter);
    settings()->setValue(setting::onlyPavedRunways, pavedOnly);
    announceChange();
}

WaypointTypes WaypointsDatabase::wantedTypes(uint32_t typeFilter, BaseArray* typeList) {
    using enum Waypoint_Type;
    WaypointTypes types;
    // Listed codes are taken as they are, also custom ones, which the loop below doesn't reach.
    if (typeFilter & ListedTypes)
        for (BaseObject* code : *orEmpty(typeList)) types.insert(Waypoint_Type{intValueOfObject(code)});
    const uint32_t mask = filters().mask;
    for (int32_t code = 0; code < static_cast<int32_t>(FirstCustom); ++code) {
        const Waypoint_Type type{code};
        // Bit n of the mask belongs to type code n: a mask of 5 selects the codes 0 and 2.
        const bool isFiltered = mask >> code & 1, isPlace = type == Mountain || type == Locality;
        // Collects the flags under which this type is wanted; one that the query has set is
        // enough. With PlacesAndFilteredLandingSites alone, a mountain is wanted whatever the mask
        // says, but a landing site only if its bit is set.
        const uint32_t itsFlags =
            (isFiltered ? FilteredTypes : 0u) | (isLandingSiteType(type) ? LandingSites : 0u) |
            (isPlace || (isFiltered && isLandingSiteType(type)) ? PlacesAndFilteredLandingSites : 0u) |
            (type <= SarIntermediate ? AeronauticalTypes : 0u);
        if (typeFilter & itsFlags) types.insert(type);
    }
    return types;
}

void WaypointsDatabase::applyRunwayFilter(WaypointRecords* records) {
    const Filters wanted = filters();
    const double minimumLength = minimumRunwayLength(wanted.runways);
    // Any runway would do, so the lookups are spared.
    if (minimumLength == 0 && !wanted.pavedOnly) return;
    const auto hasFittingRunway = [&](const Retained<WaypointsLoaderAbstract>& loader, BaseDictionary* airport) {
        for (auto* runway : ItemsOf<BaseDictionary>(loader->runways(airport))) {
            const int32_t surface = runway->intForKey(runwayKey::surface);
            const bool isPaved = surface == 1 || surface == 2;
            // One runway must meet both conditions: a long unpaved one and a short paved one don't
            // make up for each other. A runway of exactly the minimum length passes.
            if (runway->doubleForKey(runwayKey::lengthInFeet) * metresPerFoot >= minimumLength &&
                (isPaved || !wanted.pavedOnly))
                return true;
        }
        return false;
    };
    // Runways may come from any source, even if the query was limited to some.
    const Loaders loaders = loadersOf(AllSources);
    records->removeObjectsPassingTest([&](BaseObject* item) {
        BaseAutoreleaseInstance pool;
        auto* record = static_cast<BaseDictionary*>(item);
        // Only airports are tested; records of all other types stay.
        if (typeOfRecord(record) != Waypoint_Type::Airport) return false;
        // An airport without a positive orientation is dropped before any loader is asked.
        // Otherwise a fitting runway in one source is enough to keep it.
        return record->intForKey("main_runway_orientation"_S) <= 0 ||
               std::ranges::none_of(loaders, [&](const auto& loader) { return hasFittingRunway(loader, record); });
    });
}
