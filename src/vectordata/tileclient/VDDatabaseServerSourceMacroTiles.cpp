// Macro tiles, and how the two sources of a pair hand their contents over.
#include <algorithm>

#include "communication/BaseConnectivityManager.h"
#include "core/logging/log.h"
#include "core/notifications/NotificationCenter.h"
#include "vectordata/tileclient/MacroTileHandOver.h"
#include "vectordata/tileclient/TileCache.h"
#include "vectordata/tileclient/VDDatabaseServerSourcePair.h"
#include "vectordata/tileclient/tileMessages.h"
#include "vectordata/tileclient/tileProtocol.h"

namespace {

constexpr uint32_t exchangeCountId = TileCache::exchangeCountId;

/// What the display source has done for the macro source, as both caches of a pair count it. Where they differ, one of
/// the files is an older one.
int64_t exchangeCount(TileCache& cache, int64_t ifNone) {
    auto* count = cast<BaseNumber>(cache.data(TileCache::signedId(exchangeCountId)));
    return count ? count->longLongValue() : ifNone;
}

/// To be saved with what the exchange has changed.
BaseObject* countExchange(TileCache& cache) {
    BaseObject* count = boxed(exchangeCount(cache, 0) + 1);
    cache.store(exchangeCountId, nullptr, count);
    return count;
}

}  // namespace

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

VDDatabaseServerSource* VDDatabaseServerSource::partner() {
    VDDatabaseServerSourcePair* pair = pair_.get();
    if (!pair) return nullptr;
    return isDisplaySource() ? pair->secondary() : pair->primary();
}

void VDDatabaseServerSource::joinPair() {
    VDDatabaseServerSource* other = partner();
    if (!other) return;
    if (isDisplaySource()) {
        NotificationCenter::subscribe(this, processMacroTileName_, &VDDatabaseServerSource::processMacroTile,
                                      NotifySubscriberThread);
        NotificationCenter::subscribe(this, deleteMacroTileName_, &VDDatabaseServerSource::deleteMacroTile,
                                      NotifySubscriberThread);
    } else if (isMacroSource() && other->openCache()) {
        runOnThread([this] { compareWithPartner(); });  // before it looks at any area
    }
}

/// Whether the metadata of both belong together. The server may have other names for the editions of the two layers:
/// then each source must have asked for its own since the other got its edition.
bool VDDatabaseServerSource::isInStepWithPartner() {
    VDDatabaseServerSource* other = partner();
    return !other ||
           objectsAreEqual(tileProtocol::editionOf(metadata_.get()), tileProtocol::editionOf(other->metadata_.get())) ||
           (!isBehind(*other) && !other->isBehind(*this));
}

void VDDatabaseServerSource::hearOfPartnersMetadata() {
    VDDatabaseServerSource* other = partner();
    if (other && isBehind(*other) && !isInStepWithPartner())
        tasks_.add(Job::kDownloadMetadata, Priority::kUpdatingMetadata, nullptr, metadataContext_);
    else if (isMacroSource())
        refreshAreas();  // it may have waited for this edition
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
    BaseObject* count = exchange->objectForKey("count"_S);
    return count && cache_->store(exchangeCountId, nullptr, count);
}

/// The partner's file may have been lost, replaced by an older one, or left with holes by an earlier version.
void VDDatabaseServerSource::compareWithPartner() {
    VDDatabaseServerSource* display = partner();
    const int64_t count = display ? exchangeCount(*display->cache_, 0) : 0;
    if (!display || exchangeCount(*cache_, -1) == count) return;
    if (distrustMacroTilesWith([display](uint32_t tile) { return !display->cameWithMacroTile(tile); }))
        cache_->store(exchangeCountId, nullptr, boxed(count));
}

/// What the present edition lacks goes once all that the areas need of that edition is there. The route may not be
/// known yet, so it goes only while what that needs can be fetched.
void VDDatabaseServerSource::dropFormerEdition() {
    const CompactNumberSet* existing = cache_->existingTiles();
    const bool canFetch =
        contact_.hasAnsweredLately() && BaseConnectivityManager::sharedManager()->isBroadbandAvailable();
    if (!handOver_ || !existing || !canFetch || !areas_.registered.areAllDownloaded()) return;
    CompactNumberSet* former = areas_.registered.tiles();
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

TaskResult VDDatabaseServerSource::decodeTilesList() { return cache_->readTileList() ? kTaskDone : kTaskFailed; }

// The display source

bool VDDatabaseServerSource::cameWithMacroTile(uint32_t id) {
    if (!isDisplaySource()) return false;
    const std::optional<TileCache::Row> row = cache_->row(id);
    return row && row->md5 && row->md5->hasPrefix(TileCache::macroMark);
}

void VDDatabaseServerSource::processMacroTile(NotificationMessage& message) {
    auto* bytes = message.data->objectForKey<BaseBuffer>("data"_S);
    VectorTile::MacroTile* macro = decodeMacroTile(bytes);
    if (!macro || !isInStepWithPartner()) return;  // older tiles would pass for those of the present edition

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
    for (const uint32_t id : emptyIds) isStored = isStored && store(id, boxed(tileProtocol::kServerTileEmpty));
    logDebug("Macro tile received: %d tiles, %d empty tiles, %kB", tileCount, emptyIds.size(), bytes->length());

    BaseObject* count = countExchange(*cache_);
    if (isStored && cache_->isOnDisk(*ids)) message.data->setObjectForKey(count, "count"_S);
    announceTiles(ids->toNumberArray());
}

void VDDatabaseServerSource::deleteMacroTile(NotificationMessage& message) {
    const CompactNumberSet* needed = areas_.registered.tiles();
    bool isDone = true;
    for (const uint32_t id : tilesInMacroTile(message.data->objectForKey<BaseBuffer>("data"_S))->numbers())
        if (isDone && cameWithMacroTile(id))
            isDone = needed->contains(id) ? cache_->removeMacroMark(id) : deleteTile(id);
    BaseObject* count = countExchange(*cache_);
    if (isDone && cache_->commit()) message.data->setObjectForKey(count, "count"_S);
}
