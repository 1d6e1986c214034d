// Everything at once, at random: half a minute of it, or what VENDRAMIX_FLIGHT asks for as "SECONDS" or "SECONDS,SEED".
#include <gtest/gtest.h>

#include <future>
#include <random>

#include "aeronautics/aeronauticSettings.h"
#include "aeronautics/routes/routeGeodesy.h"
#include "aeronautics/vehicleKeys.h"
#include "core/containers/describeItems.h"
#include "core/containers/memoryWarning.h"
#include "core/io/CloudFoldersManager.h"
#include "core/remote/HandedOutReferences.h"
#include "core/values/BaseMutableBuffer.h"
#include "fixtures/MapOfTheSampleWorld.h"
#include "fixtures/RemotePeer.h"
#include "fixtures/ScriptedFlight.h"
#include "fixtures/processUsage.h"
#include "fixtures/routes.h"
#include "platform/clock.h"
#include "vectordata/contentSettings.h"
#include "vectordata/tileclient/VDCacheAreasSettings.h"
#include "vectordataengine/styles/VectorEngineLuaStyle.h"
#include "vectorengine/gpu/VETexture.h"
#include "vectormovingmap/camera/VMMScriptedCamera.h"
#include "vectormovingmap/loading/DataSourceSetup.h"

namespace {

using platform::monotonicSeconds;

// Defaults stay for whatever the variable does not supply: "600" gives 600 seconds with seed 1,
// "600,7" also sets the seed. There are at least two stages, so 30 seconds make 2 and 1000 make 5.
struct Plan {
    double seconds = 30;
    unsigned seed = 1;

    Plan() {
        if (const char* wish = std::getenv("VENDRAMIX_FLIGHT")) std::sscanf(wish, "%lf,%u", &seconds, &seed);
    }
    /// After each the map is compared and the process measured.
    int stages() const { return std::max(2, static_cast<int>(seconds / 200)); }
};

/// A setting that the user switches, and its values. With the first of each the pictures are compared.
struct Switch {
    BaseString* key;
    // The first value is the one at home. The last differs from it in every row, and comeHome uses
    // it to disturb the map once more.
    std::vector<int32_t> values;
};
// The order counts: the spans below are cut from it by position.
const Switch switches[] = {
    {"map.maptype"_S, {1, 2}},
    {setting::darkMode, {0, 1}},

    {"terrainAwareness"_S, {0, 1}},
    {setting::notamsOnMap, {1, 0}},
    {setting::advisoriesOnMap, {1, 0}},
    {"show_tile_status"_S, {0, 1}},

    {setting::builtInWaypointsShown, {1, 0}},
    {setting::onlyPavedRunways, {0, 1}},
    {setting::shortestRunway, {0, 5}},
    {setting::shownWaypointTypes, {0x1FCDE, 0x0F, 0x5555}},
    {"disableAirspacesOnMap"_S, {0, 1}},
    {setting::shownAirspaceTypes, {0x32BF001E, 0xFF, -1}},
    {setting::airspacesUpTo, {15000, 5000, -1000}},
    {"airspaceShading"_S, {1, 0}},
};
// The first two rows are themes, the next four layers and the remaining eight filters. A new theme
// or layer must be put into its group, and the number here raised.
const std::span<const Switch> themes = std::span(switches).first(2), layersAndFilters = std::span(switches).subspan(2),
                              layers = layersAndFilters.first(4), filters = layersAndFilters.subspan(4);

/// What the actions were seen to bring about, and how often.
struct Effects {
    // The table of actions points to these, and one that is still 0 after the last stage is
    // brought about on purpose. Most are added up by the actions. Requests and remote answers are
    // totals that each step copies here.
    int pans = 0, pinches = 0, zooms = 0, turns = 0, resizes = 0;
    int themes = 0, brokenSheets = 0, remoteAnswers = 0;
    int failedRequests = 0, stalledRequests = 0;

