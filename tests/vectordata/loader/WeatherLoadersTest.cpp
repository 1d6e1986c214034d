/*
 * Checks the loaders that draw weather stations and announced activities. A test reports or
 * announces something, waits until the shared source or database has it, then loads a tile and
 * compares the icons by the identifier that they carry. A call of updates() also starts the count
 * anew, so a second call tells whether a repeated notice changed anything.
 */
#include "fixtures/WeatherServices.h"
#include "geography/geodesy/GeoCalculus.h"
#include "vectordata/loader/AdvisoriesLoader.h"
#include "vectordata/loader/LoaderTest.h"
#include "vectordata/loader/WeatherStationLoader.h"
#include "vectorengine/data/VectorEngineLineData.h"
#include "vectorengine/data/VectorEnginePointData.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Pair;

class WeatherLoaders : public LoaderTest, protected SharedWeatherServices {
protected:
    /// The key of each icon's texture, by the identifier that a pick reports.
    static std::map<int64_t, std::string> iconsOf(BaseDictionary* results) {
        std::map<int64_t, std::string> icons;
        // Appended, not assigned, so that a second icon of the same identifier shows in an exact
        // comparison instead of replacing the first.
        for (auto* icon : elementsOf<VectorEnginePointData>(results)) icons[icon->objectId] += icon->iconKey->view();
        return icons;
    }
    static double distanceBetween(const VEVector3& vertex, const BaseGeoPoint& place) {
        double metres = 0;
        GeoCalculus::inverseGeodetic(toDouble(vertex).toGeoPoint(), place, &metres);
        return metres;
    }
    static BaseDictionary* payloadOf(VectorLoaderAbstract::Type type, uint64_t identifier, VDPayloadGetter* getter) {
        return getter->payloadForFeature(static_cast<uint8_t>(type), identifier);
    }
};

