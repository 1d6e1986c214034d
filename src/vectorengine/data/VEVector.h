#pragma once

#include "core/geometry/BaseRects.h"
#include "core/geometry/CartesianGeoPointT.h"
#include "vectordataengine/styles/styleValues.h"

/// On the screen: pixels from the lower left corner, y up.
using VEVector2 = BaseVectorT<float>;
using VERect = BaseRectT<float>;

/// Rectangles that only touch don't overlap.
constexpr bool overlap(const VERect& a, const VERect& b) {
    return a.x < b.x + b.width && b.x < a.x + a.width && a.y < b.y + b.height && b.y < a.y + a.height;
}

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

/// Touches the globe at a point, with x to the east and y to the north. Near the poles, x is the world's y.
struct VETangentPlane {
    VEVector3 origin, xAxis, yAxis;

    static VETangentPlane at(const VEVector3& point) {
        const VEVector3 east{-point.y, point.x, 0};
        const VEVector3 xAxis = east.dot(east) > 0.01f ? east.normalized() : VEVector3{0, 1, 0};
        return {point, xAxis, point.cross(xAxis)};
    }
};