    std::string text() const {
        return formatted(
                   "%d pans, %d pinches, %d zooms, %d turns, %d resizes, %d themes, %d broken sheets, %d remote "
                   "answers, "
                   "%d failed and %d stalled requests",
                   pans, pinches, zooms, turns, resizes, themes, brokenSheets, remoteAnswers, failedRequests,
                   stalledRequests)
            ->utf8();
    }
};

/// Flies from Bern to Zurich in half an hour by the library's clock, and reports as a receiver does.
class Aircraft {
public:
    static constexpr BaseGeoPoint bern{7.4988, 46.9127}, bremgarten{8.34, 47.35}, zurich{8.5481, 47.4581};

    // The first leg takes this part of the time and the last leg the rest.
    static constexpr double shareAtTurn = 0.8;

    /// To that share of the way.
    void flyOn(double share) {
        // Reports first and then moves the clock by the time since the last share: from 0.50 to
        // 0.51 that is 18 seconds.
        report(share);
        flight_.clock.advance((share - std::exchange(share_, share)) * duration);
    }
    // Leaves the share as it is, so the next flyOn goes on from where the flight was.
    void holdAtTurn() {
        report(shareAtTurn);
        flight_.clock.advance(0.5);
    }

private:
    static constexpr double duration = 1800, speed = 55;

    void report(double share) {
        const bool isPastTurn = share >= shareAtTurn;
        const BaseGeoPoint from = isPastTurn ? bremgarten : bern, to = isPastTurn ? zurich : bremgarten;
        // At a share of 0.9 this is (0.9 - 0.8) / 0.2 = 0.5, half way from Bremgarten to Zurich,
        // and the altitude is 2620. At exactly 0.8 the aircraft is over Bremgarten, with the
        // course of the last leg.
        const double shareOfLeg = isPastTurn ? (share - shareAtTurn) / (1 - shareAtTurn) : share / shareAtTurn;
        const double course = initialCourse(from, to);
        const BaseGeoPoint here = moved(from, shareOfLeg * ellipsoidDistance(from, to), course);
        flight_.device->report(Dict(vehicleKey::longitude, here.longitude, vehicleKey::latitude, here.latitude,
                                    vehicleKey::groundSpeed, speed, vehicleKey::course, course, vehicleKey::altitude,
                                    1000 + 1800 * share, vehicleKey::horizontalAccuracy, 5));
    }

    ScriptedFlight flight_;
    double share_ = 0;
};

// Flies in stages while random actions disturb the map, then brings everything home and leaves the
// comparison to the test. The main thread draws, chooses and counts. A second thread, one piece of
// work at a time, plays the remote tool and changes settings. Whatever an action can alter must be
// put back in comeHome, or the pictures will differ.
class RoughFlight : public MapOfTheSampleWorld {
protected:
    void SetUp() override {
        MapOfTheSampleWorld::SetUp();
        if (IsSkipped()) return;
        resetSwitches();
        // A copy of the built-in sheet, so the map starts from the private file that later edits
        // replace.
        writeSheet(builtInSheet);
        settings.set("rpc.listenAddress"_S, str(addressForTools));
        listener = makeRetained<RPCServerListener>();
    }
    void TearDown() override {
        // While the map still lives, since waiting means drawing frames, which the other thread's
        // call may need to be answered.
        if (map) waitForPeer();
        if (listener) listener->close();
        MapOfTheSampleWorld::TearDown();
        // The style outlasts the map. Watching ends before the file is deleted, so its
        // disappearance is not taken for an edit.
        styles->setWatchesStyleFile(false);
        styles->setStylePath(builtInSheetPath);
        styles->loadStyle();
        BaseFile::deleteFile(privateSheetPath);
    }

