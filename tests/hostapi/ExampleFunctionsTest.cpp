/*
 * Calls the example functions of a host on a running map, one after the other, and looks for their
 * effect in the camera, the route manager, the offline areas and the notices. What the map tells
 * its host goes through lambdas without captures, so they write to one string at namespace scope.
 * The second test starts no map: it feeds reports to the receiver and polls the vehicle's
 * altitude.
 */
#include "functions/functions.h"

#include <gmock/gmock.h>

#include <fstream>

#include "aeronautics/routes/Route.h"
#include "core/notifications/userMessages.h"
#include "fixtures/MapOfTheSampleWorld.h"
#include "fixtures/routes.h"
#include "sensors/SensorsModeManager.h"
#include "sensors/vehicle/Vehicle.h"
#include "vectordata/tileclient/VDCacheAreasSettings.h"

namespace {

using ExampleFunctions = MapOfTheSampleWorld;
using testing::HasSubstr;

std::string heard;

}  // namespace

// A host's second hour, in the order of its page.
TEST_F(ExampleFunctions, ShowAPlaceFlyARouteKeepAnAreaAndHearTheMap) {
    const RoutesFolder routes;
    WorldServer world(startTime);
    startWith(world);

    showPlace(47.46, 8.55, 20'000);
    EXPECT_TRUE(framesUntil([] { return !camera()->isAnimating() && camera()->animDistance() == 20'000; }));
    EXPECT_TRUE(camera()->animLocation().isEqual({8.55, 47.46}));

    const std::string path = (TemporaryFolder::home() / "example.gpx").string();
    EXPECT_EQ(flyRoute(path.c_str()), 0);
    // The stream is a temporary, so the file is complete and closed before the next call reads it.
    // The call above found no file and returned 0.
    std::ofstream(path) << R"(<gpx version="1.1"><rte><name>Home</name><rtept lat="47.46" lon="8.55"/>)"
                        << R"(<rtept lat="46.91" lon="7.5"/></rte></gpx>)";
    EXPECT_EQ(flyRoute(path.c_str()), 1);
    EXPECT_STREQ(RouteManager::sharedCurrentRoute()->getName()->utf8(), "Home");
    std::filesystem::remove(path);

    keepOffline("Lake", 47.3, 8.5, 5000);
    EXPECT_TRUE(framesUntil([] { return offlineStatus("Lake") == 1; }));
    VDCacheAreasSettings::shared()->removeNeighborhood("Lake"_S);

    // Registers twice, as for two maps in a row. The exact text expected below shows that each
    // notice is still heard once.
    for (int map = 0; map < 2; ++map)
        hearNotices([](const char* id, const char* text,
                       const char* detail) { heard += formatted("+%s %s %s", id, text, detail)->view(); },
                    [](const char* id) { heard += formatted("-%s", id)->view(); });
    postUserMessage("id"_S, "Full"_S, "The disk has no room"_S, 1);
    discardUserMessage("id"_S);
    EXPECT_TRUE(framesUntil([] { return heard == "+id Full The disk has no room-id"; })) << heard;

    hearTaps([](double latitude, double longitude, const char* things) {
        heard = std::to_string(latitude) + " " + std::to_string(longitude) + " " + things;
    });
    settle();
    click(middle);
    EXPECT_THAT(heard, HasSubstr("LSZH"));
}

TEST(ExampleReceiver, TakesItsFixBackWhenItFallsSilent) {
    setMainThread();
    receiveFix(47, 8, 1400, 50, 270);  // a receiver's thread may be the first
    startReceiver();
    const auto altitudeIs = [](auto condition) {
        return eventually([=] { return condition(Vehicle::shared()->getAltitude()); });
    };
    // In the last round the latitude is no number, and yet the altitude of 1700 has to arrive.
    for (const auto& [latitude, altitude] : {std::pair(47.0, 1500.0), {47, 1600}, {NAN, 1700}}) {
        receiveFix(latitude, 8, altitude, NAN, NAN);
        // This one has no altitude and must not wipe out the one just reported.
        receiveFix(latitude, 8, NAN, 50, 270);  // as the next sentence of a receiver
        EXPECT_TRUE(altitudeIs([expected = altitude](double now) { return now == expected; }));
        EXPECT_TRUE(altitudeIs([](double now) { return std::isnan(now); })) << "after three seconds of silence";
    }
    SensorsModeManager::sharedInstance()->setMode(SensorManagerMode::None);
    sharedInstanceHolder<SensorsModeManager>().releaseInstance();
}
