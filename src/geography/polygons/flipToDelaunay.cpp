#include "geography/polygons/flipToDelaunay.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "core/geometry/Orientation.h"

namespace {

using Point = BasePointT<double>;
constexpr int32_t none = -1;

/// Whether d lies inside the circle through a, b and c by more than rounding could explain. The corners of a grid's
/// cell lie on one circle, and their diagonal must not be turned for ever.
bool isClearlyInCircle(const Point& a, const Point& b, const Point& c, const Point& d) {
    const Point corners[] = {{a.x - d.x, a.y - d.y}, {b.x - d.x, b.y - d.y}, {c.x - d.x, c.y - d.y}};
    double determinant = 0, magnitude = 0;
    for (int i = 0; i < 3; ++i) {
        const Point &p = corners[i], &q = corners[(i + 1) % 3], &r = corners[(i + 2) % 3];
        const double lifted = p.x * p.x + p.y * p.y;
        determinant += lifted * (q.x * r.y - q.y * r.x);
        magnitude += lifted * (std::abs(q.x * r.y) + std::abs(q.y * r.x));
    }
    return determinant > 1e-12 * magnitude;
}

/// Triangles that know their neighbours. A side is named by the place of its first corner in the list of all corners.
class Mesh {
public:
    Mesh(std::vector<int32_t>& corners, std::span<const Point> points, std::span<const int32_t> next)
        : corners(corners), points(points), across(corners.size(), none) {
        findNeighbours(next);
    }

    /// A point that its ring repeats has a triangle without area, which would part two neighbours as a ring's edge
    /// does.
    void moveEmptyTrianglesToTheBorder() {
        for (int32_t empty = 0; empty < sideCount(); ++empty) {
            if (!(start(empty) == start(after(empty)))) continue;
            for (int32_t side = after(empty); across[side] != none && hasArea(across[side]);) {
                const int32_t other = across[side];
                flip(side);
                side = after(other);
            }
        }
    }

    void flipAll() {
        std::vector<int32_t> suspects(corners.size());
        std::iota(suspects.begin(), suspects.end(), 0);
        while (!suspects.empty()) {
            const int32_t side = suspects.back(), other = across[side];
            suspects.pop_back();
            if (other == none || !isBetterFlipped(side)) continue;
            flip(side);
            suspects.insert(suspects.end(), {side, after(side), other, after(other)});
        }
    }

private:
    static int32_t after(int32_t side) { return side % 3 == 2 ? side - 2 : side + 1; }
    static int32_t before(int32_t side) { return after(after(side)); }
    int32_t sideCount() const { return static_cast<int32_t>(corners.size()); }
    const Point& start(int32_t side) const { return points[corners[side]]; }
    bool hasArea(int32_t side) const { return orientation(start(side), start(after(side)), start(before(side))) > 0; }

    void findNeighbours(std::span<const int32_t> next) {
        struct Side {
            std::pair<int32_t, int32_t> ends;
            int32_t number;
            auto operator<=>(const Side&) const = default;
        };
        std::vector<Side> sides;
        for (int32_t side = 0; side < sideCount(); ++side) {
            const int32_t from = corners[side], to = corners[after(side)];
            if (next[from] != to && next[to] != from) sides.push_back({std::minmax(from, to), side});
        }
        std::sort(sides.begin(), sides.end());
        for (size_t first = 0, end; first < sides.size(); first = end) {
            for (end = first + 1; end < sides.size() && sides[end].ends == sides[first].ends;) ++end;
            const int32_t one = sides[first].number, other = sides[end - 1].number;
            if (end - first == 2 && corners[one] != corners[other]) join(one, other);
        }
    }

    void join(int32_t side, int32_t other) {
        across[side] = other;
        if (other != none) across[other] = side;
    }

    bool isBetterFlipped(int32_t side) const {
        const Point &a = start(side), &b = start(after(side)), &c = start(before(side)),
                    &d = start(before(across[side]));
        const auto isConvex = [&] { return orientation(c, a, d) > 0 && orientation(d, b, c) > 0; };
        return isClearlyInCircle(a, b, c, d) && isConvex() && orientation(a, b, c) >= 0 && orientation(b, a, d) >= 0;
    }

    /// The triangles abc and bad around the side ab become dbc and cad.
    void flip(int32_t side) {
        const int32_t other = across[side];
        const int32_t acrossCA = across[before(side)], acrossDB = across[before(other)];
        corners[side] = corners[before(other)];
        corners[other] = corners[before(side)];
        join(side, acrossDB);
        join(other, acrossCA);
        join(before(side), before(other));
    }

    std::vector<int32_t>& corners;
    const std::span<const Point> points;
    std::vector<int32_t> across;  ///< the same side in the neighbour; none on a ring
};

}  // namespace

void flipToDelaunay(std::vector<int32_t>& triangles, std::span<const BasePointT<double>> points,
                    std::span<const int32_t> next) {
    Mesh mesh(triangles, points, next);
    mesh.moveEmptyTrianglesToTheBorder();
    mesh.flipAll();
}
