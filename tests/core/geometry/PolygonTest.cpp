/*
 * Exercises one polygon template with several kinds of points: plane points, longitude and
 * latitude, unit vectors and places on a cube face. Shared rules such as closing, area and
 * bounding box are checked first, then what differs on the sphere, where edges are great circles.
 * Points are adjusted as they are appended, so the result depends on their order. Sets of
 * polygons, calls by name through BaseRPC and polygons from encoded text build on the same type.
 */
#include <gtest/gtest.h>

#include "core/formats/scrambling.h"
#include "core/geometry/MultiPolygonsT.h"
#include "core/geometry/polygonFromEncodedText.h"
#include "core/objects/Description.h"
#include "core/remote/BaseRPC.h"
#include "core/values/Base64.h"
#include "core/values/BaseMutableBuffer.h"
#include "fixtures/inParallel.h"

namespace {

using Plane = BasePointT<double>;
using Vector = CartesianGeoPointT<double>;
using FloatVector = CartesianGeoPointT<float>;
using FacePoint = CubicGeoPointT<double>;

template <class P>
BasePolygonT<P>* polygon(std::initializer_list<P> points) {
    return make<BasePolygonT<P>>(points);
}

/// A ring round a position, its radius in degrees, counter-clockwise seen from above.
template <class T>
BasePolygonT<CartesianGeoPointT<T>>* ringAround(const BaseGeoPoint& centre, double radius, int corners = 12) {
    auto* ring = make<BasePolygonT<CartesianGeoPointT<T>>>();
    const Vector axis = centre.toCartesian();
    // For a centre at the pole this latitude exceeds 90. The conversion to a vector carries it
    // over the pole, so the distance from the centre is still the radius.
    const Vector start = BaseGeoPoint{centre.longitude, centre.latitude + radius}.toCartesian();
    for (int i = 0; i < corners; i++) {
        const Vector point = start.rotatedAroundAxis(axis, 360.0 * i / corners);
        ring->appendPoint({static_cast<T>(point.x), static_cast<T>(point.y), static_cast<T>(point.z)});
    }
    // Repeats the first point, so twelve corners give thirteen points. Area and containment need a
    // closed ring.
    ring->closeRing();
    return ring;
}

}  // namespace

TEST(Polygon, CounterClockwiseAreaIsPositive) {
    using P = BasePointT<float>;
    auto* square = polygon<P>({{0, 0}, {1, 0}, {1, 1}, {0, 1}, {0, 0}});
    EXPECT_EQ(square->signedArea(), 1);
    EXPECT_FALSE(square->isClockwise());
    EXPECT_EQ(square->reversed()->signedArea(), -1);
    square->removeLastPoints(1);
    EXPECT_EQ(square->signedArea(), 0) << "an open line has no area";
    square->closeRing();
    EXPECT_EQ(square->signedArea(), 1);

    // The last point is written with longitude 360 and still closes the ring that began at 0. The
    // sphere's area is 4π, so an eighth is π/2, which is acos(0).
    auto* octant = polygon<BaseGeoPoint>({{0, 0}, {90, 0}, {90, 90}, {0, 90}, {360, 0}});
    EXPECT_NEAR(octant->signedArea(), std::acos(0), 1e-12) << "an eighth of the sphere";
}

TEST(Polygon, KeepsTheFaceOfItsFirstPoint) {
    auto* onFace = polygon<FacePoint>({{3, 0.1, 0.2}, {4, 0.3, 0.4}});
    // The polygon keeps a single face, so the 4 of the second point is dropped. An index past the
    // end gives NaN, and removing all points frees the polygon to take another face.
    EXPECT_EQ(onFace->pointAt(1), (FacePoint{3, 0.3, 0.4}));
    EXPECT_TRUE(std::isnan(onFace->pointAt(2).u));
    onFace->removeAllPoints();
    onFace->appendPoint({4, 0, 0});
    EXPECT_EQ(onFace->getFace(), 4);
}

