/*
 * Checks how pairs of angles are written in four notations and read back from two separate texts,
 * latitude first. Writing is compared with exact strings; reading is tried on the program's own
 * output, on looser spellings and on faulty ones. A reading ends in a position or in a fault that
 * names the field and the reason, and the tests cover both outcomes.
 */
#include "geography/coordinates/AngleNotation.h"

#include <gtest/gtest.h>

using enum CoordinatesFormat;

// Rounding has to carry into the next larger unit: 47.999999995° is 47° and 59.9999997′, which
// three decimals would show as 60.000′, so 48°00.000′ is expected. In the same way 59.9999°
// becomes 60°00′ in whole minutes.
TEST(AngleNotation, WritesAnglesWithoutEverReachingSixty) {
    const struct {
        CoordinatesFormat format;
        // Longitude comes first in the point but second in the text. The hemisphere letter follows
        // the sign of the value before rounding: -0.00001 is written with S and W although its
        // digits are all zero, while -0.0 counts as north.
        BaseGeoPoint point;
        const char* text;
    } cases[] = {
        {DegMinSec, {-3.7038, 40.4168}, "N 40°25′00.5″ W 003°42′13.7″"},
        {DegDec, {-3.7038, 40.4168}, "40.41680 -3.70380"},
        {DegMinDec, {-3.7038, 40.4168}, "N 40°25.008′ W 003°42.228′"},
        {DegMin, {-3.7038, 40.4168}, "N 40°25′ W 3°42′"},
        {DegMinDec, {0, 47.999999995}, "N 48°00.000′ E 000°00.000′"},
        {DegMinSec, {179.999999, -33.999999}, "S 34°00′00.0″ E 180°00′00.0″"},
        {DegMin, {9.9999, 59.9999}, "N 60°00′ E 10°00′"},
        {DegMinSec, {-180, -0.0}, "N 00°00′00.0″ W 180°00′00.0″"},
        {DegMinSec, {-0.00001, -0.00001}, "S 00°00′00.0″ W 000°00′00.0″"},
    };
    for (const auto& c : cases) EXPECT_STREQ(formatAngles(c.format, c.point, " "_S)->utf8(), c.text);
}

TEST(AngleNotation, ReadsWhatItWrites) {
    const struct {
        CoordinatesFormat format;
        // Half of the last written digit, in degrees: DegMinSec writes tenths of a second, so it
        // may be off by 0.05 / 3600. The factor 1.001 below leaves room for values that lie right
        // on that limit.
        double precision;
    } cases[] = {{DegMinSec, 0.05 / 3600}, {DegDec, 0.000005}, {DegMinDec, 0.0005 / 60}, {DegMin, 0.5 / 60}};
    // The longitude -0.0021 is 0.126′, which DegMin rounds to zero minutes; the others keep a few
    // digits of it. With zero whole degrees, the side of Greenwich has to survive without a
    // nonzero degree number to carry it.
    for (const auto& c : cases)
        for (const BaseGeoPoint& point : {BaseGeoPoint{151.2093, -33.8688}, BaseGeoPoint{-0.0021, 51.4779}}) {
            const std::string_view text = formatAngles(c.format, point, "|"_S)->view();
            const std::size_t bar = text.find('|');
            const auto reading = parseAngles(c.format, text.substr(0, bar), text.substr(bar + 1));
            ASSERT_TRUE(reading.succeeded()) << text;
            EXPECT_NEAR(reading.position.latitude, point.latitude, c.precision * 1.001) << text;
            EXPECT_NEAR(reading.position.longitude, point.longitude, c.precision * 1.001) << text;
        }
}

