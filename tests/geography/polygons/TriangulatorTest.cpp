/*
 * Checks the splitting of rings into triangles, given as ring sizes and one list of points, with
 * corners returned as indices into that list. The tests turn a result into a count, a total area
 * and a direction, and compare the area with a known value or with that computed by Clipper. They
 * range from simple shapes over random stars and grids of cells to real coastlines. Rings that
 * cross themselves, hold equal points or consist of a single place are part of the expected input.
 */
#include "geography/polygons/Triangulator.h"

#include <gtest/gtest.h>

#include <numbers>
#include <polyclipping/clipper.hpp>
#include <random>
#include <set>

#include "fixtures/Coastlines.h"

namespace {

using Point = BasePointT<double>;

struct Triangulated {
    size_t triangles;
    double area;
    bool isCounterClockwise;
};

// Adds up the sizes of the triangles without their signs, so a gap makes the total too small and
// an overlap makes it too large. An index outside the list makes at() throw.
Triangulated triangulated(const RingsFixture& rings) {
    const std::vector<int32_t> corners = triangulateRings(rings.sizes, rings.points);
    Triangulated result{corners.size() / 3, 0, true};
    for (size_t i = 0; i < corners.size(); i += 3) {
        const Point &a = rings.points.at(corners[i]), &b = rings.points.at(corners[i + 1]),
                    &c = rings.points.at(corners[i + 2]);
        // Half the cross product of two edges, positive for counter-clockwise corners: (0, 0), (2,
        // 0), (0, 2) give (2 * 2 - 0 * 0) / 2 = 2.
        const double area = ((b.x - a.x) * (c.y - a.y) - (b.y - a.y) * (c.x - a.x)) / 2;
        result.area += std::abs(area);
        // The small margin forgives flat triangles whose sign is a matter of rounding.
        if (area < -1e-9) result.isCounterClockwise = false;
    }
    return result;
}

/// The area that an odd number of rings surrounds, as another library sees it.
double enclosedArea(const RingsFixture& rings) {
    // Clipper calculates with integers, so coordinates are kept to about a millionth. A power of
    // two adds no rounding of its own.
    constexpr double scale = 1 << 20;
    ClipperLib::Clipper clipper;
    // Runs on from ring to ring, because their points follow one another in a single list.
    size_t point = 0;
    for (const int32_t size : rings.sizes) {
        ClipperLib::Path path;
        for (int32_t i = 0; i < size; i++, point++)
            path.emplace_back(std::llround(rings.points[point].x * scale), std::llround(rings.points[point].y * scale));
        clipper.AddPath(path, ClipperLib::ptSubject, true);
    }
    ClipperLib::Paths outlines;
    clipper.Execute(ClipperLib::ctUnion, outlines, ClipperLib::pftEvenOdd, ClipperLib::pftEvenOdd);
    double area = 0;
    // Holes come out in the opposite direction with a negative area, so the sum subtracts them.
    // Areas carry the scale twice and are divided by it twice.
    for (const auto& outline : outlines) area += ClipperLib::Area(outline) / scale / scale;
    return area;
}

/// A ring round (0, 0) whose points come at growing angles and random distances.
RingsFixture randomStar(std::mt19937& random) {
    std::uniform_real_distribution<double> part(0, 1);
    RingsFixture ring;
    const int count = 3 + random() % 100;
    for (int i = 0; i < count; i++) {
        // Each point stays within the first nine tenths of its own sector, so the angles grow
        // strictly and the ring doesn't cross itself. The distance is at least 0.1, which keeps
        // points off the centre.
        const double angle = 2 * std::numbers::pi * (i + 0.9 * part(random)) / count, distance = 0.1 + part(random);
        ring.points.push_back({distance * std::cos(angle), distance * std::sin(angle)});
    }
    ring.sizes = {count};
    return ring;
}

}  // namespace

TEST(Triangulator, FillsSimpleShapes) {
    // A simple ring of n points makes n - 2 triangles, also with points along an edge: 6 give 4.
    // The NaN point is dropped, which leaves 4 points and 2 triangles. The square is listed
    // clockwise, yet its triangles must be counter-clockwise.
    const struct {
        const char* name;
        RingsFixture rings;
        size_t triangles;
        double area;
    } cases[] = {
        {"triangle", {{3}, {{0, 0}, {2, 0}, {0, 2}}}, 1, 2},
        {"square", {{4}, {{0, 0}, {0, 1}, {1, 1}, {1, 0}}}, 2, 1},
        {"points along an edge", {{6}, {{0, 0}, {1, 0}, {2, 0}, {3, 0}, {3, 1}, {0, 1}}}, 4, 3},
        {"line", {{2}, {{0, 0}, {1, 0}}}, 0, 0},
        {"nothing", {{0}, {}}, 0, 0},
        {"point that is no number", {{5}, {{0, 0}, {1, 0}, {NAN, 0}, {1, 1}, {0, 1}}}, 2, 1},
    };
    for (const auto& c : cases) {
        const Triangulated result = triangulated(c.rings);
        EXPECT_EQ(result.triangles, c.triangles) << c.name;
        EXPECT_DOUBLE_EQ(result.area, c.area) << c.name;
        EXPECT_TRUE(result.isCounterClockwise) << c.name;
    }
}

