/*
 * Checks the matrix, line, quadratic and ray calculations and the growing vertex list against
 * small cases solved by hand. Most tests are tables: each row holds the input and the expected
 * result, and one loop runs them all.
 */
#include "vectorengine/data/VEGeometry.h"

#include <gtest/gtest.h>

#include "vectorengine/data/VEMatrix4.h"
#include "vectorengine/data/VectorEngineUtilities.h"

namespace {

using VEGeometry::Approach;

// In a product the right factor acts first: (1, 1, 1) is scaled to (2, 3, 4) and then moved to (3,
// 5, 7). fromAxes takes the images of x, y and z and then the origin, so (1, 2, 3) turns into (3,
// 1, 2) + (5, 6, 7) = (8, 7, 9).
TEST(VEMatrix4, TakesPointsWhereItsNameSays) {
    using M = VEMatrix4;
    const M placed = M::fromAxes({0, 1, 0}, {0, 0, 1}, {1, 0, 0}, {5, 6, 7});
    const struct {
        const char* name;
        M matrix;
        VEVector3 from, to;
    } cases[] = {
        {"scale, then move", M::translation(1, 2, 3) * M::scale(2, 3, 4), {1, 1, 1}, {3, 5, 7}},
        {"affine", M::multiplyAffine(M::rotationZ(90), M::translation(1, 0, 0)), {1, 0, 0}, {0, 2, 0}},
        {"about a point", M::rotationZAboutPoint(1, 1, 90), {2, 1, 5}, {1, 2, 5}},
        {"about an axis", M::rotationAboutAxis({0, 0, 1}, {2, 2, 2}, 120), {1, 0, 1}, {0, 1, 1}},
        {"axes", placed, {1, 2, 3}, {8, 7, 9}},
        {"and back", placed.rigidInverse(), {8, 7, 9}, {1, 2, 3}},
        {"rows", M::fromRows({0, 1, 0}, {0, 0, 1}, {1, 0, 0}), {1, 2, 3}, {2, 3, 1}},
        {"lower left", M::ortho2D(10, 20, 800, 600), {10, 20, 0.5f}, {-1, -1, 0.5f}},
        {"upper right", M::ortho2D(10, 20, 800, 600), {810, 620, 0}, {1, 1, 0}},
        {"near plane", M::perspective(2, 10, 4, 1), {2, -0.5f, -2}, {1, -1, -1}},
        {"far plane", M::perspective(2, 10, 4, 1), {5, 0, -10}, {0.5f, 0, 1}},
    };
    for (const auto& c : cases) EXPECT_LT((c.matrix.projectPoint(c.from) - c.to).length(), 1e-5) << c.name;
}

TEST(VEGeometry, TellsWhereTwoLinesComeClosest) {
    const struct {
        VEVector3d point, direction;
        Approach expected;
    } cases[] = {
        {{3, -4, 1}, {0, 2, 0}, {Approach::Found, 1, 1.5, 2}},
        {{0, -4, 2}, {1, 1, 0}, {Approach::Found, 4, 2, 4}},
        {{3, -4, 1}, {1e-12, 2, 0}, {Approach::Found, 1, 1.5, 2}},
        {{7, 0.0005, 0}, {-1, 0, 0}, {Approach::Coincident, 2.5e-7}},
        {{7, 0.01, 0}, {3, 0, 0}, {Approach::Parallel, 1e-4}},
        {{7, 0, 0}, {0, 0, 0}, {Approach::NoDirection}},
    };
    for (const auto& [point, direction, expected] : cases) {
        const Approach found = VEGeometry::closestApproach({0, 0, 0}, {2, 0, 0}, point, direction);
        EXPECT_EQ(found.kind, expected.kind);
        EXPECT_NEAR(found.squaredDistance, expected.squaredDistance, 1e-10);
        EXPECT_NEAR(found.s, expected.s, 1e-10);
        EXPECT_NEAR(found.t, expected.t, 1e-10);
    }
}

// The 9 marks a root that was not written. Two roots come with the larger one first, and a = 0
// falls back to the linear equation: 2x - 1 = 0 gives 0.5.
TEST(VEGeometry, SolvesQuadraticsAndWritesOnlyTheRootsThatThereAre) {
    const struct {
        double a, b, c;
        int count;
        double x1, x2;
    } cases[] = {
        {1, -3, 2, 2, 2, 1}, {1, 2, 1, 1, -1, 9}, {1, 0, 1, 0, 9, 9}, {0, 2, -1, 1, 0.5, 9}, {0, 0, 1, 0, 9, 9}};
    for (const auto& c : cases) {
        double x1 = 9, x2 = 9;
        EXPECT_EQ(VEGeometry::solveQuadratic(c.a, c.b, c.c, x1, x2), c.count);
        EXPECT_EQ(std::pair(x1, x2), std::pair(c.x1, c.x2));
    }
}

// The direction need not have length 1, and of the two places where the ray cuts the globe, z = 1
// and z = -1, the nearer one is returned.
TEST(VEGeometry, ARayMeetsTheNearSideOfTheGlobeOrPassesIt) {
    VEVector3d hit;
    EXPECT_TRUE(VectorEngineUtilities::raySphereIntersection({0, 0, 3}, {0, 0, -0.25}, hit));
    EXPECT_EQ(hit, (VEVector3d{0, 0, 1}));
    EXPECT_FALSE(VectorEngineUtilities::raySphereIntersection({1.01, 0, 3}, {0, 0, -1}, hit));
}

TEST(VEStructList, DoublesItsStorageAndKeepsIt) {
    VEVertexList2D list;
    list.addVertex(1, 2);
    EXPECT_EQ(list.capacity(), 8u);
    // Brings the list to nine vertices, one more than fits. The last append has to copy list[0]
    // correctly although the storage it lies in is being replaced.
    for (int i = 0; i < 8; ++i) list.append(list[0]);
    EXPECT_EQ(list.back(), (VEVector2{1, 2}));
    list.clear();
    EXPECT_EQ(list.capacity(), 16u);
}

}  // namespace
