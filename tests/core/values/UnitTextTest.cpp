#include "core/values/UnitText.h"

#include <gtest/gtest.h>

#include <cmath>

#include "core/text/Format.h"

TEST(UnitText, ShowsValuesInTheNamedUnit) {
    const struct {
        BaseString* format;
        double value;
        uint8_t kind;
        const char* text;
    } cases[] = {
        {"%.1f [NM]"_S, 22236, unitKind::Distance, "12.0 NM"},
        {"%.0f[?ft]"_S, 22236, unitKind::Distance, "72953"},
        {"%.1f [m]"_S, 22236, unitKind::Distance, "22236.0 m"},
        {nullptr, 22236, unitKind::Distance, "22236 m"},
        {nullptr, std::nan(""), unitKind::Distance, "-"},
        {nullptr, INFINITY, unitKind::Distance, "inf m"},
        {"%.1f [G]"_S, 9.80665, unitKind::Acceleration, "9.8 m/s²"},
        {"100%% %.0f []"_S, 3, unitKind::Time, "100% 3 s"},
        {"%.1f [NM] and much too long a format"_S, 1852, unitKind::Distance, "1852 m"},
        {"notRegistered"_S, 1852, unitKind::Distance, "1852 m"},
        {"%s%n [m]"_S, 1, unitKind::Distance, "%s%n [m]"},
        {"%.0f %s"_S, 7, unitKind::Distance, "7 %s"},
        {"%n"_S, 1, unitKind::Distance, "%n"},
        {"FL%d"_S, 100, unitKind::Distance, "FL%d"},
        {"%.0f [ft]"_S, -0.1, unitKind::Distance, "0 ft"},
        {"%5.1f [NM]"_S, -1, unitKind::Distance, "  0.0 NM"},
        {"%.1f [NM]"_S, -1852, unitKind::Distance, "-1.0 NM"},
    };
    for (const auto& c : cases) EXPECT_STREQ(formatDoubleWithUnits(c.format, c.value, c.kind)->utf8(), c.text);
}

TEST(UnitText, FollowsRegisteredFormatsAndAliases) {
    registerUnitAlias("TEST_UNIT", unitForName("km"));
    registerFormat("testFormat"_S, unitKind::Distance, "%.1f [TEST_UNIT]|-"_S);
    registerFormat("testFunction"_S, unitKind::Time, nullptr, [](double value) { return formatted("<%g>", value); });
    const auto shown = [](BaseString* format, uint8_t kind) {
        return formatDoubleWithUnits(format, 1852, kind)->view();
    };
    EXPECT_EQ(shown("testFormat"_S, unitKind::Distance), "1.9 km");
    registerUnitAlias("TEST_UNIT", unitForName("NM"));
    EXPECT_EQ(shown("testFormat"_S, unitKind::Distance), "1.0 NM");
    EXPECT_EQ(shown("testFormat"_S, unitKind::Speed), "1852 m/s") << "made for another kind";
    EXPECT_EQ(shown("testFunction"_S, unitKind::Time), "<1852>");

    BaseString* text = nullptr;
    EXPECT_EQ(registeredFormatForKey("testFormat"_S, &text), unitKind::Distance);
    EXPECT_STREQ(text->utf8(), "%.1f [TEST_UNIT]|-");
    EXPECT_EQ(registeredFormatForKey("missing"_S), unitKind::Scalar);
}

TEST(UnitText, ReadsNumbersWithUnits) {
    const struct {
        const char* text;
        const char* description;
    } cases[] = {
        {"3 NM", "5556 m"},    {"250_kts", "128.611111111111 m/s"},
        {"42", "42"},          {"0x1F", "31"},
        {"017", "15"},         {"1.5", "1.5"},
        {"3 furlong", "NULL"}, {"", "NULL"},
        {"NM", "NULL"},
    };
    for (const auto& c : cases)
        EXPECT_STREQ(BaseObject::toString(numberFromString(c.text))->utf8(), c.description) << c.text;
}

TEST(UnitText, UnitsOfAKindAgreeWithEachOther) {
    for (uint8_t kind = unitKind::Scalar; kind <= unitKind::Other; ++kind)
        for (const Unit& unit : unitsOfKind(kind)) EXPECT_NEAR(unit.toBase * unit.fromBase, 1, 1e-14) << unit.symbol;
}