    void flyStage(int stage) {
        const double begin = monotonicSeconds(), seconds = plan.seconds / plan.stages();
        // Runs by real time, so a fast machine takes more steps. The share of the flight follows
        // the same time: half way through the second of two stages it is (1 + 0.5) / 2 = 0.75.
        for (double done = 0; done < 1 && !HasFailure();) {
            perform(oneOf(actions()));
            done = std::min((monotonicSeconds() - begin) / seconds, 1.0);
            const BaseAutoreleaseInstance pool;
            const double share = (stage + done) / plan.stages();
            // Past the turn the aircraft may go on only when the route has moved on to its last
            // leg. Otherwise a long step could jump from before the waypoint to far behind it.
            if (share >= Aircraft::shareAtTurn) turnToTheLastLeg();
            aircraft.flyOn(share);
        }
    }
    /// A slow machine might step over the waypoint.
    void turnToTheLastLeg() {
        Route* route = RouteManager::sharedCurrentRoute();
        // If the leg is not selected yet, each try reports the waypoint itself and draws, until
        // the route has noticed.
        EXPECT_TRUE(route->isLastLegSelected() || framesUntil([&] {
                        aircraft.holdAtTurn();
                        return route->isLastLegSelected();
                    }));
    }
    /// A slow machine has taken few steps in its time: it makes up for what it has missed.
    void bringAboutEveryEffect() {
        constexpr int farMoreThanChanceNeeds = 300;
        for (const Action& action : actions()) {
            if (!action.effect) continue;
            // The counter is read again for each try, as perform updates it. Actions that have
            // already worked are not repeated.
            for (int tries = 0; effects.*action.effect == 0 && !HasFailure(); ++tries) {
                ASSERT_LT(tries, farMoreThanChanceNeeds) << action.name << " has no effect";
                perform(action);
                // Sheets, requests and remote calls take effect some time after the action, and
                // without this wait the tries would be used up too soon.
                framesFor(0.2);
            }
        }
    }

    /// The servers recover, and the user puts everything back as it was at the start.
    void comeHome() {
        const BaseAutoreleaseInstance pool;
        watchdog.note("on the way home");
        // Before the waiting and loading below, which would otherwise run into servers that still
        // fail or stay silent.
        for (const char* service : services) serverOf(service).setFault(service, Fault::None);
        // The other thread may still be about to change a setting, and that must not happen after
        // the reset.
        waitForPeer();
        reconnect();
        // A remote call may have forced a list of tiles or switched off the base map's source.
        // These two lines take that back.
        background()->forceLoadTiles(nullptr);
        background()->setSourceActive(baseMapLoader());
        resetSwitches();
        settings.set(setting::notamsOnMap, 0);  // the next poll may be a minute away
        settings.set(setting::notamsOnMap, 1);
        placeMap(wholeWindow);
        framesFor(1.1);  // some file systems count whole seconds
        // Comes just before the sheet is written, because loading that sheet is what empties the
        // full cache.
        overfillTheIconCache();
        writeSheet(builtInSheet);
        settle();

        // A new style loads everything anew, and would hide what is stale: so the approach is rough too.
        camera()->setLocation(home);
        camera()->storeRotation(0);
        for (int round = 0; round < 8; ++round) {
            const Switch chosen = oneOf(layersAndFilters);
            // Takes the value that differs from home, so data for another filter or layer are on
            // their way when the reset comes.
            settings.set(chosen.key, chosen.values.back());
            camera()->setDistance(homeDistance * oneOf(std::array{0.3, 1.0, 1.0, 3.0}));
            framesFor(between(0, 5) / 10.0);
        }
        resetSwitches();
        // Comes last: the rounds may have ended at 0.3 or 3 times this distance, while the place
        // and the rotation have stayed.
        camera()->setDistance(homeDistance);
    }

    /// A source whose thread hangs would go unnoticed while its cache has the view.
    bool doAllSourcesAnswer() {
        // Shared with the callback, which may still be called after this function has given up
        // waiting.
        const auto isHeard = std::make_shared<std::atomic<bool>>(false);
        NotificationCenter::notify(notification::userAreasChanged, nullptr, nullptr,
                                   [isHeard](uint32_t) { *isHeard = true; });
        return framesUntil([&] { return *isHeard && isDownloaded("#UserLocation"_S); });
    }

