/*
 * Cuts the features of an ancestor's tile to the requested tile. The constructor prepares the
 * bounds, a finer integer grid and the clip ring on that grid, and the methods only read them.
 * Points are tested against the tile's own bounds, lines are cut in face coordinates, and areas go
 * through the clipper in whole numbers and are turned back with the fine transform.
 */
#include "vectordata/loader/tables/SplitTileEnv.h"

namespace {

BaseNewRectT<double> grown(const BaseNewRectT<double>& rect, double dx, double dy) {
    return {rect.x0 - dx, rect.y0 - dy, rect.x1 + dx, rect.y1 + dy};
}

BaseNewRectT<double> boundsOnFace(const VectorTile::PolyLine* polyline, const VectorTile::Tile* tile) {
    BaseNewRectT<double> bounds;
    for (const auto* line : ItemsOf<VectorTile::Line>(polyline->lines))
        line->forEachVertex([&](int64_t x, int64_t y) {
            const CubicGeoPointT<double> point = tile->cubicPointAt(x, y);
            bounds.extendWithPoint(point.u, point.v);
        });
    return bounds;
}

[[noreturn]] void refuseTransform() { throwException("Tile can't be split with its scales and offsets"_S); }

ClipperLib::cInt wholeNumber(double value) {
    // Written as a negation so that NaN is refused along with infinity and numbers beyond the
    // clipper's range; llround has no defined result for these.
    if (!(std::abs(value) < 0x1p62)) refuseTransform();
    return std::llround(value);
}

}  // namespace

SplitTileEnv::SplitTileEnv(TileCubic* requested, VectorTile::Tile* data)
    : requestedBounds_(requested->faceRect()),
      clipBounds_(grown(requestedBounds_, data->x_scale, data->y_scale)),
      data_(data),
      fineTransform_(makeRetained<VectorTile::Tile>()) {
    // A face is then some 2^50 units wide: finer than any tile needs, and still exact in the clipper's doubles.
    const double shift = std::floor(std::log2(std::min(data->x_scale, data->y_scale) * 0x1p50));
    // A scale of 2^-20 gives a shift of 30 and so a fine scale of 2^-50. A smallest scale of zero
    // has an infinite logarithm and a negative one has none, so both are refused.
    if (!std::isfinite(shift) || shift > 50) refuseTransform();
    // Data already finer than the target grid keeps its own units.
    shift_ = static_cast<uint32_t>(std::max(shift, 0.0));

    VectorTile::Tile& fine = *fineTransform_;
    fine.face = data->face;
    fine.x_offset = data->x_offset;
    fine.y_offset = data->y_offset;
    // Dividing the scale by 2^shift offsets the shift of the coordinates, so a shifted point stays
    // at the same place on the face.
    fine.x_scale = std::ldexp(data->x_scale, -static_cast<int>(shift_));
    fine.y_scale = std::ldexp(data->y_scale, -static_cast<int>(shift_));
    const auto corner = [&](double u, double v) {
        // The inverse of the transform: subtract the offset, then divide by the scale.
        return ClipperLib::IntPoint(wholeNumber((u - fine.x_offset) / fine.x_scale),
                                    wholeNumber((v - fine.y_offset) / fine.y_scale));
    };
    const auto [u0, v0, u1, v1] = clipBounds_;
    clipRing_ = {corner(u0, v0), corner(u0, v1), corner(u1, v1), corner(u1, v0)};
}

bool SplitTileEnv::contains(const CubicGeoPointT<double>& point) const {
    // The bounds without the margin, so a point just past the edge is left to the neighbour.
    const auto [u0, v0, u1, v1] = requestedBounds_;
    return point.u >= u0 && point.u <= u1 && point.v >= v0 && point.v <= v1;
}

LinesInRect::Pieces* SplitTileEnv::clipLines(const VectorTile::PolyLine* lines) const {
    LinesInRect clipped(clipBounds_);
    for (const auto* line : ItemsOf<VectorTile::Line>(lines->lines)) {
        // Without this, the end of one line would be joined to the start of the next.
        clipped.beginLine();
        line->forEachVertex([&](int64_t x, int64_t y) { clipped.addPoint(data_->cubicPointAt(x, y)); });
    }
    return clipped.pieces();
}

SplitTileEnv::Area* SplitTileEnv::clipArea(const VectorTile::PolyLine* rings) const {
    const BaseNewRectT<double> box = boundsOnFace(rings, data_);
    const auto [u0, v0, u1, v1] = clipBounds_;
    // Touching at an edge is no overlap. The negated form also sends NaN bounds this way.
    if (!(box.x1 > u0 && box.x0 < u1 && box.y1 > v0 && box.y0 < v1)) return nullptr;
    // An area wholly inside needs no cutting and keeps the data's own grid.
    if (box.x0 >= u0 && box.x1 <= u1 && box.y0 >= v0 && box.y1 <= v1)
        return rings->toCubicMultiPolygons(data_, false, true);

    ClipperLib::Paths paths, clipped;
    // The same shift as in clipRing_, since the clipper compares both in one unit.
    polyLineToClipperPaths(rings, paths, shift_);
    try {
        ClipperLib::Clipper clipper;
        clipper.AddPaths(paths, ClipperLib::ptSubject, true);
        clipper.AddPath(clipRing_, ClipperLib::ptClip, true);
        // Called without fill types, the clipper applies the even-odd rule to both inputs.
        clipper.Execute(ClipperLib::ctIntersection, clipped);
    } catch (const ClipperLib::clipperException&) {
        return nullptr;  // the area reaches thousands of faces beyond its own
    }
    return clipped.empty() ? nullptr : clipperPathsToCubicPolygons(clipped, fineTransform_, false);
}
