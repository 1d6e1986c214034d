#pragma once

#include <limits>

/// A rectangle by two opposite corners, the minimum corner first. All NaN when it is the box of nothing.
template <class T>
struct BaseNewRectT {
    T x0 = T(std::numeric_limits<double>::quiet_NaN());
    T y0 = T(std::numeric_limits<double>::quiet_NaN());
    T x1 = T(std::numeric_limits<double>::quiet_NaN());
    T y1 = T(std::numeric_limits<double>::quiet_NaN());

    /// Grows to hold the point; one with a NaN coordinate changes nothing.
    void extendWithPoint(T x, T y) {
        if (x != x || y != y) return;
        if (!(x0 <= x)) x0 = x;
        if (!(y0 <= y)) y0 = y;
        if (!(x1 >= x)) x1 = x;
        if (!(y1 >= y)) y1 = y;
    }
    friend bool operator==(const BaseNewRectT&, const BaseNewRectT&) = default;
};

/// A rectangle by its first corner and its size.
template <class T>
struct BaseRectT {
    T x = 0, y = 0, width = 0, height = 0;
};
