/*
 * Checks how positions are written in and read from the UTM, UPS and MGRS grids. Tables of points
 * are compared with exact texts, then texts and metres are read back and compared with degrees.
 * Input that is refused must name the field at fault and the reason: 1 is the zone or the whole
 * MGRS text, 2 the easting and 3 the northing.
 */
#include "geography/coordinates/UniversalGridNotation.h"

#include <gtest/gtest.h>

#include "fixtures/expectFault.h"
#include "geography/coordinates/MilitaryGrid.h"

using enum CoordinatesFormat;

namespace {

// Gives null a visible text, so that the tables can list points without a grid reference next to
// the others.
const char* textOf(BaseString* string) { return string ? string->utf8() : "(none)"; }

// The ASSERT leaves just this helper, before a position without meaning is compared. Longitudes
// are compared as plain numbers, so 180 and -180 count as different.
void expectNear(const PositionReading& reading, double longitude, double latitude, double degrees) {
    ASSERT_TRUE(reading.succeeded()) << textOf(reading.fault.reason);
    EXPECT_NEAR(reading.position.longitude, longitude, degrees);
    EXPECT_NEAR(reading.position.latitude, latitude, degrees);
}

}  // namespace

TEST(UniversalGridNotation, WritesZonesAndWholeMetres) {
    // At 5 east, 60 north the plain zone is 31, but the form with bands follows the widened zone
    // 32V; likewise 10 east, 75 north falls in 33X instead of zone 32. A point 0.1 mm south of the
    // equator has a northing that would round to 10000000, yet the text stays at 9999999, the most
    // that the reader accepts.
    const struct {
        CoordinatesFormat format;
        BaseGeoPoint point;
        const char* text;
    } cases[] = {
        {UTM, {2.2945, 48.8582}, "N 31 448252 5411933"},
        {UTMWithBands, {2.2945, 48.8582}, "31U 448252 5411933"},
        {UTM, {5, 60}, "N 31 611544 6653097"},
        {UTMWithBands, {5, 60}, "32V 276980 6658157"},
        {UTMWithBands, {10, 75}, "33X 355707 8329693"},
        {UTM, {-71, -1e-9}, "S 19 277405 9999999"},
        {UTMWithBands, {3, 84}, "31X 500000 9328094"},
        {UTM, {3, 84.0001}, "(none)"},
        {UTMWithBands, {3, -80.0001}, "(none)"},
        {UPS, {-45, 85}, "Y 1607232 1607232"},
        {UPS, {0, -90}, "B 2000000 2000000"},
    };
    for (const auto& c : cases) EXPECT_STREQ(textOf(formatUniversalGrid(c.format, c.point, " "_S)), c.text);
}

TEST(UniversalGridNotation, ReadsZonesByHemisphereAndBand) {
    const GridPoint eiffelTower{448252, 5411933};
    expectNear(parseUniversalGrid(UTM, "N 31", eiffelTower), 2.2945, 48.8582, 1e-5);
    expectNear(parseUniversalGrid(UTMWithBands, "31U", eiffelTower), 2.2945, 48.8582, 1e-5);
    // With bands, S is first of all the band from 32 to 40 north, and 4000000 m fits it. 5000000 m
    // would be about 45 north, outside that band, so S is then read as the southern hemisphere.
    EXPECT_GT(parseUniversalGrid(UTMWithBands, "33S", {500000, 4000000}).position.latitude, 36);
    EXPECT_LT(parseUniversalGrid(UTMWithBands, "33S", {500000, 5000000}).position.latitude, -45);
    expectNear(upsToGeo('Z', {2000000, 2000000}), 0, 90, 0);
    expectNear(upsToGeo('Y', {1607232, 1607232}), -45, 85, 1e-5);
    // S names a hemisphere and goes with this easting, while A below is refused for the same
    // point: it stands for the western half, and 2100000 lies east of the pole's 2000000.
    EXPECT_TRUE(upsToGeo('S', {2100000, 1500000}).succeeded());

    expectFault(parseUniversalGrid(UTM, "N", eiffelTower), 1, "zone must contain N or S followed by a number 1-60");
    expectFault(parseUniversalGrid(UTM, "X31", eiffelTower), 1, "hemisphere letter (X) must be N or S");
    // The blank after the letter is optional: this text gets as far as the range check of its
    // number.
    expectFault(parseUniversalGrid(UTM, "N61", eiffelTower), 1, "UTM zone must be between 1 and 60");
    expectFault(parseUniversalGrid(UTMWithBands, "31", eiffelTower), 1, "zone must contain a number 1-60 and a letter");
    expectFault(parseUniversalGrid(UTMWithBands, "31O", eiffelTower), 1,
                "UTM zone must finish with a letter from C to X, exluding I and O");
    expectFault(parseUniversalGrid(UTM, "N31", {1000, 5411933}), 2, "'Easting' cannot be smaller than 125000");
    expectFault(parseUniversalGrid(UTM, "N31", {448252, 1e8}), 3, "'Northing' cannot be bigger than 9999999");
    expectFault(upsToGeo('A', {2100000, 1500000}), 1, "the letter zone does not match easting value");
    expectFault(upsToGeo('C', {2100000, 1500000}), 1, "letter zone 'C' must be in the set \"AYBZSN\"");
}

