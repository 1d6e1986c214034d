#pragma once

#include <vector>

#include "core/containers/BaseDictionary.h"
#include "geography/tiles/TileCubic.h"

enum TileInRangeResult : uint8_t {
    kTileInRange = 0,
    kTileBelowMinLod = 1,
    kTileAboveMaxLod = 2,  ///< an ancestor may have the data
    kTileOutsideArea = 3,
};

/// Tells from a table's metadata whether it can have data for a tile: by "min_lod", "max_lod", "bounding_tile" and
/// "shape". Never changes, so any thread may ask it.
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
    using Ring = std::vector<CartesianGeoPointT<double>>;

    bool shapeReachesInto(TileCubic* tile) const;

    int32_t minLod_, maxLod_;
    Retained<TileCubic> boundingTile_;
    std::vector<Ring> shape_;  ///< without rings the table may have data anywhere
};
