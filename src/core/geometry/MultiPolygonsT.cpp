/*
 * Answers questions about a whole list by asking each polygon and folding the answers together:
 * boxes are united, areas and face distances are added. The kind of point decides at compile time
 * how boxes are joined. No result is kept here, so each call walks the list again.
 */
#include "core/geometry/MultiPolygonsT.h"

template <class P>
auto MultiPolygonsT<P>::boundingBox() -> typename BasePolygonT<P>::Box {
    typename BasePolygonT<P>::Box box;
    for (BasePolygonT<P>* polygon : *this) {
        const auto other = polygon->boundingBox();
        // An empty box of unit vectors is all NaN, and extendWithPoint skips such corners, so it
        // leaves the result alone.
        if constexpr (UnitVectors<P>) {
            box.extendWithPoint(other.min);
            box.extendWithPoint(other.max);
        } else if constexpr (Positions<P>) {
            box.extendWithRect(other);
        } else {
            box.extendWithPoint(other.x0, other.y0);
            box.extendWithPoint(other.x1, other.y1);
        }
    }
    return box;
}

template <class P>
auto MultiPolygonsT<P>::signedArea() -> typename BasePolygonT<P>::Area requires(!UnitVectors<P>) {
    typename BasePolygonT<P>::Area area = 0;
    for (BasePolygonT<P>* polygon : *this) area += polygon->signedArea();
    return area;
}

template <class P>
auto MultiPolygonsT<P>::cubeFaceDistances() -> std::array<typename BasePolygonT<P>::Coordinate, 6>
requires UnitVectors<P> {
    // Starting from zeros, an empty list gives zeros, while one infinite distance keeps that
    // face's sum from being finite.
    std::array<typename BasePolygonT<P>::Coordinate, 6> sums{};
    for (BasePolygonT<P>* polygon : *this) {
        const auto distances = polygon->cubeFaceDistances();
        for (size_t face = 0; face < sums.size(); face++) sums[face] += distances[face];
    }
    return sums;
}

template <class P>
MultiPolygonsT<P>* MultiPolygonsT<P>::copy(CopyMode mode) {
    auto* result = make<MultiPolygonsT>(this->count());
    result->initWithArray(mode, this);
    return result;
}

// The member bodies are in this file, so a new point type needs a line here as well as its extern
// twin in the header.
template class MultiPolygonsT<BasePointT<float>>;
template class MultiPolygonsT<BasePointT<double>>;
template class MultiPolygonsT<BasePointT<Metres>>;
template class MultiPolygonsT<CubicGeoPointT<float>>;
template class MultiPolygonsT<CubicGeoPointT<double>>;
template class MultiPolygonsT<BaseGeoPoint>;
template class MultiPolygonsT<CartesianGeoPointT<float>>;
template class MultiPolygonsT<CartesianGeoPointT<double>>;
