/*
 * Checks a calendar date, fills in the broken-down time by hand and lets the C library format it
 * in a locale made for dates alone.
 */
#include "platform/locale_dates.h"

#include <locale.h>
#include <time.h>

#include <chrono>

namespace platform {

std::string localeDate(int year, int month, int day, bool longForm) {
    using namespace std::chrono;
    const year_month_day date{std::chrono::year(year), std::chrono::month(static_cast<unsigned>(month)),
                              std::chrono::day(static_cast<unsigned>(day))};
    if (!date.ok()) return {};

    std::tm fields{};
    fields.tm_year = year - 1900;
    fields.tm_mon = month - 1;
    fields.tm_mday = day;
    // The long form's %A reads the weekday from here: 29 February 2024 gives 4, a Thursday.
    fields.tm_wday = static_cast<int>(weekday(sys_days(date)).c_encoding());

    // Made at the first call and kept for good; "C" steps in when the first choice can't be made.
    static const locale_t usersLocale = [] {
        const locale_t chosen = newlocale(LC_TIME_MASK, "", nullptr);
        return chosen ? chosen : newlocale(LC_TIME_MASK, "C", nullptr);
    }();
    char text[255];
    const size_t length = strftime_l(text, sizeof text, longForm ? "%A, %e %B %Y" : "%x", &fields, usersLocale);
    return {text, length};
}

}  // namespace platform
