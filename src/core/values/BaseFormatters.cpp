/*
 * Registers the named formats for distances, altitudes, speeds, courses and times, and keeps their
 * units in step with the settings. The patterns name an alias such as DISTANCE instead of a unit,
 * so after a change `chooseUnits` only has to point the alias at another unit. Courses and times
 * go through functions instead, which give dashes for values that can't be shown.
 */
#include "core/values/BaseFormatters.h"

#include <cmath>

#include "core/objects/SharedInstanceHolder.h"
#include "core/settings/ConfigurationManager.h"
#include "core/text/Format.h"
#include "core/values/UnitText.h"

namespace {

/// What the names "DISTANCE", "SPEED" and "ALTITUDE" in formats stand for.
void chooseUnits(BaseString* setting) {
    const int32_t choice = ConfigurationManager::sharedInstance()->getIntValue(setting);
    // Any choice other than 1 and 2 falls back to NM and kts; a key that is neither of the two
    // settings changes nothing.
    if (setting->isEqual("units"_S)) {
        registerUnitAlias("DISTANCE", unitForName(choice == 1 ? "SM" : choice == 2 ? "km" : "NM"));
        registerUnitAlias("SPEED", unitForName(choice == 1 ? "MPH" : choice == 2 ? "km/h" : "kts"));
    } else if (setting->isEqual(setting::heightUnit)) {
        registerUnitAlias("ALTITUDE", unitForName(choice == 1 ? "m" : "ft"));
    }
}

/// Whole degrees from 0 to 359.
double wholeCourse(double degrees) {
    // The half is added before wrapping, so that 359.7 becomes 360.2, then 0.2 and at last 0
    // instead of 360. Flooring the quotient brings negative courses into the range too: -1 gives
    // 359.
    const double rounded = degrees + 0.5;
    return std::floor(rounded - 360 * std::floor(rounded / 360));
}

BaseString* course(double degrees) {
    return std::isfinite(degrees) ? formatted("%03.0f°", wholeCourse(degrees)) : "-"_S;
}

BaseString* courseWithoutUnit(double degrees) {
    return std::isfinite(degrees) ? formatted("%03.0f", wholeCourse(degrees)) : "-"_S;
}

/// False also for the endless time that a flight takes without speed.
bool isDuration(double seconds) { return seconds > 0 && seconds < 1e12; }

/// A time in two parts, of which the second counts in `unit` seconds and the first in sixty of them.
BaseString* clockTime(double seconds, int unit) {
    if (!isDuration(seconds)) return "-:-"_S;
    // 3725 seconds make "01:02" with a unit of 60, but "62:05" with a unit of 1.
    const auto count = static_cast<uint64_t>(seconds / unit);
    return formatted("%02u:%02u", count / 60, count % 60);
}

BaseString* timeWithDays(double seconds) {
    constexpr double day = 86400;
    // For anything that is no duration the days are 0, which leaves the dashes to `clockTime`.
    // 93784 seconds are one day and 7384 seconds, so 123 minutes are left: "02:03 +1".
    const auto days = isDuration(seconds) ? static_cast<uint64_t>(seconds / day) : 0;
    if (days == 0) return clockTime(seconds, 60);
    const auto minutes = static_cast<uint64_t>(std::fmod(seconds, day) / 60);
    return formatted("%02u:%02u +%u", minutes / 60, minutes % 60, days);
}

BaseString* decimalHours(double seconds) { return isDuration(seconds) ? formatted("%.2fh", seconds / 3600) : "-"_S; }

}  // namespace

// Without the leading `::` the name would find this method itself, not the template.
BaseFormatters* BaseFormatters::sharedInstance() { return ::sharedInstance<BaseFormatters>(); }

BaseFormatters::BaseFormatters() {
    for (BaseString* setting : {"units"_S, setting::heightUnit}) {
        ConfigurationManager::sharedInstance()->addObserver(this, setting);
        chooseUnits(setting);
    }
    registerFormat("kDistance"_S, unitKind::Distance, "%.1f [DISTANCE]|-"_S);
    registerFormat("kDistanceNoUnit"_S, unitKind::Distance, "%.1f[?DISTANCE]|-"_S);
    registerFormat("kDistanceShort"_S, unitKind::Distance, "%.0f [DISTANCE]|-"_S);
    registerFormat("kAltitude"_S, unitKind::Distance, "%.0f [ALTITUDE]|-"_S);
    registerFormat("kAltitudeNoUnit"_S, unitKind::Distance, "%.0f[?ALTITUDE]|-"_S);
    registerFormat("kSpeed"_S, unitKind::Speed, "%.1f [SPEED]|-"_S);
    registerFormat("kCourse"_S, unitKind::Angle, nullptr, course);
    registerFormat("kCourseNoUnit"_S, unitKind::Angle, nullptr, courseWithoutUnit);
    registerFormat("kETA"_S, unitKind::Time, nullptr, [](double seconds) { return clockTime(seconds, 60); });
    registerFormat("kETAWithDays"_S, unitKind::Time, nullptr, timeWithDays);
    registerFormat("kETE"_S, unitKind::Time, nullptr, [](double seconds) { return clockTime(seconds, 1); });
    registerFormat("kDecimalHours"_S, unitKind::Time, nullptr, decimalHours);
}

void BaseFormatters::configurationChanged(BaseString* key, BaseObject*, int) { chooseUnits(key); }