TEST(Triangulator, CutsHolesAndKeepsIslandsInThem) {
    // Land and lake repeat their first point while the island doesn't, and the island runs the
    // other way round. Neither may matter.
    const std::vector<Point> land{{0, 0}, {9, 0}, {9, 9}, {0, 9}, {0, 0}}, lake{{1, 1}, {7, 1}, {7, 7}, {1, 7}, {1, 1}},
        island{{2, 2}, {2, 4}, {4, 4}, {4, 2}};
    RingsFixture rings;
    // The outermost ring comes last, so the result can't depend on the order of the rings.
    for (const auto& ring : {lake, island, land}) {
        rings.sizes.push_back(static_cast<int32_t>(ring.size()));
        rings.points.insert(rings.points.end(), ring.begin(), ring.end());
    }
    EXPECT_DOUBLE_EQ(triangulated(rings).area, 81 - 36 + 4);
}

TEST(Triangulator, RingOfOnePlaceBecomesACornerInsideTheArea) {
    // The second ring lies inside the square and joins its four corners, which makes 4 triangles.
    // The third lies outside and must add nothing.
    const RingsFixture rings{{4, 3, 3},
                             {{0, 0}, {4, 0}, {4, 4}, {0, 4}, {1, 2}, {1, 2}, {1, 2}, {9, 9}, {9, 9}, {9, 9}}};
    const Triangulated result = triangulated(rings);
    EXPECT_EQ(result.triangles, 4u);
    EXPECT_DOUBLE_EQ(result.area, 16);
}

TEST(Triangulator, FillsRandomStarsExactly) {
    std::mt19937 random(1);
    for (int i = 0; i < 3000; i++) {
        const RingsFixture ring = randomStar(random);
        const Triangulated result = triangulated(ring);
        ASSERT_EQ(result.triangles, ring.points.size() - 2);
        ASSERT_NEAR(result.area, enclosedArea(ring), 1e-4);
        ASSERT_TRUE(result.isCounterClockwise);
    }
}

TEST(Triangulator, EveryEdgeOfARingBelongsToATriangle) {
    // The third point lies on the first edge, and the last two are at the place of the second.
    const RingsFixture ring{{7}, {{0, 0}, {4, 0}, {2, 0}, {3, 2}, {4, 0}, {4, 0}, {0, 4}}};
    const std::vector<int32_t> corners = triangulateRings(ring.sizes, ring.points);
    std::set<std::pair<int32_t, int32_t>> edges;
    for (size_t i = 0; i < corners.size(); i++) {
        // The last corner of a triangle is followed by its first: index 5 leads back to 3. minmax
        // stores an edge with its smaller index first, so both directions count as the same edge.
        const int32_t corner = corners[i], next = corners[i % 3 == 2 ? i - 2 : i + 1];
        edges.insert(std::minmax(corner, next));
    }
    for (int32_t i = 0; i < 7; i++) EXPECT_TRUE(edges.contains(std::minmax(i, (i + 1) % 7))) << i;
}

TEST(Triangulator, FillsCellsThatShareEdgesAndCorners) {
    std::mt19937 random(2);
    for (int i = 0; i < 3000; i++) {
        RingsFixture cells;
        // The share of filled cells differs from round to round, from about one in a hundred to
        // all 36.
        const uint32_t density = random() % 100;
        for (double x = 0; x < 6; x++) {
            for (double y = 0; y < 6; y++) {
                if (random() % 100 > density) continue;
                cells.points.insert(cells.points.end(), {{x, y}, {x + 1, y}, {x + 1, y + 1}, {x, y + 1}});
                // About half of the cells run clockwise, so neighbours meet with equal as well as
                // opposite directions.
                if (random() % 2) std::reverse(cells.points.end() - 4, cells.points.end());
                cells.sizes.push_back(4);
            }
        }
        const Triangulated result = triangulated(cells);
        // Each cell has an area of 1 and they don't overlap, so their number is the expected area.
        ASSERT_NEAR(result.area, cells.sizes.size(), 1e-9) << i;
        ASSERT_TRUE(result.isCounterClockwise) << i;
    }
}

