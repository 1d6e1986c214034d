#pragma once

#include <span>
#include <vector>

#include "core/geometry/CartesianGeoPointT.h"

/// An area on the globe, cut into triangles. Its edges are great circles.
struct GlobeArea {
    using Point = CartesianGeoPointT<float>;
    enum class Fault {
        None,
        NotOnGlobe,    ///< a point is not on the unit sphere, or NaN
        TooLarge,      ///< it reaches around half of the globe, so that no side of its rings is the inner one
        NoArea,        ///< all lies on a line
        CrossesItself  ///< or a hole reaches out of it
    };
    struct Ring {
        uint32_t size = 0;  ///< corners
        bool isClockwise = false;
    };

    /// The first ring runs around the area, the others around holes in it. Rings may run either way round, and be
    /// closed or not.
    explicit GlobeArea(std::span<const std::span<const Point>> rings);

    Fault fault = Fault::None;
    std::vector<Point> corners;  ///< of all rings, without those that repeat the one before
    std::vector<Ring> rings;
    std::vector<int32_t> triangles;  ///< numbers of corners; none with a fault
};
