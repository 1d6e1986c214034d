/*
 * Checks that the monotonic clock advances and that local time is split into the right calendar
 * fields.
 */
#include "platform/clock.h"

#include <gtest/gtest.h>

#include <chrono>
#include <thread>

TEST(Clock, AdvancesWithTheTimeThatPasses) {
    const double start = platform::monotonicSeconds();
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    const double passed = platform::monotonicSeconds() - start;
    EXPECT_GE(passed, 0.019);
    EXPECT_LT(passed, 10);
}

TEST(Clock, LocalTimeIsWithinADayOfUniversalTime) {
    const std::tm fields = platform::localTime(951'782'400);  // 2000-02-29T00:00:00Z
    EXPECT_EQ(fields.tm_year, 100);
    // 29 February is day 59 counted from 0; zones west of Greenwich still have the 28th, a Monday.
    const int daysFromMidnight = fields.tm_yday - 59;
    EXPECT_TRUE(daysFromMidnight == 0 || daysFromMidnight == -1) << fields.tm_yday;
    EXPECT_EQ(fields.tm_wday, 2 + daysFromMidnight);
}
