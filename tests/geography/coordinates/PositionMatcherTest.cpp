/*
 * Checks how a position is recognised in a single free text, with no hint but the format currently
 * chosen. Accepted texts must give the expected place, while ambiguous ones and those out of range
 * must fail. The chosen format matters for grid references that don't tell their country: they are
 * read with the matching grid and otherwise refused. Further tests feed the manager's own output
 * back in and try very long texts and the surroundings of the poles.
 */
#include "geography/coordinates/PositionMatcher.h"

#include "geography/coordinates/CoordinatesManager.h"

#include <gtest/gtest.h>

using enum CoordinatesFormat;

namespace {

// The default format is an angle format, so a grid reference passed without another one has to
// identify itself, for instance by a country code.
void expectMatch(const char* text, const BaseGeoPoint& expected, double tolerance = 1e-9,
                 CoordinatesFormat format = DegMinSec) {
    const auto found = matchPositionText(text, format);
    ASSERT_TRUE(found.succeeded()) << text;
    EXPECT_NEAR(found.position.longitude, expected.longitude, tolerance) << text;
    EXPECT_NEAR(found.position.latitude, expected.latitude, tolerance) << text;
}

}  // namespace

TEST(PositionMatcher, UnderstandsAnglesInEveryUsualForm) {
    const BaseGeoPoint halfPastForty{3.25, 40.5}, sydney{151 + 12.5 / 60, -(33 + 52.0 / 60)};
    // Without letters the latitude comes first; with letters they decide, so "3.25E/40.5N" is the
    // same place. A comma may be a decimal sign, as in "40,5 3,25", or stand between the two
    // angles.
    for (const char* text :
         {"40.5, 3.25", "40,5 3,25", "3.25E/40.5N", "E3.25 N40.5", "N40°30' E3°15'", "40°30'N 3°15'E", "40º30’N 3º15’E",
          "40.5°\u00A0N, 3.25°\u00A0E", "40°30’00” 3°15´00”", "n 40d30m e 3d15m", "40:30:00 3:15:00", "  40.5°|3.25°\t",
          "+40.5;+3.25", "40°30′00″ 3°15′0″"})
        expectMatch(text, halfPastForty);
    for (const char* text :
         {"S 33°52′00″ E 151°12′30″", "33°52'00''S, 151°12'30\"E", "-33.866666666667 151.208333333333",
          "−33.866666666667, 151.208333333333", "-33.866666666667° S, 151.208333333333° E"})
        expectMatch(text, sydney);
    // Minus and W both mean west and must not cancel each other.
    expectMatch("37.7749° N, -122.4194° W", {-122.4194, 37.7749});
    expectMatch("3.25 40.5", {40.5, 3.25});
    expectMatch("90 0", {0, 90});
}

TEST(PositionMatcher, RefusesWhatIsAmbiguousOrOutOfRange) {
    // One letter for two angles, two letters on one angle, 61 minutes or a latitude of 91 must
    // lead to a refusal and not to a best guess.
    for (const char* text :
         {"", "hello", "N40.5 3.25", "N40.5N E3", "N40.5S E3W", "90°00' 3", "91 3", "40 181", "40°61' 3", "40.5"})
        EXPECT_FALSE(matchPositionText(text, DegMinSec).succeeded()) << text;
}

TEST(PositionMatcher, ReadsWhatTheManagerWritesAtTheEdges) {
    const struct {
        CoordinatesFormat format;
        BaseGeoPoint position;
    } cases[] = {
        {DegMinSec, {180, 90}},        {DegMinSec, {-180, -89.999999}}, {DegMinDec, {180, -90}},
        {IrishGridZone, {-8, 53.501}}, {UKGridZone, {-2, 52.657}},
    };
    for (const auto& c : cases) {
        // Retained, because the same manager writes, reads and writes again within this round.
        const auto manager = makeRetained<CoordinatesManager>(c.format);
        BaseString* text = manager->formatPosition(c.position, " "_S);
        const auto read = manager->matchPosition(text);
        ASSERT_TRUE(read) << text->view();
        // Compares texts and not positions: -89.999999 is written as 90°00′00.0″ and can't come
        // back exactly, but what is read must be accepted at the limit and written the same way.
        EXPECT_EQ(manager->formatPosition(*read, " "_S)->view(), text->view());
    }
}

