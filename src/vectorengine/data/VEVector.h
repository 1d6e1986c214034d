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
