/*
 * Checks the outline of rounded rectangles and the triangles made from polygon objects. The
 * outline of the first test serves the second as a ring with a known number of points.
 */
#include "geography/polygons/PolygonShapes.h"

#include <gtest/gtest.h>

#include "geography/polygons/Triangulator.h"

using Point = BasePointT<double>;

TEST(PolygonShapes, RoundedRectangleTouchesAllSides) {
    auto* outline = roundedRectPolygon({0, 0, 10, 4}, 2);
    EXPECT_EQ(outline->pointCount(), 33u);
    EXPECT_TRUE(outline->isClosed());
    EXPECT_NEAR(outline->pointAt(0).y, 2, 1e-12);
    const auto box = outline->boundingBox();
    EXPECT_NEAR(box.x0 + box.y0, 0, 1e-12);
    EXPECT_NEAR(box.x1, 10, 1e-12);
    EXPECT_NEAR(box.y1, 4, 1e-12);
    // No width, a negative height and NaN each give an empty polygon.
    for (const BaseRectT<double>& rect : {BaseRectT<double>{0, 0, 0, 4}, {0, 0, 4, -1}, {NAN, 0, 4, 4}})
        EXPECT_EQ(roundedRectPolygon(rect, 2)->pointCount(), 0u);
}

TEST(PolygonShapes, TrianglesOfPolygons) {
    InlineIntArray triangles;
    auto* outline = roundedRectPolygon({0, 0, 10, 4}, 2);
    // The second round shows that the array is replaced, not appended to. Of the 33 points the
    // last repeats the first, and 32 corners make 30 triangles.
    for (int i = 0; i < 2; i++) {
        EXPECT_TRUE(triangulate(outline, triangles));
        EXPECT_EQ(triangles.size(), 3u * 30);
    }
    BasePolygonT<Point> line{{0, 0}, {1, 0}};
    EXPECT_FALSE(triangulate(&line, triangles));
    // A failed call leaves the earlier triangles in the array.
    EXPECT_EQ(triangles.size(), 3u * 30);

    auto* rings = make<MultiPolygonsT<Point>>();
    for (const BaseNewRectT<double>& rect : {BaseNewRectT<double>{0, 0, 9, 9}, {3, 3, 6, 6}}) {
        auto* ring = make<BasePolygonT<Point>>();
        ring->appendRect(rect);
        rings->addObject(ring);
        rings->addObject(make<BasePolygonT<Point>>(std::initializer_list<Point>{{1, 1}, {2, 2}}));
    }
    const std::vector<int32_t> corners = triangulatePolygonsWithHoles(rings);
    // A square with a square hole has 8 corners, and the cut that joins the two rings adds two
    // triangles to the usual 8 - 2.
    EXPECT_GE(corners.size(), 3u * 8);
    // The two rings of five points have the indices 0 to 9; counted lines would push those of the
    // hole up by two.
    EXPECT_EQ(std::ranges::max(corners), 9) << "lines of two points don't count";
}
