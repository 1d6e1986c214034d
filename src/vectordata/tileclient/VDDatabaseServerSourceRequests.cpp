// The three requests to the tile server: a layer's metadata, the addresses of a batch of tiles, and one tile.
#include "core/formats/BaseMD5.h"
#include "core/logging/log.h"
#include "core/notifications/NotificationCenter.h"
#include "core/values/BaseMutableBuffer.h"
#include "geography/tiles/TileCubic.h"
#include "platform/clock.h"
#include "vectordata/sources/VDDatabaseSourceAbstract.h"
#include "vectordata/sources/tileFormats.h"
#include "vectordata/tileclient/SourceRole.h"
#include "vectordata/tileclient/TileCache.h"
#include "vectordata/tileclient/VDDatabaseServerSourcePair.h"
#include "vectordata/tileclient/tileMessages.h"
#include "vectordata/tileclient/tileProtocol.h"

using namespace tileProtocol;

BaseBuffer* VDDatabaseServerSource::sendRequest(BaseString* url, BaseString* body, Task& task) {
    BaseString* key = body ? formatted("%s|%s", url, body) : url;
    // A replay of the same request hands out what the task recorded, even a null. The body is part
    // of the key, since every batch may go to the same address and differ only in its question.
    if (options_ & Replay && objectsAreEqual(key, task.requestKey)) return task.downloaded;
    task.requestKey = key;
    // The wait for the server can be long, so the cache's transaction is ended first and isn't
    // held open across it.
    cache_->endTransaction();

    BaseBuffer* answer = contact_.ask(url, body, task, [this] { return isHeldByOthers(); });
    if (options_ & Record) task.downloaded = answer;
    return answer;
}

// Called only once an answer has proved to be the server's: metadata or batch entries that could
// be read, or tile bytes with the expected checksum. A page from a captive portal therefore
// doesn't count as contact.
void VDDatabaseServerSource::noteAnswer() {
    if (contact_.noteAnswer()) NotificationCenter::notify(serverIsBack, nullptr, this);
}

// Metadata

/// Null without an answer, or when a captive portal answers.
BaseDictionary* VDDatabaseServerSource::askForMetadata(Task& task) {
    BaseBuffer* answer = sendRequest(metadataAddress(serverURL_, layerText_), nullptr, task);
    BaseDictionary* metadata = metadataFromAnswer(answer, layerText_);
    if (metadata) noteAnswer();
    if (answer && !metadata) logError("Tile source %S: the answer holds no metadata of the layer", getPath());
    return metadata;
}

TaskResult VDDatabaseServerSource::downloadMetadata(Task& task) {
    // Taken before the request, so that the time given to the role doesn't include the wait for
    // the answer.
    const double requestTime = platform::monotonicSeconds();
    BaseDictionary* metadata = askForMetadata(task);
    if (!metadata) {
        // The proof costs a second request, so it is sought only until the layer is known to be
        // missing. The task is retried either way, and the first metadata that arrive clear the
        // mark.
        if (!isLayerMissing_ && isServedWithoutLayer(task)) setLayerMissing(true);
        return retryWhenInReach(task);
    }
    setLayerMissing(false);
    metadata->setObjectForKey(userTag_.get(), "currentTag"_S);
    // Needs the former metadata, so it must come before useMetadata replaces them, and before the
    // save so that the cache gets the additions too.
    addFormerFormats(metadata, metadata_.get());
    // Compared before the save, which is given the new edition; afterwards the cache's tag may no
    // longer tell the old one. If the save fails, the source goes on with its former metadata.
    const bool isNewEdition = !objectsAreEqual(editionOf(metadata), cache_->tag());
    if (!cache_->saveMetadata(metadata, editionOf(metadata))) {
        logError("Tile source %S: the metadata cannot be saved", getPath());
        return retryLater(task);
    }

    metadataContext_ = std::make_shared<TaskContext>();
    useMetadata(metadata);
    role_->metadataArrived(requestTime, isNewEdition);
    announceMetadata();  // first: the tiles of large areas take a while to find
    refreshAreas();
    return kTaskDone;
}

