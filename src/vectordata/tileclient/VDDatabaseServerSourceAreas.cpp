// The areas that a source keeps tiles for, and their status.
#include <cmath>

#include "aeronautics/routes/RouteOutline.h"
#include "communication/BaseConnectivityManager.h"
#include "core/formats/BaseMD5.h"
#include "core/io/LowDiskSpaceMonitor.h"
#include "core/notifications/NotificationCenter.h"
#include "core/text/Format.h"
#include "core/values/BaseDate.h"
#include "geography/geodesy/GeoCalculus.h"
#include "vectordata/finders/CubicTilesInViewFinder.h"
#include "vectordata/tileclient/TileCache.h"
#include "vectordata/tileclient/VDCacheAreasSettings.h"
#include "vectordata/tileclient/VDDatabaseServerSource.h"
#include "vectordata/tileclient/areaShapes.h"

namespace {

constexpr double aircraftRadius = 100'000, aircraftTolerance = 100;  // metres
/// Seconds of looking around that share a row of the cache, and so leave it together.
constexpr double displaySlot = 600;

BaseConnectivityManager* network() { return BaseConnectivityManager::sharedManager(); }

/// What the user looks at and flies with is loaded as long as there is any room, and what is for later while there is
/// much.
bool hasDiskRoomFor(BaseString* area) {
    // Names with "#" are the program's own: updateUserCachedAreas() leaves them out too when it
    // looks for areas the user has dropped.
    auto* disk = LowDiskSpaceMonitor::instance();
    return area->hasPrefix("#"_S) ? disk->availableForImportantData() > LowDiskSpaceMonitor::reserve
                                  : !disk->isLowForImportantData();
}

// Taken over the raw bytes of the points, so another order of waypoints or the least change of a
// coordinate makes the route count as changed.
BaseString* digestOf(BasePolygonT<BaseGeoPoint>* waypoints) {
    return BaseMD5::md5HexOfBytes(waypoints->points().data(), waypoints->points().size_bytes());
}

}  // namespace

// Any area

void VDDatabaseServerSource::updateArea(BaseString* name, BaseString* checksum, CompactNumberSet* tiles, bool isOnline,
                                        Priority priority, const Context& context) {
    if (!cache_->tag()) return;  // the first metadata bring all areas here again
    // Macro tiles of the last edition may have successors elsewhere, which are still to come.
    CompactNumberSet* listed = tiles->copy();
    // Only a macro source has a hand-over. With former tiles {1, 2, 3} and a server list of {2, 3,
    // 4}, {1} remains and is added to what the cache keeps for the area; without a server list all
    // three are added.
    if (handOver_) {
        CompactNumberSet* former = cache_->lastTilesOfArea(name, orEmpty(checksum));
        if (CompactNumberSet* existing = serverTileList_.get()) former->subtract(*existing);
        listed->unite(*former);
    }
    // The former tiles go to the cache only. The fetch and its status go by `tiles`, which is why
    // a copy was extended: a former tile can't keep the area from being complete.
    CompactNumberSet* retained = cache_->extendArea(name, orEmpty(checksum), listed);
    const VDDownloadedStatus status = fetchMissingTiles(name, tiles, isOnline, priority, context);
    if (areas_.set(name, {status, context->seed, tiles, retained})) announceStatus(name);
}

VDDownloadedStatus VDDatabaseServerSource::fetchMissingTiles(BaseString* name, CompactNumberSet* tiles, bool isOnline,
                                                             Priority priority, const Context& context) {
    // The order decides the status: an area that is complete counts as downloaded even offline or
    // on a full disk, and lack of room is told before lack of a network.
    if (isOnDisk(tiles)) return kVDDownloaded;
    if (!hasDiskRoomFor(name)) return kVDDownloadNoSpace;
    if (!isOnline) return kVDDownloadOffline;
    // This status means that the request is queued. closeArea() changes it once the needed tiles
    // are on disk.
    tasks_.add(Job::kGetTilesInfo, priority, Dict("tiles"_S, missingTiles(tiles), "area"_S, name), context);
    return kVDDownloading;
}

