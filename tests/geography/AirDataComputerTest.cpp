#include "geography/AirDataComputer.h"

#include <gtest/gtest.h>

#include <cmath>

TEST(AirDataComputer, SteersIntoTheWind) {
    const double none = std::nan("");
    const struct {
        double airspeed, course, windSpeed, windDirection;
        double groundSpeed, heading, correction;
    } cases[] = {
        {100, 90, 20, 90, 80, 90, 0},   {100, 90, 20, none, 80, 90, 0},        {100, 90, 20, 270, 120, 90, 0},
        {100, 0, 50, 90, 86.6, 30, 30}, {100, 350, 50, 90, 95.72, 19.5, 29.5}, {100, 90, 50, 0, 86.6, 60, -30},
        {0, 123, 0, 45, 0, 123, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << "course " << c.course << ", wind " << c.windSpeed << " from "
                                        << c.windDirection);
        double groundSpeed, heading, correction;
        EXPECT_TRUE(AirDataComputer::gsAndHeadingFromTasAndWindVector(
            c.airspeed, c.course, c.windSpeed, c.windDirection, groundSpeed, heading, correction));
        EXPECT_NEAR(groundSpeed, c.groundSpeed, 0.1);
        EXPECT_NEAR(heading, c.heading, 0.1);
        EXPECT_NEAR(correction, c.correction, 0.1);
    }
}

TEST(AirDataComputer, RefusesALegThatTheWindForbids) {
    const struct {
        double airspeed, windSpeed, windDirection;
    } cases[] = {{100, 120, 90}, {100, 120, 0}, {0, 10, 90}, {0, 10, 0}};
    for (const auto& c : cases) {
        double groundSpeed = -1, heading = -1, correction = -1;
        EXPECT_FALSE(AirDataComputer::gsAndHeadingFromTasAndWindVector(c.airspeed, 0, c.windSpeed, c.windDirection,
                                                                       groundSpeed, heading, correction));
        EXPECT_EQ(groundSpeed, 0);
        EXPECT_EQ(heading, -1);
        EXPECT_EQ(correction, -1);
    }
}

TEST(AirDataComputer, FollowsTheStandardAtmosphere) {
    EXPECT_DOUBLE_EQ(AirDataComputer::isaTemperatureAtAltitude(0, 1000), 281.65);
    EXPECT_DOUBLE_EQ(AirDataComputer::isaTemperatureAtAltitude(-10, 0), 278.15);
    EXPECT_DOUBLE_EQ(AirDataComputer::tasFromIasAtAltitude(100, 288.15, 0), 100);
    EXPECT_NEAR(AirDataComputer::tasFromIasAtAltitude(100, 268.34, 3048), 116.4, 0.1);
    EXPECT_DOUBLE_EQ(AirDataComputer::altitudeFromPressure(0, 101325), 0);
    EXPECT_NEAR(AirDataComputer::altitudeFromPressure(500, 100000), 611.2, 0.1);
}
