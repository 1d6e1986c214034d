/*
 * Keeps the tiles of named areas in the cache: the view and the next one, the surroundings of the
 * aircraft, the route and the user's areas. Notifications lead to an updater for each kind, which
 * works out the tiles, begins a new task context and calls `update`. That lists the tiles in the
 * cache, queues a task for the missing ones and registers the status, which `close` later sets to
 * downloaded. `refresh`, `compareWithCache` and `hasStalled` serve to resume areas whose tiles or
 * downloads have been lost.
 */
#include "vectordata/tileclient/KeptAreas.h"

#include <cmath>

#include "aeronautics/routes/RouteOutline.h"
#include "aeronautics/routes/routeNotifications.h"
#include "aeronautics/vehicleKeys.h"
#include "communication/BaseConnectivityManager.h"
#include "core/formats/BaseMD5.h"
#include "core/io/LowDiskSpaceMonitor.h"
#include "core/notifications/NotificationCenter.h"
#include "core/text/Format.h"
#include "core/values/BaseDate.h"
#include "geography/geodesy/GeoCalculus.h"
#include "geography/tiles/coveringTiles.h"
#include "vectordata/finders/CubicTilesInViewFinder.h"
#include "vectordata/sources/VDDatabaseSourceAbstract.h"
#include "vectordata/tileclient/TileCache.h"
#include "vectordata/tileclient/VDCacheAreasSettings.h"
#include "vectordata/tileclient/areaShapes.h"

namespace {

// The leading # sets these apart from the user's areas: `updateUserAreas` doesn't remove them, and
// `hasDiskRoomFor` spares them the stricter test.
constexpr BaseString *viewArea = "#CurrentDisplay"_S, *nextViewArea = "#NextDisplay"_S,
                     *aircraftArea = "#UserLocation"_S;
constexpr double aircraftRadius = 100'000, aircraftTolerance = 100;  // metres
/// Seconds of looking around that share a row of the cache, and so leave it together.
constexpr double displaySlot = 600;

BaseConnectivityManager* network() { return BaseConnectivityManager::sharedManager(); }

BaseString* digestOfWaypoints(BasePolygonT<BaseGeoPoint>* waypoints) {
    // Takes the bytes of the coordinates, so the slightest move of a waypoint gives another
    // digest, while other changes to the route give none.
    return BaseMD5::md5HexOfBytes(waypoints->points().data(), waypoints->points().size_bytes());
}

}  // namespace

KeptAreas::KeptAreas(const Source& source, uint8_t kinds)
    : source_(source.object),
      layer_(source.layer),
      finder_(source.finder),
      cache_(source.cache),
      tasks_(source.tasks),
      kinds_(kinds) {}

KeptAreas::~KeptAreas() = default;

void KeptAreas::follow() {
    const auto on = [this](std::initializer_list<BaseString*> names, std::function<void()> handler) {
        NotificationCenter::subscribeLambdaToNames(
            source_, names, [handler = std::move(handler)](NotificationMessage&) { handler(); },
            NotifySubscriberThread);
    };
    if (kinds_ & View) on({notification::tilesInViewChanged, notification::metadataArrived}, [this] { updateView(); });
    if (!(kinds_ & AircraftRouteAndUser)) return;

    on({notification::routeTaken, notification::routeChanged, notification::routeCleared}, [this] { updateRoute(); });
    on({notification::userAreasChanged}, [this] { updateUserAreas(); });
    const auto followAircraft = [this](NotificationMessage& message) {
        const auto position =
            BaseGeoPoint::fromDictionaryKeys(message.data, vehicleKey::longitude, vehicleKey::latitude);
        // A message without a position leaves the last known one in force.
        if (!position.isValid()) return;
        aircraft_ = position;
        updateAircraft();
    };
    NotificationCenter::subscribeLambda(source_, notification::vehicleMoved, followAircraft, NotifySubscriberThread);
}

