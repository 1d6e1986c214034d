/*
 * Breaks six paths on two sample servers, waits until each has been requested, then lifts the
 * faults and checks that the map completes, that it differs clearly from the outage's picture, and
 * that a fresh start comes to show the same.
 */
#include <gtest/gtest.h>

#include "fixtures/MapOfTheSampleWorld.h"

using ServerOutage = MapOfTheSampleWorld;

// The pauses before the next tries are the real ones, of up to half a minute.
TEST_F(ServerOutage, EndsWithTheWholeMapThoughTheViewStandsStill) {
    WorldServer world(startTime);
    world.recordRequests();
    const struct {
        SampleServer& server;
        const char* path;
        Fault fault;
    } outages[] = {
        {world, "/tiles/layers/7", Fault::WebPage},       {world, "/tiles/get_tiles/0", Fault::NotFound},
        {world, "/tiles/data/5", Fault::WrongBytes},      {world, "/notams/", Fault::Unavailable},
        {weather.server, "/weather/", Fault::BrokenLink}, {weather.server, "/WS/", Fault::Unavailable},
    };
    for (const auto& [server, path, fault] : outages) server.setFault(path, fault);
    startWith(world);
    // A path that was never asked for would leave its fault untested, and the picture below would
    // prove nothing about it.
    for (const auto& outage : outages)
        ASSERT_TRUE(framesUntil([&] { return !outage.server.requests(outage.path).empty(); })) << outage.path;
    settle();
    const ScenePicture duringOutage = picture();

    for (const auto& [server, path, fault] : outages) server.setFault(path, Fault::None);
    weather.clock.advance(121);  // the advisories go by the library's clock
    const ScenePicture recovered = completePicture(world);
    recovered.keepAs("recovered");
    // More than a twentieth of the pixels must differ, so a few changed labels are not enough.
    EXPECT_GT(differingPixels(recovered, duringOutage), width * height / 20);

    pictureOfAFreshStart();
    EXPECT_TRUE(comesToShow(recovered));
}
