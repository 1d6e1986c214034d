#include "vectordata/finders/GlobeView.h"

#include "geography/geodesy/GeoCalculus.h"

namespace {

constexpr double referenceTangent = 0.5773502691896257;  // of the 30° from the middle of the view to its nearer side
constexpr double coneMargin = 0.000001;                  // degrees

/// The ratio of a tile's texels to the screen units that it covers, for a top tile as far away as the globe's radius.
double texelsPerScreenUnit(const GlobeView::CameraState& camera, double texelsPerRightAngle) {
    return texelsPerRightAngle * camera.cone.tangent / (referenceTangent * camera.resolution);
}

}  // namespace

GlobeView::GlobeView(const CameraState& camera, double texelsPerRightAngle)
    : position_(camera.groundPoint * (1 + camera.distance / earthRadius)),
      backwardAxis_(camera.backwardAxis),
      coneCosine_(std::cos((camera.cone.halfAngle + coneMargin) * degreesToRadians)),
      levelOffset_(std::log2(position_.length() * texelsPerScreenUnit(camera, texelsPerRightAngle))) {
    if (std::isfinite(levelOffset_ + backwardAxis_.length())) findNearestGround(camera);
}

double GlobeView::distanceForLevel(const CameraState& camera, double texelsPerRightAngle, double level) {
    const double k = std::exp2(-level) / texelsPerScreenUnit(camera, texelsPerRightAngle);
    return (std::sqrt(1 + 4 * k) - 1) * 0.5 * earthRadius;
}

void GlobeView::findNearestGround(const CameraState& camera) {
    const double tilt = std::acos(std::clamp(camera.groundPoint.dot(backwardAxis_), -1.0, 1.0)) * radiansToDegrees;
    if (tilt <= camera.cone.halfAngle) {
        nearestGround_ = camera.groundPoint;
        maySeeGround_ = true;
        return;
    }
    // Where the lowest ray of the cone meets the globe. The ray points backwards, so ground ahead has a negative t.
    const Vector tiltAxis = camera.groundPoint.cross(backwardAxis_).normalized();
    const Vector ray = backwardAxis_.rotatedAroundAxis(tiltAxis, -camera.cone.halfAngle);
    const double b = 2 * ray.dot(position_);
    const double t = (std::sqrt(b * b - 4 * (position_.dot(position_) - 1)) - b) * 0.5;
    nearestGround_ = position_ + ray * t;
    maySeeGround_ = !(t >= 0);
}

double GlobeView::apparentAreaRatio(const Vector& point) const {
    const Vector toCamera = position_ - point;
    const double depth = toCamera.dot(backwardAxis_), facing = toCamera.dot(point);
    if (!(facing > 0 && depth > 0 && depth >= coneCosine_ * toCamera.length())) return 0;
    // Lengths grow by the depth of the plane over that of the point; the slant of the ground takes `facing / depth`.
    const double planeDepth = position_.dot(backwardAxis_);
    return planeDepth * planeDepth * facing / (depth * depth * depth);
}

double GlobeView::ratioAlongEdge(const Vector& from, const Vector& to) const {
    const Vector normal = from.cross(to - from).normalized();
    const Vector foot = (nearestGround_ - normal * normal.dot(nearestGround_)).normalized();
    const bool isBetween = from.cross(foot).dot(normal) > 0 && foot.cross(to).dot(normal) > 0;
    return isBetween ? apparentAreaRatio(foot) : 0;
}

double GlobeView::levelForRatio(double ratio) const { return std::floor(0.5 * std::log2(ratio) - levelOffset_ + 0.5); }
