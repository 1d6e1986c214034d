#pragma once

#include <limits>
#include <polyclipping/clipper.hpp>

#include "core/geometry/MultiPolygonsT.h"
#include "vectordataengine/messages/VectorTile.h"

/// Around no points at all, each minimum lies above its maximum.
struct ClipperBounds {
    int64_t minX = std::numeric_limits<int64_t>::max(), minY = std::numeric_limits<int64_t>::max();
    int64_t maxX = std::numeric_limits<int64_t>::min(), maxY = std::numeric_limits<int64_t>::min();
};

/// Appends a path for each line, with its coordinates times 2^shift, and returns the bounds of what it added. A
/// coordinate beyond 64 bits becomes the largest there is, which clipping refuses.
ClipperBounds polyLineToClipperPaths(const VectorTile::PolyLine* polyline, ClipperLib::Paths& paths, uint32_t shift);

/// The way back, with a tile whose scales are divided by 2^shift.
MultiPolygonsT<CubicGeoPointT<double>>* clipperPathsToCubicPolygons(const ClipperLib::Paths& paths,
                                                                    const VectorTile::Tile* tile, bool close);
