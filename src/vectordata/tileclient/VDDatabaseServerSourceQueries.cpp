// Questions to all sources at once. Each is a notification whose data the sources fill in, on the asking thread.
#include "aeronautics/routes/RouteOutline.h"
#include "aeronautics/routes/routeNotifications.h"
#include "communication/URLHelper.h"
#include "core/io/BaseFile.h"
#include "core/io/dataFolders.h"
#include "core/notifications/NotificationCenter.h"
#include "core/remote/RemoteClass.h"
#include "core/settings/defaultSettings.h"
#include "core/text/Format.h"
#include "core/values/BaseDate.h"
#include "geography/tiles/TileCubic.h"
#include "vectordata/contentSettings.h"
#include "vectordata/tileclient/TileCache.h"
#include "vectordata/tileclient/VDCacheAreasSettings.h"
#include "vectordata/tileclient/VDDatabaseServerSource.h"
#include "vectordata/tileclient/tileProtocol.h"

namespace {

// Asking and answering meet only through these names, so both sides have to use the same constant.
constexpr BaseString* cachePathsQuery = "VDDatabaseServerSource::getCachePaths()"_S;
constexpr BaseString* statusQuery = "VDDatabaseServerSource::getCacheStatus()"_S;
constexpr BaseString* tileQuery = "VDDatabaseServerSource::getCacheInformationAboutTile()"_S;
constexpr BaseString* genericQuery = "VDDatabaseServerSource::getGenericCacheInformation()"_S;
constexpr BaseString* queuesQuery = "VDDatabaseServerSource::getTaskQueues()"_S;
constexpr BaseString* onDiskQuery = "VDDatabaseServerSource::isAreaOnDisk()"_S;

// The subject travels as the sender of the notification, where the handlers pick it up again. The
// sources subscribe with NotifySync, so the answers are complete when notify() returns; without
// any subscriber the dictionary stays empty.
BaseDictionary* ask(BaseString* query, BaseObject* subject = nullptr) {
    auto* answers = make<BaseDictionary>();
    NotificationCenter::notify(query, answers, subject);
    return answers;
}

/// The status would not do: while a request holds up a source, it tells of what the area was before, or of nothing.
bool isOnDiskInAllLayers(BaseString* area, BaseString* digest) {
    BaseArray* answers = ask(onDiskQuery, Dict("area"_S, area, "digest"_S, digest))->allValues();
    // A single source that says false is enough for a no. If no source answers, a known digest
    // gives true; without a digest the result is false whatever the answers are.
    return digest && !answers->containsObject(boxed(false));
}

const RemoteClass<VDDatabaseServerSource> remote{
    {"static void triggerMaximumCacheShrink()", &VDDatabaseServerSource::triggerMaximumCacheShrink},
    {"static BaseDictionary* getCacheInformationAboutTile(BaseString* tileName)",
     [](BaseString* key) {
         // The method takes a tile, but a remote caller can only give its name, so the tile is
         // built here.
         return VDDatabaseServerSource::getCacheInformationAboutTile(make<TileCubic>(orEmpty(key)));
     }},
    {"static VDDownloadedStatus getDownloadStatusForArea(BaseString *anItemName)",
     &VDDatabaseServerSource::getDownloadStatusForArea},
    {"static BaseStringArray* getCacheAreas()", &VDDatabaseServerSource::getCacheAreas},
    {"static BaseDictionary* getCacheStatus()", &VDDatabaseServerSource::getCacheStatus},
    {"static BaseDictionary* getTaskQueues()", &VDDatabaseServerSource::getTaskQueues},
    {"static U64 getTotalAutoCacheSize()", &VDDatabaseServerSource::getTotalAutoCacheSize},
};

}  // namespace

// Asking

BaseDictionary* VDDatabaseServerSource::getCacheStatus() { return ask(statusQuery); }
BaseDictionary* VDDatabaseServerSource::getTaskQueues() { return ask(queuesQuery); }
BaseDictionary* VDDatabaseServerSource::getCacheInformationAboutTile(TileAbstract* tile) {
    return ask(tileQuery, tile);
}
BaseDictionary* VDDatabaseServerSource::getGenericCacheInformation() { return ask(genericQuery); }
int64_t VDDatabaseServerSource::getTotalAutoCacheSize() { return TileCache::sizeOfAllCaches(); }

