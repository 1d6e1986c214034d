#pragma once

#include "core/geometry/BaseRects.h"
#include "core/geometry/CartesianGeoPointT.h"
#include "vectordataengine/styles/styleValues.h"

/// On the screen: pixels from the lower left corner, y up.
using VEVector2 = BaseVectorT<float>;
using VERect = BaseRectT<float>;

/// In the world, where the globe is the unit sphere. NaN unless it is given values.
using VEVector3 = CartesianGeoPointT<float>;
using VEVector3d = CartesianGeoPointT<double>;

constexpr VEVector3d toDouble(const VEVector3& v) { return {v.x, v.y, v.z}; }
constexpr VEVector3 toFloat(const VEVector3d& v) {
    return {static_cast<float>(v.x), static_cast<float>(v.y), static_cast<float>(v.z)};
}

template <class T>
bool isFinite(const CartesianGeoPointT<T>& v) {
    return std::isfinite(v.x + v.y + v.z);
}

/// The direction of a plane's x axis where it touches the globe at a point: east, or +y near the poles, which have
/// none.
template <class T>
CartesianGeoPointT<T> tangentXAxis(const CartesianGeoPointT<T>& point) {
    const CartesianGeoPointT<T> east{-point.y, point.x, 0};
    return east.dot(east) > 0.01 ? east.normalized() : CartesianGeoPointT<T>{0, 1, 0};
}
