/*
 * Feeds short series of made-up values to the filters, monitors and accumulators of the sensors
 * and compares what they answer after each one. Time comes from a stepped clock or is passed along
 * with the value, so nothing waits and results can be stated exactly. Most series are tables whose
 * rows build on each other: the object keeps its state from row to row, so a row can't be moved or
 * removed without reconsidering those after it.
 */
#include <gtest/gtest.h>

#include "fixtures/LoggedMessages.h"
#include "fixtures/ScriptedFlight.h"
#include "sensors/filters/GlobalTimeRefreshFilters.h"
#include "sensors/filters/RefreshRateCounter.h"
#include "sensors/filters/ValueInterpolator.h"

constexpr double off = TrackPointsFilter::off;

TEST(SensorFilters, ARateIsAveragedAndSurvivesBadValuesAndAClockThatIsSetBack) {
    SteppedClock clock;
    LoggedMessages log;
    auto* climb = make<InstantaneousVariationFilter>(10);
    // The seconds pass before the value is added, and the rate is expected after it. A repeated
    // time, a NAN and a clock set back by an hour all leave the rate at 1.
    const struct {
        double seconds, altitude, rate;
    } samples[] = {
        {0, 100, 0}, {2, 120, 1}, {0, 500, 1}, {1, NAN, 1}, {1, 122, 1}, {-3600, 130, 1}, {1, 141, 2},
    };
    for (const auto& sample : samples) {
        clock.advance(sample.seconds);
        climb->add(sample.altitude);
        EXPECT_NEAR(climb->value(), sample.rate, 1e-6) << sample.altitude;
    }
    EXPECT_EQ(log.count("Inconsistent timestamp"), 2);

    // Told three times a second, measured once: a climb of 2.5 m/s, and then none
    climb = make<InstantaneousVariationFilter>(3);
    for (int third = 0; third < 60; ++third) {
        // The whole-number division repeats each altitude three times: thirds 3 to 5 all give
        // 1002.5. From third 45 on it stays at 1037.5.
        climb->add(1000 + 2.5 * (std::min(third, 45) / 3));
        const bool isSteady = third >= 36 && third <= 48;
        // Outside the steady part 2.5 is compared with itself, so nothing is checked while the
        // average builds up or dies away.
        EXPECT_NEAR(isSteady ? climb->value() : 2.5, 2.5, 0.03) << third;
        clock.advance(1.0 / 3);
    }
    EXPECT_EQ(climb->value(), 0);

    auto* counter = make<RefreshRateCounter>();
    // A first tick has no interval to measure; the second comes after half a second, which makes
    // two per second.
    EXPECT_EQ(counter->tick(), 0);
    clock.advance(0.5);
    EXPECT_EQ(counter->tick(), 2);
}

TEST(SensorFilters, ATrackPointPassesByAnyCriterionThatIsOn) {
    const struct {
        const char* name;
        TrackPointsFilter* filter;
        bool passes;
    } cases[] = {
        {"none", make<TrackPointsFilter>(off), false},
        {"exactly the time", make<TrackPointsFilter>(10), true},
        {"too soon", make<TrackPointsFilter>(11), false},
        {"turned", make<TrackPointsFilter>(off, 89), true},
        {"straight", make<TrackPointsFilter>(off, 91), false},
        {"far", make<TrackPointsFilter>(off, off, 1100), true},
        {"near", make<TrackPointsFilter>(off, off, 1120), false},
        {"by A", make<TrackPointsFilter>(off, off, off, 3), true},
        {"not by B", make<TrackPointsFilter>(off, off, off, off, 3), false},
    };
    for (const auto& c : cases) {
        // The first point passes whatever the criteria, even with all of them off.
        EXPECT_TRUE(c.filter->accept({0, 0}, 0, 0, 100));
        // This is 10 seconds later and 0.01° further west, about 1113 m, which lies between the
        // limits of 1100 and 1120. The change of -3 meets a limit of 3, so its sign doesn't
        // matter, while 2 misses it.
        EXPECT_EQ(c.filter->accept({-0.01, 0}, -3, 2, 110), c.passes) << c.name;
    }

    auto* refreshes = make<GlobalTimeRefreshFilters>();
    refreshes->setFilter("limited"_S, make<TrackPointsFilter>(5));
    EXPECT_TRUE(refreshes->shouldRefresh("limited"_S, 100) && refreshes->shouldRefresh("other"_S, 101));
    EXPECT_FALSE(refreshes->shouldRefresh("limited"_S, 104));
}