int64_t VDDatabaseServerSource::getAutoCacheSizeLimit() {
    BaseString* key = setting::automaticCacheLimit;
    auto* settings = ConfigurationManager::sharedInstance();
    // An earlier version may have stored a text or a number below 0.
    const bool isLimit = settings->getDoubleValue(key, -1) >= 0;
    // A missing key reads as -1 and gets the default, as a stored -5 does, while 0 is a valid
    // limit.
    return isLimit ? settings->getIntegerValue(key) : defaultSettings()->longLongForKey(key);
}

void VDDatabaseServerSource::triggerMaximumCacheShrink() {
    NotificationCenter::notify(notification::shrinkCachesFully);
}

VDDownloadedStatus VDDatabaseServerSource::getDownloadStatusForArea(BaseString* name) {
    if (!name) return kVDDownloadUnknown;
    int32_t highest = kVDDownloadUnknown;
    // The layers are merged by the numeric value of their statuses, so the order of the values in
    // VDDownloadedStatus matters here.
    for (auto* areas : ItemsOf<BaseDictionary>(getCacheStatus()->allValues()))
        highest = std::max(highest, areas->intForKey(name));
    // One finished layer is enough to make the highest status "downloaded", so every source is
    // then asked whether it has the area on disk. A source that hasn't opened its cache gives no
    // status but does answer this, and its false turns the result into "downloading". A name
    // without a digest keeps the merged status.
    BaseString* digest = highest == kVDDownloaded ? KeptAreas::digestOf(name) : nullptr;
    return digest && !isOnDiskInAllLayers(name, digest) ? kVDDownloading : static_cast<VDDownloadedStatus>(highest);
}

BaseTypedArray<BaseString>* VDDatabaseServerSource::getCacheAreas() {
    BaseTypedArray<BaseString>* names = VDCacheAreasSettings::shared()->getNeighborhoodNameList();
    if (RouteOutline::inUse()) names->addObject(KeptAreas::routeArea);
    // Sorted after the route has been added, so the route takes its place among the user's areas.
    names->sortUsingComparator(
        [](BaseObject* a, BaseObject* b) { return static_cast<BaseString*>(a)->compareCaseInsensitive(b) < 0; });
    return names;
}

void VDDatabaseServerSource::getCachePaths() {
    BaseAutoreleaseInstance pool;
    if (!URLHelper::sharedInstance()->hasTileServer()) return;
    // Returns nothing, whatever the name says: it deletes cache files that no source names as its
    // own. A source has to have run answerBeforeOpening() by now, or only the age of its file
    // protects it.
    BaseArray* namesInUse = ask(cachePathsQuery)->allValues();
    BaseString* folder = tilesCacheFolderPath();
    constexpr double longUnused = 86400;  // seconds; another program may have the others open
    const auto isUnused = [](BaseString* path) {
        return BaseDate::currentTime() - BaseFile::modificationTimeAtPath(path) > longUnused;
    };
    // Task logs and their snapshots lie here too.
    for (auto* name : ItemsOf<BaseString>(StoragePaths::listFilesWithExtensions(folder, nullptr, {}))) {
        // Group 1 is the name of the database without the journal's suffix. For
        // "tiles_0a1b2c3d_7.db-journal" it is "tiles_0a1b2c3d_7.db", so a journal stays as long as
        // its database is in use. Files with other names don't match and are left alone.
        auto* cache = BaseString::matchWholeRegex(name, R"((tiles_[0-9a-f]{8}_[0-9]+\.db)(-journal)?)"_S);
        BaseString* path = folder->stringByAppendingPathComponent(name);
        if (cache && !namesInUse->containsObject(cache->objectAtIndex(1)) && isUnused(path)) BaseFile::deleteFile(path);
    }
}

// Answering

void VDDatabaseServerSource::answer(BaseString* query, std::function<BaseObject*(NotificationMessage&)> result) {
    // Each source answers under its own path, so that the answers of several sources stand side by
    // side in one dictionary.
    const auto handler = [this, result = std::move(result)](NotificationMessage& message) {
        message.data->setObjectForKey(result(message), getPath());
    };
    // Has to be synchronous, because ask() reads the answers as soon as notify() returns.
    NotificationCenter::subscribe(this, query, handler, NotifySync);
}