void VDDatabaseServerSource::removeArea(BaseString* name) {
    // Done even if the area isn't registered, so that tasks queued under the former context no
    // longer belong to the current one.
    tasks_.newAreaContext(name);
    if (!areas_.remove(name)) return;
    cache_->expireArea(name);
    announceStatus(name);
}

void VDDatabaseServerSource::announceStatus(BaseString* area) {
    NotificationCenter::notify(notification::downloadStatusChanged, Dict("area"_S, area, "layer"_S, layer_), this);
}

void VDDatabaseServerSource::queueClosingOfArea(BaseString* name, const Context& context) {
    const auto isClosing = [&](const Task& task) {
        return task.job == Job::kSetStatus && task.owner.lock() == context;
    };
    // One closing task per context is enough. One queued under an earlier context has another
    // owner and doesn't count.
    if (name && !tasks_.contains(isClosing))
        tasks_.add(Job::kSetStatus, Priority::kSetIdleStatus, Dict("area"_S, name, "status"_S, kVDDownloaded), context);
}

/// Runs when no download is due. That says nothing of those that failed or wait for a retry: the cache decides.
VDDatabaseServerSource::TaskResult VDDatabaseServerSource::closeArea(Task& task) {
    BaseString* name = task.arguments->stringForKey("area"_S, ""_S);
    const RegisteredAreas::Area area = areas_.area(name);
    // An area that is already closed, or that was found offline or without room, has no download
    // to wait for.
    if (area.status != kVDDownloading) return kTaskDone;
    if (isOnDisk(area.needed)) {
        if (areas_.setStatus(name, kVDDownloaded)) announceStatus(name);
        // This goes through only when all registered areas are downloaded, so it is tried whenever
        // one of them closes.
        dropFormerEdition();
        return kTaskDone;
    }
    const Context context = task.owner.lock();
    // While another download has the same context, the missing tiles may still come, and closing
    // is tried again after a delay. With none left, waiting would not end.
    if (!tasks_.contains([&](const Task& other) { return other.isDownload() && other.owner.lock() == context; }))
        return kTaskFailed;  // the maintenance takes it up again
    task.retryDelay = pace.firstRetry;
    return kTaskRetry;
}

CompactNumberSet* VDDatabaseServerSource::tileIdsCovering(BaseArray* polygons) {
    // Without metadata or "max_lod" the level is 5 before clamping. A value of -1 becomes 0, and
    // one beyond the deepest level is cut to it; tileIsDamaged() also turns deeper tiles away
    // before it narrows an id to 32 bits.
    const int32_t level = orEmpty(metadata_.get())->intForKey("max_lod"_S, 5);
    return tileIdsOfTiles(tilesCoveringPolygons(polygons, std::clamp(level, 0, TileCache::deepestLevel)));
}

/// Looks at every area anew, changed or not.
void VDDatabaseServerSource::refreshRouteAndUserAreas() {
    if (!isMacroSource()) {
        // A context without a seed makes the comparison in updateDisplayAreas() fail, so that an
        // unchanged view is taken up again. The route and aircraft areas are reset below for the
        // same reason; user areas are updated without a comparison and need no reset.
        tasks_.newAreaContext(viewArea);
        tasks_.newAreaContext(nextViewArea);
        updateDisplayAreas();
    }
    if (isDisplaySource()) return;
    tasks_.newAreaContext(routeArea);
    updateCurrentRouteArea();
    updateUserCachedAreas();
    tasks_.newAreaContext(aircraftArea);
    updateUserLocationArea();
    // Comes last, since it judges by the tiles and statuses that the updates above have
    // registered.
    dropFormerEdition();
}

// The kinds of areas

