// Everything at once, at random: half a minute of it, or what VENDRAMIX_FLIGHT asks for as "SECONDS" or "SECONDS,SEED".
#include <gtest/gtest.h>

#include <future>
#include <random>

#include "aeronautics/routes/routeGeodesy.h"
#include "core/remote/BaseRPC.h"
#include "core/values/BaseMutableBuffer.h"
#include "fixtures/HostedMap.h"
#include "fixtures/LoggedMessages.h"
#include "fixtures/ScriptedFlight.h"
#include "fixtures/WeatherServices.h"
#include "fixtures/processUsage.h"
#include "fixtures/remoteCall.h"
#include "fixtures/routes.h"
#include "platform/clock.h"
#include "server/TileService.h"
#include "server/sampleNotams.h"
#include "vectordata/server/VDDatabaseServerSource.h"
#include "vectormovingmap/camera/VMMScriptedCamera.h"

namespace {

using Fault = SampleServer::Fault;
using platform::monotonicSeconds;

struct Plan {
    double seconds = 30;
    unsigned seed = 1;

    Plan() {
        if (const char* wish = std::getenv("VENDRAMIX_FLIGHT")) std::sscanf(wish, "%lf,%u", &seconds, &seed);
    }
};

/// The tiles of the sample world, and its NOTAMs.
struct WorldServer : SampleServer {
    explicit WorldServer(double now) {
        EXPECT_GT(TileService(*this).publishWorld(SAMPLE_WORLD), 0);
        NotamService(*this).publishDatabase(sampleNotams(now));
    }
};

/// A setting that the user switches, and its values. With the first of each the pictures are compared.
struct Switch {
    BaseString* key;
    std::vector<int32_t> values;
};
constexpr std::size_t switchesOfTheme = 2;  ///< they come first
const Switch switches[] = {
    {"map.maptype"_S, {1, 2}},
    {"darkMode"_S, {0, 1}},
    {"terrainAwareness"_S, {0, 1}},
    {"notamsOnMap"_S, {1, 0}},
    {"advisoryOnMap"_S, {1, 0}},
    {"show_tile_status"_S, {0, 1}},
    {"kShowBuiltinWpts"_S, {1, 0}},
    {"pavedRunwayOnly"_S, {0, 1}},
    {"runwaysFilter"_S, {0, 2, 5}},
    {"filteredMask"_S, {0x1FCDE, 0x0F, 0x5555}},
    {"disableAirspacesOnMap"_S, {0, 1}},
    {"zonesFilteredMask"_S, {0x32BF001E, 0xFF, -1}},
    {"zonesAlt"_S, {15000, 5000, -1000}},
    {"airspaceShading"_S, {1, 0}},
};

constexpr BaseGeoPoint home{8.45, 47.33}, bern{7.4988, 46.9127}, zurich{8.5481, 47.4581};
constexpr double homeDistance = 40'000;

class RoughFlight : public HostedMap {
protected:
    void SetUp() override {
        HostedMap::SetUp();
        if (IsSkipped()) return;
        StoragePaths::setPathForKey(str(weather.folder.path()), "sp_path_key_resources_folder"_S);
        weather.report("LSZH", "9999 FEW040");
        weather.report("LSMD", "0600 FG");
        weather.report("LSME", "4000 BR");
        weather.announce(7, {8.35, 47.42});
        settings.set("vector_sources_set"_S, 0);
        settings.set("camera.positionLon"_S, home.longitude);
        settings.set("camera.positionLat"_S, home.latitude);
        settings.set("camera.distance"_S, homeDistance);
        resetSwitches();
        writeSheet(builtInSheet);
    }
    void TearDown() override {
        if (map) waitForPeer();
        HostedMap::TearDown();
        styles->setWatchesStyleFile(false);
        styles->setStylePath(builtInSheetPath);
        styles->loadStyle();
        BaseFile::deleteFile(privateSheetPath);
        StoragePaths::setPathForKey(nullptr, "sp_path_key_resources_folder"_S);
    }

    /// Each server has tile caches of its own, which begin empty.
    void startWith(const SampleServer& server) {
        settings.set("VoskelTileServerURL"_S, server.url());
        settings.set("VoskelNotamURL"_S, server.url("/notams/get_files"));
        start();
    }

