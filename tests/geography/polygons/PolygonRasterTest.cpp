/*
 * Checks the filling of matrix cells that lie inside polygon rings. Small cases on 4 by 4 cells
 * are compared as text, cell by cell. Random triangles on a large raster are compared by count
 * with a sample that tests single places against the three edges.
 */
#include "geography/polygons/PolygonRaster.h"

#include <gtest/gtest.h>

#include <random>

#include "core/geometry/Orientation.h"

namespace {

using Point = BasePointT<double>;

constexpr BaseNewRectT<double> fourByFour{0, 0, 4, 4};

BasePolygonT<Point>* square(double from, double to) {
    auto* ring = make<BasePolygonT<Point>>();
    ring->appendRect({from, from, to, to});
    return ring;
}

struct Drawn {
    uint64_t count;
    std::string cells;  ///< a row after the other, from y 0 on
};

// The raster starts out full of dots, so cells that weren't written stay visible in the text. The
// count is the one that the drawing returns, to be held against the cells.
Drawn draw(std::initializer_list<BasePolygonT<Point>*> rings) {
    auto* set = make<MultiPolygonsT<Point>>();
    for (auto* ring : rings) set->addObject(ring);
    BaseMatrixStorage<uint8_t, 2> raster(4, 4);
    std::ranges::fill(raster.values(), '.');
    Drawn drawn{drawAsRaster(set, fourByFour, raster, '#'), {}};
    drawn.cells.assign(raster.values().begin(), raster.values().end());
    return drawn;
}

}  // namespace

TEST(PolygonRaster, FillsWhatLiesInsideTheRings) {
    // The first point isn't repeated at the end, so this ring is open and must fill nothing.
    auto* open = make<BasePolygonT<Point>>(std::initializer_list<Point>{{1, 1}, {3, 1}, {3, 3}, {1, 3}});
    // Cells read row by row: the square from 1 to 3 fills columns 1 and 2 of rows 1 and 2. In the
    // hole case both rings run the same way, so it's the double cover that leaves the middle
    // empty, not the direction.
    const struct {
        const char* name;
        std::initializer_list<BasePolygonT<Point>*> rings;
        const char* cells;
    } cases[] = {
        {"square", {square(1, 3)}, ".....##..##....."},
        {"hole", {square(0, 4), square(1, 3)}, "#####..##..#####"},
        {"beyond the first row and column", {square(-5, 2)}, "##..##.........."},
        {"beyond the last ones", {square(2, 1e300)}, "..........##..##"},
        {"not closed", {open}, "................"},
        {"nothing", {}, "................"},
        {"infinite",
         {make<BasePolygonT<Point>>(std::initializer_list<Point>{{0, 0}, {INFINITY, 0}, {0, 4}, {0, 0}})},
         "################"},
    };
    for (const auto& c : cases) {
        const Drawn drawn = draw(c.rings);
        EXPECT_EQ(drawn.cells, c.cells) << c.name;
        EXPECT_EQ(drawn.count, static_cast<uint64_t>(std::ranges::count(drawn.cells, '#'))) << c.name;
    }
}

TEST(PolygonRaster, FillsAsManyCellsAsTheAreaHas) {
    std::mt19937 random(1);
    // Corners reach 200 beyond the raster on each side, so many triangles are cut by its borders.
    std::uniform_real_distribution<double> coordinates(-200, 1200);
    BaseMatrixStorage<uint8_t, 2> raster(1000, 1000);
    for (int i = 0; i < 100; i++) {
        Point corners[4];
        for (int k = 0; k < 3; k++) corners[k] = {coordinates(random), coordinates(random)};
        corners[3] = corners[0];
        raster.zeroFill();
        const uint64_t written = drawAsRasterCommon(corners, {0, 0, 1000, 1000}, raster, 1);
        uint64_t inside = 0;
        // Every tenth cell in both directions is looked at, 10,000 in all, and each stands for 100
        // cells.
        for (int y = 5; y < 1000; y += 10) {
            for (int x = 5; x < 1000; x += 10) {
                const Point place{x + 0.5, y + 0.5};
                const bool a = orientation(corners[0], corners[1], place) > 0;
                const bool b = orientation(corners[1], corners[2], place) > 0;
                const bool c = orientation(corners[2], corners[0], place) > 0;
                // A place is inside if it lies on the same side of all three edges. Comparing the
                // sides with each other makes it work for both directions of the ring.
                inside += 100 * (a == b && b == c);
            }
        }
        // The tolerance is 1.5 percent of the million cells, or 150 samples, as sampling is coarse
        // along the edges.
        EXPECT_NEAR(static_cast<double>(written), static_cast<double>(inside), 15000);
    }
}
