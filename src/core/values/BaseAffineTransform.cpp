#include "core/values/BaseAffineTransform.h"

#include <cmath>

#include "core/geometry/Angles.h"

BaseAffineTransform::Point BaseAffineTransform::transformPoint(const Point& point) const {
    return {m00 * point.x + m01 * point.y + tx, m10 * point.x + m11 * point.y + ty};
}

BaseAffineTransform::Polygon* BaseAffineTransform::transformPolygon(const Polygon& polygon) const {
    auto* result = make<Polygon>(polygon.pointCount());
    for (const Point& point : polygon.points()) result->appendPoint(transformPoint(point));
    return result;
}

void BaseAffineTransform::translate(double dx, double dy) {
    tx += m00 * dx + m01 * dy;
    ty += m10 * dx + m11 * dy;
}

void BaseAffineTransform::rotate(double degrees) {
    if (degrees == 0) return;
    const double c = std::cos(degrees * degreesToRadians), s = std::sin(degrees * degreesToRadians);
    const BaseAffineTransform before = *this;
    m00 = before.m00 * c + before.m01 * s;
    m01 = before.m01 * c - before.m00 * s;
    m10 = before.m10 * c + before.m11 * s;
    m11 = before.m11 * c - before.m10 * s;
}

void BaseAffineTransform::rotateAroundPoint(double degrees, const Point& point) {
    if (degrees == 0) return;
    translate(point.x, point.y);
    rotate(degrees);
    translate(-point.x, -point.y);
}

double BaseAffineTransform::rotationAngle() const { return degreesFrom(0, std::atan2(m10, m00) * radiansToDegrees); }

BaseAffineTransform BaseAffineTransform::inverseRigidTransform() const {
    BaseAffineTransform inverse;
    inverse.rotate(-rotationAngle());
    inverse.translate(-tx, -ty);
    return inverse;
}
