/*
 * Checks the declination by position and date, and that the answer is NaN where there is none to
 * give. That covers places without a usable compass direction, positions that are invalid and a
 * manager without coefficients.
 */
#include "geography/magnetism/MagneticDeclinationManager.h"

#include <gtest/gtest.h>

#include "fixtures/SteppedClock.h"
#include "fixtures/TemporaryFolder.h"

TEST(MagneticDeclinationManager, KnowsTheDeclinationWhereANeedleHasADirection) {
    auto* const manager = MagneticDeclinationManager::sharedManager();
    auto* const start2020 = make<BaseDate>("2020-01-01T00:00:00Z"_S);
    EXPECT_NEAR(manager->declinationAt({240, -80}, start2020), 69.36, 0.01);
    EXPECT_NEAR(manager->declinationAt({120, 0}, make<BaseDate>("2022-07-02T00:00:00Z"_S)), -0.06, 0.01);
    EXPECT_FALSE(std::isnan(manager->declinationAt({6, 46}, make<BaseDate>("2031-01-01T00:00:00Z"_S))));
    EXPECT_EQ(manager->declinationAt({6, 46}), manager->declinationAt({6, 46}, BaseDate::date()));

    // This close to the pole there is still an answer, while 89.9995 in the list below is too
    // close.
    EXPECT_FALSE(std::isnan(manager->declinationAt({0, 89.998}, start2020)));
    // At a magnetic pole the field points straight down, and what is left of it horizontally gives
    // a needle no direction.
    const BaseGeoPoint magneticNorthPole{164.04, 86.50};
    for (const BaseGeoPoint& position :
         {BaseGeoPoint{0, 89.9995}, BaseGeoPoint{0, -90}, BaseGeoPoint{0, 91},
          BaseGeoPoint{std::numeric_limits<double>::infinity(), 0}, BaseGeoPoint{}, magneticNorthPole})
        EXPECT_TRUE(std::isnan(manager->declinationAt(position, start2020))) << position.latitude;
}

TEST(MagneticDeclinationManager, IsNotFooledByAClockThatHasNotBeenSet) {
    // The clock has to be replaced before the call without a date, which reads the current time.
    // At 0 the answer is expected to be that for the start of 2020.
    const SteppedClock clock(0);
    auto* const manager = MagneticDeclinationManager::sharedManager();
    EXPECT_NEAR(manager->declinationAt({8, 47}),
                manager->declinationAt({8, 47}, make<BaseDate>("2020-01-01T00:00:00Z"_S)), 0.01);
}

TEST(MagneticDeclinationManager, KnowsNothingWithoutCoefficients) {
    const TemporaryFolder folder;
    // A manager of its own leaves the shared one untouched. NaN tells missing data from a
    // declination of 0, which is a valid answer.
    EXPECT_TRUE(std::isnan(makeRetained<MagneticDeclinationManager>(str(folder.path("none")))->declinationAt({6, 46})));
}