/// A hotel's page may say "not found" as well, so the server must prove itself by the base map, which it always has.
bool VDDatabaseServerSource::isServedWithoutLayer(const Task& failed) {
    constexpr int32_t notFound = 404;
    const bool isBaseMap = layer_ == kVDServerLayerBaseMap || layer_ == kVDServerLayerBaseMapMacro;
    if (failed.httpStatus != notFound || options_ & Replay || isBaseMap) return false;
    BaseString* baseMap = BaseString::stringWithUnsigned(kVDServerLayerBaseMap);
    // A task of its own keeps the failed one's request key, status and recorded answer as they
    // are. Example: 404 for this layer and readable base map metadata give true; 404 for both
    // gives false.
    Task proof;
    return metadataFromAnswer(sendRequest(metadataAddress(serverURL_, baseMap), nullptr, proof), baseMap) != nullptr;
}

/// Also for later starts without a network.
void VDDatabaseServerSource::setLayerMissing(bool isMissing) {
    // The exchange returns the former value, so only a real change writes to the cache and
    // announces the areas, and of two threads that set the same value just one does so.
    if (isLayerMissing_.exchange(isMissing) == isMissing) return;
    if (isMissing)
        cache_->store(TileCache::missingLayerId, nullptr, boxed(true));
    else
        cache_->remove(TileCache::missingLayerId);
    for (BaseString* area : *getCacheAreas()) areas_.announceStatus(area);
}

void VDDatabaseServerSource::useMetadata(BaseDictionary* metadata) {
    getTilesURL_.set(batchAddress(serverURL_, layerText_, metadata));
    metadata_.set(metadata);
    areas_.deepestLevel = orEmpty(metadata)->intForKey("max_lod"_S, 5);
}

void VDDatabaseServerSource::announceMetadata() {
    // Loaders take the metadata on their own threads; only then is it worth loading again.
    const auto announceLoaders = [source = Weak(this)](uint32_t) {
        // The announcement may run after the source is gone, hence the weak reference.
        VDDatabaseServerSource* self = source.get();
        if (!self) return;
        for (WeakRefObject* listener : *self->listeners)
            NotificationCenter::notify(notification::loaderUpdated, Dict("source"_S, listener->getObject()), self);
    };
    BaseAutoreleaseInstance pool;
    // Within a pair, the pair is named as the sender, because observers know the two sources as
    // one.
    VDDatabaseSourceAbstract* pair = pair_.get();
    NotificationCenter::notify(notification::metadataArrived, Dict(), pair ? pair : this, announceLoaders);
}

// Batches

TaskResult VDDatabaseServerSource::getTilesInfo(Task& task) {
    if (const double pause = contact_.secondsUntilBatch(); pause > 0) {
        task.retryDelay = pause;
        return kTaskRetry;
    }
    BaseString* area = task.arguments->stringForKey("area"_S);
    // Filtered again at every attempt, so a retry no longer asks for tiles that have been stored
    // in the meantime.
    CompactNumberSet* tiles = cache_->missing(*CompactNumberSet::fromObject(task.arguments->objectForKey("tiles"_S)));
    if (CompactNumberSet* rest = tiles->splitTileSet(largestBatch))
        tasks_.add(Job::kGetTilesInfo, task.priority, Dict("tiles"_S, rest, "area"_S, area), task.owner);
    // A retry must find only this part. With the old arguments it would split off the rest and
    // queue it a second time.
    task.arguments = Dict("tiles"_S, tiles, "area"_S, area);
    // Comes before the check for an empty set, so that an area with nothing left to fetch is
    // closed as well.
    areas_.queueClosing(area, task.owner.lock());
    if (tiles->isEmpty()) return kTaskDone;
    if (area && !role_->isInStep()) return retryLater(task);  // the partner's new metadata end the wait

    // A batch counts in two halves: one when it is asked, one when the wait ends, with or without
    // an answer.
    ++batchHalves_;
    BaseBuffer* bytes = sendRequest(getPath(), batchQuestion(*tiles, metadata_.get(), cache_->tag()), task);
    ++batchHalves_;
    // A refusal such as 404 (404 / 100 is 4) would only be repeated, so the batch ends here. Other
    // failures, and bytes that cannot be read, go on to the retry below.
    if (!bytes && task.httpStatus / 100 == 4) return kTaskFailed;
    BaseDictionary* entries = entriesFromAnswer(bytes, layerText_);
    if (!entries) return retryWhenInReach(task);
    noteAnswer();
    const int32_t error = entries->intForKey("error"_S);
    if (error == metadataOutdated) return reloadMetadataAndRetry(task);
    if (error != 0) return failTask(formatted("the server answers a batch with error %d", error));

    contact_.noteBatch();
    queueDownloads(task, tiles, entries);
    return kTaskDone;
}