TEST(PositionMatcher, UnderstandsUniversalGrids) {
    const BaseGeoPoint eiffelTower{2.2945, 48.8582};
    // Ten digits without a gap are halved into 48251 and 11932, and the zone may stand before or
    // after the numbers.
    for (const char* text : {"31U 448252 5411933", "448252 5411933 31U", "N 31 448252 5411933", "31 448252 5411933 N",
                             "31UDQ4825111932", "31 U DQ 48251 11932", "31udq 48251 11932"})
        expectMatch(text, eiffelTower, 3e-5);
    // S means the southern hemisphere here, where northings count up to 10000000 at the equator:
    // 5000000 lies as many metres south of it, at about -45.1. Read as a northern band it would
    // give +45.1.
    EXPECT_LT(matchPositionText("S 33 500000 5000000", DegMinSec).position.latitude, -45);
    const auto refused = matchPositionText("33UJQ4811", DegMinSec);
    ASSERT_TRUE(refused.fault.reason);
    // In zone 33 the columns are lettered from S to Z, so J can't occur; the reason must say so.
    EXPECT_STREQ(refused.fault.reason->utf8(), "second letter J inconsistent with zone 33");
}

TEST(PositionMatcher, UnderstandsNationalGrids) {
    const BaseGeoPoint london{-0.114, 51.504}, bern{7.4386, 46.9511}, taupo{175.98, -38.74}, stockholm{18.06, 59.33};
    expectMatch("TQ 31000 80000", london, 0.002, UKGrid);
    expectMatch("31000 80000 TQ", london, 0.002, UKGridZone);
    expectMatch("531000 180000", london, 0.002, UKGrid);
    expectMatch("UK 531.000 180.000", london, 0.002);
    expectMatch("gb 531000/180000", london, 0.002);
    for (const char* text : {"CH 600000 200000", "CHE 200000 600000", "ch 600.000 200.000"})
        expectMatch(text, bern, 0.001);
    expectMatch("M 23456 34567", {-9.15, 53.36}, 0.02, IrishGrid);
    expectMatch("NZ 2786000 6272000", taupo, 0.2);
    expectMatch("1866000 5709000", taupo, 0.2, NZGD2000);
    expectMatch("SE 1628293 6580994", stockholm, 0.05);
    expectMatch("6580994 1628293", stockholm, 0.05, RT90);
    expectMatch("6580822 674032", stockholm, 0.05, Sweref99TM);
    // Four digits count tens of metres, so 3100 8000 is the same place as 31000 80000.
    expectMatch("TQ 3100 8000", london, 0.002, UKGrid);
    expectMatch("GB TQ 3100 8000", london, 0.002);
    expectMatch("O 1590 3467", {-6.26, 53.35}, 0.01, IrishGrid);
    // Three digits, or two numbers of different length, don't settle the unit and are refused even
    // with UKGrid chosen.
    for (const char* unclear : {"TQ 310 800", "TQ 31000 8000"})
        EXPECT_FALSE(matchPositionText(unclear, UKGrid).succeeded()) << unclear;
    // The same text is read above with UKGrid; without that choice or a leading "GB" it is
    // refused.
    EXPECT_FALSE(matchPositionText("TQ 31000 80000", DegMinSec).succeeded());
    EXPECT_FALSE(matchPositionText("TQ 31000 80000 TQ", UKGrid).succeeded());
}

TEST(PositionMatcher, GivesUpOnLongTextsAndNotOnBlanks) {
    // Blanks must not count towards a limit on the length of the text.
    expectMatch(("40.5" + std::string(1000, ' ') + "3.25").c_str(), {3.25, 40.5});
    for (const char* piece : {"1", "1 ", "1 1:", "A", "1.1,", "1°1'"}) {
        std::string text;
        while (text.size() < 250) text += piece;
        // The X spoils the match at the very end, the worst case for a pattern that backtracks
        // over repeated parts. There is no timer: a matcher that tries too many ways to split the
        // text shows up as a test that hangs.
        EXPECT_FALSE(matchPositionText(text + "X", DegMinSec).succeeded());
    }
    EXPECT_FALSE(matchPositionText(std::string(1000000, '1'), DegMinSec).succeeded());
}

TEST(PositionMatcher, ReadsThePolarGridOnlyAroundThePoles) {
    // The pole has the coordinates 2000000, 2000000, so this point is 100 km off on both axes, 141
    // km in all, or about 1.27° from the pole on the 45° meridian.
    expectMatch("Z 2100000 1900000", {45, 88.725}, 0.01);
    // A leading N could pass for a polar zone letter, but these numbers look like angles or like a
    // UTM reference without its zone, so even UPS as the chosen format must not turn them into a
    // polar position.
    for (const char* half : {"N4712 00830", "N 459000 5234000"})
        for (const CoordinatesFormat format : {DegMinSec, UPS, UKGrid, IrishGrid})
            EXPECT_FALSE(matchPositionText(half, format).succeeded()) << half;
}

TEST(PositionMatcher, FindsNoPlaceBeyondThePole) {
    // Northing 0 in the south means 10000000 m from the equator; divided by the scale 0.9996 that
    // is 10004002 m, about 2 km more than the way to the pole.
    for (const char* text : {"S19 277405 9999", "19C 500000 0"})
        EXPECT_FALSE(matchPositionText(text, DegMinSec).succeeded()) << text;
}
