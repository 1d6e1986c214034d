/*
 * Keeps the two tile sources of a pair in step: the macro source fetches macro tiles, and the
 * display source stores the tiles inside them. The macro source sends each request through
 * NotificationCenter and blocks in ask; the display source handles it on its own thread and
 * answers by putting a count into the message's dictionary. No count means failure. Both caches
 * save that number, so compareWithPartner can tell later that one of them has missed an exchange.
 * Whether both have the same edition is decided by its name or, failing that, by request and
 * arrival times.
 */
#include "vectordata/tileclient/SourceRole.h"

#include <algorithm>

#include "communication/BaseConnectivityManager.h"
#include "core/logging/log.h"
#include "core/notifications/NotificationCenter.h"
#include "platform/clock.h"
#include "vectordata/tileclient/VDDatabaseServerSourcePair.h"
#include "vectordata/tileclient/tileMessages.h"

using SourceRole = VDDatabaseServerSource::SourceRole;
using PairedRole = VDDatabaseServerSource::PairedRole;
using DisplayRole = VDDatabaseServerSource::DisplayRole;
using MacroRole = VDDatabaseServerSource::MacroRole;

namespace {

constexpr uint32_t exchangeCountId = TileCache::exchangeCountId;

/// What the display source has done for the macro source, as both caches of a pair count it. Where they differ, one of
/// the files is an older one.
int64_t exchangeCount(TileCache& cache, int64_t ifNone) {
    // The fallback lets a caller tell a cache without a count from one whose count is 0.
    auto* count = cast<BaseNumber>(cache.data(TileCache::signedId(exchangeCountId)));
    return count ? count->longLongValue() : ifNone;
}

/// To be saved with what the exchange has changed.
BaseObject* countExchange(TileCache& cache) {
    // A cache without a count starts from 0, so its first exchange is number 1.
    BaseObject* count = boxed(exchangeCount(cache, 0) + 1);
    cache.store(exchangeCountId, nullptr, count);
    return count;
}

}  // namespace

// Stops at the first tile that cannot be deleted and returns false, with those before it deleted
// already. An empty set gives true.
bool SourceRole::deleteTiles(const CompactNumberSet& tiles) {
    return std::ranges::all_of(tiles.numbers(), [this](uint32_t id) { return source_.deleteTile(id); });
}

// Both

PairedRole::PairedRole(VDDatabaseServerSource& source, VDDatabaseServerSourcePair* pair)
    : SourceRole(source),
      processMacroTileName_(formatted("VDDatabaseServerSource::processMacroTile(%p, data)", pair)),
      deleteMacroTileName_(formatted("VDDatabaseServerSource::deleteMacroTile(%p)", pair)) {}

// The request time lies before the edition's time, which is taken now, on arrival. Both are set
// before the partner is told, because it compares them on its own thread.
void PairedRole::metadataArrived(double requestTime, bool isNewEdition) {
    metadataTime_ = requestTime;
    if (isNewEdition) editionTime_ = platform::monotonicSeconds();
    VDDatabaseServerSource* other = partner();
    if (other) other->runOnThread([other] { roleOf(other).hearOfPartnersMetadata(); });
}

// Asks the server again only if this source's last request is older than the partner's edition and
// the editions differ. Asked at 100, with the partner's edition arriving at 105, it is behind;
// asked again at 106, it no longer is, and that edition prompts no further request.
void PairedRole::hearOfPartnersMetadata() {
    VDDatabaseServerSource* other = partner();
    if (other && isBehind(roleOf(other)) && !hasSameEdition())
        source_.tasks_.add(Job::kDownloadMetadata, Priority::kUpdatingMetadata, nullptr, source_.metadataContext_);
    else
        partnerHasMetadata();
}

/// The server may have other names for the editions of the two layers: then each source must have asked for its own
/// since the other got its edition.
bool PairedRole::hasSameEdition() const {
    using tileProtocol::editionOf;
    // If this source asked at 100 and got its edition at 101, and the partner asked at 102 and got
    // its own at 103, only this one is behind, as 100 < 103. Once it has asked again at 104
    // without finding a new edition, neither is behind and differing names are accepted.
    VDDatabaseServerSource* other = partner();
    return !other || objectsAreEqual(editionOf(source_.metadata_.get()), editionOf(other->metadata_.get())) ||
           (!isBehind(roleOf(other)) && !roleOf(other).isBehind(*this));
}