TEST(SensorFilters, AShownValueWalksToItsTargetWithinASecond) {
    // A change of 100 takes all 25 steps. For -2 these would be 0.08 each, less than the 0.3
    // given, so 6 larger ones do; 0.2 is covered at once.
    for (const auto& [change, expectedSteps] : {std::pair(100.0, 25), {-2.0, 6}, {0.2, 1}}) {
        ValueInterpolator<unitKind::Distance> altitude(25, 0.3);
        altitude.setTargetValue(500);
        EXPECT_EQ(altitude.current(), 500);
        altitude.setTargetValue(500 + change);
        altitude.setTargetValue(NAN);
        int steps = 0;
        while (altitude.step()) ++steps;
        EXPECT_EQ(steps, expectedSteps);
        EXPECT_EQ(altitude.current(), 500 + change);
    }
    ValueInterpolator<unitKind::Angle> course(25, 0);
    course.setTargetValue(350);
    course.setTargetValue(10);
    // The course must turn the short way, 20 degrees through north, and never pass through the
    // values between 10 and 350.
    while (course.step())
        EXPECT_TRUE((course.current() > 350 && course.current() < 360) ||
                    (course.current() >= 0 && course.current() <= 10));
}

TEST(VehicleMonitors, MovementEndsOnlyWhenThereIsNoProgress) {
    SteppedClock clock;
    auto* monitor = make<MovementMonitor>(50, 90, nullptr, nullptr);
    const struct {
        double seconds, metres;
        int event;
    } steps[] = {
        {0, 0, 0}, {10, 40, 0}, {10, 60, 1}, {80, 120, 0}, {80, 130, 0}, {5, 200, 0}, {91, 210, -1}, {500, 210, 0},
    };
    // Movement begins 60 m from the start, beyond the 50. Later pauses of 80 seconds stay below
    // the 90, the step to 200 m counts as progress again, and only 10 m in the next 91 seconds end
    // it. The end is told once.
    for (const auto& step : steps) {
        clock.advance(step.seconds);
        EXPECT_EQ(monitor->update({0, step.metres / metresPerDegree}), step.event) << step.metres;
    }
}

TEST(VehicleMonitors, AValueBetweenItsThresholdsChangesNothing) {
    // The second monitor has its thresholds negated and gets 100 - value, so it must report the
    // same events for falling values: 85 is 15 below 100 and starts it.
    auto *speed = make<ValueMonitor>(15, 12, nullptr, nullptr),
         *mirrored = make<ValueMonitor>(-15, -12, nullptr, nullptr, 100);
    for (const auto& [value, event] :
         {std::pair(14.0, 0), {15, 1}, {13, 0}, {NAN, 0}, {16, 0}, {12, 0}, {11, -1}, {14, 0}}) {
        EXPECT_EQ(speed->check(value), event) << value;
        EXPECT_EQ(mirrored->check(100 - value), event) << value;
    }
}

TEST(VehicleMonitors, ATrackAddsUpThePointsThatItsFilterPasses) {
    auto* track = make<TrackTimeDistanceAccumulator>(make<TrackPointsFilter>(30));
    track->add({0, 1}, 100);
    track->add({5, 5}, 110);
    // The point at 110 came only 10 seconds after the first and was dropped, so its detour adds
    // nothing. What counts is one degree of latitude in 40 seconds.
    track->add({0, 2}, 140);
    EXPECT_NEAR(track->distance(), metresPerDegree, 1);
    EXPECT_EQ(track->time(), 40);
}
