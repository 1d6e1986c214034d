/*
 * Keeps results by tile and then by loader. Slots are shared pointers, so erasing an entry doesn't
 * disturb a worker that is still filling one; the next `slotFor` simply makes a fresh, empty slot.
 */
#include "vectormovingmap/loading/TileResultCache.h"

#include "geography/tiles/TileAbstract.h"

namespace {

// Climbs from the tile through its parents until one is in the set. Running out of parents means
// that it lies outside.
bool liesInside(TileAbstract* tile, const TileResultCache::TileIds& tiles) {
    const BaseAutoreleaseInstance pool;
    while (tile && !tiles.contains(tile->packedId())) tile = tile->parent();
    return tile != nullptr;
}

}  // namespace

TileResultCache::TileResultCache() = default;
TileResultCache::~TileResultCache() = default;

TileResultCache::Slot TileResultCache::slotFor(TileAbstract* tile, const VectorLoaderAbstract* loader) {
    Entry& entry = entries_[tile->packedId()];
    // Kept because `forgetInside` needs the tile's parents, not just its id.
    entry.tile = tile;
    Slot& slot = entry.slots[loader];
    if (!slot) slot = std::make_shared<Retained<BaseDictionary>>();
    return slot;
}

void TileResultCache::keepOnly(const TileIds& tiles) {
    std::erase_if(entries_, [&](const auto& entry) { return !tiles.contains(entry.first); });
}

void TileResultCache::forget(const VectorLoaderAbstract* loader) {
    for (auto& [id, entry] : entries_) entry.slots.erase(loader);
}

void TileResultCache::forgetInside(const VectorLoaderAbstract* loader, const TileIds& tiles) {
    for (auto& [id, entry] : entries_)
        if (liesInside(entry.tile, tiles)) entry.slots.erase(loader);
}

void TileResultCache::clear() { entries_.clear(); }
