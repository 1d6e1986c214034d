/*
 * Gives a test a small tile server and drives real tile clients against it. The constructor points
 * the cache folders at a temporary folder, goes online and publishes an edition tagged "first". A
 * test then starts one source or a pair, gives it a reason to download through `lookAt`, `keep` or
 * `useRoute`, and polls with `soon`, `reaches` or `settle`, because the sources work on threads of
 * their own. Folders, connectivity, the route in use, the disk simulation and the user's areas
 * belong to the whole process, so the destructor stops the clients and then puts these back.
 */
#pragma once

#include <gtest/gtest.h>

#include "aeronautics/routes/RouteOutline.h"
#include "aeronautics/routes/routeNotifications.h"
#include "communication/BaseConnectivityManager.h"
#include "core/formats/JSONParser.h"
#include "core/io/LowDiskSpaceMonitor.h"
#include "core/io/dataFolders.h"
#include "core/notifications/NotificationCenter.h"
#include "core/sql/SQLWrapper.h"
#include "core/text/Format.h"
#include "fixtures/ChangedSettings.h"
#include "fixtures/Heard.h"
#include "fixtures/TemporaryFolder.h"
#include "fixtures/eventually.h"
#include "geography/tiles/TileCubic.h"
#include "server/TileService.h"
#include "vectordata/finders/CubicTilesInViewFinder.h"
#include "vectordata/tileclient/VDCacheAreasSettings.h"
#include "vectordata/tileclient/VDDatabaseServerSource.h"
#include "vectordata/tileclient/VDDatabaseServerSourcePair.h"

// Two waypoints with a fixed description and timestamp, so that tests can foretell the name of an
// area that belongs to it: a route "Trip" gives "Trip (A-B)".
class StraightRoute final : public Object<"StraightRoute">, public RouteOutline {
public:
    StraightRoute(BaseString* name, BaseGeoPoint from, BaseGeoPoint to) : name(name), from(from), to(to) {}
    BaseString* getName() override { return name; }
    BaseString* getDescription(bool) override { return "A-B"_S; }
    // Tests that tie an area to this route pass the same value as a number. A double holds
    // 1700000000.25 exactly, so text and number agree.
    BaseString* getOriginalTimestamp() override { return "1700000000.25"_S; }
    BaseTypedArray<BaseString>* namesOfCopies() override { return make<BaseTypedArray<BaseString>>(); }
    BasePolygonT<BaseGeoPoint>* getWaypointsPolygon() override {
        return make<BasePolygonT<BaseGeoPoint>>(std::initializer_list<BaseGeoPoint>{from, to});
    }

private:
    const Retained<BaseString> name;
    const BaseGeoPoint from, to;
};

/// A tile server with a world of four levels, whose tiles tell their tag and identifier, and folders for its clients.
class ServedWorld : public testing::Test {
protected:
    using Source = VDDatabaseServerSource;
    using Fault = SampleServer::Fault;
    // The world has 6 * (1 + 4 + 16 + 64) = 510 tiles, which are quickly made and served.
    static constexpr int deepestLevel = 3;
    // So far apart that neighborhoods of 50 km around them share no tile of the deepest level,
    // where a tile spans roughly 11 degrees.
    static constexpr BaseGeoPoint zurich{8.5, 47.4}, sydney{151.2, -33.9}, lima{-77, -12};

    ServedWorld() {
        // The former paths are stored in the order of `folderKeys`, by which the destructor pairs
        // them up again.
        for (BaseString* key : folderKeys) {
            foldersBefore.emplace_back(StoragePaths::existingPathForKey(key));
            StoragePaths::setPathForKey(str(folder.path()), key);
        }
        // Tests start with broadband; those about poorer networks call `connect` again before they
        // start a source.
        connect(true, true);
        server.recordRequests();
        publish("first");
    }

    ~ServedWorld() override {
        // Comes first, while the paths still lead to the temporary folder and the server still
        // runs; both members are destroyed only after this body.
        stop();
        RouteOutline::setInUse(nullptr);
        LowDiskSpaceMonitor::instance()->stopSimulation();
        connect(wasOnline, hadBroadband);
        // The list of areas is a singleton, so an area left in it would be downloaded by the
        // sources of the next test.
        for (BaseString* name : *VDCacheAreasSettings::shared()->getNeighborhoodNameList())
            VDCacheAreasSettings::shared()->removeNeighborhood(name);
        for (std::size_t i = 0; i < foldersBefore.size(); ++i)
            StoragePaths::setPathForKey(foldersBefore[i], folderKeys[i]);
    }

    // The server

