/*
 * Builds shapes as functions that return a signed distance, and combines them by wrapping such
 * functions in new ones. Each wrapper holds copies of its operands, so a shape does not depend on
 * those it was made from. Nothing is computed until distanceTo is called, which then runs through
 * the whole nest for that one point. Moving, turning and scaling change the point that is asked
 * about, not the shape.
 */
#include "Shape.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace {

constexpr double radiansPerDegree = std::numbers::pi / 180;
constexpr double farAway = 1e6;

double length(Point p) { return std::sqrt(p.x * p.x + p.y * p.y); }
Point operator-(Point a, Point b) { return {a.x - b.x, a.y - b.y}; }

// The clamp holds the nearest place between the two ends, which gives lines their round ends. The
// ends must differ, since the squared length is the divisor.
double distanceToSegment(Point point, Point from, Point to) {
    const Point along = to - from, p = point - from;
    const double t = std::clamp((p.x * along.x + p.y * along.y) / (along.x * along.x + along.y * along.y), 0.0, 1.0);
    return length({p.x - t * along.x, p.y - t * along.y});
}

}  // namespace

Point polar(double distance, double bearing) {
    return {distance * std::sin(bearing * radiansPerDegree), distance * std::cos(bearing * radiansPerDegree)};
}

// In a union the minimum ignores this distance, so an empty shape adds nothing.
Shape::Shape() : Shape([](Point) { return farAway; }) {}

Shape Shape::operator|(const Shape& other) const {
    return Shape([a = *this, b = other](Point p) { return std::min(a.distanceTo(p), b.distanceTo(p)); });
}

// Outside a corner the maximum can be too small, which the class allows: for the quarter plane
// left of and below the origin, (3, 4) gives 4 instead of 5.
Shape Shape::operator&(const Shape& other) const {
    return Shape([a = *this, b = other](Point p) { return std::max(a.distanceTo(p), b.distanceTo(p)); });
}

Shape Shape::operator-(const Shape& other) const {
    return Shape([a = *this, b = other](Point p) { return std::max(a.distanceTo(p), -b.distanceTo(p)); });
}

Shape Shape::grown(double margin) const {
    return Shape([shape = *this, margin](Point p) { return shape.distanceTo(p) - margin; });
}

// Half of the width lies on either side of the edge: a disc of radius 5 with width 2 becomes a
// ring from 4 to 6.
Shape Shape::outline(double width) const {
    return Shape([shape = *this, width](Point p) { return std::abs(shape.distanceTo(p)) - width / 2; });
}

Shape Shape::at(Point place) const {
    return Shape([shape = *this, place](Point p) { return shape.distanceTo(p - place); });
}

Shape Shape::turned(double degreesClockwise) const {
    // Turns the point back the other way. For 90 degrees `up` is (1, 0), and (1, 0) is looked up
    // at (0, 1): what was on top is now at the right.
    return Shape([shape = *this, up = polar(1, degreesClockwise)](Point p) {
        return shape.distanceTo({p.x * up.y - p.y * up.x, p.x * up.x + p.y * up.y});
    });
}

Shape Shape::scaled(double factor) const {
    // The result is multiplied again so that it stays in the units of the caller; otherwise widths
    // and smooth edges would scale wrongly.
    return Shape([shape = *this, factor](Point p) { return shape.distanceTo({p.x / factor, p.y / factor}) * factor; });
}

Shape Shape::mirrored() const {
    return *this | Shape([shape = *this](Point p) { return shape.distanceTo({-p.x, p.y}); });
}

Shape Shape::around(int copies) const {
    Shape all = *this;
    for (int i = 1; i < copies; ++i) all = all | turned(360.0 * i / copies);
    return all;
}

Shape disc(double radius) {
    return Shape([radius](Point p) { return length(p) - radius; });
}

Shape ring(double radius, double width) { return disc(radius).outline(width); }

