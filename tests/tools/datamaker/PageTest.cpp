/*
 * Checks how a page measures boxes around geographic positions, in screen units and across the
 * date line.
 */
#include "datamaker/Page.h"

#include <gtest/gtest.h>

TEST(Page, CrowdingIsTheWeightedAreaThatBoxesShareOnTheScreen) {
    for (const BaseGeoPoint symbol : {BaseGeoPoint{8, 47}, {179.99, -17}, {-179.99, 70}}) {
        Page page(4);
        page.add(symbol, {0, 0, 40, 10}, 2);
        const auto crowdingAt = [&](double right, double up) {
            BaseGeoPoint position = page.beside(symbol, right, up);
            // Beside 179.99 the position may pass 180; this brings it back into range.
            position.longitude = std::remainder(position.longitude, 360);
            return page.crowding(position, Box::around(5, 5));
        };
        // The box spans 15 to 25 and 0 to 10: 100 shared, times weight 2. At 42, 0 it shares 3 *
        // 5, giving 30.
        EXPECT_NEAR(crowdingAt(20, 5), 200, 1) << symbol.longitude;
        EXPECT_NEAR(crowdingAt(42, 0), 30, 1) << symbol.longitude;
        EXPECT_NEAR(crowdingAt(-3, 5), 40, 1) << symbol.longitude;
        EXPECT_EQ(crowdingAt(-6, 5), 0) << symbol.longitude;
        EXPECT_EQ(crowdingAt(20, 16), 0) << symbol.longitude;
    }
}

TEST(Page, ANameThatIsClearFromAfarMayTouchALabelFromNearer) {
    Page page(4);
    page.add({8, 47}, {0, 0, 40, 10});
    page.add({8, 47}, {60, 0, 80, 10}, 1, true);
    const BaseGeoPoint position = page.beside({8, 47}, 30, 5);
    const Box name{5, -5, 15, 5};
    EXPECT_FALSE(page.touchesLabel(position, name, 1));
    // At twice the scale the offset 30 becomes 60, so the name spans 65 to 75, inside the label's
    // 60 to 80.
    EXPECT_TRUE(page.touchesLabel(position, name, 2));
    EXPECT_FALSE(page.touchesLabel(position, Box::around(5, 4), 1)) << "a symbol is no label";
}
