#pragma once

#include "geography/tiles/TileCubic.h"
#include "vectordata/loader/LinesInRect.h"
#include "vectordataengine/messages/clipperPaths.h"

/// Cuts the features of a tile to one of its descendants, which has no data of its own. Lines and areas reach one unit
/// of the data's grid beyond it, so that no seam shows between neighbours. Belongs to the worker that builds the tile.
class SplitTileEnv {
public:
    using Area = MultiPolygonsT<CubicGeoPointT<double>>;

    /// Throws for data whose transform can't be inverted.
    SplitTileEnv(TileCubic* requested, VectorTile::Tile* data);

    /// The borders belong to the tile.
    bool contains(const CubicGeoPointT<double>& point) const;
    /// Null when nothing is left.
    LinesInRect::Pieces* clipLines(const VectorTile::PolyLine* lines) const;
    /// The rings of what is left, or null. Fill them by the even-odd rule: their order doesn't tell outer rings from
    /// holes.
    Area* clipArea(const VectorTile::PolyLine* rings) const;

private:
    const BaseNewRectT<double> requestedBounds_, clipBounds_;
    const Retained<VectorTile::Tile> data_;
    // Areas are cut in whole numbers that are this many bits finer than the data's.
    uint32_t shift_ = 0;
    Retained<VectorTile::Tile> fineTransform_;
    ClipperLib::Path clipRing_;
};