/// Nothing is complete while another program keeps a source from opening its cache.
void VDDatabaseServerSource::answerBeforeOpening() {
    // Doesn't go through answer(), since the value has to be the bare file name, which
    // getCachePaths() compares with the names in the folder.
    const auto tellPath = [this](NotificationMessage& query) {
        query.data->setObjectForKey(cache_->path->lastPathComponent(), cache_->path);
    };
    NotificationCenter::subscribe(this, cachePathsQuery, tellPath, NotifySync);
    answer(onDiskQuery, [this](NotificationMessage& query) {
        // This is the dictionary that isOnDiskInAllLayers() has passed as the subject.
        auto* subject = query.sender<BaseDictionary>();
        return boxed(hasOnDisk(subject->stringForKey("area"_S), subject->stringForKey("digest"_S)));
    });
}

void VDDatabaseServerSource::answerQueries() {
    // A source whose layer is missing gives an empty answer, so it has no say in the merged status
    // of an area.
    answer(statusQuery,
           [this](NotificationMessage&) { return isLayerMissing_ ? Dict() : areas_.registered.statuses(); });
    answer(tileQuery,
           [this](NotificationMessage& query) { return cacheInformationForTile(query.sender<TileAbstract>()); });
    answer(genericQuery, [this](NotificationMessage&) { return genericCacheInformation(); });
    answer(queuesQuery, [this](NotificationMessage&) { return tasks_.descriptions(); });

    // Uses nothing of this source: it puts the question to all of them and writes the common
    // result under one fixed key. With several sources subscribed, each writes that same key.
    const auto tellWhetherRouteIsCached = [](NotificationMessage& query) {
        query.data->setObjectForKey(
            isOnDiskInAllLayers(KeptAreas::routeArea, KeptAreas::digestOf(KeptAreas::routeArea)), "kHaveKnownData"_S);
    };
    NotificationCenter::subscribe(this, notification::routeCacheQuery, tellWhetherRouteIsCached, NotifySync);
}

/// Nothing can be drawn without the metadata, however few tiles there should be.
bool VDDatabaseServerSource::hasOnDisk(BaseString* area, BaseString* digest) {
    // A missing layer counts as complete; otherwise it would keep every area from being on disk in
    // all layers.
    return isLayerMissing_ || (metadata_.get() && areas_.isOnDisk(area, digest));
}

BaseDictionary* VDDatabaseServerSource::cacheInformationForTile(TileAbstract* tile) {
    if (!tile) return nullptr;
    auto* information = Dict("name"_S, orEmpty(metadata_.get())->stringForKey("short_name"_S));
    const uint64_t id = tile->packedId();
    const std::optional<TileCache::Row> row = cache_->row(static_cast<int64_t>(id));
    CompactNumberSet* existing = cache_->existingTiles();
    // Without a tile list nothing can be called unlisted. The depth is tested before the id is
    // narrowed to 32 bits, as a deeper tile's id might lose its upper bits and pass for another
    // tile.
    const bool isUnlisted =
        existing && (tile->getLod() > TileCache::deepestLevel || !existing->contains(static_cast<uint32_t>(id)));
    // A stored row outweighs the list: a tile that has a row with content isn't reported as
    // non-existent, even if the list lacks it.
    if (row ? row->code == tileProtocol::kServerTileNonExistent : isUnlisted)
        information->setObjectForKey("non-existent"_S, "code"_S);
    // For a tile without a row the answer ends here, with the name and perhaps the code; the
    // length, checksum and areas are given for stored rows only.
    if (!row) return information;

    if (row->code == tileProtocol::kServerTileEmpty) information->setObjectForKey("empty"_S, "code"_S);
    information->setObjectForKey(row->length, "data_length"_S);
    information->setObjectForKey(row->md5, "data_md5"_S);
    information->setObjectForKey(areas_.registered.namesWithTile(static_cast<uint32_t>(id)), "retainedIn"_S);
    return information;
}

BaseDictionary* VDDatabaseServerSource::genericCacheInformation() {
    BaseDictionary* metadata = orEmpty(metadata_.get());
    // Both counters are kept in halves, so a count of 3 is reported as 1.5.
    return Dict("name"_S, metadata->stringForKey("short_name"_S), "get_tiles_cnt"_S, batchHalves_ * 0.5,
                "downloaded_cnt"_S, downloadHalves_ * 0.5, "downloaded"_S, contact_.receivedBytes(), "queue_size"_S,
                tasks_.count(), "size"_S, cache_->size(), "latest_tag"_S, metadata->stringForKey("active_tag_name"_S),
                "user_tag"_S, userTag_.get());
}
