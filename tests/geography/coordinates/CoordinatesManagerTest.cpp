/*
 * Tests the object that holds a chosen format and uses it to write positions and to read them from
 * separate fields or from one text. The tests go through each format in a place where it is valid,
 * try the edges of the areas and the faults, and then the surroundings: map notifications that
 * change tile levels, the setting that steers the shared manager, and calls arriving as JSON.
 * Managers are made anew for most of this, but the settings and the shared manager outlive a test.
 */
#include "geography/coordinates/CoordinatesManager.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "core/notifications/NotificationCenter.h"
#include "core/remote/BaseRPC.h"
#include "core/settings/ConfigurationManager.h"
#include "fixtures/expectFault.h"

using enum CoordinatesFormat;
using testing::HasSubstr;

namespace {

// Passes on a missing text as nullptr, so a test can compare the result directly to learn whether
// the format covers the position.
const char* write(CoordinatesFormat format, const BaseGeoPoint& position) {
    return BaseString::getCString(make<CoordinatesManager>(format)->formatPosition(position, " "_S));
}

// Takes texts and numbers mixed, as in parse(UKGrid, 531000, "180000"), because fields from peers
// may hold either.
template <class... V>
PositionReading parse(CoordinatesFormat format, const V&... values) {
    return make<CoordinatesManager>(format)->parsePosition(Array(values...));
}

}  // namespace

TEST(CoordinatesManager, EveryFormatReadsWhatItWrites) {
    const BaseGeoPoint london{-0.114, 51.504}, dublin{-6.26, 53.35}, wellington{174.777, -41.289}, bern{7.439, 46.951},
        stockholm{18.063, 59.334}, southPole{12, -88};
    // Some formats cover just one country or the polar caps. A new format of that kind needs its
    // own case: with the default it would be tried in London, get no text and fail the assertion
    // on it.
    const auto placeIn = [&](CoordinatesFormat format) {
        switch (format) {
            case UPS:
                return southPole;
            case IrishGrid:
            case IrishGridZone:
                return dublin;
            case NZGD1949:
            case NZGD2000:
                return wellington;
            case CH1903:
                return bern;
            case RT90:
            case Sweref99TM:
                return stockholm;
            default:
                return london;
        }
    };
    // Counts on the enum running from 0 without gaps and on NoFormat following the usable formats;
    // one added before NoFormat is then tested without further work.
    for (int32_t i = 0; i < int32_t(NoFormat); ++i) {
        const auto format = static_cast<CoordinatesFormat>(i);
        auto* const manager = make<CoordinatesManager>(format);
        const BaseGeoPoint place = placeIn(format);
        BaseString* const text = manager->formatPosition(place, "|"_S);
        ASSERT_TRUE(text) << i;
        // The bar stands between the fields and not inside them, so splitting at it gives back the
        // fields parsePosition expects, such as a zone and two numbers.
        const PositionReading reading = manager->parsePosition(text->componentsSeparatedByString("|"_S));
        ASSERT_TRUE(reading.succeeded()) << text->view() << ": " << reading.fault.reason->view();
        // DegMin writes whole minutes and may be off by half a minute, 0.0083°, which is more than
        // the 0.002 that suffices for the rest.
        const double tolerance = format == DegMin ? 0.01 : 0.002;
        EXPECT_NEAR(reading.position.latitude, place.latitude, tolerance) << text->view();
        EXPECT_NEAR(reading.position.longitude, place.longitude, tolerance) << text->view();
    }
}

TEST(CoordinatesManager, WritesNothingOutsideAFormatsArea) {
    EXPECT_EQ(write(UTM, {0, 85}), nullptr);
    EXPECT_EQ(write(UPS, {0, 83}), nullptr);
    // The lower limit itself belongs to the area: 83.5 is written and 83 is not, just as the Irish
    // grid takes 51.3 but not 51.29.
    EXPECT_NE(write(UPS, {0, 83.5}), nullptr);
    EXPECT_NE(write(IrishGrid, {-8, 51.3}), nullptr);
    EXPECT_EQ(write(IrishGrid, {-8, 51.29}), nullptr);
    EXPECT_NE(write(NZGD2000, {174.777, -41.289}), nullptr);
    EXPECT_EQ(write(NZGD2000, {178, -44}), nullptr);
    EXPECT_EQ(write(NoFormat, {0, 0}), nullptr);
    EXPECT_EQ(write(DegDec, {}), nullptr);
    // The manager brings longitudes into the range from -180 up to but not including 180, so 180
    // and 540 are both written as -180.
    EXPECT_STREQ(write(DegDec, {180, 1}), "1.00000 -180.00000");
    EXPECT_STREQ(write(DegDec, {540, 1}), "1.00000 -180.00000");
}

