#pragma once

#include <vector>

#include "core/geometry/BaseGeoPoint.h"

/// A line or a ring on the globe that knows how much each of its points matters, so that every level of detail is one
/// pass over them. A ring repeats its first point at the end.
///
/// Sources cut their shapes at the 180th meridian. Points on it always stay as they are, so that the halves meet again.
class Outline {
public:
    enum class Corners {
        Sharp,   ///< for what people drew, such as borders
        Rounded  ///< for what nature drew and the source only sampled
    };

    /// The edges run straight in longitude and latitude.
    Outline(const std::vector<BaseGeoPoint>& points, Corners corners);

    /// The points whose great circles stay within a tolerance of the whole outline; both ends are among them. Radians.
    std::vector<BaseGeoPoint> simplified(double tolerance) const;
    /// About how far it reaches, in radians.
    double size() const { return reach; }

private:
    std::vector<BaseGeoPoint> points;
    std::vector<float> weights;  ///< the largest tolerance that keeps each point
    double reach = 0;
};

/// With evenly spaced points where neighbours differ by more than the step in longitude or latitude.
std::vector<BaseGeoPoint> densified(const std::vector<BaseGeoPoint>& points, double degrees);
