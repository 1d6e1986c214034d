#include "core/values/BaseDate.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <iterator>
#include <limits>

#include "core/objects/Description.h"
#include "core/remote/RemoteClass.h"
#include "core/text/Format.h"
#include "core/text/characters.h"
#include "core/values/PretendingTime.h"
#include "platform/locale_dates.h"

namespace {

constexpr double notADate = std::numeric_limits<double>::quiet_NaN();
constexpr int fractionsInSecond = 65536;
constexpr int furthestZone = 14;  ///< hours from UTC

constexpr std::string_view weekdayNames[] = {"Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"};
constexpr std::string_view monthNames[] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                           "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};

/// Whole seconds, within the years that the calendar knows.
int64_t wholeSeconds(double seconds) {
    constexpr double furthest = 9e11;
    return std::isnan(seconds) ? 0 : static_cast<int64_t>(std::floor(std::clamp(seconds, -furthest, furthest)));
}

std::chrono::sys_days dayOf(double seconds) {
    return std::chrono::floor<std::chrono::days>(std::chrono::sys_seconds(std::chrono::seconds(wholeSeconds(seconds))));
}

/// Whether the text goes on in such a format, which ends with "%n"; then it moves on behind that.
template <class... Values>
bool take(const char*& text, const char* format, Values*... values) {
    int end = 0;
    std::sscanf(text, format, values..., &end);
    text += end;
    return end > 0;
}

/// "13:30", "13:30:15", and with a fraction, which doesn't count.
bool takeClock(const char*& text, int& hour, int& minute, int& second) {
    if (!take(text, "%2d:%2d%n", &hour, &minute)) return false;
    if (*text != ':') return true;
    if (!take(text, ":%2d%n", &second)) return false;
    if (*text == '.' || *text == ',') text += 1 + std::strspn(text + 1, "0123456789");
    return true;
}

/// How far a clock is ahead of UTC, in seconds, by what stands behind its time: "+02:00", "-0330", " +01", " GMT", and
/// UTC where there is nothing. Some programs add the place, as in "+01:00[Europe/Paris]". NaN for anything else.
double offsetOfZone(const char* text) {
    const std::string_view name = characters::trimmed(std::string_view(text, std::strcspn(text, "[")));
    for (const char* utc : {"", "Z", "GMT", "UTC"})
        if (characters::areEqualIgnoringCase(name, utc)) return 0;

    const char* rest = name.data() + 1;
    int hours = 0, minutes = 0;
    const bool isOffset =
        (name[0] == '+' || name[0] == '-') && (take(rest, "%2d:%2d%n", &hours, &minutes) ||
                                               take(rest, "%2d%2d%n", &hours, &minutes) || take(rest, "%2d%n", &hours));
    if (!isOffset || rest != name.data() + name.size() || hours > furthestZone || minutes > 59) return notADate;
    return (name[0] == '-' ? -60 : 60) * (60.0 * hours + minutes);
}

std::string_view weekdayName(double seconds) { return weekdayNames[std::chrono::weekday(dayOf(seconds)).c_encoding()]; }

}  // namespace

// The clock

double BaseDate::currentTime() {
    const auto now = std::chrono::system_clock::now().time_since_epoch();
    const auto milliseconds = std::chrono::duration_cast<std::chrono::milliseconds>(now).count();
    return PretendingTime::at(static_cast<double>(milliseconds) * 0.001);
}

// Making dates

BaseDate::BaseDate(double seconds, bool isRealTime) : seconds_(isRealTime ? PretendingTime::at(seconds) : seconds) {}

BaseDate::BaseDate(BaseString* text) : seconds_(secondsFromString(text)) {
    if (std::isnan(seconds_)) seconds_ = 0;
}

BaseDate* BaseDate::dateByAddingSeconds(BaseDate* date, double seconds) {
    return date ? make<BaseDate>(date->seconds_ + seconds) : nullptr;
}

BaseDate* BaseDate::nextFullHourAfterInterval(double seconds) {
    constexpr double hour = 3600;
    const double time = currentTime() + seconds;
    const double begunHour = std::floor(time / hour) * hour;
    return make<BaseDate>(time - begunHour < 60 ? begunHour : begunHour + hour);
}

// The calendar

BaseDate::Fields BaseDate::fieldsOf(double seconds) {
    const std::chrono::sys_days day = dayOf(seconds);
    const std::chrono::year_month_day date(day);
    const int64_t whole = wholeSeconds(seconds);
    const auto time = static_cast<int>(whole - day.time_since_epoch() / std::chrono::seconds(1));
    const double fraction = std::isfinite(seconds) ? seconds - std::floor(seconds) : 0;
    return {static_cast<int>(date.year()),
            static_cast<int>(static_cast<unsigned>(date.month())),
            static_cast<int>(static_cast<unsigned>(date.day())),
            time / 3600,
            time / 60 % 60,
            time % 60,
            static_cast<int>(fraction * fractionsInSecond)};
}

