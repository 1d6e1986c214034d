/*
 * Checks dates as seconds since 1970 in UTC: writing and reading two text forms, zones, refusal of
 * bad text, setting components and comparing days. Reading returns NaN for bad text, while the
 * date's constructor turns it into 0. Tests that need a certain present replace the shared clock
 * and must release it again, or later tests would see the simulated time.
 */
#include "core/values/BaseDate.h"

#include <gtest/gtest.h>

#include <cmath>

#include "core/objects/Description.h"
#include "core/text/Format.h"
#include "core/values/PretendingTime.h"

namespace {

/// Stops the library's clock at a moment until the end of the test.
struct StoppedClock {
    // The last argument is the speed of the simulated clock, so 0 makes it stand still at the
    // given seconds.
    explicit StoppedClock(double seconds) { PretendingTime::shared().setInstance(make<PretendingTime>(0, seconds, 0)); }
    ~StoppedClock() { PretendingTime::shared().releaseInstance(); }
};

std::string written(double seconds, int format) {
    BaseAutoreleaseInstance pool;
    // The text is copied into a string of its own before the pool above ends.
    return std::string(make<BaseDate>(seconds)->stringWithFormat(format)->view());
}

}  // namespace

TEST(BaseDate, IsWrittenAndReadInBothForms) {
    BaseAutoreleaseInstance pool;
    // 2000 has a 29 February because it divides by 400, 2100 has none: 86400 seconds after 28
    // February 2100 is 1 March.
    const struct {
        double seconds;
        const char *iso, *rfc;
    } cases[] = {
        {0, "1970-01-01T00:00:00Z", "Thu, 01 Jan 1970 00:00:00 GMT"},
        {784887151, "1994-11-15T08:12:31Z", "Tue, 15 Nov 1994 08:12:31 GMT"},
        {951782400, "2000-02-29T00:00:00Z", "Tue, 29 Feb 2000 00:00:00 GMT"},
        {4107456000, "2100-02-28T00:00:00Z", "Sun, 28 Feb 2100 00:00:00 GMT"},
        {4107542400, "2100-03-01T00:00:00Z", "Mon, 01 Mar 2100 00:00:00 GMT"},
        {BaseDate::distantFuture()->seconds(), "4001-01-01T00:00:00Z", "Mon, 01 Jan 4001 00:00:00 GMT"},
        {BaseDate::distantPast()->seconds(), "1601-01-01T00:00:00Z", "Mon, 01 Jan 1601 00:00:00 GMT"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(written(c.seconds, BaseDate::ISO8601), c.iso);
        EXPECT_EQ(written(c.seconds, BaseDate::RFC1123), c.rfc);
        EXPECT_EQ(BaseDate::secondsFromString(str(c.iso)), c.seconds);
        EXPECT_EQ(BaseDate::secondsFromString(str(c.rfc)), c.seconds);
    }
    // Half a second before 1970 belongs to the day before; cutting toward zero would give
    // 1970-01-01.
    EXPECT_EQ(written(-0.5, BaseDate::DayOnly), "1969-12-31");
    EXPECT_EQ(make<BaseDate>(0.0)->stringWithFormat(2), nullptr);
    EXPECT_NE(make<BaseDate>(0.0)->localeDateString(true), nullptr);
}

TEST(BaseDate, HeedsTheZoneOfAText) {
    BaseAutoreleaseInstance pool;
    constexpr double time = 784887151;
    // All of these are 08:12:31 UTC: 04:42:31 at -0330 adds three and a half hours, and 22:12:31
    // at -1000 runs into the next day. Fractions are dropped, a missing zone means UTC, and a zone
    // name in brackets changes nothing.
    for (const char* text :
         {"1994-11-15T10:12:31+02:00", "1994-11-15T04:42:31.250-0330", "1994-11-15T09:12:31+01", "1994-11-15T08:12:31",
          "Tue, 15 Nov 1994 10:12:31 +0200", "Mon, 14 Nov 1994 22:12:31 -1000", "Tue, 15 Nov 1994 08:12:31",
          "1994-11-15 10:12:31+02:00", "1994-11-15t08:12:31z", "1994-11-15T08:12:31,5 UTC",
          "1994-11-15T09:12:31+01:00[Europe/Paris]"})
        EXPECT_EQ(BaseDate::secondsFromString(str(text)), time) << text;
}

TEST(BaseDate, ATextMayEndWithTheMinuteOrTheDay) {
    BaseAutoreleaseInstance pool;
    // Missing seconds count as 0, 31 less than in the test above; a missing time of day means
    // midnight, another 29520 seconds earlier.
    for (const char* text : {"1994-11-15T08:12Z", "1994-11-15T08:12", "1994-11-15 10:12+0200", "1994-11-15T08:12[UTC]",
                             "Tue, 15 Nov 1994 08:12 GMT"})
        EXPECT_EQ(BaseDate::secondsFromString(str(text)), 784887120) << text;
    for (const char* text : {"1994-11-15", " 1994-11-15\n", "1994-11-15Z", "1994-11-15+00:00"})
        EXPECT_EQ(BaseDate::secondsFromString(str(text)), 784857600) << text;
}

TEST(BaseDate, RefusesTextThatIsNoDate) {
    BaseAutoreleaseInstance pool;
    for (const char* text : {"", "tue, 15 nov 1994 08:12:31 GMT", "2001-02-29T00:00:00Z", "2001-13-01T00:00:00Z",
                             "2001-01-01T24:00:00Z", "Tue, 15 Foo 1994 08:12:31 GMT", "2001-01-01T", "2001-01-01T08",
                             "2001-01-01T08:", "2001-01-01T08:00:", "2001-01-01T08:00:00 PST", "2001-01-01T08:00+530",
                             "2001-01-01T08:00:00+15:00", "2001-01-01T08:00+", "2001-01-01 (Monday)", "2001-01",
                             "01.02.2001 08:00", "01-02-03", "Tue, 15 Nov 94 08:12:31 GMT"}) {
        // NaN equals nothing, itself included, so it needs isnan.
        EXPECT_TRUE(std::isnan(BaseDate::secondsFromString(str(text)))) << text;
        // Here 0 can't be told from a real 1 January 1970, so code that must notice bad text has
        // to use secondsFromString.
        EXPECT_EQ(make<BaseDate>(str(text))->seconds(), 0) << text;
    }
}

TEST(BaseDate, SetsOnlyDatesThatExist) {
    BaseAutoreleaseInstance pool;
    auto* date = make<BaseDate>("2023-04-30T10:20:30Z"_S);
    // A component of -1 keeps its present value, so this asks for 31 April; the refusal leaves the
    // date as it was.
    EXPECT_FALSE(date->setComponents(-1, -1, 31, -1, -1, -1, -1));
    EXPECT_EQ(date->stringWithFormat(BaseDate::ISO8601)->view(), "2023-04-30T10:20:30Z");
    EXPECT_TRUE(date->setMonthDayHourMinute(5, 31, -1, 0));
    EXPECT_EQ(date->stringWithFormat(BaseDate::ISO8601)->view(), "2023-05-31T10:00:30Z");
    // The last component counts 65536ths of a second, so 32768 is half a second.
    EXPECT_TRUE(date->setComponents(2024, 2, 29, 0, 0, 0, 32768));
    EXPECT_EQ(date->seconds(), 1709164800.5);
    // Unlike setComponents, this carries excess over: 30 February 2023 becomes 2 March, and hour
    // 25 becomes 1 o'clock on 3 March.
    date->setDateTime(2023, 2, 30, 25, 0, 0);
    EXPECT_EQ(date->stringWithFormat(BaseDate::ISO8601)->view(), "2023-03-03T01:00:00Z");
}

TEST(BaseDate, SameDayDependsOnTheClockOfTheReader) {
    BaseAutoreleaseInstance pool;
    auto* evening = make<BaseDate>("2023-04-30T23:30:00Z"_S);
    auto* morning = make<BaseDate>("2023-05-01T01:00:00Z"_S);
    EXPECT_FALSE(evening->isSameDay(morning));
    // The offset is in minutes and moves both dates: 60 puts them at 00:30 and 02:00 on 1 May,
    // -120 at 21:30 and 23:00 on 30 April.
    EXPECT_TRUE(evening->isSameDay(morning, 60));
    EXPECT_TRUE(evening->isSameDay(morning, -120));
}

TEST(BaseDate, FollowsASimulatedClock) {
    BaseAutoreleaseInstance pool;
    EXPECT_GT(BaseDate::currentTime(), 1.7e9);
    // Half a minute past ten still yields ten o'clock, so the result can lie slightly before now.
    for (const auto& [now, hour] : {std::pair("10:15:30", 11), {"10:00:30", 10}, {"09:59:59", 10}}) {
        const StoppedClock clock(BaseDate::secondsFromString(formatted("2023-05-01T%sZ", now)));
        EXPECT_EQ(BaseDate::nextFullHourAfterInterval(0)->getHour(), hour) << now;
        EXPECT_EQ(BaseDate::nextFullHourAfterInterval(0)->getMinute(), 0) << now;
    }
    // Real second 1000 stands for 5000 and time runs twice as fast, so 1010 becomes 5000 + 10 * 2
    // = 5020 when the constructor is asked to convert.
    PretendingTime::shared().setInstance(make<PretendingTime>(1000, 5000, 2));
    EXPECT_EQ(make<BaseDate>(1010, true)->seconds(), 5020);
    EXPECT_EQ(make<BaseDate>(1010, false)->seconds(), 1010);
    PretendingTime::shared().releaseInstance();
}

TEST(BaseDate, DescribesItself) {
    BaseAutoreleaseInstance pool;
    auto* date = make<BaseDate>(0.5);
    EXPECT_EQ(date->description(describe::Source)->view(), "new(AUTORELEASE)BaseDate(0.5_s)");
    EXPECT_EQ(date->description(describe::JSON)->view(), "0.5");
    EXPECT_EQ(date->description(describe::PropertyList)->view(), "<date>1970-01-01T00:00:00Z</date>");
    EXPECT_TRUE(date->isEqual(make<BaseDate>(0.5)));
    EXPECT_EQ(date->compare(BaseDate::distantPast()), 1);
}
