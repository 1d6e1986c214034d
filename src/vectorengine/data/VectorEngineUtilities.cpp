#include "vectorengine/data/VectorEngineUtilities.h"

#include "geography/geodesy/GeoCalculus.h"
#include "geography/tiles/TileCubic.h"
#include "geography/tiles/TileOrbelk.h"
#include "vectorengine/data/VEGeometry.h"
#include "vectorengine/data/VectorEngineSurfaceData.h"

namespace VectorEngineUtilities {
namespace {

uint32_t cellsFor(double wanted) { return static_cast<uint32_t>(std::max(1.0, std::ceil(wanted))); }

/// `positionAt` takes a local point of the tile to the unit sphere.
template <class PositionAt>
TileGrid gridOf(uint32_t columns, uint32_t rows, double height, PositionAt positionAt) {
    const double radius = 1 + height / earthRadius;
    TileGrid grid;
    grid.vertices.reserve((columns + 1) * (rows + 1));
    grid.indices.reserve(6 * columns * rows);
    for (uint32_t row = 0; row <= rows; ++row)
        for (uint32_t column = 0; column <= columns; ++column) {
            const BasePointT<double> local{static_cast<double>(column) / columns, static_cast<double>(row) / rows};
            grid.vertices.push_back(
                {toFloat(positionAt(local) * radius), {static_cast<float>(local.x), static_cast<float>(local.y)}});
            if (row == rows || column == columns) continue;
            const uint32_t here = row * (columns + 1) + column, above = here + columns + 1;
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

TileGrid tileGrid(TileCubic* tile, double height, bool flipV) {
    const uint32_t cells = cellsFor(std::exp2((9.83036 - tile->lod) / 2));
    TileGrid grid = gridOf(cells, cells, height,
                           [&](const BasePointT<double>& local) { return tile->cartesianPointForLocalPoint(local); });
    const auto clearOfTheEdge = [](float coordinate) { return std::clamp(coordinate, 0.0005f, 0.9995f); };
    for (VETexturedVertex& vertex : grid.vertices) {
        const auto [u, v] = vertex.texCoords;
        vertex.texCoords = {clearOfTheEdge(u), clearOfTheEdge(flipV ? 1 - v : v)};
    }
    return grid;
}

TileGrid latLonTileGrid(TileOrbelk* tile, double height) {
    const double size = tile->sizeInDegrees(), cellSize = 0.44764 * std::sqrt(size);
    const double widestLatitude = std::clamp(0.0, tile->corner.latitude, tile->corner.latitude + size);
    return gridOf(cellsFor(std::cos(widestLatitude * degreesToRadians) * size / cellSize), cellsFor(size / cellSize),
                  height,
                  [&](const BasePointT<double>& local) { return tile->geoPointForLocalPoint(local).toCartesian(); });
}

VectorEngineSurfaceData* createTileSurfaceData(TileCubic* tile, int32_t order, BaseColor* color, uint8_t layer,
                                               int64_t textureId, double height, bool flipV) {
    return surfaceOf(tileGrid(tile, height, flipV), order, color, layer, textureId);
}

VectorEngineSurfaceData* createLatLonTileSurfaceData(TileOrbelk* tile, int32_t order, BaseColor* color, uint8_t layer,
                                                     int64_t textureId, double height) {
    return surfaceOf(latLonTileGrid(tile, height), order, color, layer, textureId);
}

BoundingSphere boundingSphere(std::span<const VEStyledPolyVertex> vertices) {
    const VEBounds bounds = VEBounds::around(vertices);
    return {bounds.centre.normalized(), bounds.radius};
}

bool raySphereIntersection(const VEVector3d& origin, const VEVector3d& direction, VEVector3d& hit) {
    double t = 0, other = 0;
    const int roots = VEGeometry::solveQuadratic(direction.dot(direction), 2 * origin.dot(direction),
                                                 origin.dot(origin) - 1, t, other);
    if (roots == 0) return false;
    if (roots == 2 && std::abs(other) < std::abs(t)) t = other;
    hit = origin + direction * t;
    return true;
}

}  // namespace VectorEngineUtilities