    /// With a server that never fails.
    ScenePicture pictureOfAFreshStart() {
        WorldServer server(flight.clock.now());
        server.recordRequests();
        startWith(server);
        for (const char* path : {"/tiles/data/0", "/tiles/data/5", "/tiles/data/7", "/notams/files"})
            EXPECT_TRUE(framesUntil([&] { return !server.requests(path).empty(); })) << path;
        EXPECT_TRUE(patiently(
            [] { return VDDatabaseServerSource::getDownloadStatusForArea("#CurrentDisplay"_S) == kVDDownloaded; }));
        EXPECT_TRUE(framesUntil([] { return WeatherSource::shared()->getWeatherForStation("LSZH"_S); }));
        EXPECT_TRUE(framesUntil([] { return PrivateNotamsDatabase::shared()->getNotamById(1); }));
        ScenePicture shown = picture();
        EXPECT_TRUE(patiently([&] {
            settle();
            const ScenePicture before = std::exchange(shown, picture());
            return shown == before;
        }));
        return shown;
    }

    /// Each leg takes the aircraft half of its way, in a quarter of an hour by the library's clock.
    void flyLeg(double seconds) {
        constexpr double timeOfLeg = 900, speed = 55;
        void (RoughFlight::*const actions[])() = {
            &RoughFlight::dragAnyButton, &RoughFlight::dragAnyButton,   &RoughFlight::zoom,
            &RoughFlight::zoom,          &RoughFlight::resize,          &RoughFlight::flipSwitch,
            &RoughFlight::flipSwitch,    &RoughFlight::callRemotely,    &RoughFlight::jump,
            &RoughFlight::upsetAServer,  &RoughFlight::doSomethingRare, &RoughFlight::lookOn};
        const double begin = monotonicSeconds();
        for (double flown = 0; flown < timeOfLeg && !HasFailure(); ++steps) {
            const BaseAutoreleaseInstance pool;
            (this->*oneOf(actions))();
            frame();
            ASSERT_EQ(glGetError(), GLenum{GL_NO_ERROR});
            for (const std::string& message : log.messages()) {
                const bool isAboutBrokenSheet = message.starts_with("Lua error");
                EXPECT_TRUE(isAboutBrokenSheet || message.find("xception") == message.npos) << message;
            }

            const double passed = std::min((monotonicSeconds() - begin) / seconds, 1.0) * timeOfLeg - flown;
            const double course = initialCourse(aircraft, zurich);
            aircraft = moved(aircraft, speed * passed, course);
            flight.device->report(Dict("llo_wgs"_S, aircraft.longitude, "lla_wgs"_S, aircraft.latitude, "lsp_mps"_S,
                                       speed, "lcr_deg"_S, course, "lal_m"_S, 1000 + 2 * flown, "lha_m"_S, 5));
            flight.clock.advance(passed);
            flown += passed;
        }
    }

    /// The servers recover, and the user puts everything back as it was at the start.
    void comeHome() {
        for (const char* service : services) serverOf(service).setFault(service, Fault::None);
        waitForPeer();
        background()->forceLoadTiles(nullptr);
        for (auto* loader : *background()->getSourcesList())
            if (loader->type == VectorLoaderAbstract::kOSM) background()->setSourceActive(loader);
        resetSwitches();
        mtResize(map, 0, 0, width, height);
        camera()->setLocation({-30, 0});  // what a server failed to send is asked for at once only by a new view
        framesFor(1.1);                   // some file systems count whole seconds
        writeSheet(builtInSheet);
        settle();

        // A new style loads everything anew, and would hide what is stale: so the approach is rough too.
        camera()->setLocation(home);
        camera()->storeRotation(0);
        for (int round = 0; round < 8; ++round) {
            const Switch chosen = oneOf(std::span(switches).subspan(switchesOfTheme));
            settings.set(chosen.key, chosen.values.back());
            camera()->setDistance(homeDistance * oneOf(std::array{0.3, 1.0, 1.0, 3.0}));
            framesFor(between(0, 5) / 10.0);
        }
        resetSwitches();
        camera()->setDistance(homeDistance);
    }

    /// Draws frames for as long as the slowest build needs on a busy machine.
    template <class Condition>
    bool patiently(Condition condition) {
        for (int round = 0; round < 4; ++round)
            if (framesUntil(condition)) return true;
        return false;
    }

    const Plan plan;
    SharedWeatherServices weather;
    WorldServer world{weather.clock.now()};
    const RoutesFolder routes;
    ScriptedFlight flight;
    int steps = 0;

private:
    int32_t between(int32_t least, int32_t most) {
        return least + static_cast<int32_t>(random() % static_cast<uint32_t>(most - least + 1));
    }
    template <class List>
    auto oneOf(const List& list) -> std::remove_cvref_t<decltype(list[0])> {
        return list[random() % std::size(list)];
    }
    Pixel anywhere() { return {between(0, width), between(0, height)}; }