TEST(Polygon, LongitudesRunOnOverTheAntimeridian) {
    // Each longitude is moved by full turns to lie near the one before: -170 becomes 190 and -150
    // becomes 210. Closing returns to 170 itself, and closing again adds nothing.
    auto* line = polygon<BaseGeoPoint>({{170, 0}, {-170, 0}, {-150, 0}});
    EXPECT_EQ(line->lastPoint().longitude, 210);
    line->closeRing();
    EXPECT_EQ(line->lastPoint().longitude, 170);
    line->closeRing();
    EXPECT_EQ(line->pointCount(), 4u);

    auto* damaged = polygon<BaseGeoPoint>({{170, 0}, {NAN, 0}, {-170, 0}, {170, 1}});
    // The NaN breaks the chain, so -170 is kept as it is. The following 170 is then moved next to
    // it and becomes -190.
    EXPECT_EQ(damaged->lastPoint().longitude, -190);
}

TEST(Polygon, ContainsPositionsWhateverTheirFullTurns) {
    auto* pacific = polygon<BaseGeoPoint>({{170, -10}, {190, -10}, {190, 10}, {170, 10}, {170, -10}});
    EXPECT_TRUE(pacific->containsPoint({-175, 0}));
    EXPECT_TRUE(pacific->containsPoint({185, 0}));
    EXPECT_FALSE(pacific->containsPoint({-165, 0}));
    EXPECT_FALSE(pacific->containsPoint({NAN, 0}));
    EXPECT_FALSE(polygon<BaseGeoPoint>({{0, 0}, {1, 1}})->containsPoint({0.5, 0.5}));
}

TEST(Polygon, RecognisesRectangles) {
    EXPECT_TRUE(polygon<Plane>({{0, 0}, {0, 1}, {1, 1}, {1, 0}, {0, 0}})->isRectangle());
    // Five points and a closed ring are not enough, since the sides must follow the axes. The next
    // one has the right corners but is open.
    EXPECT_FALSE(polygon<Plane>({{0, 0}, {1, 1}, {1, 0}, {2, 0}, {0, 0}})->isRectangle());
    EXPECT_FALSE(polygon<Plane>({{0, 0}, {0, 1}, {1, 1}, {1, 0}})->isRectangle());
    auto* rect = make<BasePolygonT<Plane>>();
    rect->appendRect({1, 2, 3, 4});
    EXPECT_TRUE(rect->isRectangle());
}

TEST(Polygon, BoxPassesOverInvalidPoints) {
    // A point with one invalid coordinate is left out as a whole, so its y of 5 does not raise the
    // box above 4.
    EXPECT_EQ(polygon<Plane>({{NAN, 5}, {1, 2}, {-3, 4}})->boundingBox(), (BaseNewRectT<double>{-3, 2, 1, 4}));
    EXPECT_TRUE(std::isnan(polygon<Plane>({{NAN, 5}})->boundingBox().x0));
    // The pole's longitude of 0 must not widen the box, which ends at 190.
    EXPECT_EQ(polygon<BaseGeoPoint>({{170, 0}, {-170, 5}, {0, 90}})->boundingBox().east, 190);
}

TEST(Polygon, RemovesOnlyNeighbouringDuplicates) {
    const Vector a{1, 0, 0}, b{0, 1, 0};
    auto* line = polygon<Vector>({a, a, b, b, b, a});
    line->removeDuplicatePoints();
    EXPECT_TRUE(line->isEqual(polygon<Vector>({a, b, a})));
}

TEST(Polygon, DescribesItselfAsCoordinates) {
    EXPECT_STREQ(BaseObject::toString(polygon<Plane>({{1, 2.5}, {3, 4}}), describe::JSON)->utf8(),
                 "[ [ 1, 2.5 ], [ 3, 4 ] ]");
}

TEST(Polygon, CopyOfASetSharesOrCopiesItsPolygons) {
    auto* set = make<MultiPolygonsT<Plane>>();
    set->addObject(polygon<Plane>({{1, 2}, {3, 4}}));
    // ShareValues puts the same polygon objects into the new set, so a change to one would show in
    // both. CopyValues gives equal but separate polygons.
    EXPECT_EQ(set->copy(ShareValues)->objectAtIndex(0), set->objectAtIndex(0));
    auto* copied = set->copy(CopyValues);
    EXPECT_NE(copied->objectAtIndex(0), set->objectAtIndex(0));
    EXPECT_TRUE(copied->isEqual(set));
    EXPECT_EQ(set->boundingBox(), (BaseNewRectT<double>{1, 2, 3, 4}));
}