TEST(Triangulator, FillsCoastlinesAlsoWhenRoundingMadeThemCrossThemselves) {
    for (const RingsFixture& coastline : loadCoastlines()) {
        ASSERT_NEAR(triangulated(coastline).area, enclosedArea(coastline), 1e-3);
        // Grids of 1, 3, 5 and so on up to 19 cells per degree, each rounded anew from the exact
        // coastline. Coarse ones move points together and make edges cross.
        for (int cellsPerDegree = 1; cellsPerDegree <= 20; cellsPerDegree += 2) {
            RingsFixture rounded = coastline;
            for (Point& point : rounded.points) {
                point.x = std::round(point.x * cellsPerDegree) / cellsPerDegree;
                point.y = std::round(point.y * cellsPerDegree) / cellsPerDegree;
            }
            const double area = enclosedArea(rounded), cellArea = 1.0 / cellsPerDegree / cellsPerDegree;
            // Some loss is accepted where edges cross: a thousandth of the area and three grid
            // cells, which is 3 square degrees at one cell per degree but only 3 / 361 at 19.
            ASSERT_NEAR(triangulated(rounded).area, area, 0.001 * area + 3 * cellArea) << cellsPerDegree;
        }
    }
}

TEST(Triangulator, GivesUpOnTanglesSoon) {
    std::mt19937 random(3);
    // The edges between 20,000 random places cross almost everywhere. The result has to be empty,
    // not a partial filling.
    RingsFixture tangle{{20000}, {}};
    for (int i = 0; i < tangle.sizes[0]; i++)
        tangle.points.push_back({double(random() % 1000), double(random() % 1000)});
    EXPECT_EQ(triangulated(tangle).triangles, 0u);
}

TEST(Triangulator, JoinsInnerPointsWithTheirNeighboursOnly) {
    constexpr int cells = 16;
    for (const bool isClosed : {false, true}) {
        // The outline has a point at each unit step, 64 in all, and is started at different ones
        // since the result must not depend on where a ring begins. When closed, a 65th point
        // repeats the first.
        for (int start = 0; start < 4 * cells; start += 5) {
            RingsFixture square{{4 * cells + isClosed}, {}};
            for (int i = start; i < start + square.sizes[0]; ++i) {
                const double along = i % cells;
                // For i = 20, along is 4 and the side is 1, which gives (16, 4). The side wraps
                // after 4, so a late start runs on into the first side.
                const Point sides[] = {{along, 0}, {cells, along}, {cells - along, cells}, {0, cells - along}};
                square.points.push_back(sides[i / cells % 4]);
            }
            for (double x = 1; x < cells; ++x) {
                for (double y = 1; y < cells; ++y) {
                    // Each inner point is a ring of three equal points, 15 * 15 = 225 of them.
                    square.sizes.push_back(3);
                    square.points.insert(square.points.end(), 3, {x, y});
                }
            }
            const Triangulated result = triangulated(square);
            // Whole coordinates make areas in halves, which add up without rounding, so the
            // comparison can be exact.
            EXPECT_EQ(result.area, cells * cells);
            EXPECT_TRUE(result.isCounterClockwise);
            const std::vector<int32_t> corners = triangulateRings(square.sizes, square.points);
            for (size_t i = 0; i < corners.size(); ++i) {
                const Point &a = square.points[corners[i]], &b = square.points[corners[i / 3 * 3 + (i + 1) % 3]];
                // Neighbours on the grid are 1 or about 1.414 apart and the next distance is 2, so
                // 1.5 lets only neighbours through.
                ASSERT_LT(std::hypot(a.x - b.x, a.y - b.y), 1.5) << "from " << start << ", closed: " << isClosed;
            }
        }
    }
}

TEST(Triangulator, KeepsTheAreaOfCoastsWithInnerPoints) {
    // A copy, because the inner points are added to it below.
    for (RingsFixture land : loadCoastlines()) {
        // The area before adding points is the measure, so this holds the triangulation against
        // itself and not against Clipper.
        const double area = triangulated(land).area;
        for (double x = -180; x < 180; x += 7) {
            for (double y = -60; y < 85; y += 7) {
                // Rings of a single point, spread every 7 degrees over land and sea. Those in the
                // sea must not add area.
                land.sizes.push_back(1);
                land.points.push_back({x, y});
            }
        }
        const Triangulated result = triangulated(land);
        EXPECT_NEAR(result.area, area, 1e-3 * area);
        EXPECT_TRUE(result.isCounterClockwise);
    }
}
