#pragma once

#include <cstdint>

#include "vectorengine/data/VEVector.h"

/// Small questions of geometry, for any thread. The shapes that need OpenGL are in gpu/shapes.h.
namespace VEGeometry {

/// 0 passes, too.
constexpr bool isPowerOfTwoSize(uint32_t width, uint32_t height) {
    return (width & (width - 1)) == 0 && (height & (height - 1)) == 0;
}

struct Approach {
    enum Kind { NoDirection = -2, Coincident = -1, Parallel = 0, Found = 1 };

    Kind kind = NoDirection;
    double squaredDistance = 0;  ///< unless a line has no direction
    double s = 0, t = 0;         ///< when found
};

/// Where the lines p0 + s d1 and p1 + t d2 come closest.
Approach closestApproach(const VEVector3d& p0, const VEVector3d& d1, const VEVector3d& p1, const VEVector3d& d2);

/// The number of real roots of a x² + b x + c, and as many of x1 and x2.
int solveQuadratic(double a, double b, double c, double& x1, double& x2);

}  // namespace VEGeometry
