#pragma once

#include <array>

#include "vectorengine/data/VEBounds.h"
#include "vectorengine/data/VEMatrix4.h"

/// The part of the world that a camera can see: within its frustum, and on this side of the globe's horizon.
class VEViewVolume {
public:
    VEViewVolume(const VEMatrix4d& cameraProjection, const VEVector3d& eye);

    /// False only if nothing within the margin around the bounds can be seen.
    bool mayShow(const VEBounds& bounds, double margin = 0) const;
    bool mayShow(const VEBounds& bounds, const VEMatrix4& transform, double margin = 0) const;

private:
    struct Plane {
        VEVector3d normal;  ///< of length 1, towards the inside
        double offset = 0;
    };

    bool isBehindGlobe(const VEBounds& bounds, double margin) const;

    std::array<Plane, 6> frustum_;
    VEVector3d towardsEye_;
    /// Of the angle between the eye and the horizon, as seen from the middle of the globe. NaN for an eye inside it.
    double horizonCosine_ = NAN, horizonSine_ = NAN;
};
