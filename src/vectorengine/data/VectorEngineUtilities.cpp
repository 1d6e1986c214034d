/*
 * Covers tiles with regular grids of triangles on the unit sphere and answers two small questions
 * of geometry there. Both kinds of tile choose a cell count from their size or level and share
 * `gridOf`, to which they pass their own way from a local point to the sphere. The functions for
 * surface data build such a grid and copy it into render data.
 */
#include "vectorengine/data/VectorEngineUtilities.h"

#include "geography/geodesy/GeoCalculus.h"
#include "geography/tiles/TileCubic.h"
#include "geography/tiles/TileOrbelk.h"
#include "vectorengine/data/VEGeometry.h"
#include "vectorengine/data/VectorEngineSurfaceData.h"

namespace VectorEngineUtilities {
namespace {

// At least one cell, because `gridOf` divides by the count.
uint32_t cellsFor(double wanted) { return static_cast<uint32_t>(std::max(1.0, std::ceil(wanted))); }

/// Of so many cells each way. `positionAt` takes a local point of the tile to the unit sphere.
template <class PositionAt>
TileGrid gridOf(uint32_t cells, double height, PositionAt positionAt) {
    // The sphere has radius 1, so metres become a fraction of the earth's radius.
    const double radius = 1 + height / earthRadius;
    TileGrid grid;
    // Corners are shared between cells: 2 cells each way need 9 vertices and 24 indices.
    grid.vertices.reserve((cells + 1) * (cells + 1));
    grid.indices.reserve(6 * cells * cells);
    for (uint32_t row = 0; row <= cells; ++row)
        for (uint32_t column = 0; column <= cells; ++column) {
            const BasePointT<double> local{static_cast<double>(column) / cells, static_cast<double>(row) / cells};
            grid.vertices.push_back(
                {toFloat(positionAt(local) * radius), {static_cast<float>(local.x), static_cast<float>(local.y)}});
            // The last row and column only close the cells before them and start none of their
            // own.
            if (row == cells || column == cells) continue;
            // With 2 cells each way, row 0 and column 1 give `here` 1 and `above` 4, so the
            // triangles are 1, 2, 4 and 2, 5, 4. Both run the same way round.
            const uint32_t here = row * (cells + 1) + column, above = here + cells + 1;
            grid.indices.insert(grid.indices.end(), {here, here + 1, above, here + 1, above + 1, above});
        }
    return grid;
}

VectorEngineSurfaceData* surfaceOf(const TileGrid& grid, int32_t order, BaseColor* color, uint8_t layer,
                                   int64_t textureId) {
    return VectorEngineSurfaceData::create(order, componentsOf(color), grid.vertices, grid.indices, layer,
                                           VEDataKind::kNone, noIdentifier, textureId);
}

}  // namespace

TileGrid tileGrid(TileCubic* tile, double height, bool flipV, const VEVector2& textureMargin) {
    // Two levels more halve the cells: level 0 gets 31, level 4 gets 8, and from level 10 on one
    // cell is enough.
    const uint32_t cells = cellsFor(std::exp2((9.83036 - tile->lod) / 2));
    TileGrid grid = gridOf(cells, height,
                           [&](const BasePointT<double>& local) { return tile->cartesianPointForLocalPoint(local); });
    // A margin of 0.1 squeezes 0 to 1 into 0.1 to 0.9, so that the tile shows only its own part of
    // the texture.
    const auto inTexture = [](float coordinate, float margin) {
        return std::clamp(std::lerp(margin, 1 - margin, coordinate), 0.0005f, 0.9995f);  // clear of the edge
    };
    for (VETexturedVertex& vertex : grid.vertices) {
        const auto [u, v] = vertex.texCoords;
        vertex.texCoords = {inTexture(u, textureMargin.x), inTexture(flipV ? 1 - v : v, textureMargin.y)};
    }
    return grid;
}

TileGrid latLonTileGrid(TileOrbelk* tile, double height) {
    // As many columns at any latitude: where edges of different chords meet, a crack opens between them.
    const uint32_t cells = cellsFor(std::sqrt(tile->sizeInDegrees()) / 0.44764);
    return gridOf(cells, height,
                  [&](const BasePointT<double>& local) { return tile->geoPointForLocalPoint(local).toCartesian(); });
}

VectorEngineSurfaceData* createTileSurfaceData(TileCubic* tile, int32_t order, BaseColor* color, uint8_t layer,
                                               int64_t textureId, double height, bool flipV,
                                               const VEVector2& textureMargin) {
    return surfaceOf(tileGrid(tile, height, flipV, textureMargin), order, color, layer, textureId);
}

VectorEngineSurfaceData* createLatLonTileSurfaceData(TileOrbelk* tile, int32_t order, BaseColor* color, uint8_t layer,
                                                     int64_t textureId, double height) {
    return surfaceOf(latLonTileGrid(tile, height), order, color, layer, textureId);
}

BoundingSphere boundingSphere(std::span<const VEStyledPolyVertex> vertices) {
    const VEBounds bounds = VEBounds::around(vertices);
    // The middle of a box around points on the sphere lies inside the sphere, hence the
    // normalizing.
    return {bounds.centre.normalized(), bounds.radius};
}

bool raySphereIntersection(const VEVector3d& origin, const VEVector3d& direction, VEVector3d& hit) {
    double t = 0, other = 0;
    // Puts origin + t · direction into |p|² = 1 and solves for t, so the direction needn't have
    // length 1. From (0, 0, 3) along (0, 0, -1) the terms are 1, -6 and 8, with roots 2 and 4; 2
    // wins and the hit is (0, 0, 1).
    const int roots = VEGeometry::solveQuadratic(direction.dot(direction), 2 * origin.dot(direction),
                                                 origin.dot(origin) - 1, t, other);
    if (roots == 0) return false;
    // Compared without sign: a hit behind the origin counts too, and a caller who wants only what
    // lies ahead must check for that.
    if (roots == 2 && std::abs(other) < std::abs(t)) t = other;
    hit = origin + direction * t;
    return true;
}

}  // namespace VectorEngineUtilities
