/*
 * Checks how lines of a tile become polygons on the cube, on the sphere and for Clipper. A tile
 * line stores differences between vertices, so each conversion first sums them up and then applies
 * the scale of the tile or a shift. The fixture's line always describes the points a, b and c,
 * unless a test changes its arrays. VectorXyz lines, in the last test, hold complete vectors
 * instead.
 */
#include <gmock/gmock.h>

#include "vectordataengine/messages/VectorXyz.h"
#include "vectordataengine/messages/clipperPaths.h"
#include "writer/TileBuilder.h"

namespace {

using FacePoint = CubicGeoPointT<double>;
using UnitVector = CartesianGeoPointT<double>;

// Hands over the values as raw bytes. Element is the type the array declares and T the one really
// stored, so both need the same size, as with long long and double.
template <class Element, class T>
DynamicArray<Element>* arrayOf(std::vector<T> values) {
    return make<DynamicArray<Element>>(values.data(), values.size() * sizeof(T));
}

template <class P>
std::vector<std::vector<P>> pointsOf(MultiPolygonsT<P>* polygons) {
    // An empty polygon keeps its place as an empty list, so that indexes still match the lines.
    std::vector<std::vector<P>> points;
    for (auto* polygon : *polygons) {
        points.emplace_back();
        for (std::size_t i = 0; i < polygon->pointCount(); ++i) points.back().push_back(polygon->pointAt(i));
    }
    return points;
}

class TilePolygons : public testing::Test {
protected:
    TilePolygons() {
        tile->face = 2;
        tile->x_scale = tile->y_scale = 0.5;
        // The sums are x = 10, 15, 0 and y = 0, 10, 0; halved by the scale they give a, b and c.
        line->x = arrayOf<int, int>({10, 5, -15});
        line->y = arrayOf<int, int>({0, 10, -10});
        append(polyline->lines, line);
    }

    BaseAutoreleaseInstance pool;
    VectorTile::Tile* tile = make<VectorTile::Tile>();
    VectorTile::Line* line = make<VectorTile::Line>();
    VectorTile::PolyLine* polyline = make<VectorTile::PolyLine>();
    const FacePoint a{2, 5, 0}, b{2, 7.5, 5}, c{2, 0, 0};
    using Rings = std::vector<std::vector<FacePoint>>;
};

TEST_F(TilePolygons, DifferencesAddUpInEachLineAnew) {
    append(polyline->lines, make<VectorTile::Line>());
    append(polyline->lines, line);
    EXPECT_EQ(pointsOf(polyline->toCubicMultiPolygons(tile, false, true)), (Rings{{a, b, c}, {}, {a, b, c}}));
    // The first flag closes each ring by repeating its first point.
    EXPECT_EQ(pointsOf(polyline->toCubicMultiPolygons(tile, true, true))[0], (std::vector{a, b, c, a}));
    EXPECT_EQ(pointsOf(polyline->toCartesianMultiPolygons(tile, true))[2],
              (std::vector{a.toCartesian(), b.toCartesian(), c.toCartesian(), a.toCartesian()}));

    auto* point = make<VectorTile::Point>();
    point->x = point->y = -2;
    tile->x_offset = 0.25;
    // The offset is added after scaling: -2 * 0.5 + 0.25 = -0.75.
    EXPECT_EQ(point->toCubicPoint(tile), (FacePoint{2, -0.75, -1}));
}

TEST_F(TilePolygons, InnerPointsComeOnRequestAsThreeEqualOnes) {
    // The same object serves as outline and as inner points, so the shorter y below affects both.
    polyline->steiner_points = line;
    line->y = arrayOf<int, int>({0, 10});  // the third vertex has no y
    EXPECT_EQ(pointsOf(polyline->toCubicMultiPolygons(tile, false, true)), (Rings{{a, b}, {a, a, a}, {b, b, b}}));
    EXPECT_EQ(polyline->toCubicMultiPolygons(tile, false, false)->count(), 1u);
}

TEST_F(TilePolygons, PathsForClippingLeadBackToTheSamePoints) {
    ClipperLib::Paths paths = {{}};
    const ClipperBounds bounds = polyLineToClipperPaths(polyline, paths, 2);
    // A shift of 2 multiplies the sums by 4, and the new path goes behind the one already there.
    EXPECT_EQ(paths, (ClipperLib::Paths{{}, {{40, 0}, {60, 40}, {0, 0}}}));
    EXPECT_THAT(bounds, testing::FieldsAre(0, 0, 60, 40));
    // The scale 0.5 divided by the same 4 undoes the shift.
    tile->x_scale = tile->y_scale = 0.125;
    EXPECT_EQ(pointsOf(clipperPathsToCubicPolygons(paths, tile, true)), (Rings{{}, {a, b, c, a}}));
}

TEST_F(TilePolygons, CoordinatesBeyond64BitsStayOutOfRange) {
    // The sums are -1, -8 and 8. Shifted by 60 bits, -8 and 8 would give -2^63 and 2^63, so they
    // are limited to INT64_MAX with their sign.
    line->x = arrayOf<int, int>({-1, -7, 16});
    ClipperLib::Paths paths;
    polyLineToClipperPaths(polyline, paths, 60);
    EXPECT_EQ(paths[0][0].X, -(int64_t{1} << 60));
    EXPECT_EQ(paths[0][1].X, -INT64_MAX);
    EXPECT_EQ(paths[0][2].X, INT64_MAX);
    EXPECT_EQ(polyLineToClipperPaths(polyline, paths, 255).maxY, INT64_MAX);
}

TEST(XyzPolygons, TakeTheirVectorsAsTheyAre) {
    auto* line = make<VectorXyz::Line>();
    line->x = arrayOf<long long, double>({1, 0, 0, 9});
    line->y = arrayOf<long long, double>({0, 1, 0, 9});
    // With only three z values the fourth vertex is incomplete and dropped.
    line->z = arrayOf<long long, double>({0, 0, 1});
    auto* polyline = make<VectorXyz::PolyLine>();
    append(polyline->lines, line);
    EXPECT_EQ(pointsOf(polyline->toMultiPolygons(true))[0],
              (std::vector<UnitVector>{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {1, 0, 0}}));
}

}  // namespace
