// Macro tiles, and how the two sources of a pair hand their contents over.
#include <algorithm>

#include "core/logging/log.h"
#include "core/notifications/NotificationCenter.h"
#include "vectordata/tileclient/MacroTileHandOver.h"
#include "vectordata/tileclient/TileCache.h"
#include "vectordata/tileclient/VDDatabaseServerSourcePair.h"
#include "vectordata/tileclient/tileMessages.h"

void VDDatabaseServerSource::setSourcePair(VDDatabaseServerSourcePair* pair) {
    pair_ = pair;
    processMacroTileName_ = formatted("VDDatabaseServerSource::processMacroTile(%p, data)", pair);
    deleteMacroTileName_ = formatted("VDDatabaseServerSource::deleteMacroTile(%p)", pair);
    if (!isMacroSource()) return;
    const auto ask = [this](BaseString* request) {
        return [this, request = Retained(request)](BaseBuffer* macroTile) { return askPartner(request, macroTile); };
    };
    handOver_ = std::make_unique<MacroTileHandOver>(
        *cache_, MacroTileHandOver::Partner{ask(processMacroTileName_), ask(deleteMacroTileName_)});
}

void VDDatabaseServerSource::joinPair() {
    VDDatabaseServerSourcePair* pair = pair_.get();
    if (!pair) return;
    if (isDisplaySource()) {
        NotificationCenter::subscribe(this, processMacroTileName_, &VDDatabaseServerSource::processMacroTile,
                                      NotifySubscriberThread);
        NotificationCenter::subscribe(this, deleteMacroTileName_, &VDDatabaseServerSource::deleteMacroTile,
                                      NotifySubscriberThread);
    } else if (isMacroSource()) {
        // The partner's file may have been lost. Only now can that be told: soon it holds the tiles in view again.
        VDDatabaseServerSource* partner = pair->primary();
        if (partner->openCache() && partner->cache_->isEmpty()) cache_->distrustAllTiles();
    }
}

// The macro source

/// True once the partner has done it and saved the result. The partner never waits for this source.
bool VDDatabaseServerSource::askPartner(BaseString* request, BaseBuffer* macroTile) {
    const auto isOver = std::make_shared<bool>(false);
    const auto wake = [source = Weak(this), isOver](uint32_t) {
        if (auto* self = source.get()) self->updateAndNotify([&] { *isOver = true; });
    };
    BaseDictionary* exchange = Dict("data"_S, macroTile, "tag"_S, cache_->tag());
    NotificationCenter::notify(request, exchange, this, wake);
    waitUntil([&] { return *isOver || !isHeldByOthers(); });
    return exchange->boolForKey("done"_S);
}

/// Whether the partner takes tiles of this source's edition. It has metadata of its own, which may be older or newer.
bool VDDatabaseServerSource::isInStepWithPartner() {
    VDDatabaseServerSourcePair* pair = pair_.get();
    return !handOver_ || !pair || objectsAreEqual(tagOf(pair->primary()->metadata_.get()), cache_->tag());
}

/// What the present edition lacks goes once all that the areas need of that edition is there.
void VDDatabaseServerSource::dropFormerEdition() {
    const CompactNumberSet* existing = serverTileList_.get();
    if (!handOver_ || !existing || !areas_.areAllDownloaded()) return;
    CompactNumberSet* former = areas_.tiles();
    former->subtract(*existing);
    if (!former->isEmpty()) former->intersect(*cache_->storedTiles());
    if (!handOver_->withdraw(*former) || !handOver_->dropFormerTiles()) return;
    for (const uint32_t id : former->numbers()) deleteTile(id);
}

void VDDatabaseServerSource::requestTilesList() {
    decodeTilesList();  // that of another tag no longer holds
    auto* list = make<CompactNumberSet>(std::vector{TileCache::tileListId});
    tasks_.add(Job::kGetTilesInfo, Priority::kInitialMetadataLoad, Dict("tiles"_S, list),
               tasks_.newAreaContext("#TileList"_S));
}

VDDatabaseServerSource::TaskResult VDDatabaseServerSource::decodeTilesList() {
    const bool isValid = isMacroSource() && cache_->tagTiles().contains(TileCache::tileListId);
    const auto stored =
        isValid ? cache_->checkedData(TileCache::signedId(TileCache::tileListId)) : TileCache::CheckedData{};
    if (stored.isDamaged) cache_->remove(TileCache::tileListId);
    VectorTile::MacroTile* list = decodeMacroTile(cast<BaseBuffer>(stored.data));
    serverTileList_.set(list ? make<CompactNumberSet>(idsOf(list->tile_ids)) : nullptr);
    return list ? kTaskDone : kTaskFailed;
}

// The display source

/// Null without one.
VDDatabaseServerSource* VDDatabaseServerSource::macroPartner() {
    VDDatabaseServerSourcePair* pair = pair_.get();
    return pair && isDisplaySource() ? pair->secondary() : nullptr;
}

bool VDDatabaseServerSource::cameWithMacroTile(uint32_t id) {
    if (!isDisplaySource()) return false;
    const std::optional<TileCache::Row> row = cache_->row(id);
    return row && row->md5 && row->md5->hasPrefix(TileCache::macroMark);
}

void VDDatabaseServerSource::processMacroTile(NotificationMessage& message) {
    auto* bytes = message.data->objectForKey<BaseBuffer>("data"_S);
    VectorTile::MacroTile* macro = decodeMacroTile(bytes);
    // Tiles of another edition would pass for those of the present one.
    if (!macro || !objectsAreEqual(message.data->stringForKey("tag"_S), cache_->tag())) return;

    auto* ids = make<CompactNumberSet>();
    const auto store = [&](uint32_t id, BaseObject* data) {
        ids->insert(id);
        return storeTile(id, TileCache::macroMark, data);
    };
    const std::vector<uint32_t> fullIds = idsOf(macro->tile_ids), emptyIds = idsOf(macro->empty_tile_ids);
    BaseArray* contents = orEmpty(macro->tile_contents.get());
    const std::size_t tileCount = std::min<std::size_t>(fullIds.size(), contents->count());
    bool isStored = true;
    for (uint32_t i = 0; i < tileCount; ++i) isStored = isStored && store(fullIds[i], contents->objectAtIndex(i));
    for (const uint32_t id : emptyIds) isStored = isStored && store(id, boxed(kServerTileEmpty));
    logDebug("Macro tile received: %d tiles, %d empty tiles, %kB", tileCount, emptyIds.size(), bytes->length());

    message.data->setObjectForKey(isStored && isOnDisk(ids), "done"_S);
    announceTiles(ids->toNumberArray());
}

void VDDatabaseServerSource::deleteMacroTile(NotificationMessage& message) {
    const CompactNumberSet* needed = areas_.tiles();
    bool isDone = true;
    for (const uint32_t id : tilesInMacroTile(message.data->objectForKey<BaseBuffer>("data"_S))->numbers())
        if (isDone && cameWithMacroTile(id))
            isDone = needed->contains(id) ? cache_->removeMacroMark(id) : deleteTile(id);
    message.data->setObjectForKey(isDone && cache_->commit(), "done"_S);
}
