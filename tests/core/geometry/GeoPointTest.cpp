#include <gtest/gtest.h>

#include <random>

#include "core/geometry/CubicGeoPointT.h"

namespace {

using Vector = CartesianGeoPointT<double>;
using FacePoint = CubicGeoPointT<double>;

constexpr double NaN = std::numeric_limits<double>::quiet_NaN();
constexpr double infinity = std::numeric_limits<double>::infinity();

}  // namespace

TEST(GeoPoint, IsValidWithAFiniteLongitudeAndALatitudeOnTheEarth) {
    EXPECT_TRUE((BaseGeoPoint{-540, 90}.isValid()));
    EXPECT_FALSE((BaseGeoPoint{0, 90.0001}.isValid()));
    EXPECT_FALSE((BaseGeoPoint{NaN, 0}.isValid()));
    EXPECT_FALSE((BaseGeoPoint{infinity, 0}.isValid()));
    EXPECT_FALSE((BaseGeoPoint{0, NaN}.isValid()));
    EXPECT_FALSE(BaseGeoPoint().isValid());
}

TEST(GeoPoint, ComparesLongitudesModuloFullTurns) {
    EXPECT_TRUE((BaseGeoPoint{-170, 5}.isEqual({190, 5})));
    EXPECT_TRUE((BaseGeoPoint{-1e-15, 5}.isEqual({0, 5})));
    EXPECT_FALSE((BaseGeoPoint{-170, 5}.isEqual({190, 5.0001})));
    EXPECT_FALSE((BaseGeoPoint{NaN, 5}.isEqual({NaN, 5})));
}

TEST(GeoPoint, ReductionNeverLeavesItsRange) {
    for (const double lowest : {0.0, -180.0, 33.3}) {
        for (double degrees : {lowest - 1e-15, lowest + 360, std::nextafter(lowest + 360, 0), lowest - 1e6, 1e18}) {
            const double reduced = degreesFrom(lowest, degrees);
            EXPECT_TRUE(reduced >= lowest && reduced < lowest + 360) << lowest << " " << degrees << " " << reduced;
        }
    }
}

TEST(GeoPoint, VectorOfALengthAboveOneStillHasALatitude) {
    const BaseGeoPoint pole = Vector{0, 0, 1.0000000000000002}.toGeoPoint();
    EXPECT_EQ(pole.latitude, 90);
    EXPECT_TRUE(std::isnan((Vector{0, 0, NaN}.toGeoPoint().latitude)));
}

TEST(GeoPoint, SurvivesTheWayOverVectorAndCubeFace) {
    std::mt19937 random(1);
    std::uniform_real_distribution<double> longitudes(-180, 180), latitudes(-89, 89);
    for (int i = 0; i < 10000; i++) {
        const BaseGeoPoint point{longitudes(random), latitudes(random)};
        const FacePoint onFace = point.toCartesian().toCubic(anyFace);
        ASSERT_TRUE(onFace.u >= 0 && onFace.u <= 1 && onFace.v >= 0 && onFace.v <= 1);
        const BaseGeoPoint back = onFace.toCartesian().toGeoPoint();
        ASSERT_NEAR(back.latitude, point.latitude, 1e-11);
        ASSERT_NEAR((back.longitude - point.longitude) * std::cos(point.latitude * degreesToRadians), 0, 1e-11);

        const FacePoint onGrid = FacePoint::fromMortonID(onFace.mortonID());
        ASSERT_EQ(onGrid.face, onFace.face);
        ASSERT_NEAR(onGrid.u, onFace.u, 0x1p-30);
        ASSERT_NEAR(onGrid.v, onFace.v, 0x1p-30);
        ASSERT_EQ(onGrid.mortonID(), onFace.mortonID());
    }
}

TEST(GeoPoint, FaceAxesPointWhereTheTileGridExpectsThem) {
    const struct {
        uint8_t face;
        Vector atOneHalf;
    } cases[] = {
        {0, {1, 1, 0}}, {1, {-1, -1, 0}}, {2, {-1, 1, 0}}, {3, {1, -1, 0}}, {4, {0, 1, 1}}, {5, {0, 1, -1}},
    };
    for (const auto& c : cases) {
        const Vector vector = FacePoint{c.face, 1, 0.5}.toCartesian();
        EXPECT_NEAR((vector - c.atOneHalf.normalized()).length(), 0, 1e-15) << int(c.face);
    }
}

TEST(GeoPoint, TiesBetweenFacesGoToXThenY) {
    const Vector corner = FacePoint{0, 0, 0}.toCartesian();
    EXPECT_NEAR(corner.x, 1 / std::sqrt(3), 1e-15);
    EXPECT_EQ(corner.toCubic(anyFace), (FacePoint{0, 0, 0}));
    EXPECT_EQ((Vector{0, 0.7, 0.7}.toCubic(anyFace).face), 2);
}

TEST(GeoPoint, HasNoPlaceOnAFaceBehindIt) {
    const FacePoint nearRim = Vector{0.005, 0.8, 0.6}.toCubic(0);
    EXPECT_EQ(nearRim.face, 0);
    EXPECT_TRUE(std::isnan(nearRim.u) && std::isnan(nearRim.v));
    EXPECT_TRUE(std::isnan((FacePoint{6, 0.5, 0.5}.toCartesian().x)));
}

TEST(GeoPoint, MortonIDMarksWhatIsNoPosition) {
    EXPECT_EQ((FacePoint{5, 1, 1}.mortonID()), 0x5FFFFFFFFFFFFFFF);
    EXPECT_EQ((FacePoint{0, NaN, 0}.mortonID()), 0x6000000000000000);
    EXPECT_EQ((FacePoint{6, 0, 0}.mortonID()), 0x6000000000000000);
    EXPECT_TRUE(std::isnan(FacePoint::fromMortonID(0x6000000000000000).u));
}
