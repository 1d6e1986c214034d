/*
 * Checks the conversion of polygons to the integer paths of Clipper, the boolean operations on
 * them and the way back. A converter multiplies coordinates by its scale and cuts off the
 * fractions, and its projection kind decides how points on the globe become plane ones. Whether a
 * path is an area or a line is kept as a flag for the whole set of paths. The last test feeds
 * points that don't fit into integers.
 */
#include <gtest/gtest.h>

#include "fixtures/LoggedMessages.h"
#include "geography/polygons/BasePolygonClipping.h"

namespace {

using Point = BasePointT<double>;
using Polygon = BasePolygonT<Point>;
using FacePoint = CubicGeoPointT<double>;

// Ten units to one, so a square of size 4 becomes 40 units wide and areas grow a hundredfold.
const BasePolygonClipping<Point> tenths({10, 10}, {0, 0});

Polygon* square(double x, double y, double size) {
    auto* ring = make<Polygon>();
    ring->appendRect({x, y, x + size, y + size});
    return ring;
}

}  // namespace

TEST(PolygonClipping, RoundsTowardsZero) {
    ClipperLib::IntPoint point;
    // 1.9 and -1.9 lose their fractions; rounding down would make the second one -2.
    EXPECT_TRUE(tenths.toIntPoint({0.19, -0.19}, point));
    EXPECT_EQ(point, ClipperLib::IntPoint(1, -1));
}

TEST(PolygonClipping, CutsAreasAndLines) {
    ClipperPolygon* clip = tenths.toClipperPolygon(square(0, 0, 4));
    EXPECT_TRUE(clip->isClosed);
    // Clipper closes areas by itself, so the repeated last point of the ring is left out.
    EXPECT_EQ(clip->paths.front().size(), 4u);

    // Operation 0 intersects: x from 2 to 4 and y from 0 to 4 remain, an area of 8 or 800 in
    // square tenths.
    ClipperPolygon* half = ClipperPolygon::booleanOperation(tenths.toClipperPolygon(square(2, 0, 4)), clip, 0);
    EXPECT_EQ(std::abs(half->area()), 800);
    EXPECT_TRUE(tenths.toMultiPolygons(half)->objectAtIndex(0)->isRectangle());

    // The line enters the square at (0, 1), turns at (2, 1) and leaves at (2, 4), which makes one
    // piece with the box below.
    Polygon line{{-1, 1}, {2, 1}, {2, 9}};
    ClipperPolygon* piece = ClipperPolygon::booleanOperation(tenths.toClipperPolygon(&line), clip, 0);
    EXPECT_FALSE(piece->isClosed);
    auto* pieces = tenths.toMultiPolygons(piece);
    ASSERT_EQ(pieces->count(), 1u);
    EXPECT_EQ(pieces->boundingBox(), (BaseNewRectT<double>{0, 1, 2, 4}));

    ClipperPolygon* apart = ClipperPolygon::booleanOperation(tenths.toClipperPolygon(square(5, 5, 1)), clip, 0);
    EXPECT_FALSE(apart->hasPaths());
    ClipperPolygon* both =
        ClipperPolygon::booleanOperation(tenths.toClipperPolygon(square(5, 5, 1)), clip, ClipperPolygon::Union);
    EXPECT_EQ(both->paths.size(), 2u);
}

TEST(PolygonClipping, OneOpenLineMakesASetOpen) {
    const BasePolygonClipping<BaseGeoPoint> degrees({1, 1}, {0, 0});
    const auto ring = [] {
        return make<BasePolygonT<BaseGeoPoint>>(std::initializer_list<BaseGeoPoint>{{0, 0}, {9, 0}, {9, 9}, {0, 0}});
    };
    auto* set = make<MultiPolygonsT<BaseGeoPoint>>();
    for (int i = 0; i < 3; i++) set->addObject(ring());
    EXPECT_TRUE(degrees.multiPolygonsToClipperPolygon(set)->isClosed);
    set->objectAtIndex(1)->removeLastPoints(1);
    ClipperPolygon* open = degrees.multiPolygonsToClipperPolygon(set);
    EXPECT_FALSE(open->isClosed);
    // The first ring comes before the open one and has lost its repeated last point, while the
    // third comes after it and keeps all four.
    EXPECT_EQ(open->paths[0].size(), 3u);
    EXPECT_EQ(open->paths[2].size(), 4u);
}

TEST(PolygonClipping, ProjectsUnitVectors) {
    BasePolygonClipping<CartesianGeoPointT<float>> clipping({1, 1}, {0, 0});
    const auto vector = CartesianGeoPointT<float>::fromGeoPoint({10, 20});
    ClipperLib::IntPoint point;
    clipping.projectionKind = 6;
    ASSERT_TRUE(clipping.toIntPoint(vector, point));
    // With this kind a degree is 180 units, so longitude 10 and latitude 20 give 1800 and 3600.
    EXPECT_NEAR(point.X, 1800, 1);
    EXPECT_NEAR(point.Y, 3600, 1);
    clipping.projectionKind = 1;
    EXPECT_FALSE(clipping.toIntPoint(vector, point)) << "the point lies behind this face";

    // With a scale of 2^30 the quarters and halves become whole numbers, so the point comes back
    // exactly. Its face, 3, is taken from the projection kind.
    BasePolygonClipping<FacePoint> faces({0x1p30, 0x1p30}, {0, 0});
    faces.projectionKind = 3;
    auto* rect = faces.toMultiPolygons(faces.rectToClipperPolygon({0.25, 0.25, 0.5, 0.5}));
    EXPECT_EQ(rect->objectAtIndex(0)->pointAt(0), (FacePoint{3, 0.25, 0.25}));
}

TEST(PolygonClipping, DamagedPointsNeitherThrowNorSpoilTheRest) {
    // Without the points that are NaN, infinite or too large, the square of 4 by 4 remains, 1600
    // square tenths.
    Polygon damaged{{0, 0}, {NAN, 1}, {4, 0}, {INFINITY, 3}, {4, 4}, {1e300, 5}, {0, 4}, {0, 0}};
    ClipperPolygon* area = tenths.toClipperPolygon(&damaged);
    EXPECT_EQ(area->area(), 1600);

    LoggedMessages log(LogLevel::Warning);
    // Clipper throws at coordinates beyond hiRange. The operation has to turn that into an empty
    // result and one logged warning.
    const ClipperLib::cInt tooFar = ClipperLib::hiRange + 1;
    auto* outside = make<ClipperPolygon>(ClipperLib::Path{{0, 0}, {tooFar, 0}, {tooFar, tooFar}}, true);
    EXPECT_FALSE(ClipperPolygon::booleanOperation(outside, area, 0)->hasPaths());
    EXPECT_EQ(log.messages().size(), 1u);
}
