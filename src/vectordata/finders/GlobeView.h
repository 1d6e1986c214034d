#pragma once

#include "vectordata/finders/AbstractTilesInViewFinder.h"

/// How large the ground looks from one camera, and which level of a tile grid that asks for. Lives for one search.
///
/// A grid is given by its texels per right angle: how many texels its top level has along 90 degrees of the globe.
class GlobeView {
public:
    using Vector = AbstractTilesInViewFinder::Vector;
    using CameraState = AbstractTilesInViewFinder::CameraState;

    GlobeView(const CameraState& camera, double texelsPerRightAngle);

    /// The distance in metres from which the ground under the camera asks for that level.
    static double distanceForLevel(const CameraState& camera, double texelsPerRightAngle, double level);

    /// False for a camera that is not set yet, and for one that looks away from the globe.
    bool maySeeGround() const { return maySeeGround_; }
    /// The ground in view that is nearest to the camera; NaN where that can't be told.
    const Vector& nearestGround() const { return nearestGround_; }

    /// By how much the perspective enlarges a small area around a point of the globe, on the plane through the globe's
    /// centre that faces the camera. 0 outside the view cone and behind the horizon.
    double apparentAreaRatio(const Vector& point) const;
    /// The ratio where the great circle between two points comes nearest to the camera; 0 when that is at an end.
    double ratioAlongEdge(const Vector& from, const Vector& to) const;
    /// How often the top tile must be halved for ground with that ratio.
    double levelForRatio(double ratio) const;

private:
    void findNearestGround(const CameraState& camera);

    const Vector position_, backwardAxis_;
    const double coneCosine_, levelOffset_;
    Vector nearestGround_;
    bool maySeeGround_ = false;
};
