/*
 * Tests whether a bounding sphere may be visible, in a world whose globe has radius 1 around the
 * origin. The constructor turns the projection into six planes and the eye into a horizon, and the
 * tests compare the sphere with both. Bounds with a transform are first moved into the world.
 */
#include "vectorengine/gpu/VEViewVolume.h"

VEViewVolume::VEViewVolume(const VEMatrix4d& cameraProjection, const VEVector3d& eye) : towardsEye_(eye.normalized()) {
    // A point is inside while each of x, y and z lies between -w and w.
    const auto& m = cameraProjection.m;
    for (int i = 0; i < 6; ++i) {
        // Adds a row to that of w or subtracts it: i = 3 gives w - y >= 0.
        const auto coefficient = [&](int column) { return m[column][3] + (i % 2 ? -1 : 1) * m[column][i / 2]; };
        const VEVector3d normal{coefficient(0), coefficient(1), coefficient(2)};
        frustum_[i] = {normal.normalized(), coefficient(3) / normal.length()};
    }
    if (eye.length() > 1) {
        horizonCosine_ = 1 / eye.length();
        horizonSine_ = std::sqrt(1 - horizonCosine_ * horizonCosine_);
    }
}

bool VEViewVolume::mayShow(const VEBounds& bounds, double margin) const {
    // NaN fails each comparison below and would count as visible.
    if (!isFinite(bounds.centre)) return false;
    const VEVector3d centre = toDouble(bounds.centre);
    const double radius = bounds.radius + margin + std::numeric_limits<float>::epsilon();
    const auto leavesOutside = [&](const Plane& plane) { return plane.normal.dot(centre) + plane.offset < -radius; };
    return std::ranges::none_of(frustum_, leavesOutside) && !isBehindGlobe(bounds, margin);
}

bool VEViewVolume::mayShow(const VEBounds& bounds, const VEMatrix4& transform, double margin) const {
    if (transform == VEMatrix4::identity()) return mayShow(bounds, margin);
    // The longest column keeps the sphere big enough under uneven scaling: factors 1, 2 and 3 give
    // 3.
    const float scale =
        std::max({transform.column(0).length(), transform.column(1).length(), transform.column(2).length()});
    return mayShow({transform.transformPoint(bounds.centre), bounds.radius * scale,
                    bounds.reach * scale + transform.column(3).length()},
                   margin * scale);
}

bool VEViewVolume::isBehindGlobe(const VEBounds& bounds, double margin) const {
    // What stands above the surface is seen from farther off, by the distance to its own horizon.
    const double ownHorizon = std::sqrt(std::max(0.0, static_cast<double>(bounds.reach) * bounds.reach - 1));
    // With the NaN of an eye inside the globe this is false, so the horizon hides nothing.
    return towardsEye_.dot(toDouble(bounds.centre)) + bounds.radius + margin <
           horizonCosine_ - horizonSine_ * ownHorizon;
}