    const Plan plan;
    WorldServer world{startTime};
    const RoutesFolder routes;
    Aircraft aircraft;
    Effects effects;
    int steps = 0;

private:
    int32_t between(int32_t least, int32_t most) {
        // Both ends are included, so between(0, 2) == 0 is true in one case of three.
        return least + static_cast<int32_t>(random() % static_cast<uint32_t>(most - least + 1));
    }
    template <class List>
    auto oneOf(const List& list) -> std::remove_cvref_t<decltype(list[0])> {
        // Returned as a copy, which stays valid when the list is a temporary.
        return list[random() % std::size(list)];
    }
    Pixel anywhere() { return {between(0, width), between(0, height)}; }

    struct Action {
        // Goes into the watchdog's note together with the number of the step, and into the message
        // if the action has no effect.
        const char* name;
        void (RoughFlight::*method)();
        int Effects::*effect = nullptr;
    };
    static std::span<const Action> actions() {
        // Each row is equally likely. A row without an effect is neither counted nor brought about
        // at the end.
        static constexpr Action all[] = {
            {"a theme", &RoughFlight::switchTheme, &Effects::themes},
            {"an edit of the sheet", &RoughFlight::editSheet, &Effects::brokenSheets},
            {"a remote call", &RoughFlight::callRemotely, &Effects::remoteAnswers},
            {"a server that fails", &RoughFlight::failAServer, &Effects::failedRequests},
            {"a server that stalls", &RoughFlight::stallAServer, &Effects::stalledRequests},
            {"a resize", &RoughFlight::resize, &Effects::resizes},
            {"a drag", &RoughFlight::pan, &Effects::pans},
            {"a pinch", &RoughFlight::pinch, &Effects::pinches},
            {"the wheel", &RoughFlight::zoom, &Effects::zooms},
            {"a turn", &RoughFlight::turn, &Effects::turns},
            {"a filter", &RoughFlight::switchFilter},
            {"a layer", &RoughFlight::switchLayer},
            {"a jump", &RoughFlight::jump},
            {"a pause", &RoughFlight::lookOn},
            {"something rare", &RoughFlight::doSomethingRare},
        };
        return all;
    }
    void perform(const Action& action) {
        const BaseAutoreleaseInstance pool;
        watchdog.note("in step " + std::to_string(++steps) + ", " + action.name);
        (this->*action.method)();
        // The frame lets the action reach the map before the counts are taken.
        frame();
        countSheets();
        countRequests();
        // The other thread raises the atomic counter. This copy is what the table and the text
        // read.
        effects.remoteAnswers = remoteAnswers;
    }

    // The user

