#include "vectordata/finders/CubicTilesInViewFinder.h"

#include <vector>

#include "geography/tiles/TileCubic.h"
#include "vectordata/finders/GlobeView.h"

namespace {

constexpr uint8_t faceCount = 6;

struct Cell {
    uint8_t lod, face;
    uint32_t x, y;
};

/// The largest ratio at the cell's corners, its centre and its point that is nearest to the camera.
double largestRatio(const GlobeView& view, const Cell& cell) {
    const double size = 1.0 / (1u << cell.lod);
    const double u0 = cell.x * size, v0 = cell.y * size, u1 = u0 + size, v1 = v0 + size;
    const auto at = [&](double u, double v) { return CubicGeoPointT<double>{cell.face, u, v}.toCartesian(); };
    const GlobeView::Vector corners[] = {at(u0, v0), at(u0, v1), at(u1, v1), at(u1, v0)};
    const auto nearest = view.nearestGround().toCubic(cell.face);  // NaN behind the face, which gives 0

    double ratio = std::max(view.apparentAreaRatio(at(u0 + size / 2, v0 + size / 2)),
                            view.apparentAreaRatio(at(std::clamp(nearest.u, u0, u1), std::clamp(nearest.v, v0, v1))));
    for (const auto& corner : corners) ratio = std::max(ratio, view.apparentAreaRatio(corner));
    if (ratio > 0) return ratio;

    // What is nearest on the face need not be so on the globe: an edge may still cut through a corner of the view.
    for (std::size_t i = 0; i < 4; ++i) ratio = std::max(ratio, view.ratioAlongEdge(corners[i], corners[(i + 1) % 4]));
    return ratio;
}

void addChildren(const Cell& cell, std::vector<Cell>& cells) {
    if (cell.lod == TileCubic::deepestLod) return;
    for (const uint32_t quarter : {0, 1, 2, 3})
        cells.push_back(
            {static_cast<uint8_t>(cell.lod + 1), cell.face, 2 * cell.x + quarter % 2, 2 * cell.y + quarter / 2});
}

}  // namespace

double CubicTilesInViewFinder::distanceForLevel(double level) const {
    return GlobeView::distanceForLevel(camera(), tileResolution_, level);
}

BaseSet* CubicTilesInViewFinder::findTiles(const CameraState& state) const {
    auto* tiles = make<BaseSet>();
    const GlobeView view(state, tileResolution_);
    if (!view.maySeeGround()) return tiles;

    std::vector<Cell> pending;
    for (uint8_t face = 0; face < faceCount; ++face) pending.push_back({0, face, 0, 0});
    int32_t finestLod = -1;
    while (!pending.empty()) {
        const Cell cell = pending.back();
        pending.pop_back();
        const double ratio = largestRatio(view, cell);
        if (ratio == 0) continue;
        if (cell.lod < view.levelForRatio(ratio)) {
            addChildren(cell, pending);
        } else {
            tiles->addObject(make<TileCubic>(cell.lod, cell.face, cell.x, cell.y));
            finestLod = std::max<int32_t>(finestLod, cell.lod);
        }
    }

    // From so far away one drag turns the whole globe, so the search with the wider cone takes all of it.
    if (finestLod == 0 && state.cone.halfAngle > camera().cone.halfAngle)
        for (uint8_t face = 0; face < faceCount; ++face) tiles->addObject(make<TileCubic>(0, face, 0, 0));
    return tiles;
}
