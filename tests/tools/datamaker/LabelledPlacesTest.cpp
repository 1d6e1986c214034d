/*
 * Checks that the number of a cell, given by its south-west corner such as -74, 40, stands at the
 * middle unless a name is there.
 */
#include "datamaker/LabelledPlaces.h"

#include <gtest/gtest.h>

#include <cmath>

TEST(LabelledPlaces, ANumberLeavesTheMiddleOfItsCellOnlyToMakeRoom) {
    LabelledPlaces places;
    places.add({-73.6, 40.5}, 1);  // its name covers the middle
    const BaseGeoPoint moved = places.freestSpot(-74, 40), unmoved = places.freestSpot(-73, 40);
    EXPECT_GT(std::abs(moved.latitude - 40.5), 0.1);
    EXPECT_LT(std::abs(moved.latitude - 40.5), 0.35);
    EXPECT_DOUBLE_EQ(unmoved.longitude, -72.5);
    EXPECT_DOUBLE_EQ(unmoved.latitude, 40.5);
}