    void dragWith(uint32_t press) {
        Pixel pixel = onTheMap();
        mouse(press, pixel);
        // With no moves at all it is a click. The vertical range leans downwards, so on average
        // the drags go that way.
        for (int32_t moves = between(0, 4); moves > 0; --moves)
            moveTo(pixel = {pixel.x + between(-80, 80), pixel.y + between(-60, 80)});
        // The message for a release is one more than that for its press.
        mouse(press + 1, pixel);
    }
    /// Whether the action changes that value of a camera which nothing else is moving.
    bool changes(const std::function<double(VMMCamera*)>& value, const std::function<void()>& action) {
        // Asked before the action. While the camera coasts or the other thread works, a change
        // could be theirs, so it is not credited to the action.
        const bool isAtRest = !camera()->isCoasting() && !isPeerBusy();
        const double before = value(camera());
        action();
        return isAtRest && value(camera()) != before;
    }
    void pan() {
        const auto longitude = [](VMMCamera* camera) { return camera->userLocation().longitude; };
        effects.pans += changes(longitude, [this] { dragWith(LeftDown); });
    }
    void pinch() {
        effects.pinches += changes(&VMMCamera::userDistance, [this] { dragWith(RightDown); });
    }
    void turn() {
        effects.turns += changes(&VMMCamera::userRotation, [this] { dragWith(MiddleDown); });
    }
    void zoom() {
        // Up to 14 notches one way and 7 the other, so it leads away from the ground more often
        // than towards it.
        effects.zooms += changes(&VMMCamera::userDistance, [this] { turnWheel(onTheMap(), between(-14, 7)); });
    }
    void resize() {
        const auto [x, y] = anywhere();
        const float widthBefore = camera()->viewportSize().x;
        // In one case of three a smaller view: the random place (300, 200) gives a size of 300 by
        // 200 at (30, 20). It can also be empty. Otherwise the view fills the window.
        placeMap(between(0, 2) == 0 ? platform::WindowFrame{x / 10, y / 10, x, y} : wholeWindow);
        frame();
        effects.resizes += camera()->viewportSize().x != widthBefore;
    }
    void placeMap(const platform::WindowFrame& place) {
        // Remembered so that onTheMap aims at the view as it is now.
        mapFrame = place;
        mtResize(map, place.x, place.y, place.width, place.height);
    }
    Pixel onTheMap() { return {mapFrame.x + between(0, mapFrame.width), mapFrame.y + between(0, mapFrame.height)}; }
    /// Mostly within the Alps, where the sample world is richest.
    void jump() {
        // The random pixel serves as two fractions. Near means 6 to 13 degrees east and 45.5 to
        // 48.5 north, far is anywhere on the globe, once in six jumps.
        const Pixel place = anywhere();
        const bool isFar = between(0, 5) == 0;
        camera()->setLocation(isFar ? BaseGeoPoint{place.x * 360.0 / width, place.y * 180.0 / height - 90}
                                    : BaseGeoPoint{6 + place.x * 7.0 / width, 45.5 + place.y * 3.0 / height});
        // Doubled up to 7 times that is 5 to 640 km, and for far places up to 10,240 km.
        camera()->setDistance(5000 << between(0, isFar ? 11 : 7));
    }
    /// Gives what is being loaded the time to arrive.
    void lookOn() { framesFor(between(1, 10) / 10.0); }

    void resetSwitches() {
        for (const auto& [key, values] : switches) settings.set(key, values.front());
    }
    void switchTheme() { flip(oneOf(themes)); }
    void switchLayer() { flip(oneOf(layers)); }
    void switchFilter() { flip(oneOf(filters)); }
    void flip(const Switch& chosen) {
        // One time in three it is the value of home for certain, else any of them, so the settings
        // do not drift away from home for good.
        const int32_t value = between(0, 2) ? oneOf(chosen.values) : chosen.values.front();
        // Holds copies, and the random value is already drawn, so the other thread needs neither
        // the generator nor the table.
        const auto set = [key = chosen.key, value] { ConfigurationManager::sharedInstance()->setValue(key, value); };
        if (between(0, 1)) return set();
        onPeersThread(set);
    }

    void doSomethingRare() {
        // 3 and 4 both go to the notices, which so get two cases of five.
        switch (between(0, 4)) {
            case 0:
                return showOffRoute();
            case 1:
                return publishNotamsAgain();
            case 2:
                return reconnect();
            default:
                return NotificationCenter::notify(
                    oneOf(std::array<BaseString*, 3>{notification::memoryWarning, notification::cloudFoldersChanged,
                                                     notification::satellitePackageInstalled}));
        }
    }
    void showOffRoute() {
        api()->getScriptedCamera()->toggle();
        lookOn();
        // The second toggle is to break off a movement that has really begun.
        ASSERT_TRUE(framesUntil([] { return camera()->isAnimating(); }));
        api()->getScriptedCamera()->toggle();
    }

    // The private sheet

