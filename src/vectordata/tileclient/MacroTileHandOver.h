#pragma once

#include <functional>

#include "core/objects/Retained.h"
#include "vectordata/tileclient/CompactNumberSet.h"

class BaseBuffer;
class TileCache;

/// Keeps two caches in step: the contents of macro tiles live in that of the partner alone, and the own one has a
/// record of what each held. An edition may group tiles otherwise than the last, so that several records hold the same
/// one.
///
/// These are two files, which a crash may find at any step. So a record has its checksum, and counts, only after its
/// contents are on disk, and loses it before they go. Belongs to the macro source's thread.
class MacroTileHandOver {
public:
    /// What the partner does with a macro tile. Both tell whether it has done it and saved the result.
    struct Partner {
        std::function<bool(BaseBuffer*)> takeContents, dropTiles;
    };
    MacroTileHandOver(TileCache& records, Partner partner) : records_(records), partner_(std::move(partner)) {}

    /// Gives the partner what a macro tile holds now; null stands for nothing. After a success the record may get its
    /// checksum. What only the former one held stays, since its successor may be on the way in another macro tile.
    bool replace(uint32_t id, BaseBuffer* macroTile);
    /// Takes from the partner what was only held by former ones.
    bool dropFormerTiles();
    /// Takes from the partner what these macro tiles hold, and no others. After a success their records may go.
    bool withdraw(const CompactNumberSet& ids);
    /// What the partner has for the sake of these macro tiles alone.
    CompactNumberSet* tilesHeldOnlyBy(const CompactNumberSet& ids);
    /// The macro tiles with at least one such tile.
    CompactNumberSet* holdersOf(const std::function<bool(uint32_t tile)>& test);

private:
    CompactNumberSet* tilesHeldBy(uint32_t id);
    bool dropTilesOf(const CompactNumberSet& ids);
    void forEachRecord(const std::function<void(uint32_t id, const CompactNumberSet& tiles)>& use);

    TileCache& records_;
    const Partner partner_;
};