TEST(Polygon, HolesCountAgainstTheAreaOfASet) {
    auto* set = make<MultiPolygonsT<Plane>>();
    set->addObject(polygon<Plane>({{0, 0}, {4, 0}, {4, 4}, {0, 4}, {0, 0}}));
    // The hole runs clockwise and so has the area -1, which leaves 16 - 1 = 15.
    set->addObject(polygon<Plane>({{1, 1}, {1, 2}, {2, 2}, {2, 1}, {1, 1}}));
    EXPECT_DOUBLE_EQ(set->signedArea(), 15);
}

TEST(Polygon, IsBuiltByPeers) {
    // The call on "null" creates the polygon and returns a reference that names it in the later
    // calls. The release at the end gives it up again.
    BaseString* reference = BaseRPC::callRPC("null"_S, "BaseCartesianPolygon::new"_S, "[]"_S);
    const auto append = [reference](BaseString* point) {
        return std::string(BaseRPC::callRPC(reference, "appendPoint"_S, point)->view());
    };
    EXPECT_EQ(append("[{longitude:90,latitude:0}]"_S), "null");
    // An argument of the wrong kind comes back as text beginning with "ERROR: ", so a caller has
    // to look at the answer.
    EXPECT_TRUE(append("[17]"_S).starts_with("ERROR: ")) << append("[17]"_S);
    const std::string points(BaseRPC::callRPC(reference, "toString"_S, "[]"_S)->view());
    // The cosine of 90 degrees is not exactly 0 in a double, so only y and z are compared.
    EXPECT_NE(points.find(", 1, 0 }"), std::string::npos) << points;
    BaseRPC::callRPC(reference, "release"_S, "[]"_S);
}

TEST(SphericalPolygon, BoxHoldsTheArcsBetweenThePoints) {
    // Both points have x = 0.6, but the arc between them passes through (1, 0, 0), so a box of the
    // points alone would be too small.
    const auto arc = polygon<Vector>({{0.6, -0.8, 0}, {0.6, 0.8, 0}})->boundingBox();
    EXPECT_DOUBLE_EQ(arc.max.x, 1);
    EXPECT_EQ(arc.max.z, 0);
    const auto polar = ringAround<double>({0, 90}, 10)->boundingBox();
    // The corners lie at z = cos 10°, but the ring encloses the pole, so the box has to reach 1.
    EXPECT_EQ(polar.max.z, 1);
    EXPECT_NEAR(polar.min.z, std::cos(10 * degreesToRadians), 1e-12);
}

TEST(SphericalPolygon, ReachesFacesByItsFarthestPoint) {
    const auto distances = ringAround<double>({0, 0}, 1)->cubeFaceDistances();
    EXPECT_NEAR(distances[0], 0, 1e-3);
    // A ring of one degree round the middle of face 0 stays clear of the other faces, which is
    // told by an infinite distance. NaN is kept for a polygon without points.
    for (int face = 1; face < 6; face++) EXPECT_TRUE(std::isinf(distances[face])) << face;
    EXPECT_TRUE(std::isnan(make<BasePolygonT<Vector>>()->cubeFaceDistances()[0]));
}

TEST(SphericalPolygon, KnowsInsideAndDirectionAnywhere) {
    // The centres cover the middle of a face, the antimeridian, the neighbourhood of a cube corner
    // at (45, 35) and both poles, where flat geometry in degrees would fail.
    for (const BaseGeoPoint& centre : {BaseGeoPoint{0, 0}, {180, 10}, {45, 35}, {20, 90}, {20, -90}, {-135, -60}}) {
        for (const double radius : {1.0, 30.0}) {
            auto* ring = ringAround<float>(centre, radius);
            const auto at = [&](double distance) {
                // Walks from the centre towards the equator and on. At 175 degrees the point is
                // almost opposite the centre, where a test that looked only at the line through
                // the centre could take it for inside.
                return FloatVector::fromGeoPoint(
                    {centre.longitude, centre.latitude - distance * (centre.latitude < 0 ? -1 : 1)});
            };
            EXPECT_FALSE(ring->isClockwise()) << centre.longitude << " " << centre.latitude << " " << radius;
            EXPECT_TRUE(ring->containsPoint(at(0.5 * radius)));
            EXPECT_FALSE(ring->containsPoint(at(1.5 * radius)));
            EXPECT_FALSE(ring->containsPoint(at(175)));
        }
    }
}