    /// A sheet that is cut short leaves the map empty, and is soon mended.
    void editSheet() {
        if (between(0, 3) == 0) {
            // Cut at any place, even to nothing, and shown for up to a second. The whole sheet
            // written below follows in any case.
            writeSheet(builtInSheet.substr(0, random() % builtInSheet.size()));
            lookOn();
        }
        BaseString* color = formatted("0x%06X", between(0, 0xFFFFFF));
        // Every colour of six digits becomes the same random one. The word boundary keeps the
        // pattern from taking the first six digits of a longer number.
        writeSheet(BaseString::stringByReplacingRegex(str(builtInSheet), "0x[0-9A-Fa-f]{6}\\b"_S, color)->view());
    }
    /// Then the next sheet empties it. The icons of all edits, up to 30 MB, would else be measured as growth.
    static void overfillTheIconCache() {
        // No such icons exist. The thousand different keys are there to fill the cache past its
        // limit.
        for (int number = 0; number < 1000; ++number) VETexture::prepareForKey(formatted("no/icon %d", number));
    }
    void writeSheet(std::string_view text) {
        BaseBuffer* bytes = BaseBuffer::bufferWithBytes(text.data(), text.size());
        // Some systems replace no file that is being read.
        EXPECT_TRUE(eventually([&] { return BaseFile::writeBufferToPath(privateSheetPath, bytes); }));
    }
    void countSheets() {
        // Takes the notices one by one from the front until there is none, so none is counted
        // twice.
        while (BaseDictionary* sheet = loadedSheets->all->objectAtIndex(0)) {
            loadedSheets->all->removeObjectAtIndex(0);
            effects.brokenSheets += !sheet->boolForKey("success"_S);
            const std::string_view name = sheet->stringForKey("theme"_S)->view();
            // Counts when the name differs from that of the sheet before. Reloading in the same
            // theme is no switch.
            effects.themes += std::exchange(theme, name) != name;
        }
    }

    // A developer's tool

