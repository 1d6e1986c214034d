#pragma once

#include <memory>

#include "core/containers/BaseDictionary.h"
#include "geography/tiles/TileCubic.h"

enum TileInRangeResult : uint8_t {
    kTileInRange = 0,
    kTileBelowMinLod = 1,
    kTileAboveMaxLod = 2,  ///< an ancestor may have the data
    kTileOutsideArea = 3,
};

/// Tells from a table's metadata whether it can have data for a tile: by "min_lod", "max_lod", "bounding_tile" and
/// "shape". A value for any thread; its copies share what it has found out about the shape.
class TileRangeCheck {
public:
    /// Throws for a "bounding_tile" that is no tile.
    explicit TileRangeCheck(BaseDictionary* tableMetadata);

    TileInRangeResult operator()(TileCubic* tile) const;

    /// Asks `load` for the tile and then for each of its ancestors, as far as they are in range, until it answers true.
    template <class Load>
    bool loadFromNearest(TileCubic* tile, Load load) const {
        for (; tile; tile = tile->parent()) {
            const TileInRangeResult range = (*this)(tile);
            if (range == kTileBelowMinLod || range == kTileOutsideArea) break;
            if (range == kTileInRange && load(tile)) return true;
        }
        return false;
    }

private:
    class Shape;

    int32_t minLod_, maxLod_;
    Retained<TileCubic> boundingTile_;
    std::shared_ptr<Shape> shape_;
};