TEST(SphericalPolygon, DensifiesAlongGreatCircles) {
    auto* quarter = polygon<Vector>({{1, 0, 0}, {0, 1, 0}});
    // The arc measures 90 degrees, so a limit of 90 adds nothing, and a limit of 30 cuts it into
    // three parts with two new points.
    quarter->densify(90);
    EXPECT_EQ(quarter->pointCount(), 2u);
    quarter->densify(30);
    ASSERT_EQ(quarter->pointCount(), 4u);
    EXPECT_NEAR(quarter->pointAt(1).toGeoPoint().longitude, 30, 1e-12);

    auto* overAntimeridian = polygon<BaseGeoPoint>({{179, 0}, {-179, 0}});
    overAntimeridian->densify(1);
    ASSERT_EQ(overAntimeridian->pointCount(), 3u);
    EXPECT_EQ(overAntimeridian->pointAt(1).longitude, 180);

    // The number of steps for such distances would be infinite or far too large for an integer, so
    // these edges are left as they are.
    auto* damaged = polygon<BaseGeoPoint>({{0, 0}, {0, std::numeric_limits<double>::infinity()}, {0, 1e300}});
    damaged->densify(1);
    EXPECT_EQ(damaged->pointCount(), 3u);

    auto* antipodal = polygon<Vector>({{1, 0, 0}, {-1, 0, 0}});
    antipodal->densify(1);
    EXPECT_EQ(antipodal->pointCount(), 2u) << "no great circle is the one between them";
}

TEST(SphericalPolygon, MayBeReadByManyThreadsAtOnce) {
    for (int i = 0; i < 20; i++) {
        // A new ring in each round lets the threads meet on its first reads, when any value kept
        // for later would be filled in.
        const Retained ring = ringAround<float>({10, 20}, 5);
        inParallel(4, [ring](int) {
            EXPECT_TRUE(ring->containsPoint(FloatVector::fromGeoPoint({10, 20})));
            EXPECT_GT(ring->boundingBox().max.x, 0.9f);
        });
    }
}

TEST(Polygon, IsReadFromAnEncodedAttribute) {
    const auto encoded = [](std::initializer_list<BaseGeoPoint> points, int extraBytes) {
        std::string records;
        for (const BaseGeoPoint& point : points) {
            // A record is one byte followed by the raw bytes of a point. The test writes them in
            // the machine's own layout.
            records += '\1';
            records.append(reinterpret_cast<const char*>(&point), sizeof point);
        }
        records.append(extraBytes, '\0');
        return base64EncodeBuffer(scrambleBuffer(BaseBuffer::bufferWithBytes(records.data(), records.size())));
    };
    // The three extra bytes are too few for a record and are passed over. The two points become
    // three because the ring is closed on reading.
    auto* ring = polygonFromEncodedText(encoded({{170, 1}, {-170, 2}}, 3));
    ASSERT_EQ(ring->pointCount(), 3u);
    EXPECT_EQ(ring->pointAt(1).longitude, 190);
    EXPECT_TRUE(ring->isClosed());
    // Sixteen bytes are one short of a record when a point takes two doubles, which gives an empty
    // polygon and not null.
    EXPECT_EQ(polygonFromEncodedText(encoded({}, 16))->pointCount(), 0u);
    // This is valid Base64, but the three bytes it stands for lack the scrambling prefix, so the
    // result is null.
    EXPECT_EQ(polygonFromEncodedText("AAAA"_S), nullptr);
    EXPECT_EQ(polygonFromEncodedText(nullptr), nullptr);
}
