#pragma once

#include "core/geometry/BasePolygonT.h"

/// Moves and turns points of a plane: (x, y) goes to (m00 x + m01 y + tx, m10 x + m11 y + ty). Begins as the identity.
///
/// What is added to a transform happens to a point before that transform.
struct BaseAffineTransform {
    using Point = BasePointT<double>;
    using Polygon = BasePolygonT<Point>;

    Point transformPoint(const Point& point) const;
    Polygon* transformPolygon(const Polygon& polygon) const;

    void translate(double dx, double dy);
    void rotate(double degrees);
    void rotateAroundPoint(double degrees, const Point& point);

    double rotationAngle() const;  ///< from 0 up to 360 degrees
    /// Undoes this transform if it only turns and moves.
    BaseAffineTransform inverseRigidTransform() const;

    double m00 = 1, m01 = 0, m10 = 0, m11 = 1, tx = 0, ty = 0;
};
