#pragma once

#include <memory>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "core/containers/BaseDictionary.h"

class TileAbstract;
class VectorLoaderAbstract;

/// What each loader has made of the tiles of one grid, so that a tile is loaded once while it stays near the view.
///
/// Belongs to the loader thread. Workers see only the slot that they fill: one that was forgotten meanwhile takes their
/// result with it.
class TileResultCache {
public:
    /// Arrays of render data under the names of their layers; null until the tile is loaded.
    using Slot = std::shared_ptr<Retained<BaseDictionary>>;
    using TileIds = std::unordered_set<uint64_t>;

    TileResultCache();
    ~TileResultCache();

    Slot slotFor(TileAbstract* tile, const VectorLoaderAbstract* loader);

    void keepOnly(const TileIds& tiles);
    void forget(const VectorLoaderAbstract* loader);
    /// What the loader made of those tiles and of all finer ones inside them.
    void forgetInside(const VectorLoaderAbstract* loader, const TileIds& tiles);
    void clear();

private:
    struct Entry {
        Retained<TileAbstract> tile;
        std::unordered_map<const VectorLoaderAbstract*, Slot> slots;
    };

    std::unordered_map<uint64_t, Entry> entries_;  ///< by the tile's packed id
};
