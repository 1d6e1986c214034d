// What a source does by the clock: saving, taking up what has failed, and keeping the caches within their limit.
#include "communication/BaseConnectivityManager.h"
#include "core/io/LowDiskSpaceMonitor.h"
#include "vectordata/tileclient/SourceRole.h"
#include "vectordata/tileclient/TileCache.h"
#include "vectordata/tileclient/VDCacheAreasSettings.h"
#include "vectordata/tileclient/VDDatabaseServerSource.h"
#include "vectordata/tileclient/tileProtocol.h"

std::atomic<int64_t> VDDatabaseServerSource::totalOutdatedBytes_ = 0;

void VDDatabaseServerSource::onMaintenanceTimer() {
    followOtherPrograms();
    contact_.endIdleThreads();
    if (areas_.hasStalled()) refreshAreas();
    tasks_.add(Job::kCommitDatabase, Priority::kCommitDatabase, nullptr, tasks_.newAreaContext("#CommitDatabase"_S));

    const bool isDiskFull =
        LowDiskSpaceMonitor::instance()->availableForOpportunisticData() <= LowDiskSpaceMonitor::reserve;
    if (isDiskFull || getTotalAutoCacheSize() > getAutoCacheSizeLimit() || canMakeRoomForAreas()) queueCleaning();
}

/// Whether a user's area waits for room, and outdated tiles of all sources take enough.
bool VDDatabaseServerSource::canMakeRoomForAreas() {
    auto* disk = LowDiskSpaceMonitor::instance();
    const auto isAnyWaiting = [] {
        for (BaseString* name : *VDCacheAreasSettings::shared()->getNeighborhoodNameList())
            if (getDownloadStatusForArea(name) == kVDDownloadNoSpace) return true;
        return false;
    };
    if (!disk->isLowForImportantData() || !isAnyWaiting()) {
        outdatedBytes_.set(0);
        return false;
    }
    CompactNumberSet* tiles = cache_->tilesListedOnlyBy(*cache_->outdatedAreaRows(false));
    tiles->subtract(*areas_.registered.tiles());
    outdatedBytes_.set(role_->sizeOf(*tiles));
    return disk->availableNow() + static_cast<uint64_t>(totalOutdatedBytes_) > LowDiskSpaceMonitor::plenty;
}

void VDDatabaseServerSource::queueCleaning() {
    const auto isCleaning = [](const Task& task) {
        return task.job == Job::kFindOutdatedCache || task.job == Job::kDeleteOutdatedCache;
    };
    if (!tasks_.contains(isCleaning) && BaseConnectivityManager::sharedManager()->isInternetAvailable())
        tasks_.add(Job::kFindOutdatedCache, Priority::kFindOutdatedCache,
                   Dict("fullClean"_S, false, "onlyInReach"_S, true), tasks_.newAreaContext("#CacheClean"_S));
}

/// They may have begun a new edition, or cleaned up what only this one needs.
void VDDatabaseServerSource::followOtherPrograms() {
    cache_->followOtherPrograms();
    const auto isAsking = [](const Task& task) { return task.job == Job::kDownloadMetadata; };
    if (!objectsAreEqual(cache_->tag(), tileProtocol::editionOf(metadata_.get())) && !tasks_.contains(isAsking))
        tasks_.add(Job::kDownloadMetadata, Priority::kUpdatingMetadata, nullptr, metadataContext_);
    areas_.compareWithCache();
}

void VDDatabaseServerSource::refreshAreas() {
    areas_.refresh();
    role_->dropFormerEdition();
}

/// The former edition may have stayed for the sake of this area.
TaskResult VDDatabaseServerSource::closeArea(Task& task) {
    const TaskResult result = areas_.close(task);
    if (result == kTaskDone) role_->dropFormerEdition();
    return result;
}

void VDDatabaseServerSource::queueShrink(bool isFullClean, BaseString* contextName) {
    tasks_.add(Job::kFindOutdatedCache, Priority::kFindOutdatedCache, Dict("fullClean"_S, isFullClean),
               tasks_.newAreaContext(contextName));
}

TaskResult VDDatabaseServerSource::findOutdatedCache(Task& task) {
    const bool isFullClean = task.arguments->boolForKey("fullClean"_S);
    CompactNumberSet* rows = cache_->outdatedAreaRows(!isFullClean);
    if (rows->isEmpty()) return kTaskFailed;
    // What is deleted without a network can't be had again. Nobody may have told that there is none.
    if (task.arguments->boolForKey("onlyInReach"_S) && !contact_.hasAnsweredLately() && !askForMetadata(task))
        return retryWhenInReach(task);
    const int64_t oldest = rows->numbers().front();
    if (oldest == task.arguments->longLongForKey("lastRow"_S, -1))
        return failTask("an outdated area cannot be deleted"_S);

    CompactNumberSet* doomed = cache_->tilesListedOnlyBy(*rows);
    tasks_.add(Job::kDeleteOutdatedCache, Priority::kDeleteOutdatedCache, Dict("tiles"_S, doomed, "areas"_S, rows),
               task.owner);
    // A step that frees nothing is followed by the next at once; the deletion is more urgent and comes between.
    if (doomed->isEmpty() && !isFullClean)
        tasks_.add(Job::kFindOutdatedCache, Priority::kFindOutdatedCache,
                   Dict("fullClean"_S, false, "lastRow"_S, oldest), task.owner);
    return kTaskDone;
}

TaskResult VDDatabaseServerSource::deleteOutdatedCache(Task& task) {
    constexpr std::size_t largestStep = 100;
    CompactNumberSet* tiles = CompactNumberSet::fromObject(task.arguments->objectForKey("tiles"_S))->copy();
    CompactNumberSet* rows = CompactNumberSet::fromObject(task.arguments->objectForKey("areas"_S));
    CompactNumberSet* rest = tiles->splitTileSet(largestStep);
    task.arguments = Dict("tiles"_S, tiles->copy(), "areas"_S, rest ? nullptr : rows);

    tiles->subtract(*areas_.registered.tiles());  // an area may have come to need them since they were found
    if (!role_->deleteTiles(*tiles)) return failTask("outdated tiles cannot be deleted"_S);

    if (rest)
        tasks_.add(Job::kDeleteOutdatedCache, task.priority, Dict("tiles"_S, rest, "areas"_S, rows), task.owner);
    else
        for (const uint32_t row : rows->numbers()) cache_->removeAreaRow(row);
    cache_->vacuum();
    if (!rest && cache_->commit() && canMakeRoomForAreas()) queueCleaning();
    return kTaskDone;
}
