#pragma once

#include "core/text/BaseString.h"

/// A moment in UTC. Belongs to one thread while it is changed.
class BaseDate final : public Object<"BaseDate"> {
public:
    /// Seconds since 1970 by the clock that the whole library follows. It may be set or simulated: for measuring and
    /// waiting there is `platform::monotonicSeconds`.
    static double currentTime();

    /// How dates are written.
    enum Format { ISO8601 = 0, RFC1123 = 1, ShortLocal = 3, LongLocal = 4, DayOnly = 5 };

    /// Now.
    BaseDate() : BaseDate(currentTime()) {}
    /// With `isRealTime`, the seconds are converted to the time of the simulated clock, if there is one.
    explicit BaseDate(double seconds, bool isRealTime = false);
    /// From the text of `ISO8601` or `RFC1123`; 1970 for any other.
    explicit BaseDate(BaseString* text);

    static BaseDate* date() { return make<BaseDate>(); }
    static BaseDate* dateWithTimeIntervalSinceNow(double seconds) { return make<BaseDate>(currentTime() + seconds); }
    static BaseDate* dateByAddingSeconds(BaseDate* date, double seconds);
    static BaseDate* distantFuture() { return make<BaseDate>(64092211200.0); }  ///< begins the year 4001
    static BaseDate* distantPast() { return make<BaseDate>(-11644473600.0); }   ///< begins the year 1601
    /// The first full hour after now plus the interval; if that is within the first minute of an hour, that hour
    /// itself.
    static BaseDate* nextFullHourAfterInterval(double seconds);

    /// NaN for a text that is no date. An offset such as "+02:00" counts; without one it is UTC.
    static double secondsFromString(BaseString* text);

    double seconds() const { return seconds_; }  ///< since 1970
    int getYear() const { return fields().year; }
    int getMonth() const { return fields().month; }
    int getDay() const { return fields().day; }
    int getHour() const { return fields().hour; }
    int getMinute() const { return fields().minute; }

    /// Days and times beyond their range move on into the next month or day.
    void setDateTime(int year, int month, int day, int hour, int minute, int second);
    /// Negative fields stay as they are. False, with nothing changed, for a date that doesn't exist.
    bool setMonthDayHourMinute(int month, int day, int hour, int minute);
    /// As above; the fraction counts in 1/65536 s.
    bool setComponents(int year, int month, int day, int hour, int minute, int second, int fraction);

    /// Whether both are on one day, for somebody whose clock is that far ahead of UTC.
    bool isSameDay(BaseDate* other, int offsetMinutes = 0) const;
    /// In one of the `Format`s; null for any other, and for local dates that the system can't write.
    BaseString* stringWithFormat(int format) const;
    BaseString* localeDateString(bool longForm) const;

    bool isEqualTyped(BaseObject* other) override;
    int compare(BaseObject* other) override;
    BaseString* description(uint32_t flags) override;

private:
    /// The moment by calendar and clock.
    struct Fields {
        int year, month, day, hour, minute, second, fraction;
        bool operator==(const Fields&) const = default;
    };
    static Fields fieldsOf(double seconds);
    static double secondsOf(const Fields& fields);
    /// NaN for a date that doesn't exist.
    static double existingSecondsOf(const Fields& fields);

    Fields fields() const { return fieldsOf(seconds_); }

    double seconds_;
};