// The display source

VDDatabaseServerSource* DisplayRole::partner() const {
    // The display source is the pair's primary and the macro source its secondary.
    VDDatabaseServerSourcePair* pair = source_.pair_.get();
    return pair ? pair->secondary() : nullptr;
}

void DisplayRole::join() {
    const auto on = [this](BaseString* name, void (DisplayRole::*handler)(NotificationMessage&)) {
        NotificationCenter::subscribeLambda(
            &source_, name, [=, this](NotificationMessage& message) { (this->*handler)(message); },
            NotifySubscriberThread);
    };
    // The names contain the pair's address, which keeps the messages of different pairs apart.
    // Subscribing comes before the comparison below, since that may have macro tiles fetched and
    // handed over again.
    on(processMacroTileName_, &DisplayRole::processMacroTile);
    on(deleteMacroTileName_, &DisplayRole::deleteMacroTile);
    // Where another program has held this source's file, the partner has begun without it.
    VDDatabaseServerSource* macro = partner();
    if (macro && macro->isStarted())
        macro->runOnThread([macro] { static_cast<MacroRole&>(*macro->role_).compareWithPartner(); });
}

// The origin is kept as a prefix of the stored checksum. A tile without a row or a checksum counts
// as not having come with a macro tile.
bool DisplayRole::cameWithMacroTile(uint32_t id) const {
    const std::optional<TileCache::Row> row = source_.cache_->row(id);
    return row && row->md5 && row->md5->hasPrefix(TileCache::macroMark);
}

bool DisplayRole::prepareToStore(uint32_t id, BaseString*& md5, BaseObject*&) {
    if (cameWithMacroTile(id)) md5 = md5->stringByPrependingString(TileCache::macroMark);  // it still belongs to that
    return true;
}

// A marked tile is left alone and still counts as success, because its removal is up to
// deleteMacroTile.
bool DisplayRole::deleteTiles(const CompactNumberSet& tiles) {
    const auto isKeptOrDeleted = [this](uint32_t id) { return cameWithMacroTile(id) || source_.deleteTile(id); };
    return std::ranges::all_of(tiles.numbers(), isKeptOrDeleted);
}

// Leaves out the tiles that deleteTiles would keep, so that the sum covers only what can be freed.
int64_t DisplayRole::sizeOf(const CompactNumberSet& tiles) {
    std::vector<uint32_t> own = tiles.numbers();
    std::erase_if(own, [this](uint32_t id) { return cameWithMacroTile(id); });
    return PairedRole::sizeOf(*make<CompactNumberSet>(std::move(own)));
}

// The mark is tested first, so a tile without it is neither entered in fetchedAgain_ nor
// distrusted here.
bool DisplayRole::distrust(uint32_t id) {
    return cameWithMacroTile(id) && source_.fetchedAgain_->insert(id) &&
           source_.cache_->distrust(id, TileCache::macroMark);
}

// The test is captured by copy, since it runs on the macro source's thread and may outlast this
// call.
void DisplayRole::tilesWereLost(const TileTest& isLost) {
    if (VDDatabaseServerSource* macro = partner())
        macro->runOnThread([macro, isLost] { static_cast<MacroRole&>(*macro->role_).distrustMacroTilesWith(isLost); });
    source_.refreshAreas();
}

void DisplayRole::metadataArrived(double requestTime, bool isNewEdition) {
    PairedRole::metadataArrived(requestTime, isNewEdition);
    doubtFormerMacroTiles();
}

// The areas must be refreshed here, as nothing else follows; after metadataArrived the caller
// looks at them anyway.
void DisplayRole::partnerHasMetadata() {
    if (doubtFormerMacroTiles()) source_.refreshAreas();
}

/// The server may publish the partner's new edition after this source's. What its macro tiles have brought until then
/// has counted as new, and may have replaced what was.
bool DisplayRole::doubtFormerMacroTiles() {
    VDDatabaseServerSource* macro = partner();
    const double time = macro ? roleOf(macro).editionTime() : editionOfMacroTiles_;
    // The time is replaced even if nothing is doubted, so each change counts once: from 0 to 50
    // the contents are doubted, and the next call finds 50 again and returns false. Without a
    // partner the time equals itself and nothing happens.
    return std::exchange(editionOfMacroTiles_, time) != time && source_.cache_->doubtMacroContents();
}