    static TileCubic* tileAt(BaseGeoPoint place, int level = deepestLevel) {
        return make<TileCubic>(place.toCartesian().toCubic(anyFace), level);
    }
    // Narrowed to 32 bits, the form in which tile lists and the `id` column are compared in the
    // tests.
    static uint32_t idAt(BaseGeoPoint place, int level = deepestLevel) {
        return static_cast<uint32_t>(tileAt(place, level)->packedId());
    }
    // The part before the colon tells the edition and the number tells the tile, so a mix-up of
    // either shows. The 5000 dots make a few tiles weigh enough to be seen in cache and file
    // sizes.
    static std::string contentOf(uint32_t id, const std::string& tag = "first") {
        return tag + ":" + std::to_string(id) + std::string(5000, '.');
    }
    static std::map<uint32_t, std::string> allTiles(const std::string& tag) {
        std::map<uint32_t, std::string> tiles;
        for (int level = 0; level <= deepestLevel; ++level) {
            for (uint8_t face = 0; face < 6; ++face) {
                // Multiplication binds tighter than the shift, so this runs over 4^level tiles of
                // a face. The upper bits of `i` give one coordinate and the lower ones the other:
                // at level 2, 13 becomes 13 >> 2 = 3 and 13 % 4 = 1.
                for (int i = 0; i < 1 << 2 * level; ++i) {
                    const auto id =
                        static_cast<uint32_t>(make<TileCubic>(level, face, i >> level, i % (1 << level))->packedId());
                    tiles[id] = contentOf(id, tag);
                }
            }
        }
        return tiles;
    }
    void publish(const std::string& tag) { publish(tag, allTiles(tag)); }
    /// The macro tiles at that level each hold all that lies below.
    void publish(const std::string& tag, std::map<uint32_t, std::string> tiles, int macroLevel = 2) {
        // Only the second of the three "max_lod" entries fits the tiles, which end at level 3. The
        // value of "empty_tile_data" carries its own quotes because it is JSON text; a tile
        // published without content is then read as "nothing".
        const TileLayer layer = TileLayer::fromTiles(
            tag,
            {{"max_lod", "9", ".*"}, {"max_lod", "3"}, {"max_lod", "1", "other"}, {"empty_tile_data", "\"nothing\""}},
            std::move(tiles));
        // Both plain layers and the macro layer get the same contents under one tag. Tests in
        // which the editions of the layers differ publish to `service` directly.
        for (const uint32_t number : {0, 5}) service.publish(number, layer);
        service.publish(8, layer.macroLayer(macroLevel));
    }
    // A prefix counts everything below it: "/tiles/data/0" stands for all tile requests of layer
    // 0.
    std::size_t requests(const std::string& prefix) { return server.requests(prefix).size(); }
    std::string pathOfTile(uint32_t id) { return "/tiles/data/0/0/" + std::to_string(id); }

    // The clients

    Retained<Source> makeSource(uint32_t layer, uint32_t options) {
        BaseAutoreleaseInstance pool;
        // All sources share one finder, so a single `lookAt` moves the view for both halves of a
        // pair. The file is called "0.db" or "8.db" by its layer, which `cacheFile` relies on.
        auto made = makeRetained<Source>(layer, finder, options, serverURL ? serverURL.get() : server.url(),
                                         hasOwnNames ? formatted("%u.db", layer) : nullptr);
        // Set before the source is opened. A test that wants another pace has to change `pace`
        // before it starts the source.
        made->pace = pace;
        // The source now holds a reference to the token for as long as it lives, which is how
        // `stop` learns of its end.
        BaseObject::storedValues(made)->setObjectForKey(token.get(), "token"_S);
        return made;
    }
    bool start(uint32_t options = 0, uint32_t layer = 0) {
        BaseAutoreleaseInstance pool;
        source = makeSource(layer, options);
        return source->open() && source->beginUse();
    }
    // Unlike after `start`, `macro` is set too, and `status` then asks it about areas other than
    // the display's.
    bool startPair() {
        BaseAutoreleaseInstance pool;
        source = makeSource(0, Source::Display);
        macro = makeSource(8, Source::Macro);
        pair = makeRetained<VDDatabaseServerSourcePair>(source, macro);
        pair->addListener(listener);
        return pair->open() && pair->beginUse();
    }
    /// Returns once the files are closed.
    void stop() {
        pair = nullptr;
        source = macro = nullptr;
        // One reference is the fixture's own; the others belong to living sources. A test that has
        // made a further source must let go of it before it calls this, or the wait fails.
        EXPECT_TRUE(eventually([&] { return token->referenceCount() == 1; }));
    }

    // Puts the camera at the distance that the finder gives for the level. This may be done before
    // a source starts, which then finds the view in place.
    void lookAt(BaseGeoPoint place, double level = deepestLevel) {
        finder->setViewAngle(40);
        finder->setCameraPose(place.toCartesian(), finder->distanceForLevel(level), place.toCartesian());
        finder->updateTilesInView();
    }
    // The radius is in metres. A name that is already in the list gets the new place and radius.
    static void keep(BaseString* name, BaseGeoPoint place, double radius = 50'000) {
        VDCacheAreasSettings::shared()->addOrUpdateWaypointNeighborhood(name, place.toCartesian(), radius);
    }
    // The route is set before the notification goes out, so that whoever hears it finds the new
    // route, or none, already in use.
    static void useRoute(StraightRoute* route) {
        RouteOutline::setInUse(route);
        NotificationCenter::notify(route ? notification::routeTaken : notification::routeCleared);
    }
    static void connect(bool isOnline, bool hasBroadband) {
        BaseConnectivityManager::sharedManager()->setConnectivityState(isOnline, hasBroadband, false);
    }

