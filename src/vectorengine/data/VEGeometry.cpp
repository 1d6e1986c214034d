/*
 * Finds the nearest points of two lines and the real roots of a quadratic in closed form,
 * reporting degenerate input by the result's kind or the root count.
 */
#include "vectorengine/data/VEGeometry.h"

namespace VEGeometry {

Approach closestApproach(const VEVector3d& p0, const VEVector3d& d1, const VEVector3d& p1, const VEVector3d& d2) {
    const double l1 = d1.dot(d1), l2 = d2.dot(d2);
    if (l1 == 0 || l2 == 0) return {};

    const VEVector3d w = p1 - p0;
    const double r = w.dot(d1), q = w.dot(d2), b = d1.dot(d2);
    const double determinant = l1 * l2 - b * b;
    // In exact arithmetic this is zero for parallel lines only; rounding can push it below. There
    // r / b equals q / l2, so gap is the part of w across the lines.
    if (determinant <= 0) {
        const VEVector3d gap = w - d2 * (r / b);
        return {gap.dot(gap) <= 1e-6 ? Approach::Coincident : Approach::Parallel, gap.dot(gap)};
    }
    const double s = (l2 * r - q * b) / determinant;
    const double t = (s * b - q) / l2;
    const VEVector3d gap = w + d2 * t - d1 * s;
    return {Approach::Found, gap.dot(gap), s, t};
}

int solveQuadratic(double a, double b, double c, double& x1, double& x2) {
    if (a == 0) {
        if (b == 0) return 0;
        x1 = -c / b;
        return 1;
    }
    const double discriminant = b * b - 4 * a * c;
    // Negated so that NaN, too, gives no roots.
    if (!(discriminant >= 0)) return 0;
    x1 = (std::sqrt(discriminant) - b) / (2 * a);
    if (discriminant == 0) return 1;
    x2 = (-b - std::sqrt(discriminant)) / (2 * a);
    return 2;
}

}  // namespace VEGeometry
