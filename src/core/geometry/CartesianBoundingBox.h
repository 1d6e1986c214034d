#pragma once

#include "core/geometry/CartesianGeoPointT.h"

/// The box that holds a set of unit vectors; all NaN when empty.
template <class T>
struct CartesianBoundingBoxT {
    CartesianGeoPointT<T> min, max;

    /// A vector with a NaN component changes nothing.
    void extendWithPoint(const CartesianGeoPointT<T>& point) {
        if (std::isnan(point.x + point.y + point.z)) return;
        const auto lower = [](T& bound, T value) { bound = bound <= value ? bound : value; };
        const auto raise = [](T& bound, T value) { bound = bound >= value ? bound : value; };
        lower(min.x, point.x), lower(min.y, point.y), lower(min.z, point.z);
        raise(max.x, point.x), raise(max.y, point.y), raise(max.z, point.z);
    }
    friend bool operator==(const CartesianBoundingBoxT&, const CartesianBoundingBoxT&) = default;
};

using CartesianBoundingBox = CartesianBoundingBoxT<double>;