bool KeptAreas::hasDiskRoomFor(BaseString* area) {
    auto* disk = LowDiskSpaceMonitor::instance();
    // What the caches have yet to write will take room as well, so it's added to the reserve. The
    // user's areas must also pass the test for important data.
    const auto unsaved = static_cast<uint64_t>(TileCache::unsavedBytesOfAllCaches());
    return disk->availableNow() > LowDiskSpaceMonitor::reserve + unsaved &&
           (area->hasPrefix("#"_S) || !disk->isLowForImportantData());
}

// Any area

void KeptAreas::update(BaseString* name, BaseString* checksum, CompactNumberSet* tiles, bool isOnline,
                       Priority priority, const Context& context) {
    if (!cache_.tag()) return;  // the first metadata bring all areas here again
    // Macro tiles of the last edition may have successors elsewhere, which are still to come.
    CompactNumberSet* listed = tiles->copy();
    if (kinds_ & OutlivingEditions) {
        CompactNumberSet* former = cache_.lastTilesOfArea(name, orEmpty(checksum));
        // With tiles {3, 4}, former ones {1, 2, 3} and existing ones {2, 3}, only 1 is added, and
        // {1, 3, 4} is listed. Without a set of existing tiles, all former ones are added.
        // `fetchMissing` gets `tiles` alone, so the additions aren't asked for here.
        if (CompactNumberSet* existing = cache_.existingTiles()) former->subtract(*existing);
        listed->unite(*former);
    }
    CompactNumberSet* retained = cache_.extendArea(name, orEmpty(checksum), listed);
    const VDDownloadedStatus status = fetchMissing(name, tiles, isOnline, priority, context);
    if (registered.set(name, {status, context->seed, tiles, retained})) announceStatus(name);
}

VDDownloadedStatus KeptAreas::fetchMissing(BaseString* name, CompactNumberSet* tiles, bool isOnline, Priority priority,
                                           const Context& context) {
    // The order of these tests counts: a complete area is downloaded even when the disk is full or
    // the network away, and lack of room is told before lack of a connection.
    if (cache_.isOnDisk(*tiles)) return kVDDownloaded;
    if (!hasDiskRoomFor(name)) return kVDDownloadNoSpace;
    if (!isOnline) return kVDDownloadOffline;
    tasks_.add(ServerTask::Job::kGetTilesInfo, priority, Dict("tiles"_S, cache_.missing(*tiles), "area"_S, name),
               context);
    return kVDDownloading;
}

void KeptAreas::remove(BaseString* name) {
    // Comes before the check, so that even an area that isn't registered loses its former context.
    // Its seed goes too, so the same route or place is taken up anew when it returns.
    tasks_.newAreaContext(name);
    if (!registered.remove(name)) return;
    cache_.expireArea(name);
    announceStatus(name);
}

void KeptAreas::announceStatus(BaseString* area) {
    NotificationCenter::notify(notification::downloadStatusChanged, Dict("area"_S, area, "layer"_S, layer_), source_);
}

// Queues the task that ends in `close`, at most one for each context. Without a name there is no
// area to close.
void KeptAreas::queueClosing(BaseString* name, const Context& context) {
    const auto isClosing = [&](const ServerTask& task) {
        return task.job == ServerTask::Job::kSetStatus && task.owner.lock() == context;
    };
    if (name && !tasks_.contains(isClosing))
        tasks_.add(ServerTask::Job::kSetStatus, Priority::kSetIdleStatus,
                   Dict("area"_S, name, "status"_S, kVDDownloaded), context);
}

