#pragma once

#include "core/geometry/BasePolygonT.h"

/// Polygons in order: the rings of an area, or the pieces of a line.
template <class P>
class MultiPolygonsT : public BaseTypedArray<BasePolygonT<P>> {
public:
    using BaseTypedArray<BasePolygonT<P>>::BaseTypedArray;

    /// The box around all boxes that aren't empty.
    typename BasePolygonT<P>::Box boundingBox();
    /// The sum of all signed areas: holes that run the other way round count against the area around them.
    typename BasePolygonT<P>::Area signedArea() requires(!UnitVectors<P>);
    /// The sums of the polygons' values.
    std::array<typename BasePolygonT<P>::Coordinate, 6> cubeFaceDistances() requires UnitVectors<P>;

    MultiPolygonsT* copy(CopyMode mode) override;
};

extern template class MultiPolygonsT<BasePointT<float>>;
extern template class MultiPolygonsT<BasePointT<double>>;
extern template class MultiPolygonsT<BasePointT<Metres>>;
extern template class MultiPolygonsT<CubicGeoPointT<float>>;
extern template class MultiPolygonsT<CubicGeoPointT<double>>;
extern template class MultiPolygonsT<BaseGeoPoint>;
extern template class MultiPolygonsT<CartesianGeoPointT<float>>;
extern template class MultiPolygonsT<CartesianGeoPointT<double>>;