// Digits are cut, not rounded: five per axis give 48251 and 11932, three give 482 and 119. The UTM
// text of the same point rounds to 448252 and 5411933, so the last digits of the two notations may
// differ.
TEST(MilitaryGrid, CutsDigitsToTheCellAroundThePoint) {
    const struct {
        BaseGeoPoint point;
        int32_t digits;
        const char* text;
    } cases[] = {
        {{2.2945, 48.8582}, 5, "31UDQ4825111932"}, {{2.2945, 48.8582}, 4, "31UDQ48251193"},
        {{2.2945, 48.8582}, 3, "31UDQ482119"},     {{180, -85}, 5, "BAG0000044542"},
        {{-180, -85}, 5, "BAG0000044542"},         {{-30, 90}, 5, "ZAH0000000000"},
        {{-90, -85}, 5, "ASN4454200000"},
    };
    for (const auto& c : cases) EXPECT_STREQ(textOf(formatMGRS(c.point, c.digits)), c.text);
    // A default point is no position and has no text.
    EXPECT_EQ(formatMGRS({}, 5), nullptr);
}

TEST(MilitaryGrid, ReadsAPlaceJustInsideTheCell) {
    constexpr double metre = 1 / 111000.0;
    expectNear(parseMGRS("31UDQ4825111932"), 2.2945, 48.8582, 2 * metre);
    expectNear(parseMGRS("31U DQ 48251 11932"), 2.2945, 48.8582, 2 * metre);
    // The short text names a 100 m cell and the long one the metre at its corner. The short one
    // must be read 3 m further north and east, which keeps it inside its cell if it is written
    // again.
    const BaseGeoPoint corner = parseMGRS("31UDQ4820011900").position, cell = parseMGRS("31UDQ482119").position;
    EXPECT_NEAR((cell.latitude - corner.latitude) / metre, 3, 0.1);
    EXPECT_NEAR((cell.longitude - corner.longitude) / metre * std::cos(48.86 * degreesToRadians), 3, 0.1);
    // Without digits the place is near the corner of the 100 km square, not in its middle.
    expectNear(parseMGRS("31UDQ"), 1.636, 48.742, 0.005);
    expectNear(parseMGRS("ZAH0000000000"), 0, 90, 0);
    expectNear(parseMGRS("BAG0000044542"), 180, -85, 2 * metre);
    expectNear(parseMGRS("1RAG948591"), 180, 24.015, 0.001);  // a cell on the antimeridian

    expectFault(parseMGRS("31UDQ1234567"), 1, "the number of trailing digits (7) is odd");
    expectFault(parseMGRS("31UDQ123456123456"), 1, "too many trailing digits, maximum 10, found 12");
    // Column letters repeat every three zones. Zone 33 is in the third set, which runs from S to
    // Z, while J belongs to the second.
    expectFault(parseMGRS("33UJQ4811"), 1, "second letter J inconsistent with zone 33");
    expectFault(parseMGRS("AIG1234"), 1, "second letter (I) must be within \"ABCFGHJKLPQRSTUXYZ\"");
    expectFault(parseMGRS("31ODQ4811"), 1, "first letter must be C-X excluding I and O");
    for (const char* text : {"", "31", "31UD", "31UDQ48x11", "31UDQ48N1"})
        expectFault(parseMGRS(text), 1, "valid form has 1-2 digits followed by 3 letters and an even number of digits");
}
