/*
 * Takes positions through the forms the library knows, namely longitude and latitude, unit vector,
 * place on a cube face and Morton ID, and checks that they survive the way there and back. The
 * other tests pin the edges: full turns of longitude, rounding at the ends of a range, ties
 * between faces, and NaN as the sign of no position. Dictionaries and text are read into the same
 * point type, which is invalid when nothing usable was found.
 */
#include <gtest/gtest.h>

#include <random>

#include "core/containers/BaseDictionary.h"
#include "core/geometry/CubicGeoPointT.h"

namespace {

using Vector = CartesianGeoPointT<double>;
using FacePoint = CubicGeoPointT<double>;

constexpr double NaN = std::numeric_limits<double>::quiet_NaN();
constexpr double infinity = std::numeric_limits<double>::infinity();

}  // namespace

TEST(GeoPoint, IsValidWithAFiniteLongitudeAndALatitudeOnTheEarth) {
    // A longitude may lie any number of turns away, so -540 is valid, while a latitude beyond 90
    // is not.
    EXPECT_TRUE((BaseGeoPoint{-540, 90}.isValid()));
    EXPECT_FALSE((BaseGeoPoint{0, 90.0001}.isValid()));
    EXPECT_FALSE((BaseGeoPoint{NaN, 0}.isValid()));
    EXPECT_FALSE((BaseGeoPoint{infinity, 0}.isValid()));
    EXPECT_FALSE((BaseGeoPoint{0, NaN}.isValid()));
    EXPECT_FALSE(BaseGeoPoint().isValid());
}

TEST(GeoPoint, ComparesLongitudesModuloFullTurns) {
    EXPECT_TRUE((BaseGeoPoint{-170, 5}.isEqual({190, 5})));
    // Reducing -1e-15 to the range from 0 to 360 rounds to 360 itself, which still has to count as
    // equal to 0.
    EXPECT_TRUE((BaseGeoPoint{-1e-15, 5}.isEqual({0, 5})));
    EXPECT_FALSE((BaseGeoPoint{-170, 5}.isEqual({190, 5.0001})));
    EXPECT_FALSE((BaseGeoPoint{NaN, 5}.isEqual({NaN, 5})));
}

TEST(GeoPoint, ReductionNeverLeavesItsRange) {
    for (const double lowest : {0.0, -180.0, 33.3}) {
        // The range includes its lower end and excludes the upper one. With lowest 0, adding 360
        // to -1e-15 gives exactly 360 in a double, so a plain addition would leave the range.
        for (double degrees : {lowest - 1e-15, lowest + 360, std::nextafter(lowest + 360, 0), lowest - 1e6, 1e18}) {
            const double reduced = degreesFrom(lowest, degrees);
            EXPECT_TRUE(reduced >= lowest && reduced < lowest + 360) << lowest << " " << degrees << " " << reduced;
        }
    }
}

TEST(GeoPoint, VectorOfALengthAboveOneStillHasALatitude) {
    // Rounding can make a unit vector this long, and the arcsine of such a z is NaN. Limiting z
    // must still let a real NaN through, as the next check asks.
    const BaseGeoPoint pole = Vector{0, 0, 1.0000000000000002}.toGeoPoint();
    EXPECT_EQ(pole.latitude, 90);
    EXPECT_TRUE(std::isnan((Vector{0, 0, NaN}.toGeoPoint().latitude)));
}

TEST(GeoPoint, SurvivesTheWayOverVectorAndCubeFace) {
    // The fixed seed repeats the same points in each run, so a failure can be reproduced.
    std::mt19937 random(1);
    std::uniform_real_distribution<double> longitudes(-180, 180), latitudes(-89, 89);
    for (int i = 0; i < 10000; i++) {
        const BaseGeoPoint point{longitudes(random), latitudes(random)};
        const FacePoint onFace = point.toCartesian().toCubic(anyFace);
        ASSERT_TRUE(onFace.u >= 0 && onFace.u <= 1 && onFace.v >= 0 && onFace.v <= 1);
        const BaseGeoPoint back = onFace.toCartesian().toGeoPoint();
        ASSERT_NEAR(back.latitude, point.latitude, 1e-11);
        // Meridians draw together towards the poles, so the difference in longitude is scaled by
        // the cosine to measure a distance on the ground.
        ASSERT_NEAR((back.longitude - point.longitude) * std::cos(point.latitude * degreesToRadians), 0, 1e-11);

        // The ID keeps 30 bits for each coordinate, hence the tolerance of 2^-30. Encoding the
        // decoded position again must give the same ID, or positions would drift with each pass.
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
        // With v in the middle of the face one axis is 0, so the vector shows which face it is and
        // which way u grows. On face 0, u = 1 leads from +x towards +y.
        const Vector vector = FacePoint{c.face, 1, 0.5}.toCartesian();
        EXPECT_NEAR((vector - c.atOneHalf.normalized()).length(), 0, 1e-15) << int(c.face);
    }
}

