/*
 * Finds the cube tiles that polygons touch by going down the tile tree from each of the six faces.
 * The rings are projected onto a face and clipped to a tile's rectangle; if nothing is left, the
 * whole branch ends there, otherwise the tile is kept and the clipped part goes on to its
 * children. Kept tiles are retained, since the pools opened on the way release the rest, and are
 * sorted at the end.
 */
#include "geography/tiles/coveringTiles.h"

#include <algorithm>
#include <tuple>
#include <vector>

#include "geography/polygons/BasePolygonClipping.h"
#include "geography/tiles/TileCubic.h"

namespace {

using FacePoint = CubicGeoPointT<double>;

/// Without the points that lie behind the face.
MultiPolygonsT<FacePoint>* ringsOnFace(BaseArray* polygons, uint8_t face) {
    auto* rings = make<MultiPolygonsT<FacePoint>>();
    for (auto* polygon : ItemsOf<BasePolygonT<CartesianGeoPointT<double>>>(polygons)) {
        auto* ring = make<BasePolygonT<FacePoint>>(polygon->pointCount() + 1);
        for (const auto& point : polygon->points())
            if (const FacePoint onFace = point.toCubic(face); !std::isnan(onFace.u + onFace.v))
                ring->appendPoint(onFace);
        ring->closeRing();
        // A closed ring repeats its first point, so a triangle has four; with fewer there is no
        // area to clip.
        if (ring->pointCount() > 3) rings->addObject(ring);
    }
    return rings;
}

/// Each tile hands its own part of the area down, so that deep tiles clip a few points only.
void collectTiles(TileCubic* tile, ClipperPolygon* area, const BasePolygonClipping<FacePoint>& clipping,
                  int32_t maxLevel, std::vector<Retained<TileCubic>>& found) {
    // Frees the clipped part as soon as this branch is done, so that memory grows with depth and
    // not with the number of tiles.
    BaseAutoreleaseInstance pool;
    ClipperPolygon* part = ClipperPolygon::booleanOperation(area, clipping.rectToClipperPolygon(tile->faceRect()), 0);
    if (!part->hasPaths()) return;
    found.emplace_back(tile);
    // The deepest tiles have null for children, so the descent must stop there even for a larger
    // maxLevel.
    if (tile->lod >= std::min(maxLevel, TileCubic::deepestLod)) return;
    for (TileCubic* child : *tile->children()) collectTiles(child, part, clipping, maxLevel, found);
}

}  // namespace

BaseTypedArray<TileCubic>* tilesCoveringPolygons(BaseArray* polygons, int32_t maxLevel) {
    std::vector<Retained<TileCubic>> found;
    // A negative maxLevel skips all faces and gives an empty array.
    for (uint8_t face = 0; face < 6 && maxLevel >= 0; ++face) {
        BaseAutoreleaseInstance pool;
        MultiPolygonsT<FacePoint>* rings = ringsOnFace(polygons, face);
        if (rings->count() == 0) continue;
        auto* clipping =
            make<BasePolygonClipping<FacePoint>>(BasePointT<double>{0x1p30, 0x1p30}, BasePointT<double>{0, 0});
        clipping->projectionKind = face;
        collectTiles(make<TileCubic>(0, face, 0, 0), clipping->multiPolygonsToClipperPolygon(rings), *clipping,
                     maxLevel, found);
    }
    // The descent yields a tile before its children, face by face; sorting puts all tiles of a
    // level together.
    std::sort(found.begin(), found.end(), [](const auto& a, const auto& b) {
        return std::tie(a->lod, a->face, a->y, a->x) < std::tie(b->lod, b->face, b->y, b->x);
    });
    auto* tiles = make<BaseTypedArray<TileCubic>>(static_cast<uint32_t>(found.size()));
    for (TileCubic* tile : found) tiles->addObject(tile);
    return tiles;
}