TaskResult VDDatabaseServerSource::reloadMetadataAndRetry(Task& task) {
    // New metadata bring new batches, which must wait as well.
    task.retryDelay = contact_.noteRefusal();
    if (task.retryDelay > 0) logWarning("Tile source %S: the server still asks for new metadata", getPath());
    // Waits as long as the batch does. The retried batch builds its question anew from the
    // metadata and tag of that moment, so it picks up what this job brings.
    tasks_.add(Job::kDownloadMetadata, Priority::kInitialMetadataLoad, nullptr, metadataContext_, task.retryDelay);
    return kTaskRetry;
}

void VDDatabaseServerSource::queueDownloads(const Task& batch, CompactNumberSet* asked, BaseDictionary* entries) {
    BaseString* area = batch.arguments->stringForKey("area"_S);
    auto* parents = make<CompactNumberSet>();
    for (const uint32_t id : asked->numbers()) {
        const int64_t number = TileCache::signedId(id);
        BaseDictionary* entry = entryOfTile(entries, number);
        // The tile list is no place on the map, so it has no parent to ask for instead.
        if (!entry && id == TileCache::tileListId) continue;
        if (const int32_t error = orEmpty(entry)->intForKey("error"_S)) {
            logWarning("Tile source %S: the server answers tile %d with error %d", getPath(), number, error);
            continue;
        }
        // Without an entry, the parent is asked for in a further batch, which may in turn lead to
        // its own parent, until a tile has an entry, is already stored or has no parent. Siblings
        // share one parent, which the set holds once.
        TileCubic* parent = entry ? nullptr : make<TileCubic>(uint64_t{id})->parent();
        if (parent) parents->insert(static_cast<uint32_t>(parent->packedId()));
        BaseDictionary* tile = tileFromEntry(entry);
        tile->setObjectForKey(number, "ID"_S);
        tile->setObjectForKey(area, "area"_S);
        // Remembered so that downloadOneTile can drop the tile if the edition changes while it is
        // queued.
        tile->setObjectForKey(cache_->tag(), "edition"_S);
        tasks_.add(Job::kDownloadOneTile, batch.priority, tile, batch.owner);
    }
    if (!parents->isEmpty())
        tasks_.add(Job::kGetTilesInfo, batch.priority, Dict("tiles"_S, parents, "area"_S, area), batch.owner);
}

// Single tiles

BaseString* VDDatabaseServerSource::addressOf(const Task& download) const {
    // Early and regular requests both take their address from here, so the two agree for the same
    // tile. A null replacement cuts the matched text out.
    BaseString* url = download.arguments->stringForKey("url"_S, ""_S);
    if (BaseString::getLength(urlMatch_) == 0) return url;
    return BaseString::stringByReplacingOccurrences(url, urlMatch_, orEmpty(urlReplacement_.get()));
}

bool VDDatabaseServerSource::isStored(uint32_t id, BaseString* checksum) {
    // The stored checksum may carry a mark that the server's lacks, so it is removed before
    // comparing. For a tile that is only a code, the code's text serves as the checksum.
    const auto stored = cache_->row(TileCache::signedId(id));
    return stored && BaseMD5::areEqual(checksum, TileCache::withoutMacroMark(stored->md5));
}

