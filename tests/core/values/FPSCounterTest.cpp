#include "core/values/FPSCounter.h"

#include <gtest/gtest.h>

#include "core/values/performanceClock.h"

TEST(FPSCounter, AveragesOverTheLast25Frames) {
    FPSCounter counter;
    counter.tick(100);
    EXPECT_EQ(counter.framesPerSecond, 0);
    counter.tick(100.5);
    EXPECT_DOUBLE_EQ(counter.framesPerSecond, 25 / (0.5 + 24 * 0.1));
    EXPECT_DOUBLE_EQ(counter.longestFrame, 0.5);
    for (int i = 1; i <= 25; ++i) counter.tick(100.5 + i / 60.0);
    EXPECT_NEAR(counter.framesPerSecond, 60, 1e-6);
    EXPECT_NEAR(counter.longestFrame, 1 / 60.0, 1e-9);
}

TEST(PerformanceClock, AFrameKeepsItsTime) {
    initPerformanceClock();
    frameClockTick();
    const double first = frameTime();
    EXPECT_EQ(frameTime(), first);
    EXPECT_GE(elapsedMilliseconds(), first * 1000);
    frameClockTick();
    EXPECT_DOUBLE_EQ(frameDelta(), frameTime() - first);
}