    // The user

    void dragAnyButton() {
        const uint32_t press = oneOf(std::array{LeftDown, LeftDown, RightDown, MiddleDown});
        Pixel pixel = anywhere();
        mouse(press, pixel);
        for (int32_t moves = between(0, 4); moves > 0; --moves)
            moveTo(pixel = {pixel.x + between(-80, 80), pixel.y + between(-60, 80)});
        mouse(press + 1, pixel);
    }
    void zoom() { turnWheel(middle, between(-14, 7)); }
    void resize() {
        const auto [x, y] = anywhere();
        if (between(0, 2) == 0) return mtResize(map, x / 10, y / 10, x, y);
        mtResize(map, 0, 0, width, height);
    }
    /// Mostly within the Alps, where the sample world is richest.
    void jump() {
        const Pixel place = anywhere();
        const bool isFar = between(0, 5) == 0;
        camera()->setLocation(isFar ? BaseGeoPoint{place.x * 360.0 / width, place.y * 180.0 / height - 90}
                                    : BaseGeoPoint{6 + place.x * 7.0 / width, 45.5 + place.y * 3.0 / height});
        camera()->setDistance(5000 << between(0, isFar ? 11 : 7));
    }
    /// Gives what is being loaded the time to arrive.
    void lookOn() { framesFor(between(1, 10) / 10.0); }

    void resetSwitches() {
        for (const auto& [key, values] : switches) settings.set(key, values.front());
    }
    void flipSwitch() {
        const Switch chosen = oneOf(switches);
        const int32_t value = between(0, 1) ? chosen.values.front() : oneOf(chosen.values);
        const auto flip = [key = chosen.key, value] { ConfigurationManager::sharedInstance()->setValue(key, value); };
        if (between(0, 1)) return flip();
        onPeersThread(flip);
    }

    void doSomethingRare() {
        switch (between(0, 4)) {
            case 0:
                return showOffRoute();
            case 1:
                return NotificationCenter::notify(oneOf(
                    std::array<BaseString*, 3>{"UIApplicationDidReceiveMemoryWarningNotification"_S,
                                               "cloudFoldersHasChanged"_S, "3D_MANAGER_NEW_PACKAGE_AVAILABLE"_S}));
            case 2:
                return writeSheet(between(0, 1) ? builtInSheet.substr(0, random() % builtInSheet.size())
                                                : builtInSheet);
            default:
                return writeSheet(
                    std::string(BaseString::stringByReplacingRegex(str(builtInSheet), "0x[0-9A-Fa-f]{6}\\b"_S,
                                                                   formatted("0x%06X", between(0, 0xFFFFFF)))
                                    ->view()));
        }
    }
    void showOffRoute() {
        api()->getScriptedCamera()->toggle();
        lookOn();
        ASSERT_TRUE(framesUntil([] { return camera()->isAnimating(); }));
        api()->getScriptedCamera()->toggle();
    }
    void writeSheet(const std::string& text) {
        BaseBuffer* bytes = BaseBuffer::bufferWithBytes(text.data(), text.size());
        // Some systems replace no file that is being read.
        EXPECT_TRUE(eventually([&] { return BaseFile::writeBufferToPath(privateSheetPath, bytes); }));
    }

    // A developer's tool

