// The tiles in the cache, and what is done about damage.
#include "core/logging/log.h"
#include "core/notifications/NotificationCenter.h"
#include "geography/tiles/TileAbstract.h"
#include "vectordata/tileclient/SourceRole.h"
#include "vectordata/tileclient/TileCache.h"
#include "vectordata/tileclient/VDDatabaseServerSource.h"

BaseBuffer* VDDatabaseServerSource::getTileData(TileAbstract* tile) {
    const auto [data, isDamaged] = cache_->checkedData(static_cast<int64_t>(tile->packedId()));
    if (isDamaged) tileIsDamaged(tile);
    auto* code = cast<BaseNumber>(data);
    return code && code->intValue() == tileProtocol::kServerTileEmpty ? emptyTileDataOf(metadata_.get())
                                                                      : cast<BaseBuffer>(data);
}

bool VDDatabaseServerSource::tryReading(const std::function<void()>& work) { return cache_->tryReading(work); }

BaseString* VDDatabaseServerSource::getTileChecksum(TileAbstract* tile) {
    const auto id = static_cast<int64_t>(tile->packedId());
    const std::optional<TileCache::Row> row = cache_->row(id);
    if (!row) return "-"_S;
    return row->md5 ? row->md5 : BaseObject::toString(cache_->data(id));
}

bool VDDatabaseServerSource::mayArrive(TileAbstract* tile) {
    if (tile->getLod() > TileCache::deepestLevel) return false;
    const auto id = static_cast<uint32_t>(tile->packedId());
    if (const CompactNumberSet* existing = cache_->existingTiles()) return existing->contains(id);
    const std::optional<TileCache::Row> row = cache_->row(id);
    return !row || row->code != tileProtocol::kServerTileNonExistent;
}

bool VDDatabaseServerSource::storeTile(uint32_t id, BaseString* md5, BaseObject* data) {
    BaseAutoreleaseInstance pool;
    if (!cache_->store(id, md5, data)) return false;
    scheduleCommit(id);
    return true;
}

bool VDDatabaseServerSource::deleteTile(uint32_t id) {
    BaseAutoreleaseInstance pool;
    if (!cache_->remove(id)) return false;
    scheduleCommit(id);
    return true;
}

void VDDatabaseServerSource::scheduleCommit(uint32_t changedTile) {
    // The new context cancels the commit that waits: a burst of changes ends in one.
    tasks_.add(Job::kCommitDatabase, Priority::kCommitDatabase, nullptr, tasks_.newAreaContext("#Commit"_S),
               pace.commitDelay);
    NotificationCenter::notify(notification::tileCacheChanged, Dict("id"_S, Array(TileCache::signedId(changedTile))),
                               this);
}

void VDDatabaseServerSource::announceTiles(BaseArray* ids) {
    for (WeakRefObject* listener : *listeners)
        NotificationCenter::notify(notification::tilesArrived, Dict("id"_S, ids, "source"_S, listener->getObject()),
                                   this);
}

// Damage. What is sound stays, since there may be no network to fetch it again; what is lost no longer
// counts as stored, for this source and for its partner.

void VDDatabaseServerSource::tileIsDamaged(TileAbstract* tile) {
    if (tile->getLod() > TileCache::deepestLevel) return;
    runOnThread([this, id = static_cast<uint32_t>(tile->packedId())] { dropDamagedTile(id); });
}

void VDDatabaseServerSource::dropDamagedTile(uint32_t id) {
    const bool isProven = cache_->checkedData(id).isDamaged;
    if (cache_->isDamaged()) return;  // all of the file is rebuilt
    if (isProven) {
        logWarning("Tile source %S: the stored tile %u doesn't have its checksum", getPath(), id);
        if (!deleteTile(id)) return;
    } else if (!role_->distrust(id)) {
        return;  // with a checksum, it is what the server has
    }
    role_->tilesWereLost([id](uint32_t tile) { return tile == id; });
}

void VDDatabaseServerSource::rebuildCacheIfDamaged() {
    if (!cache_->isDamaged() || std::exchange(hasRebuiltCache_, true)) return;
    logWarning("Tile source %S: the cache %S is damaged, and is rebuilt", getPath(), cache_->path.get());
    const auto isNeeded = [this] { return isHeldByOthers(); };
    const Retained<CompactNumberSet> rescued =
        cache_->rebuild({.metadata = metadata_.get(), .checksumsFit = role_->hasChecksums(), .shouldGoOn = isNeeded});
    if (!rescued) return;
    // Queued, since what observers throw must not end the thread.
    runOnThread(
        [this, rescued] { role_->tilesWereLost([rescued](uint32_t tile) { return !rescued->contains(tile); }); });
}