/// Runs when no download is due. That says nothing of those that failed or wait for a retry: the cache decides.
TaskResult KeptAreas::close(ServerTask& task) {
    BaseString* name = task.arguments->stringForKey("area"_S, ""_S);
    const RegisteredAreas::Area area = registered.area(name);
    // The status may have changed since the task was queued; only an area that is still
    // downloading can be closed.
    if (area.status != kVDDownloading) return kTaskDone;
    if (cache_.isOnDisk(*area.needed)) {
        if (registered.setStatus(name, kVDDownloaded)) announceStatus(name);
        return kTaskDone;
    }
    const Context context = task.owner.lock();
    // Tiles are missing still. If this context has other downloads queued, the task looks again
    // later; if not, waiting would bring nothing, and the area stays in the state of downloading.
    if (!tasks_.contains([&](const ServerTask& other) { return other.isDownload() && other.owner.lock() == context; }))
        return kTaskFailed;  // the maintenance takes it up again
    task.retryDelay = firstRetry;
    return kTaskRetry;
}

CompactNumberSet* KeptAreas::tilesCovering(BaseArray* polygons) const {
    // The clamp keeps the level within what a `TileCache` can hold, whatever `deepestLevel` was
    // set to.
    return tileIdsOfTiles(tilesCoveringPolygons(polygons, std::clamp(deepestLevel, 0, TileCache::deepestLevel)));
}

void KeptAreas::refresh() {
    if (kinds_ & View) {
        // A context without a seed makes the comparison in the updater fail, so that the area is
        // worked out again though nothing has moved. The user's areas need no such step, since
        // `updateUserAreas` doesn't compare.
        tasks_.newAreaContext(viewArea);
        tasks_.newAreaContext(nextViewArea);
        updateView();
    }
    if (!(kinds_ & AircraftRouteAndUser)) return;
    tasks_.newAreaContext(routeArea);
    updateRoute();
    updateUserAreas();
    tasks_.newAreaContext(aircraftArea);
    updateAircraft();
}

void KeptAreas::compareWithCache() {
    for (BaseString* name : *registered.names()) {
        const RegisteredAreas::Area area = registered.area(name);
        // Tiles can leave the cache after the area was complete. This only sets the status back
        // and queues nothing; `hasStalled` then finds an area that is downloading without a task.
        if (area.status == kVDDownloaded && !cache_.missing(*area.needed)->isEmpty() &&
            registered.setStatus(name, kVDDownloading))
            announceStatus(name);
    }
}

/// Ever more rarely, since a tile that is broken on the server stays so; but it may have been a hotel's network.
bool KeptAreas::hasStalled() {
    constexpr uint32_t greatestPatience = 12;
    const bool isDiskFull = !hasDiskRoomFor(viewArea);
    // Each change between full and not full counts at once, in both directions, as areas may now
    // have to stop or can go on. The patience is left as it was.
    if (std::exchange(wasDiskFull_, isDiskFull) != isDiskFull) return true;
    if (!registered.isAnyDownloading()) {
        stall_ = {};
        return false;
    }
    const auto isUnderWay = [](const ServerTask& task) {
        return task.isDownload() || task.job == ServerTask::Job::kSetStatus;
    };
    // Ticks count only while no download or closing task is queued, because the first test ends
    // the expression. From a patience of 2 the next ones are 4, 8, 12 and then 12 again; it starts
    // afresh once no area is downloading.
    if (tasks_.contains(isUnderWay) || ++stall_.ticks < stall_.patience) return false;
    stall_ = {.ticks = 0, .patience = std::min(2 * stall_.patience, greatestPatience)};
    return true;
}

// The kinds of areas

void KeptAreas::updateView() {
    if (viewerCount == 0 || !finder_) return;
    // Times from 1200 to 1799 seconds all give slot 2. The slot serves as the area's checksum in
    // the cache, but a new slot alone causes no update: only another digest does.
    BaseString* slot = BaseString::stringWithDouble(std::floor(BaseDate::currentTime() / displaySlot));
    const auto updateIfMoved = [&](BaseString* name, const AbstractTilesInViewFinder::TileList& list,
                                   Priority priority) {
        // Without a digest there is no list to go by. With the same one the context must stay,
        // since a new one would abandon the downloads under way.
        if (!list.digest || objectsAreEqual(tasks_.seedOf(name), list.digest)) return;
        update(name, slot, tileIdsWithAncestors(list.tiles), network()->isInternetAvailable(), priority,
               tasks_.newAreaContext(name, list.digest));
    };
    const AbstractTilesInViewFinder::Published view = finder_->published();
    updateIfMoved(viewArea, view.inView, Priority::kCurrentDisplayDownload);
    updateIfMoved(nextViewArea, view.prefetch, Priority::kNextDisplayDownload);
}

