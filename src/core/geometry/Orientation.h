#pragma once

#include <cmath>

/// The exact sign of what `orientation` could not tell from rounded numbers.
double exactOrientation(double ax, double ay, double bx, double by, double cx, double cy);

/// Above 0 when c lies left of the way from a to b, below 0 on the right, and 0 exactly on the line: the sign is
/// right for any finite coordinates, so that decisions taken from it never contradict each other.
template <class Point>
double orientation(const Point& a, const Point& b, const Point& c) {
    const double left = (a.x - c.x) * (b.y - c.y), right = (a.y - c.y) * (b.x - c.x);
    const double area = left - right;
    constexpr double roundingError = 3.3306690738754716e-16;  // (3 + 16 ε) ε with ε = 2^-53
    if (std::abs(area) >= roundingError * (std::abs(left) + std::abs(right))) return area;
    return exactOrientation(a.x, a.y, b.x, b.y, c.x, c.y);
}
