#include "core/values/BaseScreen.h"

#include <gtest/gtest.h>

#include "core/values/BaseAffineTransform.h"

TEST(BaseScreen, PixelsFollowTheScale) {
    BaseScreen screen;
    EXPECT_EQ(screen.getWidthInPixels(), 1);
    EXPECT_EQ(screen.dragThresholdInPixels(), 22);
    screen.setScale(1.5);
    screen.setWidth(200);
    EXPECT_EQ(screen.getWidthInPixels(), 300);
    EXPECT_EQ(screen.dragThresholdInPixels(), 33);
    EXPECT_EQ(BaseScreen::pixelsFromMillimeters(25.4), 100);
    EXPECT_EQ(BaseScreen::millimetersFromPixels(100), 25.4);
}

namespace {

void expectPoint(const BasePointT<double>& point, double x, double y) {
    EXPECT_NEAR(point.x, x, 1e-12);
    EXPECT_NEAR(point.y, y, 1e-12);
}

}  // namespace

TEST(BaseAffineTransform, TurnsAndMoves) {
    BaseAffineTransform turn;
    turn.rotate(90);
    expectPoint(turn.transformPoint({1, 0}), 0, 1);
    turn.translate(10, 0);
    expectPoint(turn.transformPoint({1, 0}), 0, 11);

    BaseAffineTransform around;
    around.rotateAroundPoint(180, {5, 5});
    expectPoint(around.transformPoint({5, 5}), 5, 5);
    expectPoint(around.transformPoint({0, 0}), 10, 10);
}

TEST(BaseAffineTransform, KnowsItsAngleAndItsInverse) {
    BaseAffineTransform transform;
    transform.translate(3, 4);
    transform.rotate(-90);
    EXPECT_NEAR(transform.rotationAngle(), 270, 1e-12);
    expectPoint(transform.inverseRigidTransform().transformPoint(transform.transformPoint({7, 8})), 7, 8);
}

TEST(BaseAffineTransform, MapsPolygonsPointByPoint) {
    BaseAutoreleaseInstance pool;
    BaseAffineTransform transform;
    transform.translate(1, 2);
    auto* moved = transform.transformPolygon(
        *make<BaseAffineTransform::Polygon>(std::initializer_list<BasePointT<double>>{{0, 0}, {5, 5}}));
    ASSERT_EQ(moved->pointCount(), 2u);
    expectPoint(moved->pointAt(1), 6, 7);
    EXPECT_EQ(transform.transformPolygon(*make<BaseAffineTransform::Polygon>())->pointCount(), 0u);
}