TEST(CoordinatesManager, SaysWhatIsWrongWithTheFields) {
    expectFault(parse(UTM, "N31", "448252"), 1, "coordinates must have 3 components, 2 provided");
    expectFault(parse(NoFormat), 1, "latitude must be a number between -90 and 90");
    expectFault(parse(DegDec, "95", "0"), 1, "latitude must be a number between -90 and 90");
    expectFault(parse(DegDec, "12.5", "-200"), 2, "longitude must be a number between -180 and 180");
    // "kg" is no unit of length, so the fields are not taken as metres and get the message for
    // degrees. With "km" the number is multiplied by 1000, and an underscore may stand before the
    // unit.
    expectFault(parse(UKGrid, "531 kg", "180 km"), 1, "latitude must be a number between -90 and 90");
    EXPECT_TRUE(parse(UKGrid, "531 km", "180_km").position.isEqual(parse(UKGrid, 531000, "180000").position));
    EXPECT_TRUE(parse(UKGridZone, "tq", 31000, 80000).succeeded());
}

TEST(CoordinatesManager, FollowsTheMapsLevel) {
    auto* const manager = make<CoordinatesManager>(DegMinSec);
    // The manager has to exist before the notification is sent, since it learns the level from
    // nothing else here. Level 10 also sets tarsivex, three levels higher.
    NotificationCenter::notify(notification::cubicMapLevelChanged, Dict("LOD"_S, 10));
    EXPECT_EQ(manager->tileLevels().cubic, 10);
    EXPECT_EQ(manager->tileLevels().tarsivex, 13);
    NotificationCenter::notify(notification::flatMapLevelChanged, Dict("system"_S, 0, "zoom"_S, 4));
    // A level for system 3 must leave both orbelk at 4 and cubic at 10.
    NotificationCenter::notify(notification::flatMapLevelChanged, Dict("system"_S, 3, "zoom"_S, 9));
    EXPECT_EQ(manager->tileLevels().orbelk, 4);
    EXPECT_EQ(manager->tileLevels().cubic, 10);
}

TEST(CoordinatesManager, OffersTheTileGridsOnceOneIsChosen) {
    auto* const manager = make<CoordinatesManager>(UTM);
    EXPECT_EQ(manager->formats()->count(), 20u);
    manager->setFormat(CubicGrid);
    manager->setFormat(UTM);
    // Choosing a tile grid once adds two entries, and they stay after the return to UTM. Index 19
    // lies within the old length of 20, so the grids are not simply appended at the end.
    EXPECT_EQ(manager->formats()->count(), 22u);
    EXPECT_STREQ(cast<BaseDictionary>(manager->formats()->objectAtIndex(19))->stringForKey("label"_S)->utf8(),
                 "Orbelk  grid");
}

TEST(CoordinatesManager, SharedOneFollowsTheSetting) {
    auto* const settings = ConfigurationManager::sharedInstance();
    auto* const manager = CoordinatesManager::sharedManager();
    const struct {
        // Values outside the enum must become NoFormat. 270 is 256 + 14, so cutting it to eight
        // bits before the range check would turn it into 14, which is UKGrid.
        int64_t setting;
        CoordinatesFormat format;
    } cases[] = {{14, UKGrid}, {22, NoFormat}, {270, NoFormat}, {-1, NoFormat}, {0, DegMinSec}};
    for (const auto& c : cases) {
        settings->setValue("coordinateMode"_S, c.setting);
        EXPECT_EQ(manager->format(), c.format);
    }
    // The shared settings would otherwise carry the last value into tests that run later.
    settings->removeValue("coordinateMode"_S);
}

TEST(CoordinatesManager, AnswersPeers) {
    // The answer is the text by which the following calls address the new object, until the
    // release at the end.
    BaseString* const manager = BaseRPC::callRPC(""_S, "new CoordinatesManager"_S, "[1]"_S);
    const auto call = [&](const char* method, const char* arguments) {
        return BaseRPC::callRPC(manager, str(method), str(arguments))->utf8();
    };
    EXPECT_STREQ(call("formatPosition", R"([{"longitude": 3.25, "latitude": 40.5}])"), R"(["40.50000","3.25000"])");
    EXPECT_STREQ(call("formatPosition", "[{}]"), "null");
    EXPECT_STREQ(call("matchPosition", R"(["N40°30' E3°15'"])"), R"({"latitude":40.5,"longitude":3.25})");
    EXPECT_STREQ(call("matchPosition", R"(["nowhere"])"), "null");
    // The reply has more members than the one checked, so the test looks for a part of it and not
    // for the whole text.
    EXPECT_THAT(call("parsePosition", R"([["40.5", 3.25]])"), HasSubstr("\"longitude\":3.25"));
    EXPECT_THAT(call("parsePosition", R"([["95", 0]])"), HasSubstr("\"error_code\":1"));
    call("release", "");
}