TEST_F(WeatherLoaders, StationsChangeWithTheirReports) {
    auto* loader = opened(make<WeatherStationLoader>(stationsPath));
    TileCubic* tile = tileAt(zurich, 5);
    // One level above 5 the loader has nothing to give, which is null and not an empty result.
    EXPECT_EQ(load(loader, tile->parent()), nullptr);
    const auto unknown = HasSubstr("weather_unknown");
    EXPECT_THAT(iconsOf(load(loader, tile)), ElementsAre(Pair(1, unknown), Pair(2, unknown), Pair(3, unknown)));

    // Fine weather, a visibility of 4000 m in mist, and a closed cloud layer at 400 ft, under
    // which the good visibility no longer helps.
    report("LSZH", "CAVOK");
    report("LSMD", "4000 BR");
    report("LSME", "9999 OVC004");
    WeatherSource::shared()->setAreaOfInterest(zurich, 100'000);
    ASSERT_TRUE(eventually([] { return WeatherSource::shared()->getWeatherForStation("LSZH"_S); }));
    // The report reaches the shared source first and the loader hears of it separately; loading
    // between the two could still give the unknown icons.
    EXPECT_TRUE(runsUntil([&] { return updates() > 0; }));
    EXPECT_THAT(iconsOf(load(loader, tile)),
                ElementsAre(Pair(1, HasSubstr("weather_vmc")), Pair(2, HasSubstr("weather_marginal")),
                            Pair(3, HasSubstr("weather_imc"))));

    const auto icons = elementsOf<VectorEnginePointData>(load(loader, tileAt(emmen, 12)));
    ASSERT_EQ(icons.size(), 1u);
    EXPECT_LT(distanceBetween(icons[0]->position, emmen), 2);
}

TEST_F(WeatherLoaders, LesserStationsCanBeHidden) {
    auto* loader = opened(make<WeatherStationLoader>(stationsPath));
    // The first notice changes the limit, the second repeats it and must not make the tiles load
    // again.
    for (const int expectedUpdates : {1, 0}) {
        NotificationCenter::notify(notification::minimumStationWeightChanged, Dict("minWeight"_S, 3));
        EXPECT_EQ(updates(), expectedUpdates);
    }
    EXPECT_THAT(iconsOf(load(loader, tileAt(zurich, 5))), ElementsAre(Pair(1, testing::_)));
}

TEST_F(WeatherLoaders, WithoutItsDatabaseTheStationLoaderDoesNotOpen) {
    EXPECT_FALSE(make<WeatherStationLoader>(nullptr)->openSource());
    EXPECT_FALSE(make<WeatherStationLoader>(str(folder.path("none.sql")))->openSource());
}

TEST_F(WeatherLoaders, EachAnswersForItsOwnThingsAlone) {
    using enum VEDataKind;
    announce(1, zurich);
    ASSERT_TRUE(fetchActivities(PrivateNotamsDatabase::shared()));
    auto* stations = opened(make<WeatherStationLoader>(stationsPath));
    auto* advisories = opened(make<AdvisoriesLoader>());
    // A station and an activity both have the identifier 1, so the type has to decide who answers.
    EXPECT_NE(payloadOf(kWeatherStation, 1, stations), nullptr);
    EXPECT_EQ(payloadOf(kWeatherStation, 4, stations), nullptr);
    EXPECT_EQ(payloadOf(kAdvisory, 1, stations), nullptr);
    EXPECT_NE(payloadOf(kAdvisory, 1, advisories), nullptr);
    EXPECT_EQ(payloadOf(kAdvisory, 2, advisories), nullptr);
    EXPECT_EQ(payloadOf(kWeatherStation, 1, advisories), nullptr);
}

TEST_F(WeatherLoaders, ACircleIsInEveryTileThatItReachesAndItsSignInOne) {
    TileCubic* home = tileAt(zurich, 9);
    const auto placeAt = [=](double x) { return home->cartesianPointForLocalPoint({x, 0.5}).toGeoPoint(); };
    // The centre is 1 % of the tile's width, less than 250 m, from the edge, and the radius of 2
    // nautical miles, 3704 m, carries the circle well into the neighbour.
    const BaseGeoPoint centre = placeAt(0.99);
    TileCubic* neighbour = make<TileCubic>(9, home->face, home->x + 1, home->y);
    announce(1, centre, Dict("radius"_S, 2));
    auto* loader = opened(make<AdvisoriesLoader>());
    ASSERT_TRUE(loader->activate());
    ASSERT_TRUE(runsUntil([&] { return updates() > 0 && PrivateNotamsDatabase::shared()->getNotamById(1); }));
    loader->deactivate();

    EXPECT_EQ(load(loader, tileAt(centre, 4)), nullptr);
    // The neighbour has the line but not the sign, which belongs to the tile of the centre.
    EXPECT_THAT(keysOf(load(loader, neighbour)), ElementsAre("ch.orbelk.advisories.circles"));
    BaseDictionary* results = load(loader, home);
    EXPECT_THAT(iconsOf(results), ElementsAre(Pair(1, HasSubstr("activity_parachute"))));
    const auto circles = elementsOf<VectorEngineSimpleLineData>(results);
    ASSERT_EQ(circles.size(), 1u);
    EXPECT_GT(circles[0]->vertices().size(), 40u);
    for (const auto& vertex : circles[0]->vertices()) EXPECT_NEAR(distanceBetween(vertex.position, centre), 3704, 3);

    settings.set("advisoryOnMap_radius"_S, false);
    EXPECT_THAT(keysOf(load(loader, home)), ElementsAre("ch.orbelk.advisories.points"));
    // The announcement is still the same; whether it has run out is judged by the clock at
    // loading.
    clock.advance(2 * 3600);
    EXPECT_THAT(keysOf(load(loader, home)), IsEmpty());
}

TEST_F(WeatherLoaders, AnActivityBelowTheDisplayedAltitudeIsNotActive) {
    useStyles(R"(["Aero.AdvisoryActivity"] = {{filtmap = {active = true}, file = "on.png", borders = {width = 1}},
                                              {filtmap = {active = false}, file = "off.png"}})");
    constexpr BaseGeoPoint cornwall{-5, 50};
    // The two tops lie on either side of the limit: at a displayed altitude of 1500 the one at
    // 1195 is inactive, the one at 1196 still active.
    announce(1, cornwall, Dict("max_elevation"_S, 1195));
    announce(2, cornwall, Dict("max_elevation"_S, 1196, "radius"_S, 0));
    ASSERT_TRUE(fetchActivities(PrivateNotamsDatabase::shared()));
    auto* loader = opened(make<AdvisoriesLoader>());
    EXPECT_THAT(iconsOf(load(loader, tileAt(cornwall, 8))), ElementsAre(Pair(1, "on.png"), Pair(2, "on.png")));

    for (const int expectedUpdates : {1, 0}) {
        NotificationCenter::notify(notification::displayAltitudeChanged, Dict("displayAltitude"_S, 1500));
        EXPECT_EQ(updates(), expectedUpdates);
    }
    EXPECT_THAT(iconsOf(load(loader, tileAt(cornwall, 8))), ElementsAre(Pair(1, "off.png"), Pair(2, "on.png")));
}

}  // namespace
