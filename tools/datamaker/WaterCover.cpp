/*
 * Turns the polygons of a base map tile into the share of each pixel that they cover. Edges are
 * first noted as changes of cover along the rows they cross, and running sums from left to right
 * then make these the cover itself. All edges must therefore be in before the sums are taken.
 */
#include "datamaker/WaterCover.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "core/geometry/MultiPolygonsT.h"
#include "core/sql/SQLWrapper.h"
#include "geography/tiles/TileCubic.h"
#include "vectordataengine/codec/ProtobufEngine.h"
#include "vectordataengine/database/decompression.h"
#include "vectordataengine/messages/VectorTile.h"

WaterCover::WaterCover(SQLWrapper* baseMap, TileCubic* tile, uint32_t side) : side(side), cover(side * side) {
    BaseObject* row = nullptr;
    baseMap->executeQuery("SELECT data FROM tiles WHERE id = ?"_S, tile->packedId(), &row);
    BaseBuffer* content = decompressBlob(cast<BaseBuffer>(row), BrotliCompression);
    // The cover then stays 0 everywhere.
    if (!content) return;

    const auto pixelOf = [&](const BasePointT<double>& onFace) {
        const auto [x, y] = tile->localPointForCubicPoint({tile->face, onFace.x, onFace.y});
        return Point{x * side, y * side};
    };
    auto* features = parseProtobufMessage<VectorTile::Tile>(content);
    for (auto* section : ItemsOf<VectorTile::Section>(features->sections)) {
        if (section->shapeType != VectorTile::ShapeType::Polygons) continue;
        for (auto* area : ItemsOf<VectorTile::PolyLine>(section->polylines))
            for (auto* ring : *area->toCubicMultiPolygons(features, true, false)) {
                const auto points = ring->points();
                for (std::size_t i = 1; i < points.size(); ++i) addEdge(pixelOf(points[i - 1]), pixelOf(points[i]));
            }
    }
    // An area from x = 1.5 to 3 leaves the changes 0, 0.5, 0.5, -1, which add up to 0, 0.5, 1, 0.
    for (auto first = cover.begin(); first != cover.end(); first += side) std::partial_sum(first, first + side, first);
    // Sums are negative where outer rings run the other way round, and pass 1 where areas overlap.
    for (float& part : cover) part = std::min(std::abs(part), 1.0f);
}

/// Notes by how much the cover changes from one pixel to the next, along four lines through each row. Holes run the
/// other way round, and so take back what their area has added.
void WaterCover::addEdge(Point from, Point to) {
    constexpr int linesPerRow = 4;
    const auto lineAt = [&](double y) {
        return static_cast<uint32_t>(std::ceil(std::clamp<double>(y, 0, side) * linesPerRow - 0.5));
    };
    const double change = (from.y < to.y ? 1.0 : -1.0) / linesPerRow;
    for (uint32_t line = lineAt(std::min(from.y, to.y)); line < lineAt(std::max(from.y, to.y)); ++line) {
        const double y = (line + 0.5) / linesPerRow;
        // An edge left of the tile still changes the whole row, from column 0 on; one to the right
        // changes nothing in it.
        const double x = std::max(0.0, std::lerp(from.x, to.x, (y - from.y) / (to.y - from.y)));
        const auto column = static_cast<uint32_t>(x);
        float* row = &cover[line / linesPerRow * side];
        if (column < side) row[column] += static_cast<float>(change * (column + 1 - x));
        if (column + 1 < side) row[column + 1] += static_cast<float>(change * (x - column));
    }
}
