/*
 * Runs a WeatherSource against a sample server and a folder on disk, and checks what it asks for,
 * what it keeps and what it reports. Tests set the reports that the server gives, start a source,
 * and then either load stations directly or set an area of interest and let the source fetch. The
 * server's record of requests shows order and batches, and its faults stand for bad links. Calling
 * start again on the same folder plays a restart of the program, so files carry over while memory
 * does not. Time passes only by advancing the clock, and refreshTimerFired is called by hand where
 * a test needs a tick.
 */
#include <gmock/gmock.h>

#include "core/formats/BaseMD5.h"
#include "core/io/BaseFile.h"
#include "core/values/BaseMutableBuffer.h"
#include "fixtures/LoggedMessages.h"
#include "fixtures/WeatherServices.h"
#include "weather/stations/WeatherSource.h"

namespace {

using enum WeatherObject::FlightCategory;
using testing::ElementsAre;
using testing::IsEmpty;

class StationWeather : public testing::Test, protected WeatherServices {
protected:
    // Longitude comes first. Basle is about 78 km from Zurich and Vienna about 600, so a radius of
    // 100 km around Zurich takes in the first two only.
    static constexpr BaseGeoPoint zurich{8.55, 47.46}, basle{7.53, 47.59}, vienna{16.57, 48.11};

    // Ends the thread while the source and the services of the base class still exist; they are
    // destroyed only after this body has run.
    ~StationWeather() override { stop(); }

    /// Also in place of a running source.
    void start(const std::vector<Station>& stations = {{"LFSB", basle}, {"LSZH", zurich}, {"LOWW", vienna}}) {
        // The old source stops before the new one opens the same folder, which is not emptied: the
        // new one finds the files that the old one left.
        stop();
        source = makeRetained<WeatherSource>(str(folder.path()), make<WeatherStationsLoader>(writeStations(stations)));
    }
    /// "S0", "S1" and so on, northwards, each with a report.
    void startWithRowOf(int count) {
        std::vector<Station> stations;
        for (int i = 0; i < count; ++i) {
            // A thousandth of a degree is about 111 m, so even 600 stations span only some 67 km
            // and lie within the 100 km that the tests ask for. Seen from latitude 47, the number
            // is also the order by distance.
            stations.push_back({"S" + std::to_string(i), {8, 47 + i * 0.001}});
            report(stations.back().identifier, "CAVOK");
        }
        start(stations);
    }
    void stop() {
        // The source stays set after this, so a stop followed by a start calls stopThread twice on
        // the same object, which it has to bear.
        if (source) source->stopThread();
    }
    bool learns(const std::string& station) {
        // Waits for a record of any age or content; it doesn't show that a newer report has
        // arrived.
        return eventually([&] { return source->getWeatherForStation(str(station)) != nullptr; });
    }
    std::vector<std::string> due() {
        std::vector<std::string> stations;
        // Keeps the order of the source, which is part of what the tests compare.
        for (auto* station : ItemsOf<BaseString>(source->stationsNeedingUpdate()))
            stations.emplace_back(station->view());
        return stations;
    }
    /// The list of each request.
    std::vector<std::string> asked() const {
        std::vector<std::string> lists;
        // A request counts as soon as the server has it, even if a fault keeps the answer back.
        // The list is what follows the equals sign, with the stations joined by hyphens.
        for (const auto& request : server.requests("/weather"))
            lists.push_back(request.path.substr(request.path.find('=') + 1));
        return lists;
    }
    void write(const char* name, const std::string& text) {
        BaseFile::writeStringToFile(str(folder.path(name)), str(text));
    }
    std::string read(const char* name) { return std::string(BaseFile::contentsAtPath(str(folder.path(name)))->view()); }