    void callRemotely() {
        const auto number = [this](int32_t least, int32_t most) { return std::to_string(between(least, most)); };
        const std::string latitude = number(44, 49), longitude = number(5, 14);
        const std::string place = R"([{"latitude":)" + latitude + R"(,"longitude":)" + longitude + "}]";
        std::string baseMap = "null";
        for (auto* loader : *background()->getSourcesList())
            if (loader->type == VectorLoaderAbstract::kOSM) baseMap = referenceTo(loader);
        const struct {
            BaseObject* target;
            std::string method, arguments;
        } calls[] = {
            {camera(), "setManualCameraLocation", place},
            {camera(), "setManualCameraDistance", "[" + number(0, 900'000) + "]"},
            {camera(), "setManualCameraOrientation", "[" + number(-400, 400) + "]"},
            {camera(), "setManualCameraLocation", R"([{"latitude":1}])"},
            {api(), "geoToPixel", place},
            {api(), "pixelToGeo", R"([{"x":100,"y":100}])"},
            {background(), "getTilesList", ""},
            {background(), "getLoadersStatistics", ""},
            {background(), "setSourceActive", "[" + baseMap + (between(0, 2) ? ",true]" : ",false]")},
            {background(), "forceLoadTiles", between(0, 5) ? "[null]" : R"([["3_4_5_2"]])"},
        };
        const auto call = oneOf(calls);
        onPeersThread([call, target = referenceTo(call.target)] {
            const std::string_view answer =
                BaseRPC::callRPC(str(target), str(call.method), str(call.arguments))->view();
            if (answer.find("draws no frames") != answer.npos) return;  // a frame has taken very long
            EXPECT_FALSE(answer.starts_with("ERROR")) << call.method << ": " << answer;
        });
    }
    std::string referenceTo(BaseObject* object) {
        handedOut.emplace_back(object);
        return describe::textOf(object, describe::JSON | describe::Compact | describe::ByReference);
    }
    /// It goes on while the user does.
    void onPeersThread(std::function<void()> work) {
        if (peer.valid()) patiently([this] { return isPeerDone(); });
        peer = std::async(std::launch::async, [work = std::move(work)] {
            const BaseAutoreleaseInstance pool;
            work();
        });
    }
    bool isPeerDone() const { return peer.wait_for(std::chrono::seconds(0)) == std::future_status::ready; }
    void waitForPeer() {
        EXPECT_TRUE(!peer.valid() || patiently([this] { return isPeerDone(); }));
        for (const auto& object : std::exchange(handedOut, {})) HandedOutReferences::giveBack(object);
    }

    // The servers

    static constexpr const char* services[] = {"/tiles/",        "/tiles/data/", "/notams/",
                                               "/notams/files/", "/weather/",    "/WS/"};

    SampleServer& serverOf(std::string_view service) {
        return service.starts_with("/tiles") || service.starts_with("/notams") ? world : weather.server;
    }
    void upsetAServer() {
        const std::string service = oneOf(services);
        // Only what has a checksum can be known to be wrong.
        const bool hasChecksum = service.ends_with("data/") || service.ends_with("files/");
        const Fault fault = oneOf(std::array{Fault::Unavailable, Fault::NotFound, Fault::WebPage, Fault::BrokenLink,
                                             Fault::Silence, hasChecksum ? Fault::WrongBytes : Fault::Silence});
        serverOf(service).setFault(service, between(0, 1) ? fault : Fault::None);
    }

    std::mt19937 random{plan.seed};
    LoggedMessages log{LogLevel::Error};
    BaseGeoPoint aircraft = bern;
    std::future<void> peer;
    std::vector<Retained<BaseObject>> handedOut;

    VectorEngineLuaStyle* const styles = VectorEngineLuaStyle::sharedInstance();
    const Retained<BaseString> builtInSheetPath = styles->stylePath();
    const Retained<BaseString> privateSheetPath = formatted("%S/map_base_style.lua", StoragePaths::privateDirectory());
    const std::string builtInSheet{
        BaseString::stringWithBuffer(StoragePaths::bufferFromResources("map_base_style.lua"_S))->view()};
};

}  // namespace

TEST_F(RoughFlight, LeavesTheMapAsAFreshStartShowsIt) {
    SCOPED_TRACE(testing::Message() << "VENDRAMIX_FLIGHT=" << plan.seconds << "," << plan.seed);
    const ScenePicture fresh = pictureOfAFreshStart();
    fresh.keepAs("fresh start");
    if (HasFailure()) return;
    startWith(world);
    RouteManager::shared()->setCurrentRoute(routeThrough({{bern, 10'060}, {home}, {zurich}}, "Rough"_S), false);

    std::array<ProcessUsage, 2> afterLeg;
    for (ProcessUsage& usage : afterLeg) {
        flyLeg(plan.seconds / afterLeg.size());
        comeHome();
        settle();
        const bool isSame = patiently([&] { return differingPixels(picture(), fresh) < 50; });
        picture().keepAs("after the flight");
        ASSERT_TRUE(isSame) << differingPixels(picture(), fresh) << " pixels differ";
        usage = processUsage();
        std::printf("After %d steps: %.0f MB, %d threads\n", steps, usage.megabytes, usage.threads);
        if (HasFailure()) return;
    }
    EXPECT_GT(afterLeg[0].megabytes, 1) << "nothing is measured";
    // Caches may still be filling, and requests under way.
    EXPECT_LT(afterLeg[1].megabytes, afterLeg[0].megabytes + 64);
    EXPECT_LT(afterLeg[1].threads, afterLeg[0].threads + 16);
}
