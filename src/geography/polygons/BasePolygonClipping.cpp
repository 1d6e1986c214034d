/*
 * Carries polygons into the whole-number grid of the clipping library and back. Going in,
 * toIntPoint reduces each kind of point to a pair of coordinates, then shifts, scales and checks
 * it; toPath collects these for one polygon, and the public conversions wrap the paths in a
 * ClipperPolygon. Coming back, toMultiPolygons undoes scale and offset, so it must run on a
 * converter with the same values as the one that went in.
 */
#include "geography/polygons/BasePolygonClipping.h"

template <class P>
bool BasePolygonClipping<P>::toIntPoint(const P& point, ClipperLib::IntPoint& result) const {
    const Pair place = [&]() -> Pair {
        if constexpr (UnitVectors<P>) {
            if (projectionKind < positions) {
                const auto onFace = point.toCubic(projectionKind);
                return {onFace.u, onFace.v};
            }
            const BaseGeoPoint position = point.toGeoPoint();
            // Offset and scale apply after this, so for unit vectors the offset must be in the
            // same units: longitude 10 stands at 1800.
            return {static_cast<Number>(position.longitude * 180), static_cast<Number>(position.latitude * 180)};
        } else if constexpr (Positions<P>) {
            return {point.longitude, point.latitude};
        } else if constexpr (FacePoints<P>) {
            // Only the place on the face goes in; toMultiPolygons labels its points with
            // projectionKind instead.
            return {point.u, point.v};
        } else {
            return {static_cast<Number>(point.x), static_cast<Number>(point.y)};
        }
    }();
    const Number x = (place.x - offset.x) * scale.x, y = (place.y - offset.y) * scale.y;
    constexpr Number limit = 0x1p62;  // of the clipping library
    // The comparison is negated so that NaN, which fails every comparison, is turned away as well.
    // Casting such values to an integer would be undefined.
    if (!(std::abs(x) < limit && std::abs(y) < limit)) return false;
    // The cast cuts towards zero: with offset 10 and scale 100, 10.256 becomes 25 and comes back
    // as 10.25.
    result = {static_cast<ClipperLib::cInt>(x), static_cast<ClipperLib::cInt>(y)};
    return true;
}

template <class P>
ClipperLib::Path BasePolygonClipping<P>::toPath(const BasePolygonT<P>& polygon, bool isClosed) const {
    const size_t count = polygon.pointCount() - isClosed;
    ClipperLib::Path path;
    path.reserve(count);
    ClipperLib::IntPoint point;
    // A point left out makes no gap: its neighbours are joined directly.
    for (size_t i = 0; i < count; i++)
        if (toIntPoint(polygon.pointAt(i), point)) path.push_back(point);
    return path;
}

template <class P>
ClipperPolygon* BasePolygonClipping<P>::toClipperPolygon(BasePolygonT<P>* polygon) const {
    const bool isClosed = polygon->isClosed();
    return make<ClipperPolygon>(toPath(*polygon, isClosed), isClosed);
}

template <class P>
ClipperPolygon* BasePolygonClipping<P>::multiPolygonsToClipperPolygon(MultiPolygonsT<P>* polygons) const {
    ClipperLib::Paths paths;
    bool areClosed = true;
    for (BasePolygonT<P>* polygon : *polygons) {
        // Updated before the path is made, so an open polygon keeps its last point. Of a closed,
        // an open and a closed one, the third keeps its repeated point too.
        areClosed = areClosed && polygon->isClosed();
        paths.push_back(toPath(*polygon, areClosed));
    }
    return make<ClipperPolygon>(std::move(paths), areClosed);
}

template <class P>
ClipperPolygon* BasePolygonClipping<P>::rectToClipperPolygon(
    const BaseNewRectT<double>& rect) const requires std::same_as<P, CubicGeoPointT<double>> {
    BaseAutoreleaseInstance pool;
    auto* ring = make<BasePolygonT<P>>();
    ring->setFace(projectionKind);
    ring->appendRect(rect);
    return pool.keep(toClipperPolygon(ring));
}

template <class P>
MultiPolygonsT<P>* BasePolygonClipping<P>::toMultiPolygons(ClipperPolygon* polygon) const requires PlanePoints<P> {
    auto* polygons = make<MultiPolygonsT<P>>(static_cast<uint32_t>(polygon->paths.size()));
    for (const ClipperLib::Path& path : polygon->paths) {
        // One more than the path holds, for the point that closes the ring.
        const auto ring = makeRetained<BasePolygonT<P>>(path.size() + 1);
        for (const ClipperLib::IntPoint& point : path) {
            const double x = static_cast<double>(point.X) * inverseScale.x + offset.x;
            const double y = static_cast<double>(point.Y) * inverseScale.y + offset.y;
            if constexpr (FacePoints<P>)
                ring->appendPoint({projectionKind, x, y});
            else
                ring->appendPoint({decltype(P::x)(x), decltype(P::y)(y)});
        }
        if (polygon->isClosed) ring->closeRing();
        polygons->addObject(ring);
    }
    return polygons;
}

// The bodies are only in this source, so a further point type needs a line here and one in the
// header. Members whose constraints a type doesn't meet are left out.
template class BasePolygonClipping<BasePointT<double>>;
template class BasePolygonClipping<BasePointT<Metres>>;
template class BasePolygonClipping<BaseGeoPoint>;
template class BasePolygonClipping<CubicGeoPointT<double>>;
template class BasePolygonClipping<CartesianGeoPointT<double>>;
template class BasePolygonClipping<CartesianGeoPointT<float>>;
