/*
 * Checks the texts that named formats make of values in metres, metres per second, degrees and
 * seconds. The unit settings decide the conversion, so the fixture sets them before each test and
 * lets a test switch them halfway.
 */
#include "core/values/BaseFormatters.h"

#include <gtest/gtest.h>

#include <cmath>

#include "core/settings/ConfigurationManager.h"
#include "core/values/UnitText.h"

namespace {

void expectTexts(std::initializer_list<std::tuple<BaseString*, double, uint8_t, const char*>> cases) {
    for (const auto& [format, value, kind, text] : cases)
        EXPECT_STREQ(formatDoubleWithUnits(format, value, kind)->utf8(), text) << format->view() << " of " << value;
}

class Formatters : public testing::Test {
protected:
    void SetUp() override { choose(0, 0); }
    // The settings manager is shared by the whole process, so a test's choice would otherwise
    // reach later tests.
    void TearDown() override { choose(0, 0); }

    void choose(int units, int heightUnit) {
        settings_->setValue("units"_S, units);
        settings_->setValue(setting::heightUnit, heightUnit);
        BaseFormatters::sharedInstance();
    }

private:
    ConfigurationManager* const settings_ = ConfigurationManager::sharedInstance();
};

}  // namespace

TEST_F(Formatters, FollowTheUserUnits) {
    // A nautical mile is 1852 m, 1000 m / 0.3048 rounds to 3281 ft, and 100 m/s * 3600 / 1852 is
    // 194.4 knots.
    expectTexts({{"kDistance"_S, 1852, unitKind::Distance, "1.0 NM"},
                 {"kAltitude"_S, 1000, unitKind::Distance, "3281 ft"},
                 {"kSpeed"_S, 100, unitKind::Speed, "194.4 kts"}});
    // Now kilometres and metres: 1.852 is shown as 1.9.
    choose(2, 1);
    expectTexts({{"kDistanceNoUnit"_S, 1852, unitKind::Distance, "1.9"},
                 {"kAltitudeNoUnit"_S, 1000, unitKind::Distance, "1000"},
                 {"kSpeed"_S, 100, unitKind::Speed, "360.0 km/h"}});
    choose(1, 0);
    expectTexts({{"kDistanceShort"_S, 1609.344, unitKind::Distance, "1 SM"},
                 {"kDistance"_S, std::nan(""), unitKind::Distance, "-"}});
}

TEST_F(Formatters, ShowCoursesAndTimes) {
    // Rounding comes before wrapping: 359.6 becomes 360 and is shown as 000. 93784 seconds are one
    // day, 2 hours, 3 minutes and 4 seconds, hence "02:03 +1". The ETA formats show hours and
    // minutes, kETE minutes and seconds, and values that aren't finite become dashes.
    expectTexts({{"kCourse"_S, 359.6, unitKind::Angle, "000°"},
                 {"kCourse"_S, -90, unitKind::Angle, "270°"},
                 {"kCourseNoUnit"_S, 5, unitKind::Angle, "005"},
                 {"kCourse"_S, std::nan(""), unitKind::Angle, "-"},
                 {"kCourse"_S, INFINITY, unitKind::Angle, "-"},
                 {"kETA"_S, 3725, unitKind::Time, "01:02"},
                 {"kETA"_S, 0, unitKind::Time, "-:-"},
                 {"kETAWithDays"_S, 93784, unitKind::Time, "02:03 +1"},
                 {"kETAWithDays"_S, 3725, unitKind::Time, "01:02"},
                 {"kETAWithDays"_S, std::nan(""), unitKind::Time, "-:-"},
                 {"kETAWithDays"_S, INFINITY, unitKind::Time, "-:-"},
                 {"kETE"_S, 125, unitKind::Time, "02:05"},
                 {"kDecimalHours"_S, 5400, unitKind::Time, "1.50h"},
                 {"kDecimalHours"_S, -1, unitKind::Time, "-"},
                 {"kDecimalHours"_S, INFINITY, unitKind::Time, "-"}});
}
