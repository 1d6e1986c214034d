/*
 * Runs the hosted map against local weather services and checks that a station and an advisory are
 * drawn and answer a tap. startAbove() sets the resources folder, the map sources and the camera's
 * place before it starts the map. The tests wait until the data shows or is stored, and then tap
 * through a PopUp listener, which collects the payloads of what was hit.
 */
#include <gtest/gtest.h>

#include "aeronautics/aeronauticSettings.h"
#include "fixtures/HostedMap.h"
#include "fixtures/WeatherServices.h"
#include "vectordataengine/database/VDPayloadGetter.h"
#include "vectorengine/scene/VERaycastResult.h"

namespace {

/// Asks for the payload of what is tapped, as a host's pop-up would.
class PopUp final : public Object<"PopUp">, public VMMInputListener {
public:
    bool tapAt(Position, Hits* hits) override {
        // Hits without a payload are passed over, and a later hit of the same type replaces the
        // earlier one.
        for (VERaycastResult* hit : *hits)
            if (BaseDictionary* payload = VDPayloadGetter::findPayload(static_cast<uint8_t>(hit->category),
                                                                       static_cast<uint64_t>(hit->identifier)))
                payloads->setObjectForKey(payload, payload->stringForKey("payloadType"_S));
        return true;
    }
    const Retained<BaseDictionary> payloads = makeRetained<BaseDictionary>();  ///< by their type
};

class WeatherOnTheMap : public HostedMap {
protected:
    // The path is process-wide but the folder belongs to this test's services, so the path must
    // not outlast them.
    ~WeatherOnTheMap() override { StoragePaths::setPathForKey(nullptr, "sp_path_key_resources_folder"_S); }

    void startAbove(const BaseGeoPoint& place) {
        StoragePaths::setPathForKey(str(services.folder.path()), "sp_path_key_resources_folder"_S);
        settings.set("vector_sources_set"_S, 0);
        settings.set("camera.positionLon"_S, place.longitude);
        settings.set("camera.positionLat"_S, place.latitude);
        settings.set("camera.distance"_S, 30'000);
        start();
    }
    int pixelsOfColor(uint32_t color) {
        const ScenePicture shown = picture();
        int count = 0;
        for (uint32_t y = 0; y < height; ++y)
            for (uint32_t x = 0; x < width; ++x) count += shown.at(x, y) == color;
        return count;
    }
    BaseDictionary* payloadAt(Pixel pixel, BaseString* type) {
        // A new listener for each click keeps the payloads of an earlier tap out of the result, so
        // that an absence can be checked too.
        auto* popUp = make<PopUp>();
        api()->addInputListener(popUp);
        click(pixel);
        return popUp->payloads->dictionaryForKey(type);
    }

    SharedWeatherServices services;
};

TEST_F(WeatherOnTheMap, AStationInViewGetsTheColourOfItsReportAndAnswersATap) {
    constexpr uint32_t amber = 0xE89400;
    // The report gives a visibility of 4000 m in mist, and this is the colour expected for it.
    services.report("LSME", "4000 BR");
    startAbove(services.emmen);
    ASSERT_TRUE(framesUntil([&] { return pixelsOfColor(amber) > 20; }));

    BaseDictionary* payload = payloadAt({middle.x + 15, middle.y - 13}, "weather_station"_S);
    EXPECT_EQ(payload->stringForKey("waypoint_id"_S, ""_S)->view(), "LSME");
    EXPECT_NE(payload->objectForKey<BaseImage>("icon"_S), nullptr);
}

TEST_F(WeatherOnTheMap, AnAdvisoryIsFetchedDrawnAndAnswersATap) {
    constexpr BaseGeoPoint openSea{-20, 45};
    services.announce(7, openSea, Dict("message"_S, "Jumps"));
    startAbove(openSea);
    // The advisory is awaited in the database and then given time to be drawn, since a tap before
    // that could find nothing.
    ASSERT_TRUE(framesUntil([] { return PrivateNotamsDatabase::shared()->getNotamById(1); }));
    settle();
    EXPECT_EQ(payloadAt(middle, "advisory_activities"_S)->stringForKey("raw_notam"_S, ""_S)->view(), "Jumps");

    // The second tap on the same spot shows that an advisory that is switched off cannot be hit
    // either.
    settings.set(setting::advisoriesOnMap, false);
    settle();
    EXPECT_EQ(payloadAt(middle, "advisory_activities"_S)->count(), 0u);
}

}  // namespace
