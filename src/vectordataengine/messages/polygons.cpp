// The geometry of messages as polygons and as paths for clipping.

#include <bit>

#include "vectordataengine/messages/VectorXyz.h"
#include "vectordataengine/messages/clipperPaths.h"

using FacePoint = CubicGeoPointT<double>;
using UnitVector = CartesianGeoPointT<double>;

namespace {

/// `fill` appends up to that many points.
template <class P, class Fill>
BasePolygonT<P>* polygonOf(std::size_t pointCount, bool close, Fill fill) {
    // One place more than there are points, so that closing the ring has room.
    auto* polygon = make<BasePolygonT<P>>(pointCount + 1);
    fill(*polygon);
    if (close) polygon->closeRing();
    return polygon;
}

// Multiplies by 2^shift and clamps instead of overflowing. With a shift of 61 the limit is 3: a
// coordinate of 3 becomes 3 * 2^61, while 4 becomes the largest value and -4 its negative.
int64_t shifted(int64_t coordinate, uint32_t shift) {
    constexpr int64_t largest = std::numeric_limits<int64_t>::max();
    // Zero stays zero under any shift. It must leave before the next line, which would turn it
    // into the largest value for shifts from 63 on.
    if (coordinate == 0) return 0;
    // The test of the shift comes first, since 2^63 does not fit the signed type and a shift by 64
    // or more is undefined.
    if (shift >= 63 || std::abs(coordinate) > largest >> shift) return coordinate < 0 ? -largest : largest;
    return coordinate * (int64_t{1} << shift);
}

}  // namespace

FacePoint VectorTile::Point::toCubicPoint(const Tile* tile) const { return tile->cubicPointAt(x, y); }

BasePolygonT<FacePoint>* VectorTile::Line::toCubicPolygon(const Tile* tile, bool close) const {
    return polygonOf<FacePoint>(vertexCount(), close, [&](auto& polygon) {
        // The vertices arrive as running sums, not as the stored differences. With x differences
        // 5, -2, 4, a scale of 0.5 and an offset of 1, the sums 5, 3, 7 land at 3.5, 2.5 and 4.5.
        forEachVertex([&](int64_t atX, int64_t atY) { polygon.appendPoint(tile->cubicPointAt(atX, atY)); });
    });
}

MultiPolygonsT<FacePoint>* VectorTile::PolyLine::toCubicMultiPolygons(const Tile* tile, bool close,
                                                                      bool withSteinerPoints) const {
    // Made before the pool, so that the result outlives it; the polygons made in the loop are
    // temporary and stay alive because the collection holds them. The other conversions below keep
    // the same order.
    auto* polygons = make<MultiPolygonsT<FacePoint>>();
    BaseAutoreleaseInstance pool;
    for (const Line* line : ItemsOf<Line>(lines)) polygons->addObject(line->toCubicPolygon(tile, close));
    if (!steiner_points || !withSteinerPoints) return polygons;
    // The inner points are a line of their own, so their sums start again from 0 and do not
    // continue from the last ring. Their polygons follow those of the lines.
    steiner_points->forEachVertex([&](int64_t x, int64_t y) {
        const FacePoint point = tile->cubicPointAt(x, y);
        polygons->addObject(make<BasePolygonT<FacePoint>>(std::initializer_list<FacePoint>{point, point, point}));
    });
    return polygons;
}

MultiPolygonsT<UnitVector>* VectorTile::PolyLine::toCartesianMultiPolygons(const Tile* tile, bool close) const {
    auto* polygons = make<MultiPolygonsT<UnitVector>>();
    BaseAutoreleaseInstance pool;
    for (const Line* line : ItemsOf<Line>(lines))
        polygons->addObject(polygonOf<UnitVector>(line->vertexCount(), close, [&](auto& polygon) {
            // Each vertex goes to the cube face first and from there to a vector. Nothing is
            // inserted between vertices, and the inner points are left out.
            line->forEachVertex(
                [&](int64_t x, int64_t y) { polygon.appendPoint(tile->cubicPointAt(x, y).toCartesian()); });
        }));
    return polygons;
}

MultiPolygonsT<UnitVector>* VectorXyz::PolyLine::toMultiPolygons(bool close) const {
    auto* polygons = make<MultiPolygonsT<UnitVector>>();
    BaseAutoreleaseInstance pool;
    for (const Line* line : ItemsOf<Line>(lines)) {
        // The codec keeps doubles as their 64 raw bits in integers, so they need a bit cast below.
        // A numeric conversion would turn 1.0 into 4607182418800017408.
        const std::span<long long> x = valuesOf(line->x), y = valuesOf(line->y), z = valuesOf(line->z);
        const std::size_t count = std::min({x.size(), y.size(), z.size()});
        polygons->addObject(polygonOf<UnitVector>(count, close, [&](auto& polygon) {
            for (std::size_t i = 0; i < count; ++i)
                polygon.appendPoint(
                    {std::bit_cast<double>(x[i]), std::bit_cast<double>(y[i]), std::bit_cast<double>(z[i])});
        }));
    }
    return polygons;
}

ClipperBounds polyLineToClipperPaths(const VectorTile::PolyLine* polyline, ClipperLib::Paths& paths, uint32_t shift) {
    ClipperBounds bounds;
    for (const auto* line : ItemsOf<VectorTile::Line>(polyline->lines)) {
        // A line without vertices still adds an empty path, so paths and lines keep the same order
        // and number.
        ClipperLib::Path& path = paths.emplace_back();
        path.reserve(line->vertexCount());
        line->forEachVertex([&](int64_t tileX, int64_t tileY) {
            const int64_t x = shifted(tileX, shift), y = shifted(tileY, shift);
            path.emplace_back(x, y);
            // The bounds are in shifted units, like the path. Vertices (2, 5) and (-1, 7) with a
            // shift of 1 give x from -2 to 4 and y from 10 to 14.
            bounds = {std::min(bounds.minX, x), std::min(bounds.minY, y), std::max(bounds.maxX, x),
                      std::max(bounds.maxY, y)};
        });
    }
    return bounds;
}

MultiPolygonsT<FacePoint>* clipperPathsToCubicPolygons(const ClipperLib::Paths& paths, const VectorTile::Tile* tile,
                                                       bool close) {
    auto* polygons = make<MultiPolygonsT<FacePoint>>();
    BaseAutoreleaseInstance pool;
    for (const ClipperLib::Path& path : paths)
        polygons->addObject(polygonOf<FacePoint>(path.size(), close, [&](auto& polygon) {
            // The divided scale cancels the shift: 3 shifted by 2 is 12, and 12 * 0.125 gives the
            // same 1.5 as 3 * 0.5. The offsets of the tile must stay undivided.
            for (const ClipperLib::IntPoint& point : path) polygon.appendPoint(tile->cubicPointAt(point.X, point.Y));
        }));
    return polygons;
}