TEST(AngleNotation, SaysWhatIsWrong) {
    const char* const north = "N 12°00′00″";
    const struct {
        CoordinatesFormat format;
        const char *latitude, *longitude;
        // 1 stands for the latitude and 2 for the longitude.
        int field;
        const char* reason;
    } cases[] = {
        {DegMinSec, "12°00′00″", "E 1°0′0″", 1, "hemisphere letter (1) must be N or S"},
        {DegMinSec, "N 12°34'56", "E 1°0′0″", 1, "latitude must be like `N 12°34′56″`"},
        {DegMinSec, north, "", 2, "longitude must be like `N 12°34′56″`"},
        {DegMinSec, "N 95°00′00″", "E 1°0′0″", 1, "hemisphere letter (N) must be N or S"},
        {DegMinSec, "X 12°00′00″", "E 1°0′0″", 1, "hemisphere letter (X) must be N or S"},
        {DegMinSec, " N 12°00′00″", "E 1°0′0″", 1, "latitude must be like `N 12°34′56″`"},
        {DegMinSec, north, "e 1°0′0″", 2, "hemisphere letter (e) must be W or E"},
        {DegMinDec, "N 12", "E 1°0", 1, "latitude must be like `N 12°34.567'`"},
        {DegDec, "x", "1", 1, "latitude must be a number between -90 and 90"},
        {DegDec, "1", "", 2, "longitude must be a number between -180 and 180"},
    };
    for (const auto& c : cases) {
        const auto reading = parseAngles(c.format, c.latitude, c.longitude);
        EXPECT_EQ(reading.fault.field, c.field) << c.latitude << " " << c.longitude;
        // The next line dereferences the reason, so a reading that wrongly succeeded must end the
        // test here instead of crashing the run.
        ASSERT_TRUE(reading.fault.reason);
        EXPECT_STREQ(reading.fault.reason->utf8(), c.reason);
    }
    // Letters after a decimal number are ignored, unlike further digits: "47 deg 27" is refused in
    // the next test.
    EXPECT_EQ(parseAngles(DegDec, "12.5abc", "-3").position.latitude, 12.5);
}

TEST(AngleNotation, TakesAlsoWhatTheFormatDoesntAskFor) {
    const struct {
        CoordinatesFormat format;
        const char *latitude, *longitude;
        // Minutes and seconds add up as 8 + 15/60 + 36/3600 = 8.26. A minus sign and S or W don't
        // cancel each other, so "S -47°30′" stays south, and the minus of "-0°30'" must reach the
        // minutes although the degrees are zero.
        BaseGeoPoint expected;
    } cases[] = {
        {DegDec, "33.45 S", "-70.5° W", {-70.5, -33.45}},
        {DegDec, "47°30′", "8°15'36\" east", {8.26, 47.5}},
        {DegDec, "-0°30'", "8:15:36 m", {8.26, -0.5}},
        {DegDec, "47º30’36” S", "8D15M36 W", {-8.26, -47.51}},
        {DegDec, "-33 30 36", "151 15.6 E", {151.26, -33.51}},
        {DegDec, "47°30´36", "8°15`36\"", {8.26, 47.51}},
        {DegMinDec, "N 47°22′54″", "W 8°15'36\"", {-8.26, 47.381666666667}},
        {DegMin, "S -47°30′", "E 8°15′", {8.25, -47.5}},
    };
    for (const auto& c : cases) {
        const auto reading = parseAngles(c.format, c.latitude, c.longitude);
        ASSERT_TRUE(reading.succeeded()) << c.latitude << " " << c.longitude;
        EXPECT_NEAR(reading.position.latitude, c.expected.latitude, 1e-9) << c.latitude;
        EXPECT_NEAR(reading.position.longitude, c.expected.longitude, 1e-9) << c.longitude;
    }
    EXPECT_EQ(parseAngles(DegDec, "8.5 E", "47.5 N").fault.field, 1) << "the angles are in the wrong fields";
    EXPECT_EQ(parseAngles(DegDec, "47.5", "8°75'").fault.field, 2);
    // Cutting such a text after its first number would pass unnoticed: "47.27.29" would become
    // 47.27, while 47°27′29″ is 47.458, some 21 km away. A fault makes the user decide.
    for (const char* unclear : {"47.27.29", "47,27,29", "47/27/29", "47 deg 27", "33D51M24S", "47.5 8.5"})
        EXPECT_EQ(parseAngles(DegDec, unclear, "8.5").fault.field, 1) << unclear;
    EXPECT_EQ(parseAngles(DegMin, "N 47°27.29.5", "E 8°30").fault.field, 1);
}

TEST(AngleNotation, TakesACommaForTheDecimalSign) {
    const BaseGeoPoint decimal = parseAngles(DegDec, "47,5", "-8,25").position;
    // 47.5 and -8.25 have exact binary forms, so plain equality holds; 47 + 30.6 / 60 = 47.51 has
    // none and needs a tolerance.
    EXPECT_EQ(decimal.latitude, 47.5);
    EXPECT_EQ(decimal.longitude, -8.25);
    EXPECT_NEAR(parseAngles(DegMinDec, "N 47°30,6′", "E 8°15,0′").position.latitude, 47.51, 1e-9);
}