    void callRemotely() {
        // All numbers are drawn here, on the main thread. The other one gets finished text.
        const auto number = [this](int32_t least, int32_t most) { return std::to_string(between(least, most)); };
        const std::string latitude = number(44, 49), longitude = number(5, 14);
        const std::string place = R"({"latitude":)" + latitude + R"(,"longitude":)" + longitude + "}";
        const struct {
            BaseObject* target;
            std::string method, arguments;
        } calls[] = {
            {camera(), "setManualCameraLocation", place},
            {camera(), "setManualCameraDistance", number(0, 900'000)},
            {camera(), "setManualCameraOrientation", number(-400, 400)},
            {camera(), "setManualCameraLocation", R"({"latitude":1})"},
            {api(), "geoToPixel", place},
            {api(), "pixelToGeo", R"({"x":100,"y":100})"},
            {background(), "getTilesList", ""},
            {background(), "getLoadersStatistics", ""},
            {background(), "setSourceActive", referenceTo(baseMapLoader()) + (between(0, 2) ? ",true" : ",false")},
            {background(), "forceLoadTiles", between(0, 5) ? "null" : R"(["3_4_5_2"])"},
            {nullptr, "VDDatabaseServerSource::getTaskQueues", ""},
            // So that there is always something left to ask the servers for.
            {nullptr, "VDDatabaseServerSource::triggerMaximumCacheShrink", ""},
        };
        const auto [target, method, arguments] = oneOf(calls);
        // The fields are separated by tabs, and the second is the number of the request, which the
        // answer repeats. A call without target or arguments reads "0", "1", "null", the method
        // and "[]".
        onPeersThread([this, request = "0\t1\t" + referenceTo(target) + "\t" + method + "\t[" + arguments + "]"] {
            RemotePeer tool;
            ASSERT_TRUE(eventually([&] { return tool.connect(addressForTools); }));
            const std::string answer = tool.ask(request);
            // The call waits for a frame and gives up if none comes in time. That is no error of
            // the call, but it does not count as an answer either.
            if (answer.find("draws no frames") != answer.npos) return;  // a frame has taken very long
            EXPECT_TRUE(answer.starts_with("1\t") && !answer.starts_with("1\tERROR")) << request << ": " << answer;
            ++remoteAnswers;
        });
    }
    static VectorLoaderAbstract* baseMapLoader() { return loaderOf(VectorLoaderAbstract::kOSM); }
    std::string referenceTo(BaseObject* object) {
        if (!object) return "null";
        // Kept alive until waitForPeer, since the text refers to the object without owning it. The
        // table of calls is built anew each time, so the loader is noted even if another row is
        // chosen.
        handedOut.emplace_back(object);
        return describe::textOf(object, describe::JSON | describe::Compact | describe::ByReference);
    }
    /// It goes on while the user does.
    void onPeersThread(std::function<void()> work) {
        if (isPeerBusy()) {
            // Draws while it waits, because the running call may need a frame. Replacing an
            // unfinished future would instead block in its destructor with no frames drawn.
            ASSERT_TRUE(framesUntil([this] { return !isPeerBusy(); }));
        }
        peer = std::async(std::launch::async, [work = std::move(work)] {
            const BaseAutoreleaseInstance pool;
            work();
        });
    }
    bool isPeerBusy() const {
        // A wait of no length just asks for the state. Before the first piece of work the future
        // is not valid, which counts as idle.
        return peer.valid() && peer.wait_for(std::chrono::seconds(0)) != std::future_status::ready;
    }
    void waitForPeer() {
        EXPECT_TRUE(framesUntil([this] { return !isPeerBusy(); }));
        // Given back once no call can use them any more. The exchange empties the list for the
        // next stage.
        for (const auto& object : std::exchange(handedOut, {})) HandedOutReferences::giveBack(object);
    }

    // The servers

    static constexpr const char* services[] = {"/tiles/",        "/tiles/data/", "/notams/",
                                               "/notams/files/", "/weather/",    "/WS/"};
    // Silence is left out, as it is counted by itself as stalled.
    static constexpr Fault failures[] = {Fault::Unavailable, Fault::NotFound, Fault::WebPage, Fault::BrokenLink,
                                         Fault::WrongBytes};

    SampleServer& serverOf(std::string_view service) {
        return service.starts_with("/tiles") || service.starts_with("/notams") ? world : weather.server;
    }
    void failAServer() { upsetAServer(oneOf(failures)); }
    void stallAServer() { upsetAServer(Fault::Silence); }
    /// Most of the others recover meanwhile.
    void upsetAServer(Fault fault) {
        // Each service recovers with a chance of two in three, so several may be disturbed at
        // once, but seldom all.
        for (const char* service : services)
            if (between(0, 2)) serverOf(service).setFault(service, Fault::None);
        const std::string service = oneOf(services);
        // Only what has a checksum can be known to be wrong.
        const bool hasChecksum = service.ends_with("data/") || service.ends_with("files/");
        // Wrong bytes for a service without checksums are skipped, and that step upsets no one.
        if (fault != Fault::WrongBytes || hasChecksum) serverOf(service).setFault(service, fault);
        if (service.starts_with("/tiles")) jump();  // to where tiles are missing
    }
    void countRequests() {
        const auto count = [this](Fault fault) { return world.countOf(fault) + weather.server.countOf(fault); };
        // The servers keep totals, so both counters are set anew here and not added to.
        effects.stalledRequests = count(Fault::Silence);
        effects.failedRequests = 0;
        for (const Fault fault : failures) effects.failedRequests += count(fault);
    }
    /// New files, which change nothing on the map.
    void publishNotamsAgain() {
        const NotamService::Rows rows = sampleNotams(startTime);
        // The whole database in one case of four, and then too the update with a single row
        // follows.
        if (between(0, 3) == 0) world.notams.publishDatabase(rows);
        world.notams.publishUpdate({oneOf(rows)});
    }
    /// Also ends the pauses before the next tries, which a long outage has made long.
    void reconnect() {
        // Offline and online again with a frame after each, so that the change is noticed and not
        // just the final state.
        for (const bool isOnline : {false, true}) {
            BaseConnectivityManager::sharedManager()->setConnectivityState(isOnline, isOnline, true);
            frame();
        }
    }

    static constexpr platform::WindowFrame wholeWindow{0, 0, width, height};

    // Seeded from the plan, which is declared further up and so is ready. Used by the main thread
    // alone.
    std::mt19937 random{plan.seed};
    platform::WindowFrame mapFrame = wholeWindow;
    const std::string addressForTools = addressFor(routes.path());
    Retained<RPCServerListener> listener;
    std::atomic<int> remoteAnswers = 0;
    std::future<void> peer;
    std::vector<Retained<BaseObject>> handedOut;

    VectorEngineLuaStyle* const styles = VectorEngineLuaStyle::sharedInstance();
    // Read when the fixture is made, before SetUp and a map can lead the style to the private
    // sheet, so TearDown knows the way back.
    const Retained<BaseString> builtInSheetPath = styles->stylePath();
    const Retained<BaseString> privateSheetPath = formatted("%S/map_base_style.lua", StoragePaths::privateDirectory());
    const std::string builtInSheet{
        BaseString::stringWithBuffer(StoragePaths::bufferFromResources("map_base_style.lua"_S))->view()};
    const Retained<Heard> loadedSheets = makeRetained<Heard>(notification::mapStyleReloaded);
    // The theme that belongs to darkMode 0, so the first load does not count as a switch.
    std::string theme = "light";
};

}  // namespace

TEST_F(RoughFlight, LeavesTheMapAsAFreshStartShowsIt) {
    SCOPED_TRACE(testing::Message() << "VENDRAMIX_FLIGHT=" << plan.seconds << "," << plan.seed);
    // Taken before the flight, as the measure for every stage.
    const ScenePicture fresh = pictureOfAFreshStart();
    if (HasFailure()) return;
    startWith(world);
    Route* route = routeThrough({{Aircraft::bern, 10'060}, {Aircraft::bremgarten}, {Aircraft::zurich}}, "Rough"_S);
    RouteManager::shared()->setCurrentRoute(route, false);

    std::vector<ProcessUsage> usages;
    for (int stage = 0; stage < plan.stages(); ++stage) {
        const BaseAutoreleaseInstance pool;  // or the test itself would keep old loaders, and their threads
        flyStage(stage);
        // Before the way home, so what these last actions upset is repaired and compared as well.
        if (stage + 1 == plan.stages()) bringAboutEveryEffect();
        comeHome();
        ASSERT_TRUE(comesToShow(fresh));
        ASSERT_TRUE(doAllSourcesAnswer());
        const auto [megabytes, threads] = usages.emplace_back(processUsage());
        std::printf("After %d steps: %.1f MB, %d threads; %s\n", steps, megabytes, threads, effects.text().c_str());
        std::fflush(stdout);
        if (HasFailure()) return;
    }
    EXPECT_GT(usages.front().megabytes, 1) << "nothing is measured";
    // The software renderer's own heap swings by 20 MB, and in a short flight the caches are still filling.
    const auto laterHalf = std::span(usages).last(usages.size() / 2);
    // The lowest of the later values: a single peak does no harm, but lasting growth raises even
    // the minimum. Of two stages this is the second alone, of five the last two.
    const double lateLevel = std::ranges::min(laterHalf, {}, &ProcessUsage::megabytes).megabytes;
    // Two stages allow 48 MB above the first measurement, a longer flight 16.
    EXPECT_LT(lateLevel, usages.front().megabytes + (plan.stages() > 2 ? 16 : 48));
    // A few services start their threads late, and requests may be under way.
    EXPECT_TRUE(framesUntil([&] { return processUsage().threads <= usages.front().threads + 3; }));
}
