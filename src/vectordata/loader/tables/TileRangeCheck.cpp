/*
 * Turns a table's "shape" into rings of unit vectors once, and later tests tiles against them
 * without changing anything. A tile first meets the cheap tests of level and bounding tile. Only
 * then is each ring cut to the tile's surroundings, projected onto its face in whole numbers and
 * given to Clipper together with the tile's square.
 */
#include "vectordata/loader/tables/TileRangeCheck.h"

#include <algorithm>

#include "core/geometry/BasePolygonT.h"
#include "geography/polygons/ClipperPolygon.h"

namespace {

using Vector = CartesianGeoPointT<double>;

constexpr double longestEdge = 222240 / metresPerDegree;  // degrees; 120 NM
constexpr ClipperLib::cInt tileUnits = 1 << 30;           // along a tile's edge

using GeoRing = BasePolygonT<BaseGeoPoint>;

GeoRing* readRing(BaseArray* positions) {
    auto* ring = make<GeoRing>(positions->count());
    for (auto* pair : ItemsOf<BaseArray>(positions))
        if (const auto position = BaseGeoPoint::fromArray(pair, 0, 1); position.isValid()) ring->appendPoint(position);
    // Closed before it is divided, so that the edge back to the first point is divided as well.
    ring->closeRing();
    ring->densify(longestEdge);
    return ring;
}

/// Around the whole world, from -180 to 180, a rectangle's sides are one meridian.
bool hasArea(GeoRing* ring) {
    constexpr double rounding = 1e-15;  // of the unit sphere
    return std::abs(ring->signedArea()) > rounding;
}

std::vector<Vector> vectorsOf(GeoRing* ring) {
    std::vector<Vector> vectors;
    for (const BaseGeoPoint& position : ring->points()) vectors.push_back(position.toCartesian());
    return vectors;
}

/// The part of a ring on that side of a great circle to which the normal points.
std::vector<Vector> cutToHemisphere(const std::vector<Vector>& ring, const Vector& normal) {
    std::vector<Vector> kept;
    // Walks the edges, the last one back to the first point, and adds a point wherever an edge
    // changes sides. With 0.3 at its start and -0.1 at its end that is 0.3 / 0.4 = 0.75 of the
    // way. The divisor can't be zero, because the sides differ.
    for (size_t i = 0; i < ring.size(); ++i) {
        const Vector &from = ring[i], &to = ring[(i + 1) % ring.size()];
        const double fromSide = from.dot(normal), toSide = to.dot(normal);
        if (fromSide >= 0) kept.push_back(from);
        if ((fromSide >= 0) != (toSide >= 0))
            kept.push_back((from + (to - from) * (fromSide / (fromSide - toSide))).normalized());
    }
    return kept;
}

/// The ring in the tile's own whole numbers. It is first cut to the tile's surroundings on the sphere: only these can
/// be projected onto the tile's face, however far the ring reaches.
ClipperLib::Path pathAroundTile(std::vector<Vector> ring, TileCubic* tile) {
    // An eighth of a tile more on each side, so that the cuts run outside the tile's own outline.
    // The first corner is repeated for the fourth side.
    constexpr double low = -0.125, high = 1.125;
    constexpr BasePointT<double> corners[] = {{low, low}, {high, low}, {high, high}, {low, high}, {low, low}};
    const Vector centre = tile->cartesianPointForLocalPoint({0.5, 0.5});
    for (size_t side = 0; side < 4; ++side) {
        const Vector from = tile->cartesianPointForLocalPoint(corners[side]);
        // The plane through the sphere's centre and both corners. It is turned towards the tile's
        // centre below, so the direction in which the corners run doesn't matter.
        const Vector normal = from.cross(tile->cartesianPointForLocalPoint(corners[side + 1]) - from);
        ring = cutToHemisphere(ring, normal.dot(centre) > 0 ? normal : normal * -1);
    }

    ClipperLib::Path path;
    for (const Vector& point : ring) {
        const auto [x, y] = tile->localPointForCubicPoint(point.toCubic(tile->face));
        if (std::isfinite(x + y)) path.emplace_back(std::llround(x * tileUnits), std::llround(y * tileUnits));
    }
    return path;
}

}  // namespace

TileRangeCheck::TileRangeCheck(BaseDictionary* tableMetadata)
    : minLod_(tableMetadata->intForKey("min_lod"_S)),
      maxLod_(tableMetadata->intForKey("max_lod"_S, TileCubic::deepestLod)) {
    if (auto* key = tableMetadata->stringForKey("bounding_tile"_S)) boundingTile_ = make<TileCubic>(key);
    std::vector<GeoRing*> rings;
    for (auto* ring : tableMetadata->dictionaryForKey("shape"_S)->itemsForKey<BaseArray>("coordinates"_S))
        rings.push_back(readRing(ring));
    // One ring with an area is enough to keep them all. If none has any, the shape stays empty and
    // limits nothing.
    if (std::ranges::any_of(rings, hasArea)) std::ranges::transform(rings, std::back_inserter(shape_), vectorsOf);
}

// The level comes first: a tile that is too deep answers `kTileAboveMaxLod` even outside the area,
// and `loadFromNearest` then goes on to its parent.
TileInRangeResult TileRangeCheck::operator()(TileCubic* tile) const {
    if (tile->lod < minLod_) return kTileBelowMinLod;
    if (tile->lod > maxLod_) return kTileAboveMaxLod;
    if (boundingTile_ && !boundingTile_->containsTile(tile)) return kTileOutsideArea;
    return shape_.empty() || shapeReachesInto(tile) ? kTileInRange : kTileOutsideArea;
}

bool TileRangeCheck::shapeReachesInto(TileCubic* tile) const {
    ClipperLib::Paths paths;
    // Fewer than three points enclose nothing.
    for (const Ring& ring : shape_)
        if (auto path = pathAroundTile(ring, tile); path.size() >= 3) paths.push_back(std::move(path));
    if (paths.empty()) return false;

    const ClipperLib::Path outline{{0, 0}, {tileUnits, 0}, {tileUnits, tileUnits}, {0, tileUnits}};
    return ClipperPolygon::booleanOperation(make<ClipperPolygon>(std::move(paths), true),
                                            make<ClipperPolygon>(outline, true), 0)
        ->hasPaths();
}