/// They come while this one's answer is awaited. Each is then handled in its turn, as if it had been asked for only
/// then.
void VDDatabaseServerSource::askForNextTiles(const Task& current) {
    BaseString* currentAddress = addressOf(current);
    if (options_ & Replay || !contact_.mayAskMoreBeside(currentAddress)) return;
    for (const Task& next : tasks_.nextDownloads()) {
        // Asked again for each tile, as every early request may use up what is allowed.
        if (!contact_.mayAskMoreBeside(currentAddress)) return;
        BaseDictionary* tile = next.arguments;
        const auto id = static_cast<uint32_t>(tile->longLongForKey("ID"_S));
        BaseString *checksum = tile->stringForKey("checksum"_S), *area = tile->stringForKey("area"_S);
        // These are tiles for which downloadOneTile would end without a request, so an early
        // answer would be wasted.
        if (tile->containsKey("code"_S) || !checksum || cache_->tagTiles().contains(id) || isStored(id, checksum))
            continue;
        BaseString* address = addressOf(next);
        const bool hasRoom = !area || KeptAreas::hasDiskRoomFor(area);
        if (hasRoom && isWebAddress(address) && !address->isEqual(currentAddress)) contact_.askEarly(address, next);
    }
}

TaskResult VDDatabaseServerSource::downloadOneTile(Task& task) {
    // Ids are signed in the task and are cast back here: -1 becomes 4294967295.
    const auto id = static_cast<uint32_t>(task.arguments->longLongForKey("ID"_S));
    const int64_t number = TileCache::signedId(id);
    if (cache_->tagTiles().contains(id)) return kTaskDone;
    // Another program may have begun the next edition, under which this tile would count as new.
    if (!objectsAreEqual(task.arguments->stringForKey("edition"_S, cache_->tag()), cache_->tag())) return kTaskFailed;

    auto* code = task.arguments->objectForKey<BaseNumber>("code"_S);
    BaseString* checksum = code ? str(code->text()) : task.arguments->stringForKey("checksum"_S, ""_S);
    if (checksum->isEmpty()) return failTask(formatted("tile %d has no checksum", number));
    if (isStored(id, checksum)) {
        // The same checksum means the same content, so the tile is confirmed instead of fetched.
        cache_->confirm(id);
        if (id == TileCache::tileListId) cache_->readTileList();
        return kTaskDone;
    }
    // A code is all there is to store; it needs neither an address nor the network.
    if (code) return keepTile(id, checksum, code);
    BaseString* area = task.arguments->stringForKey("area"_S);
    if (area && !KeptAreas::hasDiskRoomFor(area)) {
        refreshAreas();  // which ends the downloads of all that lack room
        return kTaskFailed;
    }

    BaseString* url = addressOf(task);
    if (!isWebAddress(url)) return failTask(formatted("tile %d has no web address", number));
    askForNextTiles(task);
    // As with batches, a download counts in halves, but a failed one takes its first half back.
    ++downloadHalves_;
    BaseBuffer* bytes = sendRequest(url, nullptr, task);
    if (!bytes) {
        --downloadHalves_;
        if (task.httpStatus / 100 == 4) return kTaskFailed;  // the next batch has newer addresses
        // Status 0 means that no HTTP answer came, so the task waits for the server to be in
        // reach. A 503 shows that something answered, and is just tried later.
        return task.httpStatus == 0 ? retryWhenInReach(task) : retryLater(task);
    }
    ++downloadHalves_;
    if (!BaseMD5::areEqual(checksum, BaseMD5::md5HexOfBuffer(bytes)))
        return failTask(formatted("tile %d doesn't have its checksum", number));
    noteAnswer();
    contact_.noteTile();
    return keepTile(id, checksum, bytes);
}

TaskResult VDDatabaseServerSource::keepTile(uint32_t id, BaseString* md5, BaseObject* data) {
    const bool isList = id == TileCache::tileListId;
    // The list skips the role's preparation, which is for real tiles. If preparation fails,
    // nothing is stored.
    const bool isReady = isList || role_->prepareToStore(id, md5, data);
    if (!isReady || !storeTile(id, md5, data))
        return failTask(formatted("tile %d cannot be stored", TileCache::signedId(id)));
    // Only after storing, since the list is read from the cache.
    if (isList) cache_->readTileList();
    announceTiles(isList ? Array() : Array(id));  // the list brings no tile, but tells which may still arrive
    return kTaskDone;
}
