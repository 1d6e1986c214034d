#include "geography/polygons/GlobeArea.h"

#include <algorithm>
#include <cmath>

#include "geography/polygons/Triangulator.h"

namespace {

using Point = GlobeArea::Point;
using Vector = CartesianGeoPointT<double>;
using PlanePoint = BasePointT<double>;

Vector toDouble(const Point& point) { return {point.x, point.y, point.z}; }

bool isOnGlobe(const Point& point) { return std::abs(point.dot(point) - 1) < 0.01f; }

void appendCorners(std::span<const Point> ring, std::vector<Point>& corners) {
    // Near the axes floats tell points apart that are atoms from each other, as those of one pole are.
    const auto areOnePlace = [](const Point& a, const Point& b) { return (a - b).length() < 1e-8f; };
    const auto first = static_cast<std::ptrdiff_t>(corners.size());
    std::ranges::unique_copy(ring, std::back_inserter(corners), areOnePlace);
    while (std::ssize(corners) > first + 1 && areOnePlace(corners.back(), corners[first])) corners.pop_back();
}

/// Of the box around the corners, on the globe.
Vector middleOf(std::span<const Point> corners) {
    Vector low = toDouble(corners.front()), high = low;
    for (const Point& corner : corners) {
        const Vector p = toDouble(corner);
        low = {std::min(low.x, p.x), std::min(low.y, p.y), std::min(low.z, p.z)};
        high = {std::max(high.x, p.x), std::max(high.y, p.y), std::max(high.z, p.z)};
    }
    return (low + high).normalized();
}

/// Projected from the middle of the globe onto a plane above the area, with east to the right: that keeps great circles
/// straight, so that triangles which lie side by side on the plane do so on the globe. Empty for corners that don't lie
/// on one half of it.
std::vector<PlanePoint> flattened(std::span<const Point> corners) {
    const Vector up = middleOf(corners);
    const Vector east{-up.y, up.x, 0};
    const Vector xAxis = east.dot(east) > 0.01 ? east.normalized() : Vector{0, 1, 0}, yAxis = up.cross(xAxis);
    std::vector<PlanePoint> points;
    points.reserve(corners.size());
    for (const Point& corner : corners) {
        const Vector point = toDouble(corner);
        const double height = point.dot(up);
        if (!(height > 0.01)) return {};
        // The rim of the hemisphere would lie at infinity.
        points.push_back({xAxis.dot(point) / std::max(height, 0.1), yAxis.dot(point) / std::max(height, 0.1)});
    }
    return points;
}

double signedArea(const PlanePoint& a, const PlanePoint& b, const PlanePoint& c) {
    return ((b.x - a.x) * (c.y - a.y) - (c.x - a.x) * (b.y - a.y)) / 2;
}

double signedAreaOfRing(std::span<const PlanePoint> ring) {
    double area = 0;
    for (std::size_t i = 2; i < ring.size(); ++i) area += signedArea(ring[0], ring[i - 1], ring[i]);
    return area;
}

double areaOfTriangles(std::span<const int32_t> triangles, std::span<const PlanePoint> points) {
    double area = 0;
    for (std::size_t i = 0; i + 2 < triangles.size(); i += 3)
        area += std::abs(signedArea(points[triangles[i]], points[triangles[i + 1]], points[triangles[i + 2]]));
    return area;
}

}  // namespace

GlobeArea::GlobeArea(std::span<const std::span<const Point>> outlines) {
    std::vector<int32_t> sizes;
    for (const std::span<const Point> outline : outlines) {
        if (!std::ranges::all_of(outline, isOnGlobe)) fault = Fault::NotOnGlobe;
        const std::size_t before = corners.size(), fewestCorners = before ? 3 : 1;
        appendCorners(outline, corners);
        if (corners.size() - before < fewestCorners)
            corners.resize(before);  // a hole without area
        else
            sizes.push_back(static_cast<int32_t>(corners.size() - before));
    }
    if (corners.empty()) fault = Fault::NoArea;
    if (fault != Fault::None) return;

    const std::vector<PlanePoint> points = flattened(corners);
    if (points.empty()) {
        fault = Fault::TooLarge;
        return;
    }
    double enclosed = 0;
    std::size_t first = 0;
    for (const int32_t size : sizes) {
        const double area = signedAreaOfRing(std::span(points).subspan(first, size));
        enclosed += rings.empty() ? std::abs(area) : -std::abs(area);
        rings.push_back({static_cast<uint32_t>(size), area < 0});
        first += size;
    }
    triangles = triangulateRings(sizes, points);
    const double covered = areaOfTriangles(triangles, points);
    // The loops of a ring that crosses itself count against each other. The tiny ones that rounding makes do no harm,
    // and an airspace should not vanish for them.
    if (covered == 0)
        fault = Fault::NoArea;
    else if (std::abs(covered - enclosed) > 0.01 * covered)
        fault = Fault::CrossesItself;
    if (fault != Fault::None) triangles.clear();
}