Shape arc(double radius, double from, double to, double width) {
    return Shape([=, start = polar(radius, from), end = polar(radius, to)](Point p) {
        // Swapping the arguments of atan2 gives a bearing clockwise from up, and 720 keeps fmod
        // from a negative operand. For an arc from -80 to 140, straight up gives 80, within the
        // span of 220; straight down gives 260, so the nearer end counts. `to` must not be less
        // than `from`.
        const double beyondStart = std::fmod(std::atan2(p.x, p.y) / radiansPerDegree - from + 720, 360);
        if (beyondStart <= to - from) return std::abs(length(p) - radius) - width / 2;
        return std::min(length(p - start), length(p - end)) - width / 2;
    });
}

// A polygon of 36 corners, whose distance is true; stretching a disc along one axis would distort
// it.
Shape ellipse(double width, double height) {
    std::vector<Point> corners;
    for (int bearing = 0; bearing < 360; bearing += 10)
        corners.push_back({polar(width / 2, bearing).x, polar(height / 2, bearing).y});
    return polygon(corners);
}

Shape box(double width, double height, double cornerRadius) {
    return Shape([=](Point p) {
        // Measured from a rectangle that is smaller by the corner radius on each side; taking the
        // radius off again rounds the corners. For box(4, 4, 1) the point (2, 2) gives (1, 1),
        // thus 0.41 outside.
        const double x = std::abs(p.x) - width / 2 + cornerRadius, y = std::abs(p.y) - height / 2 + cornerRadius;
        return length({std::max(x, 0.0), std::max(y, 0.0)}) + std::min(std::max(x, y), 0.0) - cornerRadius;
    });
}

Shape above(double y) {
    return Shape([y](Point p) { return y - p.y; });
}

Shape line(const std::vector<Point>& points, double width) {
    return Shape([=](Point p) {
        double nearest = farAway;
        for (std::size_t i = 1; i < points.size(); ++i)
            nearest = std::min(nearest, distanceToSegment(p, points[i - 1], points[i]));
        return nearest - width / 2;
    });
}

// Needs at least one corner. They may run either way round, and notches are allowed.
Shape polygon(const std::vector<Point>& corners) {
    return Shape([=](Point p) {
        double nearest = farAway;
        bool inside = false;
        Point a = corners.back();
        for (const Point b : corners) {
            nearest = std::min(nearest, distanceToSegment(p, a, b));
            // Counts the edges to the right of the point; an odd number means inside. Comparing
            // with > on both ends counts a shared corner once and keeps level edges out of the
            // division.
            if ((a.y > p.y) != (b.y > p.y) && p.x < a.x + (p.y - a.y) / (b.y - a.y) * (b.x - a.x)) inside = !inside;
            a = b;
        }
        return inside ? -nearest : nearest;
    });
}

Shape regularPolygon(int corners, double radius) {
    std::vector<Point> points;
    for (int i = 0; i < corners; ++i) points.push_back(polar(radius, 360.0 * i / corners));
    return polygon(points);
}

Shape star(int tips, double outerRadius, double innerRadius) {
    std::vector<Point> points;
    for (int i = 0; i < 2 * tips; ++i) points.push_back(polar(i % 2 ? innerRadius : outerRadius, 180.0 * i / tips));
    return polygon(points);
}

Shape cross(double reach, double width) { return line({polar(reach, 45), polar(reach, 225)}, width).mirrored(); }

Shape exclamationMark(double height) {
    // Drawn 10 high, from 5 down to -5, then scaled.
    return (line({{0, 4}, {0, -0.6}}, 2) | disc(1.2).at({0, -3.8})).scaled(height / 10);
}

Shape questionMark(double height) {
    // The arc ends at about (1.41, 0.31), where the stroke to the dot takes over.
    const Shape hook = arc(2.2, -80, 140, 1.6).at({0, 2}) | line({{1.4, 0.3}, {0, -0.8}, {0, -1.4}}, 1.6);
    return (hook | disc(1.05).at({0, -4})).scaled(height / 10);
}