TEST(GeoPoint, TiesBetweenFacesGoToXThenY) {
    const Vector corner = FacePoint{0, 0, 0}.toCartesian();
    EXPECT_NEAR(corner.x, 1 / std::sqrt(3), 1e-15);
    // At a cube corner three faces meet with equal coordinates, and x wins. Without x in play, y
    // wins over z, which gives face 2.
    EXPECT_EQ(corner.toCubic(anyFace), (FacePoint{0, 0, 0}));
    EXPECT_EQ((Vector{0, 0.7, 0.7}.toCubic(anyFace).face), 2);
}

TEST(GeoPoint, HasNoPlaceOnAFaceBehindIt) {
    // The vector still has a positive x, but projected onto the plane x = 1 it would land at y =
    // 0.8 / 0.005 = 160. Such places give NaN and not a huge coordinate.
    const FacePoint nearRim = Vector{0.005, 0.8, 0.6}.toCubic(0);
    EXPECT_EQ(nearRim.face, 0);
    EXPECT_TRUE(std::isnan(nearRim.u) && std::isnan(nearRim.v));
    EXPECT_TRUE(std::isnan((FacePoint{6, 0.5, 0.5}.toCartesian().x)));
}

TEST(GeoPoint, MortonIDMarksWhatIsNoPosition) {
    // The face stands above the 60 bits for u and v, so face 5 with both at their limit gives a 5
    // followed by ones. A 6 in that place is no face and marks an invalid position.
    EXPECT_EQ((FacePoint{5, 1, 1}.mortonID()), 0x5FFFFFFFFFFFFFFF);
    EXPECT_EQ((FacePoint{0, NaN, 0}.mortonID()), 0x6000000000000000);
    EXPECT_EQ((FacePoint{6, 0, 0}.mortonID()), 0x6000000000000000);
    EXPECT_TRUE(std::isnan(FacePoint::fromMortonID(0x6000000000000000).u));
}

TEST(GeoPoint, IsReadFromEveryFormOfDictionary) {
    // An invalid pair is passed over for the next form: latitude 100 is refused and lat, lon are
    // used. A vector need not have length 1. The Morton ID is the corner of face 1 where u and v
    // are at their highest, in the direction (-1, -1, 1).
    const struct {
        BaseDictionary* dictionary;
        double longitude, latitude;
    } cases[] = {
        {Dict("longitude"_S, 10, "latitude"_S, "20"_S), 10, 20},
        {Dict("lat"_S, -33.5, "lon"_S, 151.25), 151.25, -33.5},
        {Dict("longitude"_S, 10, "latitude"_S, 100, "lat"_S, 1, "lon"_S, 2), 2, 1},
        {Dict("x"_S, 0, "y"_S, 0, "z"_S, 5), 0, 90},
        {Dict("face"_S, 4, "x"_S, 0.5, "y"_S, 0.5), 0, 90},
        {Dict("mortonID"_S, 0x1FFFFFFFFFFFFFFF), -135, 35.264389682754654},
    };
    for (const auto& c : cases) {
        const BaseGeoPoint point = BaseGeoPoint::fromDictionary(c.dictionary);
        EXPECT_NEAR(point.latitude, c.latitude, 1e-6) << BaseObject::toString(c.dictionary)->utf8();
        // At the pole the longitude has no meaning, so it is compared as 0.
        EXPECT_NEAR(c.latitude == 90 ? 0 : point.longitude, c.longitude, 1e-6);
    }
    // 256 would turn into face 0 if it were cut to eight bits before the check.
    EXPECT_FALSE(BaseGeoPoint::fromDictionary(Dict("face"_S, 256, "x"_S, 0.5, "y"_S, 0.5)).isValid());
    EXPECT_FALSE(BaseGeoPoint::fromDictionary(nullptr).isValid());
}

TEST(GeoPoint, IsReadFromText) {
    // The letters decide which number is which, so the order is free. A lower-case e counts as
    // west here.
    const struct {
        BaseString* text;
        double longitude, latitude;
    } cases[] = {
        {"N10.5 E20.25"_S, 20.25, 10.5},
        {"E20.25 N10.5"_S, 20.25, 10.5},
        {"S33.9 E151.2"_S, 151.2, -33.9},
        {"W0.5 N51.5"_S, -0.5, 51.5},
        {"N1 e2"_S, -2, 1},
        {"N 1 E 2"_S, 2, 1},
    };
    for (const auto& c : cases) {
        const BaseGeoPoint point = BaseGeoPoint::fromString(c.text);
        EXPECT_EQ(point.longitude, c.longitude) << c.text->utf8();
        EXPECT_EQ(point.latitude, c.latitude) << c.text->utf8();
    }
    // Without a space, 10.5E20 can be read as one number with an exponent, which leaves no
    // longitude.
    for (BaseString* text : {""_S, "N"_S, "N10.5"_S, "N10.5E20"_S})
        EXPECT_FALSE(BaseGeoPoint::fromString(text).isValid());
}

TEST(GeoPoint, DescribesItselfWithFiveDecimals) {
    EXPECT_STREQ((BaseGeoPoint{-0.1, 0}.description()->utf8()), "N 0.00000° W 0.10000°");
    BaseDictionary* dictionary = BaseGeoPoint{1, 2}.toDictionary(nullptr, "lat"_S);
    EXPECT_EQ(BaseGeoPoint::fromDictionaryKeys(dictionary, "longitude"_S, "lat"_S).latitude, 2);
}