double BaseDate::secondsOf(const Fields& fields) {
    const bool isMonth = fields.month >= 1 && fields.month <= 12;
    const auto month = static_cast<unsigned>(isMonth ? fields.month : 1);
    const std::chrono::sys_days firstOfMonth =
        std::chrono::year(fields.year) / std::chrono::month(month) / std::chrono::day(1);
    const int64_t days = firstOfMonth.time_since_epoch().count() + fields.day - 1;
    const int64_t whole = ((days * 24 + fields.hour) * 60 + fields.minute) * 60 + fields.second;
    return static_cast<double>(whole) + static_cast<double>(fields.fraction) / fractionsInSecond;
}

double BaseDate::existingSecondsOf(const Fields& fields) {
    const double seconds = secondsOf(fields);
    return fieldsOf(seconds) == fields ? seconds : notADate;
}

void BaseDate::setDateTime(int year, int month, int day, int hour, int minute, int second) {
    seconds_ = secondsOf({year, month, day, hour, minute, second, 0});
}

bool BaseDate::setMonthDayHourMinute(int month, int day, int hour, int minute) {
    return setComponents(-1, month, day, hour, minute, -1, -1);
}

bool BaseDate::setComponents(int year, int month, int day, int hour, int minute, int second, int fraction) {
    const auto either = [](int given, int kept) { return given < 0 ? kept : given; };
    const Fields known = fields();
    const double changed = existingSecondsOf(
        {either(year, known.year), either(month, known.month), either(day, known.day), either(hour, known.hour),
         either(minute, known.minute), either(second, known.second), either(fraction, known.fraction)});
    if (std::isnan(changed)) return false;
    seconds_ = changed;
    return true;
}

bool BaseDate::isSameDay(BaseDate* other, int offsetMinutes) const {
    const double offset = offsetMinutes * 60.0;
    return other && dayOf(seconds_ + offset) == dayOf(other->seconds_ + offset);
}

// Text

double BaseDate::secondsFromString(BaseString* text) {
    if (!text) return notADate;
    constexpr int firstYear = 1000;  // one of two digits may be of any century, and "12-03-31" has it elsewhere
    Fields date{};
    const char* rest = text->utf8();
    if (take(rest, "%4d-%2d-%2d%n", &date.year, &date.month, &date.day)) {
        const bool hasClock = *rest == 'T' || *rest == 't' || (*rest == ' ' && characters::isDigit(rest[1]));
        if (date.year < firstYear || (hasClock && !takeClock(++rest, date.hour, date.minute, date.second)))
            return notADate;
        return existingSecondsOf(date) - offsetOfZone(rest);
    }

    char weekday[4] = "", month[4] = "";
    if (!take(rest, "%3s, %2d %3s %4d %n", weekday, &date.day, month, &date.year) || date.year < firstYear ||
        !takeClock(rest, date.hour, date.minute, date.second))
        return notADate;
    const auto* monthName = std::find(std::begin(monthNames), std::end(monthNames), month);
    const bool isWeekday =
        std::find(std::begin(weekdayNames), std::end(weekdayNames), weekday) != std::end(weekdayNames);
    date.month = static_cast<int>(monthName - monthNames) + 1;
    return isWeekday ? existingSecondsOf(date) - offsetOfZone(rest) : notADate;
}

BaseString* BaseDate::stringWithFormat(int format) const {
    const Fields date = fields();
    switch (format) {
        case ISO8601:
            return formatted("%4d-%02d-%02dT%02d:%02d:%02dZ", date.year, date.month, date.day, date.hour, date.minute,
                             date.second);
        case RFC1123:
            return formatted("%s, %02d %s %04d %02d:%02d:%02d GMT", weekdayName(seconds_), date.day,
                             monthNames[date.month - 1], date.year, date.hour, date.minute, date.second);
        case ShortLocal:
        case LongLocal:
            return localeDateString(format == LongLocal);
        case DayOnly:
            return formatted("%4d-%02d-%02d", date.year, date.month, date.day);
        default:
            return nullptr;
    }
}

BaseString* BaseDate::localeDateString(bool longForm) const {
    const Fields date = fields();
    const std::string text = platform::localeDate(date.year, date.month, date.day, longForm);
    return text.empty() ? nullptr : str(text);
}

// As an object

bool BaseDate::isEqualTyped(BaseObject* other) { return seconds_ == static_cast<BaseDate*>(other)->seconds_; }

int BaseDate::compare(BaseObject* other) {
    auto* date = cast<BaseDate>(other);
    if (!date) return BaseObject::compare(other);
    return (seconds_ > date->seconds_) - (seconds_ < date->seconds_);
}

BaseString* BaseDate::description(uint32_t flags) {
    const uint32_t syntax = flags & describe::SyntaxMask;
    BaseString* body;
    switch (syntax) {
        case describe::Text:
        case describe::XMLElements:
            body = stringWithFormat(RFC1123);
            break;
        case describe::PropertyList:
            body = formatted("<date>%S</date>", stringWithFormat(ISO8601));
            break;
        case describe::Source:
            body = formatted("new(AUTORELEASE)BaseDate(%.15g_s)", seconds_);
            break;
        case describe::Bare:
            body = ""_S;
            break;
        default:
            body = formatted("%.15g", seconds_);
    }
    return describe::withHeader(this, body, flags);
}

static const RemoteClass<BaseDate> remote{
    {"BaseDate(double seconds)", [](double seconds) { return make<BaseDate>(seconds); }, describe::ByReference},
    {"int getYear()", &BaseDate::getYear},
};
