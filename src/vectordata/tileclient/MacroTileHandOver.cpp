/*
 * Keeps the partner's tiles in step with per-macro-tile records by comparing sets of tile numbers.
 * A replacement first parks the tiles that drop out in a shared record for former tiles, then
 * stores and commits the new record, and only then hands the contents over. Removal takes away
 * just the tiles that no remaining record lists.
 */
#include "vectordata/tileclient/MacroTileHandOver.h"

#include <algorithm>

#include "vectordata/tileclient/TileCache.h"
#include "vectordata/tileclient/tileMessages.h"

bool MacroTileHandOver::replace(uint32_t id, BaseBuffer* macroTile) {
    CompactNumberSet *tiles = tilesInMacroTile(macroTile), *former = tilesHeldBy(id);
    former->subtract(*tiles);
    // If the record held 1, 2, 3 and the new contents are 2, 3, 4, tile 1 is added to those
    // already parked. This must precede overwriting the record, or no record would list tile 1 and
    // nothing could drop it later.
    if (!former->isEmpty()) {
        former->unite(*tilesHeldBy(TileCache::formerTilesId));
        if (!records_.store(TileCache::formerTilesId, nullptr, encodeMacroTile(*former))) return false;
    }
    if (!macroTile) return true;
    // This record lets a later clean-up find contents whose arrival was never confirmed.
    return records_.store(id, nullptr, encodeMacroTile(*tiles)) && records_.commit() &&
           partner_.takeContents(macroTile);
}

bool MacroTileHandOver::dropFormerTiles() {
    auto* former = make<CompactNumberSet>(std::vector{TileCache::formerTilesId});
    return tilesHeldBy(TileCache::formerTilesId)->isEmpty() ||
           (dropTilesOf(*former) && records_.remove(TileCache::formerTilesId));
}

bool MacroTileHandOver::withdraw(const CompactNumberSet& ids) {
    bool isAnyHeld = false;
    for (const uint32_t id : ids.numbers()) {
        if (tilesHeldBy(id)->isEmpty()) continue;
        if (!records_.distrust(id)) return false;
        isAnyHeld = true;
    }
    // The loss of the checksums is committed before the partner drops anything, so a crash in
    // between can't leave a record vouching for missing contents.
    return !isAnyHeld || (records_.commit() && dropTilesOf(ids));
}

// With 7 holding tiles 1 and 2, and 8 holding 2 and 3, asking for 7 yields tile 1. The record of
// former tiles counts as a holder too, so parked tiles stay until dropFormerTiles.
CompactNumberSet* MacroTileHandOver::tilesHeldOnlyBy(const CompactNumberSet& ids) {
    auto* tiles = make<CompactNumberSet>();
    for (const uint32_t id : ids.numbers()) tiles->unite(*tilesHeldBy(id));
    if (tiles->isEmpty()) return tiles;
    forEachRecord([&](uint32_t id, const CompactNumberSet& held) {
        if (!ids.contains(id)) tiles->subtract(held);
    });
    return tiles;
}

CompactNumberSet* MacroTileHandOver::holdersOf(const std::function<bool(uint32_t tile)>& test) {
    auto* holders = make<CompactNumberSet>();
    forEachRecord([&](uint32_t id, const CompactNumberSet& tiles) {
        if (std::ranges::any_of(tiles.numbers(), test)) holders->insert(id);
    });
    return holders;
}

CompactNumberSet* MacroTileHandOver::tilesHeldBy(uint32_t id) {
    return tilesInMacroTile(cast<BaseBuffer>(records_.data(TileCache::signedId(id))));
}

bool MacroTileHandOver::dropTilesOf(const CompactNumberSet& ids) {
    CompactNumberSet* tiles = tilesHeldOnlyBy(ids);
    return tiles->isEmpty() || partner_.dropTiles(encodeMacroTile(*tiles));
}

void MacroTileHandOver::forEachRecord(const std::function<void(uint32_t id, const CompactNumberSet& tiles)>& use) {
    for (const uint32_t id : records_.storedTiles()->numbers()) {
        // The pool frees each decoded set before the next record is read, so a callback must not
        // keep the set it is given.
        BaseAutoreleaseInstance pool;
        if (id != TileCache::tileListId) use(id, *tilesHeldBy(id));
    }
}