    Retained<WeatherSource> source;
};

TEST_F(StationWeather, TheStationsOfTheAreaAndTheWatchedOnesAreFetchedWhenTheyAreDue) {
    // LSZH is both watched and in the area below, to show that it is asked for only once.
    write("WeatherStations.json", R"(["EGLL", "LSZH"])");
    for (const char* station : {"EGLL", "LSZH", "LOWW"}) report(station, "CAVOK");
    start();
    // Without an area of interest the result is null, not an empty list.
    EXPECT_EQ(source->stationsNeedingUpdate(), nullptr);

    // Has to listen before the area is set, or the change could be announced unheard.
    const auto updates = makeRetained<Heard>(notification::weatherReportsChanged);
    source->setAreaOfInterest(zurich, 100'000);
    ASSERT_TRUE(learns("LSZH"));
    EXPECT_TRUE(runsUntil([&] { return updates->all->count() > 0; }));
    // The watched stations come first, in the order of their file, then those that the area adds.
    // LOWW is too far away.
    EXPECT_THAT(asked(), ElementsAre("EGLL-LSZH-LFSB"));
    EXPECT_EQ(source->getFlightCategoryForStation("EGLL"_S), vmc);
    EXPECT_EQ(source->getFlightCategoryForStation("LFSB"_S), unknown);

    EXPECT_THAT(due(), IsEmpty());
    // A station without an observation is due again after 300 seconds, the others only after 1800;
    // the next step brings the sum to 1801.
    clock.advance(301);
    EXPECT_THAT(due(), ElementsAre("LFSB")) << "the service didn't know it";
    clock.advance(1500);
    EXPECT_THAT(due(), ElementsAre("EGLL", "LSZH", "LFSB"));

    report("LSZH", "0400 FG");
    // The timer fires on each try, since a tick may only start a request whose answer arrives
    // later.
    EXPECT_TRUE(eventually([&] {
        source->refreshTimerFired();
        return source->getFlightCategoryForStation("LSZH"_S) == imc;
    }));
    source->setAreaOfInterest(vienna, 100'000);
    EXPECT_TRUE(learns("LOWW"));
}

TEST_F(StationWeather, ManyStationsGoInBatchesAndASlowServerIsAskedForEachOnce) {
    startWithRowOf(300);
    // Holds the first request open, so that the ticks below fall into the time when its answer is
    // still awaited.
    server.setFault("/weather/", SampleServer::Fault::Silence);
    source->setAreaOfInterest({8, 47}, 100'000);
    ASSERT_TRUE(eventually([&] { return asked().size() == 1; }));
    for (int tick = 0; tick < 3; ++tick) source->refreshTimerFired();
    server.setFault("/weather/", SampleServer::Fault::None);

    ASSERT_TRUE(learns("S299"));
    // 300 stations make one batch of 256 and one of 44. A third request would mean that a tick had
    // asked again for stations already under way.
    ASSERT_EQ(asked().size(), 2u);
    EXPECT_THAT(asked()[0], testing::AllOf(testing::StartsWith("S0-S1-"), testing::EndsWith("-S255")));
    EXPECT_THAT(asked()[1], testing::AllOf(testing::StartsWith("S256-"), testing::EndsWith("-S299")));
}

TEST_F(StationWeather, AWeakLinkThatBreaksOffBringsTheNearestFirst) {
    startWithRowOf(600);
    server.setFault("/weather/", SampleServer::Fault::Unavailable);
    source->setAreaOfInterest({8, 47}, 100'000);
    // 600 stations make batches of 256, 256 and 88. All three are sent although the server refuses
    // each of them.
    ASSERT_TRUE(eventually([&] { return asked().size() == 3; }));
    EXPECT_THAT(asked()[1], testing::StartsWith("S256-")) << "what the service refuses holds up no other station";

    server.setFault("/weather/", SampleServer::Fault::BrokenLink);
    source->refreshTimerFired();
    // A broken link ends the round after its first batch, so there are four requests and not six.
    ASSERT_TRUE(eventually([&] { return asked().size() == 4; }));
    server.setFault("/weather/", SampleServer::Fault::None);
    ASSERT_TRUE(eventually([&] {
        source->refreshTimerFired();
        return source->getWeatherForStation("S0"_S) != nullptr;
    }));
    // After the break the batch is half as large, 128 instead of 256, and begins again with the
    // nearest station.
    EXPECT_THAT(asked()[4], testing::AllOf(testing::StartsWith("S0-S1-"), testing::EndsWith("-S127")));
    EXPECT_TRUE(learns("S599"));
}

TEST_F(StationWeather, OnlyAnAnswerAboutAStationReplacesItsWeather) {
    start();
    report("LSZH", "CAVOK");
    report("LFSB", "4000 BR");
    // A station may be given as a plain identifier or as a dictionary that holds it under
    // waypoint_id.
    BaseArray* both = Array("LSZH", Dict("waypoint_id"_S, "LFSB"));
    EXPECT_EQ(source->loadWeatherDataForStations(both)->count(), 2u);

    report("LSZH", "0400 FG");
    // From here on the service has no answer for LFSB, while LSZH has changed to fog.
    reports->removeObjectForKey("LFSB"_S);
    using enum SampleServer::Fault;
    // None of these counts as an answer: the result is empty, and LSZH keeps vmc although the
    // server already holds the fog.
    for (const auto fault : {Unavailable, WebPage, BrokenLink}) {
        server.setFault("/weather/", fault);
        EXPECT_EQ(source->loadWeatherDataForStations(both)->count(), 0u);
        EXPECT_EQ(source->getFlightCategoryForStation("LSZH"_S), vmc);
    }
    server.setFault("/weather/", None);
    EXPECT_EQ(source->loadWeatherDataForStations(both)->count(), 1u);
    EXPECT_EQ(source->getFlightCategoryForStation("LSZH"_S), imc);
    // The request succeeded but said nothing about LFSB, so its 4000 m from before stay marginal.
    EXPECT_EQ(source->getFlightCategoryForStation("LFSB"_S), marginal);
}

TEST_F(StationWeather, ObservationsOutlastARestartForADay) {
    start();
    // Of several observations the latest decides: 4000 at 11:50 gives marginal, not the CAVOK of
    // 11:20.
    reports->setObjectForKey(Dict("metars"_S, Array("LSZH 121150Z 24005KT 4000", "LSZH 121120Z 24005KT CAVOK"),
                                  "tafs"_S, Array("TAF LSZH 121100Z 1212/1312 9999")),
                             "LSZH"_S);
    // A station with a forecast only, which must not reach the stored file.
    reports->setObjectForKey(Dict("metars"_S, Array(), "tafs"_S, Array("TAF LFSB 121100Z 1212/1312 9999")), "LFSB"_S);
    source->loadWeatherDataForStations(Array("LSZH", "LFSB"));
    source->refreshTimerFired();
    EXPECT_THAT(read("WeatherStations.json"), testing::StartsWith("["));
    EXPECT_THAT(read("WeatherStationsCache.json"), testing::Not(testing::HasSubstr("LFSB")));

    // Still below the 86400 seconds for which an observation is valid.
    clock.advance(85'000);
    start();
    ASSERT_EQ(source->getFlightCategoryForStation("LSZH"_S), marginal);
    // Station, time, period and visibility: the forecast is restored along with the observation.
    EXPECT_EQ(source->getWeatherForStation("LSZH"_S)->forecastWeather->count(), 4u);
    const auto updates = makeRetained<Heard>(notification::weatherReportsChanged);
    // Makes 86401 seconds in all. The category is unknown at once, but listeners hear of it only
    // through the tick.
    clock.advance(1401);
    EXPECT_EQ(source->getFlightCategoryForStation("LSZH"_S), unknown);
    source->refreshTimerFired();
    EXPECT_TRUE(runsUntil([&] { return updates->all->count() > 0; })) << "so that the map drops the colour";
    start();
    EXPECT_EQ(source->getWeatherForStation("LSZH"_S), nullptr);
}

TEST_F(StationWeather, IsOnDiskSoonAfterItHasCome) {
    report("LSZH", "CAVOK");
    start();
    source->setAreaOfInterest(zurich, 100'000);
    EXPECT_TRUE(eventually([&] {
        // The test fires no timer and stops nothing, so the source must save by itself. The file
        // has to exist before read, which uses its contents without a check.
        return BaseFile::fileExistsAtPath(str(folder.path("WeatherStationsCache.json"))) &&
               read("WeatherStationsCache.json").find("CAVOK") != std::string::npos;
    }));
}

TEST_F(StationWeather, StoredReportsWaitUntilTheClockIsSet) {
    start();
    report("LSZH", "CAVOK");
    source->loadWeatherDataForStations(Array("LSZH"));
    source->refreshTimerFired();
    // Thirty years back, as on a device whose clock is not yet set. The stored report now lies far
    // in the future and must not be shown.
    clock.advance(-30 * 365 * 86'400.0);
    start();
    EXPECT_EQ(source->getWeatherForStation("LSZH"_S), nullptr);
    // Saving another station under the wrong time must not drop the stored LSZH from the file.
    report("LFSB", "CAVOK");
    source->loadWeatherDataForStations(Array("LFSB"));
    source->refreshTimerFired();

    start();
    const auto updates = makeRetained<Heard>(notification::weatherReportsChanged);
    // Back to ten minutes after the first report. The source started under the wrong clock, so it
    // is the tick that has to bring LSZH back, and announce it.
    clock.advance(30 * 365 * 86'400.0 + 600);
    source->refreshTimerFired();
    EXPECT_EQ(source->getFlightCategoryForStation("LSZH"_S), vmc);
    EXPECT_TRUE(runsUntil([&] { return updates->all->count() > 0; }));
}

TEST_F(StationWeather, StoredReportsOutlastAFileOutOfReachAndASecondProgram) {
    const auto learn = [this](WeatherSource* learner, const char* station) {
        report(station, "CAVOK");
        learner->loadWeatherDataForStations(Array(station));
        // The tick writes to disk what was just loaded.
        learner->refreshTimerFired();
    };
    start();
    learn(source, "LSZH");
    stop();
    const std::filesystem::path file = folder.path("WeatherStationsCache.json"), moved = folder.path("moved");
    std::filesystem::rename(file, moved);
    // A directory in place of the file makes reading fail though the path exists. The source must
    // neither take this for an empty store nor forget to try again.
    std::filesystem::create_directory(file);
    start();
    // The directory has to go first, as a file cannot be renamed onto it.
    std::filesystem::remove(file);
    std::filesystem::rename(moved, file);
    source->refreshTimerFired();
    EXPECT_EQ(source->getFlightCategoryForStation("LSZH"_S), vmc);

    // Takes the running source out of the fixture, so that start finds nothing to stop and a
    // second one works in the same folder.
    const Retained<WeatherSource> ours = std::exchange(source, nullptr);
    start();
    learn(source, "LOWW");
    // This source started before LOWW was stored, and its save must add to the file rather than
    // replace it.
    learn(ours, "LFSB");
    // The fixture stops only its own source, so this one has to be stopped here.
    ours->stopThread();
    start();
    for (BaseString* station : {"LSZH"_S, "LOWW"_S, "LFSB"_S})
        EXPECT_EQ(source->getFlightCategoryForStation(station), vmc) << station->view();
}

TEST_F(StationWeather, ARequestThatBringsNothingIsGivenUp) {
    report("LSZH", "CAVOK");
    start();
    // Shortened so that the test need not sit out the usual wait; giving up yields an empty list,
    // as any failure does.
    source->longestSilence = 1;
    server.setFault("/weather/", SampleServer::Fault::Silence);
    EXPECT_EQ(source->loadWeatherDataForStations(Array("LSZH"))->count(), 0u);
}

TEST_F(StationWeather, AnOlderObservationReplacesNoNewerOne) {
    const auto answer = [this](const char* metar) {
        // Replaces all that the service says about LSZH, so each call offers just the one
        // observation.
        reports->setObjectForKey(Dict("metars"_S, Array(metar)), "LSZH"_S);
        source->loadWeatherDataForStations(Array("LSZH"));
        return source->getFlightCategoryForStation("LSZH"_S);
    };
    start();
    EXPECT_EQ(answer("LSZH 121150Z 24005KT 0400 FG"), imc);
    // Makes the record due, at 12:30:01.
    clock.advance(1801);
    EXPECT_EQ(answer("LSZH 121120Z 24005KT CAVOK"), imc);
    // The older report is not taken, but the station counts as freshly asked and isn't due again
    // at once.
    EXPECT_FALSE(source->getWeatherForStation("LSZH"_S)->needsUpdate());
    EXPECT_EQ(answer("LSZH 121220Z 24005KT CAVOK"), vmc);
    // More than 23 hours ahead, so it is taken for last month's and the category is lost. The next
    // line shows that such a record doesn't stand in the way of a current one.
    EXPECT_EQ(answer("LSZH 131150Z 24005KT CAVOK"), unknown) << "of last month";
    EXPECT_EQ(answer("LSZH 121220Z 24005KT 4000"), marginal);
}

TEST_F(StationWeather, TheHostMaySaveWhileTheTimerDoes) {
    report("LSZH", "CAVOK");
    start();
    source->loadWeatherDataForStations(Array("LSZH"));
    const auto save = [this] {
        for (int i = 0; i < 30; ++i) {
            // Each thread needs a pool of its own for the objects that saving leaves behind.
            const BaseAutoreleaseInstance pool;
            EXPECT_TRUE(source->save());
        }
    };
    std::thread host(save);
    // Sixty saves in all, thirty on each thread. The restart below shows that the file is still
    // whole.
    save();
    host.join();
    start();
    EXPECT_NE(source->getWeatherForStation("LSZH"_S), nullptr);
}

TEST_F(StationWeather, AnOldObservationIsNoFresherForBeingFetchedAgain) {
    start();
    report("LSZH", "CAVOK");
    clock.advance(3 * 86'400);
    // One station was answered, so the unknown below comes from the age of the observation, not
    // from a failed request.
    ASSERT_EQ(source->loadWeatherDataForStations(Array("LSZH"))->count(), 1u);
    EXPECT_EQ(source->getFlightCategoryForStation("LSZH"_S), unknown);
}

TEST_F(StationWeather, DamagedFilesCostTheUserNothing) {
    write("WeatherStationsCache.json", R"({"LSZH": {"METAR)");
    write("WeatherStations.json", R"(["EGLL"])");
    report("EGLL", "CAVOK");
    start();
    // No station lies within a kilometre of this point, so EGLL can come only from the watched
    // list, and the broken cache beside it did no harm.
    source->setAreaOfInterest({0, 0}, 1000);
    EXPECT_TRUE(learns("EGLL"));

    write("WeatherStations.json", R"(["EGLL", "EGKK)");
    start();
    source->loadWeatherDataForStations(Array("EGLL"));
    source->refreshTimerFired();
    EXPECT_THAT(read("WeatherStationsCache.json"), testing::HasSubstr("EGLL"));
    // The list can't be read, but it is the user's own. It stays byte for byte as it was, while
    // the cache is written as usual.
    EXPECT_EQ(read("WeatherStations.json"), R"(["EGLL", "EGKK)");
}

TEST_F(StationWeather, TheQueryIsSignedAndIdentifiersCannotChangeIt) {
    settings.set("VoskelServicesWeatherTokenPrefix"_S, "secret");
    LoggedMessages log;
    // The token is the MD5 of the prefix from the settings, the day and the list as it stands in
    // the query, escapes included. Another day or another list gives another token.
    const std::string token(BaseMD5::md5HexOfString("secret2031-03-12LSZH-A%26b%3D%23"_S)->view());
    // NO GOOD is dropped for its space and 7 because it is no string. In A&b=# the signs that
    // would end or split the parameter become %26, %3D and %23.
    EXPECT_EQ(WeatherSource::makeQuery(Array("LSZH", "NO GOOD", 7, "A&b=#"))->view(),
              server.url("/weather/" + token + "/find?stations=LSZH-A%26b%3D%23")->view());
    EXPECT_EQ(log.count("Invalid stations ID NO GOOD"), 1);
}

}  // namespace