void VDDatabaseServerSource::updateDisplayAreas() {
    if (useCount_ == 0 || !finder_) return;
    // Times of 1250 and 1700 seconds both give slot 2, and 1800 begins slot 3. A new slot alone
    // triggers no update, as only the digests are compared.
    BaseString* slot = BaseString::stringWithDouble(std::floor(BaseDate::currentTime() / displaySlot));
    const auto update = [&](BaseString* name, const AbstractTilesInViewFinder::TileList& list, Priority priority) {
        // The digest becomes the seed of the new context, which is how the next call recognises an
        // unchanged list.
        if (!list.digest || objectsAreEqual(tasks_.seedOf(name), list.digest)) return;
        updateArea(name, slot, tileIdsWithAncestors(list.tiles), network()->isInternetAvailable(), priority,
                   tasks_.newAreaContext(name, list.digest));
    };
    const AbstractTilesInViewFinder::Published view = finder_->published();
    update(viewArea, view.inView, Priority::kCurrentDisplayDownload);
    update(nextViewArea, view.prefetch, Priority::kNextDisplayDownload);
}

/// The terrain below the aircraft is worth a mobile connection.
bool VDDatabaseServerSource::mayFollowAircraft() const {
    return layer_ == kVDServerLayerTerrain ? network()->isInternetAvailable() : network()->isBroadbandAvailable();
}

void VDDatabaseServerSource::updateUserLocationArea() {
    if (!aircraft_.isValid()) return;
    // Rounding keeps small moves from starting a new download: latitudes 47.451 and 47.454 both
    // read 47.45. The circle itself is drawn around the exact position.
    BaseString* place = formatted("%.2f,%.2f", aircraft_.latitude, aircraft_.longitude);
    if (objectsAreEqual(tasks_.seedOf(aircraftArea), place)) return;
    updateArea(aircraftArea, place,
               tileIdsCovering(GeoCalculus::circleAround(aircraft_.toCartesian(), aircraftRadius, aircraftTolerance)),
               mayFollowAircraft(), Priority::kCurrentPositionDownload, tasks_.newAreaContext(aircraftArea, place));
}

void VDDatabaseServerSource::updateCurrentRouteArea() {
    RouteOutline* route = RouteOutline::inUse();
    if (!route) return removeArea(routeArea);
    BasePolygonT<BaseGeoPoint>* waypoints = route->getWaypointsPolygon();
    BaseString* digest = digestOf(waypoints);
    if (objectsAreEqual(tasks_.seedOf(routeArea), digest)) return;
    CompactNumberSet* tiles = tileIdsCovering(corridorAlong(unitVectorsOf(waypoints), routeHalfWidth));
    // The cache gets the route's timestamp, while the seed is the digest of the waypoints. So
    // edited waypoints are noticed even if the timestamp stays the same, and hasOnDisk() can be
    // asked about exactly these waypoints.
    updateArea(routeArea, route->getOriginalTimestamp(), tiles, network()->isBroadbandAvailable(),
               Priority::kCurrentRouteDownload, tasks_.newAreaContext(routeArea, digest));
}

void VDDatabaseServerSource::updateUserCachedAreas() {
    BaseDictionary* areas = VDCacheAreasSettings::shared()->getAllAreas();
    for (BaseString* name : *areas_.names())
        if (!name->hasPrefix("#"_S) && !areas->containsKey(name)) removeArea(name);
    for (BaseString* name : *areas->allKeysAsStrings()) {
        BaseAutoreleaseInstance pool;
        BaseDictionary* area = areas->dictionaryForKey(name);
        BaseString* digest = area->stringForKey("md5"_S);
        // Runs for unchanged areas too, so tiles that have gone missing since are requested again.
        updateArea(name, digest, tileIdsCovering(VDCacheAreasSettings::polygonsOfArea(area)),
                   network()->isBroadbandAvailable(), Priority::kUserAreaDownload, tasks_.newAreaContext(name, digest));
    }
}

/// Of the route or a user's area as it is now, whatever the sources have seen of it; null for any other name.
BaseString* VDDatabaseServerSource::digestOfArea(BaseString* name) {
    // Has to be made the same way as the seeds in updateCurrentRouteArea() and
    // updateUserCachedAreas(), since the two are compared to tell whether an area is on disk.
    if (!name->isEqual(routeArea))
        return VDCacheAreasSettings::shared()->getAllAreas()->dictionaryForKey(name)->stringForKey("md5"_S);
    RouteOutline* route = RouteOutline::inUse();
    return route ? digestOf(route->getWaypointsPolygon()) : nullptr;
}