void DisplayRole::processMacroTile(NotificationMessage& message) {
    // The early return below sets no count, so the waiting ask returns false.
    auto* bytes = message.data->objectForKey<BaseBuffer>("data"_S);
    VectorTile::MacroTile* macro = decodeMacroTile(bytes);
    if (!macro || !hasSameEdition()) return;  // older tiles would pass for those of the present edition

    auto* ids = make<CompactNumberSet>();
    const auto store = [&](uint32_t id, BaseObject* data) {
        ids->insert(id);
        return source_.storeTile(id, TileCache::macroMark, data);
    };
    const std::vector<uint32_t> fullIds = idsOf(macro->tile_ids), emptyIds = idsOf(macro->empty_tile_ids);
    BaseArray* contents = orEmpty(macro->tile_contents.get());
    // The two lists may differ in length: of 5 ids with 3 contents, the first 3 are stored.
    const std::size_t tileCount = std::min<std::size_t>(fullIds.size(), contents->count());
    bool isStored = true;
    // After the first failure no further tile is stored or entered in the set of ids.
    for (uint32_t i = 0; i < tileCount; ++i) isStored = isStored && store(fullIds[i], contents->objectAtIndex(i));
    for (const uint32_t id : emptyIds) isStored = isStored && store(id, boxed(tileProtocol::kServerTileEmpty));
    logDebug("Macro tile received: %d tiles, %d empty tiles, %kB", tileCount, emptyIds.size(), bytes->length());

    // The count rises even if a tile failed, but the macro source hears of it only on success.
    // After a failure this cache may say 8 and the other still 7, which is the difference that
    // compareWithPartner looks for.
    BaseObject* count = countExchange(*source_.cache_);
    if (isStored && source_.cache_->isOnDisk(*ids)) message.data->setObjectForKey(count, "count"_S);
    source_.announceTiles(ids->toNumberArray());
}

void DisplayRole::deleteMacroTile(NotificationMessage& message) {
    TileCache& cache = *source_.cache_;
    // A tile that a registered area still needs only loses its mark and from then on counts as
    // this source's own; the others are deleted. Tiles without the mark are not touched.
    const CompactNumberSet* needed = source_.areas_.registered.tiles();
    bool isDone = true;
    for (const uint32_t id : tilesInMacroTile(message.data->objectForKey<BaseBuffer>("data"_S))->numbers())
        if (isDone && cameWithMacroTile(id))
            isDone = needed->contains(id) ? cache.removeMacroMark(id) : source_.deleteTile(id);
    BaseObject* count = countExchange(cache);
    // The answer is given only after the commit, so the macro source cannot record a removal that
    // was not saved.
    if (isDone && cache.commit()) message.data->setObjectForKey(count, "count"_S);
}

// The macro source

MacroRole::MacroRole(VDDatabaseServerSource& source, VDDatabaseServerSourcePair* pair)
    : PairedRole(source, pair),
      handOver_(*source.cache_,
                {.takeContents = [this](BaseBuffer* macroTile) { return ask(processMacroTileName_, macroTile); },
                 .dropTiles = [this](BaseBuffer* macroTile) { return ask(deleteMacroTileName_, macroTile); }}) {}

VDDatabaseServerSource* MacroRole::partner() const {
    VDDatabaseServerSourcePair* pair = source_.pair_.get();
    return pair ? pair->primary() : nullptr;
}

void MacroRole::join() {
    VDDatabaseServerSource* display = partner();
    if (display && display->openCache())
        source_.runOnThread([this] { compareWithPartner(); });  // before it looks at any area
}

void MacroRole::compareWithPartner() {
    VDDatabaseServerSource* display = partner();
    // A missing count reads as 0 for the display source but as -1 for this one, so a macro cache
    // that has never recorded an exchange differs even from a new display cache and is checked.
    const int64_t count = display ? exchangeCount(*display->cache_, 0) : 0;
    if (!display || exchangeCount(*source_.cache_, -1) == count) return;
    const auto& role = static_cast<const DisplayRole&>(*display->role_);
    // The count is taken over only when the distrust has been committed. After a failure the
    // counts still differ, and the next comparison tries again.
    if (distrustMacroTilesWith([&role](uint32_t tile) { return !role.cameWithMacroTile(tile); }))
        source_.cache_->store(exchangeCountId, nullptr, boxed(count));
}

