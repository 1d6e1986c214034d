// Damage in the cache. What is sound stays, since there may be no network to fetch it again; what is lost no longer
// counts as stored, for this source and for its partner.
#include "core/logging/log.h"
#include "geography/tiles/TileAbstract.h"
#include "vectordata/tileclient/PairMember.h"
#include "vectordata/tileclient/TileCache.h"
#include "vectordata/tileclient/VDDatabaseServerSource.h"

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
    } else if (!member_->distrust(id)) {
        return;  // with a checksum, it is what the server has
    }
    member_->tilesWereLost([id](uint32_t tile) { return tile == id; });
}

void VDDatabaseServerSource::rebuildCacheIfDamaged() {
    if (!cache_->isDamaged() || std::exchange(hasRebuiltCache_, true)) return;
    logWarning("Tile source %S: the cache %S is damaged, and is rebuilt", getPath(), cache_->path.get());
    const auto isNeeded = [this] { return isHeldByOthers(); };
    const Retained<CompactNumberSet> rescued =
        cache_->rebuild({.metadata = metadata_.get(), .checksumsFit = member_->hasChecksums(), .shouldGoOn = isNeeded});
    if (!rescued) return;
    // Queued, since what observers throw must not end the thread.
    runOnThread(
        [this, rescued] { member_->tilesWereLost([rescued](uint32_t tile) { return !rescued->contains(tile); }); });
}
