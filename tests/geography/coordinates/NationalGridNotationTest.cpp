/*
 * Checks the written form of the national grids: the order of the numbers, zone letters, padding
 * and the messages for bad input. Known places are read and written again, British square letters
 * are compared with full grid coordinates, and faults must name the right field.
 */
#include "geography/coordinates/NationalGridNotation.h"

#include <gtest/gtest.h>

#include "fixtures/expectFault.h"

using enum CoordinatesFormat;

TEST(NationalGridNotation, ReadsWhatItWrites) {
    const struct {
        CoordinatesFormat format;
        GridPoint place;  ///< the numbers as the format writes them
        const char* zone;
        const char* text;
    } cases[] = {
        {IrishGrid, {123456, 234567}, "", "123456 234567"},    {IrishGridZone, {23456, 34567}, "M", "M 23456 34567"},
        {NZGD1949, {2487101, 6751050}, "", "2487101 6751050"}, {NZGD2000, {1749150, 5428000}, "", "1749150 5428000"},
        {CH1903, {600072, 200147}, "", "600072 200147"},       {UKGrid, {531000, 180000}, "", "531000 0180000"},
        {UKGridZone, {31000, 80000}, "TQ", "TQ 31000 80000"},  {RT90, {6580994, 1628293}, "", "6580994 1628293"},
        {Sweref99TM, {6580822, 674032}, "", "6580822 674032"},
    };
    for (const auto& c : cases) {
        // RT90 and Sweref99TM write the northing first, so for them the member named easting holds
        // the northing.
        const auto reading = parseNationalGrid(c.format, c.zone, c.place);
        ASSERT_TRUE(reading.succeeded()) << c.text << ": " << reading.fault.reason->view();
        EXPECT_TRUE(isInFormatArea(reading.position, c.format)) << c.text;
        // The position has been through degrees, so the numbers must round back to the same whole
        // metre. UKGrid pads the northing to seven digits, hence 0180000.
        EXPECT_STREQ(formatNationalGrid(c.format, reading.position, " "_S)->utf8(), c.text);
    }
    // A mistake shared by reading and writing would cancel out in the loop; a known latitude shows
    // it.
    EXPECT_NEAR(britishGridZoneToGeo("TQ", {31000, 80000}).position.latitude, 51.505, 0.002);
}

TEST(NationalGridNotation, NamesTheBritishSquares) {
    const struct {
        const char* zone;
        GridPoint corner;
    } cases[] = {
        {"SV", {0, 0}},           {"TW", {600000, 0}},       {"TQ", {500000, 100000}},  {"SH", {200000, 300000}},
        {"NN", {200000, 700000}}, {"HU", {400000, 1100000}}, {"JM", {600000, 1200000}}, {"S", {0, 0}}};
    for (const auto& c : cases) {
        // Five metres inside the corner keeps the point off the square's edge. TQ with 5, 5 has to
        // equal 500005, 100005 in the full grid, and a lone S counts as the square at the origin.
        const BaseGeoPoint inSquare = britishGridZoneToGeo(c.zone, {5, 5}).position;
        const BaseGeoPoint inGrid = britishGridToGeo({c.corner.easting + 5, c.corner.northing + 5}).position;
        EXPECT_TRUE(inSquare.isEqual(inGrid)) << c.zone;
    }
}

TEST(NationalGridNotation, SaysWhatIsWrong) {
    expectFault(parseNationalGrid(UKGridZone, "QT", {31000, 80000}), 1, "invalid zone code 'QT'");
    expectFault(parseNationalGrid(UKGridZone, "", {31000, 80000}), 1, "invalid zone code ''");
    // In formats with a zone the zone is field 1, so the northing is field 3; in RT90, without
    // one, the easting is field 2. 100000 is the first value that belongs to the next square.
    expectFault(parseNationalGrid(UKGridZone, "TQ", {31000, 100000}), 3, "'Northings' cannot be bigger than 99999");
    expectFault(parseNationalGrid(IrishGridZone, "I", {31000, 80000}), 1, "letter zone (I) must be A-Z");
    expectFault(parseNationalGrid(RT90, "", {1628293, 6580994}), 2, "'Easting' cannot be bigger than 2060000");
    expectFault(parseNationalGrid(CH1903, "", {200147, 600072}), 1, "'East' cannot be smaller than 448000");
}