void MacroRole::metadataArrived(double requestTime, bool isNewEdition) {
    requestTilesList();
    PairedRole::metadataArrived(requestTime, isNewEdition);
}

// The new context replaces the one of the last list request, so a request that still waits is
// cancelled rather than run twice.
void MacroRole::requestTilesList() {
    source_.cache_->readTileList();  // that of another tag no longer holds
    auto* list = make<CompactNumberSet>(std::vector{TileCache::tileListId});
    source_.tasks_.add(Job::kGetTilesInfo, Priority::kInitialMetadataLoad, Dict("tiles"_S, list),
                       source_.tasks_.newAreaContext("#TileList"_S));
}

/// True once the partner has done it and saved the result. The partner never waits for this source.
bool MacroRole::ask(BaseString* request, BaseBuffer* macroTile) {
    // Shared with the callback, which may come after this method has stopped waiting and returned.
    const auto isOver = std::make_shared<bool>(false);
    const auto wake = [source = Weak(&source_), isOver](uint32_t) {
        if (auto* self = source.get()) self->updateAndNotify([&] { *isOver = true; });
    };
    BaseDictionary* exchange = Dict("data"_S, macroTile);
    NotificationCenter::notify(request, exchange, &source_, wake);
    // Blocks this source's thread until the display source has finished, or until nobody else
    // holds this source and the answer no longer matters.
    source_.waitUntil([&] { return *isOver || !source_.isHeldByOthers(); });
    BaseObject* count = exchange->objectForKey("count"_S);
    return count && source_.cache_->store(exchangeCountId, nullptr, count);
}

// The hand-over comes first, and its failure keeps the macro tile from being stored. Data that
// isn't a buffer, such as the number for an empty tile, is passed on as null and stored unchanged;
// a buffer is stored without its contents, which the display source now has.
bool MacroRole::prepareToStore(uint32_t id, BaseString*&, BaseObject*& data) {
    auto* macroTile = cast<BaseBuffer>(data);
    if (!handOver_.replace(id, macroTile)) return false;
    if (macroTile) data = macroTileWithoutContents(macroTile);
    return true;
}

// The partner's tiles go first. If that fails the macro tiles stay, because their records tell
// which tiles they brought.
bool MacroRole::deleteTiles(const CompactNumberSet& tiles) {
    return handOver_.withdraw(tiles) && SourceRole::deleteTiles(tiles);
}

// Measured in the display source's cache, where the contents lie.
int64_t MacroRole::sizeOf(const CompactNumberSet& tiles) {
    VDDatabaseServerSource* display = partner();
    return display ? display->cache_->sizeOf(*handOver_.tilesHeldOnlyBy(tiles)) : 0;
}

/// The route may not be known yet, so tiles go only while what that needs can be fetched.
void MacroRole::dropFormerEdition() {
    const CompactNumberSet* existing = source_.cache_->existingTiles();
    const bool canFetch =
        source_.contact_.hasAnsweredLately() && BaseConnectivityManager::sharedManager()->isBroadbandAvailable();
    const RegisteredAreas& areas = source_.areas_.registered;
    if (!existing || !canFetch || !areas.areAllDownloaded()) return;
    // With areas that need tiles 1, 2 and 3, an edition that has 1 and 2, and a cache that holds
    // 3, only 3 is dropped.
    CompactNumberSet* former = areas.tiles();
    former->subtract(*existing);
    if (!former->isEmpty()) former->intersect(*source_.cache_->storedTiles());
    if (handOver_.withdraw(*former) && handOver_.dropFormerTiles()) SourceRole::deleteTiles(*former);
}

void MacroRole::tilesWereLost(const TileTest&) {
    if (source_.cache_->tag()) requestTilesList();
    source_.refreshAreas();
}

bool MacroRole::distrustMacroTilesWith(const TileTest& isLost) {
    const CompactNumberSet* incomplete = handOver_.holdersOf(isLost);
    source_.rebuildCacheIfDamaged();  // it takes no changes before
    const auto distrust = [this](uint32_t id) { return source_.cache_->distrust(id); };
    // Stops at the first failure without a commit. The areas are refreshed either way, so that
    // what is distrusted by then can be fetched.
    const bool isDone = std::ranges::all_of(incomplete->numbers(), distrust) && source_.cache_->commit();
    source_.refreshAreas();
    return isDone;
}
