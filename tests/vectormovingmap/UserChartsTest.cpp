/*
 * Installs charts painted by the tests into a maps folder and checks, by the colour at given
 * coordinates, how they lie on the globe. The first test covers orientation, mask, distance, dark
 * mode and deselection; the second replaces an installed file and announces it by a notification.
 * A changed colour takes some frames to appear, so it is awaited with framesUntil before its
 * neighbours are compared directly.
 */
#include "fixtures/HostedMap.h"
#include "fixtures/MapsFolder.h"
#include "vectordata/sources/MapChoices.h"
#include "vectordataengine/styles/VectorEngineLuaStyle.h"

namespace {

class UserCharts : public HostedMap {
protected:
    /// 0xRRGGBB
    uint32_t colorOf(const BaseGeoPoint& place) {
        // geoToPixel and colorAt count y from opposite edges, hence the subtraction from the
        // height.
        const VEVector2 point = api()->geoToPixel(place);
        return colorAt({static_cast<int32_t>(point.x), height - static_cast<int32_t>(point.y)});
    }

    MapsFolder maps;
};

}  // namespace

TEST_F(UserCharts, LieOnTheGlobeNorthUpFromNearAndFarAndLeaveTheRestAsItWas) {
    settings.set("vector_sources_set"_S, 94);
    const auto withoutNorthEast = [](const BaseGeoPoint& at) {
        return at.longitude > 9 && at.latitude > 48 ? Chart::black : Chart::white;
    };
    maps.install({.name = "Alps",
                  .paint = Chart::quartersAround({8.25, 47.25}),
                  .area = {4, 44, 12, 50},
                  .lods = {16, 32},
                  .mask = withoutNorthEast});
    start();
    ASSERT_TRUE(framesUntil([] { return !MapsFolder::order().empty(); }));
    MapsFolder::awaitCoarseLevels();
    // The sample points move away from the centre with the camera, from 0.15 to 2 degrees, since a
    // fixed offset would shrink on the screen and end up on the border between two quarters.
    for (const auto& [distance, aside] : {std::pair{100e3, 0.15}, {900e3, 0.6}, {4000e3, 2.0}}) {
        SCOPED_TRACE(distance);
        camera()->setDistance(distance);
        settle();
        EXPECT_TRUE(framesUntil([&, aside = aside] { return colorOf({8.25 - aside, 47.25 + aside}) == 0xFF0000; }));
        picture().keepAs(formatted("user-chart-%.0f", distance)->utf8());
        EXPECT_EQ(colorOf({8.25 - aside, 47.25 - aside}), 0x0000FFu);
        EXPECT_EQ(colorOf({8.25 + aside, 47.25 - aside}), 0xFFFF00u);
    }

    settings.set(setting::darkMode, true);
    // Cyan is the inverse of the red that this north-western quarter has by day.
    EXPECT_TRUE(framesUntil([&] { return colorOf({6, 49}) == 0x00FFFF; }));
    settle();
    picture().keepAs("user-chart-night");
    // The mask leaves this place free of the chart, so its colour is that of the bare map at night
    // and tells when the chart has gone.
    const uint32_t masked = colorOf({10.5, 49});
    MapsFolder::choose({"Alps"}, {});
    EXPECT_TRUE(framesUntil([&] { return colorOf({6, 49}) == masked; }));
}

TEST_F(UserCharts, ShowTheirNewEditionFromFarAwayToo) {
    settings.set("vector_sources_set"_S, 94);
    const BaseGeoRect area{4, 44, 12, 50};
    BaseString* file = maps.install({.name = "Alps", .area = area});
    start();
    camera()->setDistance(4000e3);
    EXPECT_TRUE(framesUntil([&] { return colorOf({8, 47}) == 0xFF0000; }));

    BaseFile::deleteFile(file);
    // The quarters now meet at the north-western corner of the area, so all of the chart falls
    // into the south-eastern, yellow one.
    maps.install({.name = "Alps", .paint = Chart::quartersAround({4, 50}), .area = area, .pixels = 64});
    NotificationCenter::notify(notification::mapInstalled, Dict("path"_S, file));
    EXPECT_TRUE(framesUntil([&] { return colorOf({8, 47}) == 0xFFFF00; }));
}
