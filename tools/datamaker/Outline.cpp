/*
 * Prepares a line or ring once, so that it can then be simplified for any tolerance by a mere
 * filter. The constructor rounds the corners if asked, adds points along long edges, and gives
 * each point a weight: roughly how far the line would move without it. `simplified` keeps the
 * points whose weight exceeds the tolerance. Ends, and points on the 180th meridian, weigh
 * infinitely much and so stay for every finite tolerance.
 */
#include "datamaker/Outline.h"

#include <limits>
#include <utility>

#include "core/geometry/CartesianGeoPointT.h"

namespace {

using Points = std::vector<BaseGeoPoint>;
using Vector = CartesianGeoPointT<double>;

constexpr float alwaysKept = std::numeric_limits<float>::infinity();

bool isOnCut(const BaseGeoPoint& point) { return std::abs(point.longitude) > 179.9999; }

BaseGeoPoint between(const BaseGeoPoint& a, const BaseGeoPoint& b, double part) {
    return {a.longitude + (b.longitude - a.longitude) * part, a.latitude + (b.latitude - a.latitude) * part};
}

/// A quarter of the way along an edge, but no more than 1.5 km: a long straight shore stays where it is.
BaseGeoPoint cutOfCorner(const BaseGeoPoint& corner, const BaseGeoPoint& neighbour) {
    constexpr double longestCut = 0.0135;  // degrees
    const double length =
        std::hypot((neighbour.longitude - corner.longitude) * std::cos(corner.latitude * degreesToRadians),
                   neighbour.latitude - corner.latitude);
    // Up to 0.054 degrees a quarter is taken: 0.01 of an edge of 0.04. Beyond that the cut stays
    // at 0.0135, which is a part of 0.0675 for an edge of 0.2. The two cases meet without a jump.
    return between(corner, neighbour, length > 4 * longestCut ? longestCut / length : 0.25);
}

/// One round of Chaikin's corner cutting. The ends of a line stay, since other lines meet them.
Points withCornersCut(const Points& points) {
    if (points.size() < 3) return points;
    const bool isRing = points.front().isEqual(points.back());
    // The repeated last point of a ring is not counted as a corner, but `points[i + 1]` still
    // reaches it as the neighbour of the last corner.
    const std::size_t count = points.size() - isRing;
    Points result;
    for (std::size_t i = 0; i < count; ++i) {
        if (isOnCut(points[i]) || (!isRing && (i == 0 || i == count - 1))) {
            result.push_back(points[i]);
            continue;
        }
        result.push_back(cutOfCorner(points[i], points[i ? i - 1 : count - 1]));
        result.push_back(cutOfCorner(points[i], points[i + 1]));
    }
    if (isRing) result.push_back(result.front());
    return result;
}

/// From the chord, not the arc: a line that is drawn straight through the globe then stays close to its surface.
double distanceToChord(const Vector& point, const Vector& a, const Vector& b) {
    const Vector chord = b - a, offset = point - a;
    const double squaredLength = chord.dot(chord);
    // The ends coincide when a whole ring is weighed; the distance is then the one to that point,
    // and nothing is divided by zero.
    const double part = squaredLength > 0 ? std::clamp(offset.dot(chord) / squaredLength, 0.0, 1.0) : 0;
    return (offset - chord * part).length();
}

/// Douglas and Peucker's splitting, to the end, between two points that stay.
void weighBetween(std::size_t first, std::size_t last, const std::vector<Vector>& vectors,
                  std::vector<float>& weights) {
    // A list of open spans instead of recursion, so a long outline can't exhaust the call stack.
    std::vector<std::pair<std::size_t, std::size_t>> open = {{first, last}};
    while (!open.empty()) {
        const auto [from, to] = open.back();
        open.pop_back();
        if (to - from < 2) continue;
        std::size_t farthest = from + 1;
        double largest = 0;
        for (std::size_t i = from + 1; i < to; ++i) {
            const double distance = distanceToChord(vectors[i], vectors[from], vectors[to]);
            if (distance <= largest) continue;
            largest = distance;
            farthest = i;
        }
        // No point weighs more than the ends of its span. A point 5 away between ends of weight 3
        // and infinity gets 3, so whenever it is kept, the ends it was measured against are kept
        // too.
        weights[farthest] = std::min({static_cast<float>(largest), weights[from], weights[to]});
        open.emplace_back(from, farthest);
        open.emplace_back(farthest, to);
    }
}

}  // namespace

Points densified(const Points& points, double degrees) {
    Points result(points.begin(), points.begin() + !points.empty());
    for (std::size_t i = 1; i < points.size(); ++i) {
        const BaseGeoPoint &a = points[i - 1], &b = points[i];
        // An edge of 0.6 degrees with a limit of 0.25 is cut into 3 steps, which adds two points.
        // A repeated point gives 0 steps and is just copied.
        const double steps =
            std::ceil(std::max(std::abs(b.longitude - a.longitude), std::abs(b.latitude - a.latitude)) / degrees);
        for (double step = 1; step < steps; ++step) result.push_back(between(a, b, step / steps));
        result.push_back(b);
    }
    return result;
}

Outline::Outline(const Points& source, Corners corners)
    : points(densified(corners == Corners::Rounded ? withCornersCut(withCornersCut(source)) : source, 0.25)),
      weights(points.size()) {
    std::vector<Vector> vectors;
    for (const BaseGeoPoint& point : points) {
        vectors.push_back(point.toCartesian());
        reach = std::max(reach, (vectors.back() - vectors.front()).length());
    }
    for (std::size_t i = 0, previous = 0; i < points.size(); ++i) {
        // The line is weighed in stretches from one fixed point to the next. The weight of a fixed
        // point must be set before `weighBetween`, which reads it as a limit.
        if (i > 0 && i + 1 < points.size() && !isOnCut(points[i])) continue;
        weights[i] = alwaysKept;
        weighBetween(std::exchange(previous, i), i, vectors, weights);
    }
}

// The tolerance is in the units of `toCartesian`, not in degrees. A larger one keeps a subset of
// what a smaller one keeps, and may leave a ring only its two equal ends.
Points Outline::simplified(double tolerance) const {
    Points kept;
    for (std::size_t i = 0; i < points.size(); ++i)
        if (weights[i] > tolerance) kept.push_back(points[i]);
    return kept;
}
