#pragma once

#include <cmath>

#include "core/geometry/BasePointT.h"

using CanvasPoint = BasePointT<double>;

/// a - b in degrees, folded once into -180 .. 180.
double angleDifference(double a, double b);

inline double roundToNearest(double x) { return std::floor(x + 0.5); }

/// The point where the line through a and b meets the line through c and d. False for parallel lines, and for a line
/// whose two points are one.
bool intersectLines(const CanvasPoint& a, const CanvasPoint& b, const CanvasPoint& c, const CanvasPoint& d,
                    CanvasPoint& intersection);
