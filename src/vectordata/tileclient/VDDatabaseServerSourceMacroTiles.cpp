// Macro tiles. In a pair their contents live in the display source's cache alone, and the macro source keeps a record
// of what each held. These are two files, which a crash may find at any step. So a record has its checksum, and counts,
// only after its contents are on disk, and loses it before they go.
#include <algorithm>

#include "core/logging/log.h"
#include "core/notifications/NotificationCenter.h"
#include "vectordata/tileclient/TileCache.h"
#include "vectordata/tileclient/VDDatabaseServerSourcePair.h"
#include "vectordata/tileclient/tileMessages.h"

void VDDatabaseServerSource::setSourcePair(VDDatabaseServerSourcePair* pair) {
    pair_ = pair;
    processMacroTileName_ = formatted("VDDatabaseServerSource::processMacroTile(%p, data)", pair);
    deleteMacroTileName_ = formatted("VDDatabaseServerSource::deleteMacroTile(%p)", pair);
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
    BaseDictionary* exchange = Dict("data"_S, macroTile);
    NotificationCenter::notify(request, exchange, this, wake);
    waitUntil([&] { return *isOver || !isHeldByOthers(); });
    return exchange->boolForKey("done"_S);
}

bool VDDatabaseServerSource::storeMacroTile(uint32_t id, BaseString* md5, BaseObject* data) {
    auto* bytes = cast<BaseBuffer>(data);
    if (!bytes) return withdrawMacroTiles(*make<CompactNumberSet>(std::vector{id})) && storeTile(id, md5, data);
    BaseBuffer* record = macroTileWithoutContents(bytes);
    // The first record lets a later clean-up find contents whose arrival was never confirmed.
    return cache_->store(id, nullptr, record) && cache_->commit() && askPartner(processMacroTileName_, bytes) &&
           storeTile(id, md5, record);
}

/// Takes the contents of those that are stored out of the partner's cache.
bool VDDatabaseServerSource::withdrawMacroTiles(const CompactNumberSet& ids) {
    std::vector<BaseBuffer*> records;
    for (const uint32_t id : ids.numbers()) {
        auto* record = cast<BaseBuffer>(cache_->data(id));
        if (!record) continue;
        if (!cache_->distrust(id)) return false;
        records.push_back(record);
    }
    if (!records.empty() && !cache_->commit()) return false;
    for (BaseBuffer* record : records)
        if (!askPartner(deleteMacroTileName_, record)) return false;
    return true;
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

bool VDDatabaseServerSource::cameWithMacroTile(uint32_t id) {
    if (!isDisplaySource()) return false;
    const std::optional<TileCache::Row> row = cache_->row(id);
    return row && row->md5 && row->md5->hasPrefix(TileCache::macroMark);
}

void VDDatabaseServerSource::processMacroTile(NotificationMessage& message) {
    auto* bytes = message.data->objectForKey<BaseBuffer>("data"_S);
    VectorTile::MacroTile* macro = decodeMacroTile(bytes);
    if (!macro) return;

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
    // Of a damaged record nothing can be found, and it may go.
    auto* ids = make<CompactNumberSet>();
    if (auto* macro = decodeMacroTile(message.data->objectForKey<BaseBuffer>("data"_S)))
        for (const auto& field : {macro->tile_ids, macro->empty_tile_ids})
            ids->unite(*make<CompactNumberSet>(idsOf(field)));
    const bool isDeleted = std::ranges::all_of(ids->numbers(), [this](uint32_t id) { return deleteTile(id); });
    message.data->setObjectForKey(isDeleted && cache_->commit(), "done"_S);

    ids->intersect(*tilesOfCurrentAreas());
    if (!ids->isEmpty()) refreshRouteAndUserAreas();  // the view has lost tiles
}