    // What the clients have

    /// Asking retains the sources, which must not outlast `stop`.
    template <class Condition>
    static bool soon(Condition condition) {
        return eventually([&] {
            BaseAutoreleaseInstance pool;
            return condition();
        });
    }
    // Needs a running source, as it reads through `source` and not from the file. A missing tile
    // gives "(none)", which no published content equals.
    std::string cached(TileCubic* tile) {
        BaseBuffer* data = source->getTileData(tile);
        return data ? std::string(data->view()) : "(none)";
    }
    std::string cached(BaseGeoPoint place, int level = deepestLevel) { return cached(tileAt(place, level)); }
    // Compares the whole content, so neither another edition nor a tile cut short passes.
    bool has(BaseGeoPoint place, const std::string& tag = "first") {
        return cached(place) == contentOf(idAt(place), tag);
    }
    // The status of one source, looked up by its path and then by the area. In a pair the macro
    // source answers for areas, except for those whose name ends in "Display", which the display
    // source fetches itself.
    int status(BaseString* area) {
        Source* serving = macro && !area->hasSuffix("Display"_S) ? macro : source;
        return Source::getCacheStatus()->dictionaryForKey(serving->getPath())->intForKey(area);
    }
    bool reaches(BaseString* area, VDDownloadedStatus expected) {
        return soon([&] { return status(area) == expected; });
    }
    /// Until the source has handled what was posted, and has no task that is due.
    static void settle(Source* of) {
        const auto isIdle = [=] {
            // Shared with the closure, which may still run after the wait below has given up.
            // Until it has run, the value is -1.
            auto answer = std::make_shared<std::atomic<int>>(-1);
            // The question goes through the source's own thread, so it is answered after what was
            // posted there before.
            of->runOnThread([=] {
                int due = 0;
                // A task put in at 10 s that may run from 10 s on is due; one that may run from
                // 10.02 s on, such as a delayed retry, is not and does not hold up the wait.
                for (auto* task : Source::getTaskQueues()->itemsForKey<BaseDictionary>(of->getPath()))
                    due += task->doubleForKey("minExecTime"_S) <= task->doubleForKey("insertionTime"_S);
                *answer = due;
            });
            return eventually([=] { return *answer >= 0; }) && *answer == 0;
        };
        // Asked repeatedly, as a task that is handled may put in another.
        EXPECT_TRUE(eventually(isIdle));
    }
    /// The connection that an open source has too.
    SQLWrapper* cacheFile(uint32_t layer = 0) {
        return SQLWrapper::open(str(folder.path(std::to_string(layer) + ".db")), SQLMode::ReadWrite);
    }
    // Gives -1 if the query yields no value. Tests also use it to run statements such as DELETE or
    // CREATE TRIGGER and then ignore the result.
    int64_t numberFrom(BaseString* query, uint32_t layer = 0) {
        BaseAutoreleaseInstance pool;
        int64_t number = -1;
        cacheFile(layer)->executeQuery(query, &number);
        return number;
    }

    static constexpr BaseString* folderKeys[] = {"sp_path_key_cache"_S, "vsk_sp_path_tiles_cache"_S};
    const TemporaryFolder folder;
    // Initialized before the constructor's body calls `connect`, so these two hold the state from
    // before the test.
    const bool wasOnline = BaseConnectivityManager::sharedManager()->isInternetAvailable();
    const bool hadBroadband = BaseConnectivityManager::sharedManager()->isBroadbandAvailable();
    const Retained<BaseArray> token = makeRetained<BaseArray>();  ///< the last thing that a dying source lets go
    std::vector<Retained<BaseString>> foldersBefore;
    ChangedSettings settings;

    SampleServer server;
    TileService service{server};
    const Retained<CubicTilesInViewFinder> finder = makeRetained<CubicTilesInViewFinder>(1024u);
    const Retained<BaseString> listener = str("a loader");
    // In seconds. Retries, commits and maintenance come quickly so that tests need not wait, while
    // the long silence lets a mute server hold up a source for much of a test.
    Source::Pace pace{.firstRetry = 0.02, .longestSilence = 20, .commitDelay = 0.02, .maintenanceInterval = 0.05};
    bool hasOwnNames = true;         ///< "LAYER.db"
    Retained<BaseString> serverURL;  ///< null for the one above
    Retained<Source> source, macro;
    Retained<VDDatabaseServerSourcePair> pair;
};