/// The terrain below the aircraft is worth a mobile connection.
bool KeptAreas::mayFollowAircraft() const {
    return layer_ == kVDServerLayerTerrain ? network()->isInternetAvailable() : network()->isBroadbandAvailable();
}

void KeptAreas::updateAircraft() {
    if (!aircraft_.isValid()) return;
    // Two decimals are steps of about 1.1 km in latitude, little beside the radius of 100 km. From
    // 47.121 to 47.124 the text stays 47.12 and nothing is done.
    BaseString* place = formatted("%.2f,%.2f", aircraft_.latitude, aircraft_.longitude);
    if (objectsAreEqual(tasks_.seedOf(aircraftArea), place)) return;
    update(aircraftArea, place,
           tilesCovering(GeoCalculus::circleAround(aircraft_.toCartesian(), aircraftRadius, aircraftTolerance)),
           mayFollowAircraft(), Priority::kCurrentPositionDownload, tasks_.newAreaContext(aircraftArea, place));
}

void KeptAreas::updateRoute() {
    RouteOutline* route = RouteOutline::inUse();
    if (!route) return remove(routeArea);
    BasePolygonT<BaseGeoPoint>* waypoints = route->getWaypointsPolygon();
    BaseString* digest = digestOfWaypoints(waypoints);
    // Comes before the corridor is worked out, so that a notification without a change of
    // waypoints costs little.
    if (objectsAreEqual(tasks_.seedOf(routeArea), digest)) return;
    CompactNumberSet* tiles = tilesCovering(corridorAlong(unitVectorsOf(waypoints), routeHalfWidth));
    // The cache gets the route's timestamp as checksum, and the context the digest of the
    // waypoints. So moved waypoints begin new downloads, while the area keeps its checksum in the
    // cache as long as the timestamp is the same.
    update(routeArea, route->getOriginalTimestamp(), tiles, network()->isBroadbandAvailable(),
           Priority::kCurrentRouteDownload, tasks_.newAreaContext(routeArea, digest));
}

void KeptAreas::updateUserAreas() {
    BaseDictionary* areas = VDCacheAreasSettings::shared()->getAllAreas();
    // Areas that the settings no longer have go first; names with # aren't in the settings and
    // must be left alone.
    for (BaseString* name : *registered.names())
        if (!name->hasPrefix("#"_S) && !areas->containsKey(name)) remove(name);
    for (BaseString* name : *areas->allKeysAsStrings()) {
        // Frees the polygons and tile sets of one area before the next is worked out.
        BaseAutoreleaseInstance pool;
        BaseDictionary* area = areas->dictionaryForKey(name);
        BaseString* digest = area->stringForKey("md5"_S);
        // No seed is compared here, so each call begins a new context for every area, and those
        // that were offline or without room get another chance.
        update(name, digest, tilesCovering(VDCacheAreasSettings::polygonsOfArea(area)),
               network()->isBroadbandAvailable(), Priority::kUserAreaDownload, tasks_.newAreaContext(name, digest));
    }
}

// Gives the digests that `updateRoute` and `updateUserAreas` use as seeds, so the two must be
// changed together. Null for the route while none is in use.
BaseString* KeptAreas::digestOf(BaseString* name) {
    if (!name->isEqual(routeArea))
        return VDCacheAreasSettings::shared()->getAllAreas()->dictionaryForKey(name)->stringForKey("md5"_S);
    RouteOutline* route = RouteOutline::inUse();
    return route ? digestOfWaypoints(route->getWaypointsPolygon()) : nullptr;
}
