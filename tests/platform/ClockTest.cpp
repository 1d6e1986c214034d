#include "platform/clock.h"

#include <gtest/gtest.h>

#include <chrono>
#include <thread>

TEST(Clock, AdvancesWithTheTimeThatPasses) {
    const double start = platform::monotonicSeconds();
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    EXPECT_GE(platform::monotonicSeconds() - start, 0.02);
}
