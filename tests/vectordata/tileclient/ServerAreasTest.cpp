/*
 * Checks which tiles the sources fetch, what they report about areas, and which tiles they give up
 * when room is short or an area goes. The areas come from the aircraft's position, the route in
 * use, the view and the user's list; a test changes one of these, or the network, disk or server,
 * and waits for the outcome in the cache or the status. The MacroTiles tests run a pair in which
 * the source of layer 8 fills the cache file of layer 0, so they look into both files. The
 * UserAreas tests start no source: they deal with the stored list itself and wait for the disk
 * writer or the event loop.
 */
#include <gmock/gmock.h>
#include <sqlite3.h>

#include <random>

#include "ServedWorld.h"
#include "aeronautics/routes/routeNotifications.h"
#include "aeronautics/vehicleKeys.h"
#include "core/formats/BaseMD5.h"
#include "core/io/BaseFile.h"
#include "core/io/DiskWriter.h"
#include "core/notifications/userMessages.h"
#include "core/sql/SQLCursor.h"
#include "core/threads/BaseAsyncLambda.h"
#include "fixtures/LoggedMessages.h"
#include "fixtures/damageFile.h"
#include "fixtures/eventually.h"
#include "fixtures/killWhileWriting.h"
#include "fixtures/remoteCall.h"
#include "fixtures/routes.h"
#include "geography/geodesy/GeoCalculus.h"
#include "platform/clock.h"
#include "vectordata/contentSettings.h"
#include "vectordata/sources/VDDatabaseSourceAbstract.h"
#include "vectordata/tileclient/CompactNumberSet.h"
#include "vectordata/tileclient/VDCacheAreasSettings.h"
#include "vectordata/tileclient/VDDatabaseServerSource.h"
#include "vectordata/tileclient/tileMessages.h"

namespace {

using testing::HasSubstr;

// The fixture behind all tests here that need one. MacroTiles and UserAreas are further names for
// it that only sort the tests into suites.
class ServerAreas : public ServedWorld {
protected:
    // Moves the aircraft but not the view, so that tiles which then arrive are owed to the
    // position alone.
    static void flyTo(BaseGeoPoint place) {
        NotificationCenter::notify(notification::vehicleMoved,
                                   Dict(vehicleKey::longitude, place.longitude, vehicleKey::latitude, place.latitude));
    }
    // A notification returns nothing, so the receivers write their answer into the dictionary that
    // is sent along, and it is read once `notify` has returned.
    static bool isRouteKnownToBeCached() {
        BaseAutoreleaseInstance pool;
        auto* answer = make<BaseDictionary>();
        NotificationCenter::notify(notification::routeCacheQuery, answer);
        return answer->boolForKey("kHaveKnownData"_S);
    }
    static void shrinkFully() { Source::triggerMaximumCacheShrink(); }
};
using MacroTiles = ServerAreas;
using UserAreas = ServerAreas;

}  // namespace

// Goes through each operation on one small set and checks the numbers left after it, so the order
// of the lines matters.
TEST(CompactNumberSet, StaysAscendingAndWithoutRepetitions) {
    using Numbers = std::vector<uint32_t>;
    // The repeated 7 is dropped. 0xFFFFFFFF is the largest number possible and has to survive the
    // encoding below as well.
    auto* set = make<CompactNumberSet>(Numbers{7, 0xFFFFFFFF, 1, 7});
    EXPECT_TRUE(set->insert(5));
    EXPECT_FALSE(set->insert(7));
    // Returns whether anything was added; 1 and 5 are both there already.
    EXPECT_FALSE(set->unite(*make<CompactNumberSet>(Numbers{1, 5})));
    EXPECT_EQ(decodeTileList(encodeTileList(*set))->numbers(), (Numbers{1, 5, 7, 0xFFFFFFFF}));
    // Without 5 and 9 the set is 1, 7, 0xFFFFFFFF; what it then has in common with 1, 5, 7, 9 is
    // 1, 7.
    set->subtract(*make<CompactNumberSet>(Numbers{5, 9}));
    set->intersect(*make<CompactNumberSet>(Numbers{1, 5, 7, 9}));
    // The split leaves the first number in the set and returns the rest, so both halves are
    // checked.
    EXPECT_EQ(set->splitTileSet(1)->numbers(), Numbers{7});
    EXPECT_EQ(set->numbers(), Numbers{1});
}

// Samples points on the legs and to both sides of them, and asks whether the tiles chosen for the
// corridor hold each one.
TEST(AreaTiles, FollowTheGreatCirclesOfARouteWithLongLegs) {
    // A cube face is 512 tiles across at this level, so a tile is about 20 km wide and small
    // enough for a gap in the corridor to show.
    constexpr int level = 9;
    const BaseGeoPoint zurich{8.5, 47.4}, gander{-54.6, 48.9}, dakar{-17.5, 14.7};
    // Returns to its start, so that the legs enclose an area which a corridor must not fill.
    UnitVectorPolygon* route = unitVectorsOf(
        make<BasePolygonT<BaseGeoPoint>>(std::initializer_list<BaseGeoPoint>{zurich, gander, dakar, zurich}));
    CompactNumberSet* ids = tileIdsOfTiles(tilesCoveringPolygons(corridorAlong(route, routeHalfWidth), level));
    const auto covers = [&](const CartesianGeoPointT<double>& point) {
        return ids->contains(static_cast<uint32_t>(make<TileCubic>(point.toCubic(anyFace), level)->packedId()));
    };
    int missed = 0;
    for (std::size_t leg = 0; leg < 3; ++leg) {
        const auto from = route->pointAt(leg), to = route->pointAt(leg + 1);
        // The cross product is at right angles to the plane of the leg's great circle, so adding
        // it moves a point sideways. Dividing by the earth's radius turns metres into the unit
        // sphere's measure: a half width of 50 km would give 0.9 * 50 / 6371 = 0.007. The factor
        // 0.9 keeps the point inside the edge.
        const auto aside = from.cross(to).normalized() * (0.9 * routeHalfWidth / earthRadius);
        for (double part = 0; part < 1; part += 0.01) {
            // A point on the chord, pushed out to the sphere, lies on the great circle, though the
            // steps are not equally long on the ground.
            const auto onLeg = (from * (1 - part) + to * part).normalized();
            // Three points at each of 100 steps on three legs make 900 samples.
            missed += !covers(onLeg) + !covers(onLeg + aside) + !covers(onLeg - aside);
        }
    }
    EXPECT_EQ(missed, 0);
    // This point in the Atlantic lies inside the triangle of the three legs, far from each of
    // them.
    EXPECT_FALSE(covers(BaseGeoPoint{-25, 38}.toCartesian())) << "what the route only goes around";
}

// Flies over Zurich once with the map layer 0 and once with layer 5, on a network without
// broadband.
TEST_F(ServerAreas, TheAircraftIsFollowedOnBroadbandAndForTerrainOnAnyNetwork) {
    connect(true, false);
    for (const uint32_t layer : {0, 5}) {
        stop();
        ASSERT_TRUE(start(0, layer));
        // Without metadata a source could fetch nothing, and the absence of the tile in layer 0
        // would prove nothing.
        ASSERT_TRUE(soon([&] { return source->getMetadata()->count() == 1; }));
        flyTo(zurich);
        settle(source);
        // Layer 5 is fetched for the aircraft on this network too, layer 0 is not.
        EXPECT_EQ(has(zurich), layer == 5);
    }
    EXPECT_TRUE(reaches("#UserLocation"_S, kVDDownloaded));
    // At this latitude 0.004 degrees of longitude are some 300 m, too little for a new area. The
    // next position has a latitude beyond the pole and must be ignored, so one row remains.
    flyTo({zurich.longitude + 0.004, zurich.latitude});
    flyTo({0, 91});
    settle(source);
    EXPECT_EQ(numberFrom("SELECT count(*) FROM areas"_S, 5), 1);
    flyTo(sydney);
    EXPECT_TRUE(soon([&] { return has(sydney); }));
}

// Takes a route through no broadband, a full disk, success, an edit and its end, and watches its
// status at each stage.
TEST_F(ServerAreas, ARouteIsKeptAlongItsWholeLengthAndCountsAsCachedOnlyThen) {
    connect(true, false);
    ASSERT_TRUE(start());
    useRoute(make<StraightRoute>("Far"_S, zurich, lima));
    ASSERT_TRUE(reaches("#CurrentRoute"_S, kVDDownloadOffline));
    // The disk is made full before broadband comes, so that the download cannot begin in between.
    LowDiskSpaceMonitor::instance()->simulateLowDiskSpace(1000, 1000);
    connect(true, true);
    ASSERT_TRUE(reaches("#CurrentRoute"_S, kVDDownloadNoSpace));
    EXPECT_FALSE(isRouteKnownToBeCached());

    LowDiskSpaceMonitor::instance()->simulateLowDiskSpace(1'000'000'000, 1'000'000'000);
    ASSERT_TRUE(reaches("#CurrentRoute"_S, kVDDownloaded));
    EXPECT_TRUE(isRouteKnownToBeCached());
    // Samples the whole leg, as tiles at its two ends alone would not show that the middle was
    // fetched.
    for (double part = 0; part <= 1; part += 0.05)
        EXPECT_TRUE(has((zurich.toCartesian() * part + lima.toCartesian() * (1 - part)).normalized().toGeoPoint()));
    EXPECT_FALSE(has(sydney));
    keep("Zulu"_S, lima);
    keep("alpha"_S, lima);
    // The order ignores case: by character codes "Zulu" would come before "alpha".
    EXPECT_EQ(BaseString::componentsJoinedByString(Source::getCacheAreas(), " "_S)->view(), "#CurrentRoute alpha Zulu");

    // Set without `useRoute`, which would announce a newly taken route. Here the route in use
    // changes under the same area, and its row has to be reused.
    RouteOutline::setInUse(make<StraightRoute>("Far"_S, sydney, sydney));
    NotificationCenter::notify(notification::routeChanged);
    EXPECT_TRUE(soon([&] { return has(sydney); }));
    EXPECT_EQ(numberFrom("SELECT count(*) FROM areas WHERE name='#CurrentRoute'"_S), 1) << "an edit keeps the row";
    useRoute(nullptr);
    EXPECT_TRUE(reaches("#CurrentRoute"_S, kVDDownloadUnknown));
    // An area that is no longer wanted may keep its row, but with an `expired_time`; NULL marks a
    // current one.
    EXPECT_EQ(numberFrom("SELECT count(*) FROM areas WHERE name='#CurrentRoute' AND expired_time IS NULL"_S), 0);
}

// Uses the real route manager in place of a bare notification, so that its edits, renames and
// clearing reach the sources the way they do in the program.
TEST_F(ServerAreas, FollowTheManagersRouteThroughItsEditsAndNames) {
    const RoutesFolder routes;
    constexpr BaseGeoPoint bern{7.5, 46.9}, lisbon{-9.1, 38.8};
    auto* messages = make<Heard>(notification::userMessage);
    RouteManager* manager = RouteManager::shared();
    manager->newRoute(true);
    Route* route = manager->getCurrentRoute();
    route->addWaypointDictionary(PlannedPoint{zurich, NAN, "A"_S}.dictionary());
    route->addWaypointDictionary(PlannedPoint{bern, NAN, "B"_S}.dictionary());
    // Nothing has been started yet, so the manager has to tell the user that the route's map is
    // missing.
    manager->checkRouteAreaCached();
    EXPECT_EQ(messages->all->count(), 1u) << "no source has the map";

    ASSERT_TRUE(start());
    ASSERT_TRUE(reaches("#CurrentRoute"_S, kVDDownloaded));
    manager->checkRouteAreaCached();
    // Still the one message from before: now that the route is downloaded, the second check adds
    // none.
    EXPECT_EQ(messages->all->count(), 1u);
    EXPECT_TRUE(has(zurich) && !has(lisbon));
    route->addWaypointDictionary(PlannedPoint{lisbon, NAN, "C"_S}.dictionary());
    EXPECT_TRUE(soon([&] { return has(lisbon); }));

    auto* areas = VDCacheAreasSettings::shared();
    // Tied to the route by its timestamp and not by its name, so the rename below also renames
    // this area.
    areas->addOrUpdateRouteNeighborhood(BaseString::doubleValue(route->getOriginalTimestamp()), "Kept"_S, nullptr, 1);
    manager->renameCurrentRoute("South"_S);
    // The new name reaches the list only after a while. It is made of the route's name and its
    // first and last waypoint, hence "A-C" after the edit above.
    EXPECT_TRUE(runsUntil([] {
        return BaseString::componentsJoinedByString(Source::getCacheAreas(), " | "_S)->view() ==
               "#CurrentRoute | South (A-C)";
    }));
    manager->clearRoute(true, 0);
    EXPECT_TRUE(reaches("#CurrentRoute"_S, kVDDownloadUnknown));
    // Clearing the route ends the area of the current route but leaves the one that the user has
    // kept.
    EXPECT_TRUE(reaches("South (A-C)"_S, kVDDownloaded));
}

// The status must not repeat an old "downloaded" for a changed area until the source has had time
// to compare it with its tiles.
TEST_F(ServerAreas, AChangedRouteOrAreaDoesNotCountAsCachedWhileASourceIsTooBusyToLookAtIt) {
    keep("home"_S, zurich);
    useRoute(make<StraightRoute>("Local"_S, zurich, zurich));
    ASSERT_TRUE(start());
    ASSERT_TRUE(soon(isRouteKnownToBeCached) && reaches("home"_S, kVDDownloaded));

    // The request for the view's tiles now gets no answer, which keeps the source occupied. The
    // wait for one more request makes sure that it is stuck before the areas change.
    server.setFault("/tiles/get_tiles", Fault::Silence);
    const std::size_t before = requests("/tiles/get_tiles");
    lookAt(lima);
    ASSERT_TRUE(soon([&] { return requests("/tiles/get_tiles") > before; }));
    // Being busy alone does not matter: the route is still the one that was found complete.
    EXPECT_TRUE(isRouteKnownToBeCached());
    useRoute(make<StraightRoute>("Far"_S, zurich, sydney));
    // Checked at once and without waiting, since the source has not been able to look at the new
    // route.
    EXPECT_FALSE(isRouteKnownToBeCached());
    keep("home"_S, sydney);
    for (BaseString* area : {"#CurrentRoute"_S, "home"_S}) {
        BaseAutoreleaseInstance pool;
        EXPECT_EQ(Source::getDownloadStatusForArea(area), kVDDownloading) << area->utf8();
    }
}

// Runs two layers, one of which cannot even learn what tiles there are. The areas must wait for it
// although the other layer is complete.
TEST_F(ServerAreas, NothingCountsAsCachedWhileALayerHasNotEvenItsMetadata) {
    server.setFault("/tiles/layers/5", Fault::Unavailable);
    const Retained<Source> terrain = makeSource(5, 0);
    keep("home"_S, zurich);
    useRoute(make<StraightRoute>("Local"_S, zurich, zurich));
    ASSERT_TRUE(terrain->open() && start());
    // `reaches` asks only the source of layer 0, which has its tiles. `getDownloadStatusForArea`
    // below answers for both sources together, and so differs.
    ASSERT_TRUE(reaches("home"_S, kVDDownloaded) && reaches("#CurrentRoute"_S, kVDDownloaded));
    EXPECT_TRUE(soon([] { return Source::getDownloadStatusForArea("home"_S) == kVDDownloading; }));
    EXPECT_FALSE(isRouteKnownToBeCached());

    server.setFault("/tiles/layers/5", Fault::None);
    EXPECT_TRUE(soon([] { return Source::getDownloadStatusForArea("home"_S) == kVDDownloaded; }));
    EXPECT_TRUE(soon(isRouteKnownToBeCached));
}

// An area would stay incomplete for ever if it waited for a layer that does not exist, but a
// refusal counts only when the server is evidently the real one.
TEST_F(ServerAreas, ALayerThatTheServerDoesNotHaveDoesNotCount) {
    keep("home"_S, zurich);
    useRoute(make<StraightRoute>("Local"_S, zurich, zurich));
    ASSERT_TRUE(start() && reaches("home"_S, kVDDownloaded));
    server.setFault("/tiles/layers/0", Fault::NotFound);  // so that all looks like a hotel's page
    Retained<Source> satellite = makeSource(kVDServerLayerSatellite, 0);
    ASSERT_TRUE(satellite->open());
    // The satellite source has asked repeatedly by now, so the missing answer is not for lack of
    // trying.
    ASSERT_TRUE(soon([&] { return requests("/tiles/layers/6") > 2; }));
    const auto isHomeDownloaded = [] { return Source::getDownloadStatusForArea("home"_S) == kVDDownloaded; };
    // While layer 0, which is known to exist, is refused too, the refusal of the satellite layer
    // proves nothing.
    EXPECT_FALSE(isHomeDownloaded());

    server.setFault("/tiles/layers/0", Fault::None);
    EXPECT_TRUE(soon([&] { return isHomeDownloaded() && isRouteKnownToBeCached(); }));
    // Lets the source finish its posted work first. It then has to go before `stop`, which waits
    // for the end of each source made.
    settle(satellite);
    satellite = nullptr;
    stop();

    // After a restart with no usable server, the finding that the layer does not exist can only
    // come from what was stored.
    server.setFault("/", Fault::Unavailable);
    satellite = makeSource(kVDServerLayerSatellite, 0);
    ASSERT_TRUE(satellite->open() && start());
    EXPECT_TRUE(soon(isHomeDownloaded));
}

// Lowers and raises the simulated free space to show the order of claims: the view and the route
// get room where a large area of the user does not.
TEST_F(ServerAreas, TheLastRoomOnADiskIsForWhatTheUserLooksAtAndFliesWith) {
    auto* disk = LowDiskSpaceMonitor::instance();
    ASSERT_TRUE(start());
    lookAt(lima);
    ASSERT_TRUE(reaches("#CurrentDisplay"_S, kVDDownloaded));
    stop();  // from now on nobody needs that

    // 150 MB still do for the view and the route, but not for the area of 3000 km radius added
    // further down.
    disk->simulateLowDiskSpace(150'000'000, 150'000'000);
    keep("home"_S, zurich);
    useRoute(make<StraightRoute>("Trip"_S, zurich, zurich));
    lookAt(sydney);
    ASSERT_TRUE(start());
    EXPECT_TRUE(reaches("#CurrentDisplay"_S, kVDDownloaded) && reaches("#CurrentRoute"_S, kVDDownloaded));
    keep("away"_S, lima, 3'000'000);
    EXPECT_TRUE(reaches("away"_S, kVDDownloadNoSpace));
    settle(source);
    EXPECT_TRUE(has(lima)) << "there is no need to delete it";

    disk->simulateLowDiskSpace(10'000'000, 10'000'000);
    // The tiles at Lima were left by an earlier view and also lie in "away". Once that area goes,
    // nothing needs them, and on a disk this full they are deleted.
    VDCacheAreasSettings::shared()->removeNeighborhood("away"_S);
    EXPECT_TRUE(soon([&] { return !has(lima); }));
    lookAt(lima);
    // With 10 MB not even the view is fetched any more; 30 MB are enough for it again.
    EXPECT_TRUE(reaches("#CurrentDisplay"_S, kVDDownloadNoSpace));
    EXPECT_TRUE(has(zurich));
    disk->simulateLowDiskSpace(30'000'000, 30'000'000);
    EXPECT_TRUE(reaches("#CurrentDisplay"_S, kVDDownloaded));
}

// Deleting outdated tiles is only worth it if the waiting area can then be had. The case is run
// for a single source and for a pair, where the tiles and the area's record lie in different
// files.
TEST_F(ServerAreas, AnAreaThatWaitsForRoomGetsThatOfOutdatedTilesIfItIsEnough) {
    constexpr uint64_t plenty = LowDiskSpaceMonitor::plenty;
    auto* disk = LowDiskSpaceMonitor::instance();
    for (const bool isPair : {false, true}) {
        keep("gone"_S, sydney);
        ASSERT_TRUE(isPair ? startPair() : start());
        ASSERT_TRUE(reaches("gone"_S, kVDDownloaded) && has(sydney));
        VDCacheAreasSettings::shared()->removeNeighborhood("gone"_S);
        // 10 MB are missing, and the few tiles at Sydney, at about 5 kB each, cannot make up for
        // that.
        disk->simulateLowDiskSpace(plenty - 10'000'000, plenty);
        keep("home"_S, zurich);
        ASSERT_TRUE(reaches("home"_S, kVDDownloadNoSpace));
        // Five maintenance intervals, 0.25 s, give the clean-up several chances to delete the
        // tiles wrongly.
        std::this_thread::sleep_for(std::chrono::duration<double>(5 * pace.maintenanceInterval));
        EXPECT_TRUE(has(sydney)) << "it would not be enough";
        // Now only 2000 bytes are missing, less than a single tile frees.
        disk->simulateLowDiskSpace(plenty - 2000, plenty);
        EXPECT_TRUE(soon([&] { return !has(sydney); }));
        disk->simulateLowDiskSpace(plenty + 1, plenty + 1);
        EXPECT_TRUE(reaches("home"_S, kVDDownloaded));
        // Removed so that the second round starts without it; the disk stays at more than plenty,
        // so "gone" can be downloaded again.
        VDCacheAreasSettings::shared()->removeNeighborhood("home"_S);
        stop();
    }
}

// Calls the same methods through the remote interface, with arguments and answers as JSON text.
TEST_F(ServerAreas, PeersKeepAnAreaAskAboutItAndClearItAway) {
    // The methods of the source asked here are static, hence no object; calls on the list of areas
    // name theirs.
    const auto ask = [](const char* method, const std::string& arguments = "") {
        return remoteCall(nullptr, (std::string("VDDatabaseServerSource::") + method).c_str(), arguments.c_str());
    };
    ASSERT_TRUE(start());
    const auto [x, y, z] = zurich.toCartesian();
    // The place goes over as a point on the unit sphere, not as longitude and latitude.
    remoteCall(VDCacheAreasSettings::shared(), "addOrUpdateWaypointNeighborhood",
               formatted(R"(["home", {"x": %f, "y": %f, "z": %f}, 50000])", x, y, z)->utf8());
    ASSERT_TRUE(reaches("home"_S, kVDDownloaded));

    EXPECT_THAT(ask("getCacheAreas"), HasSubstr(R"("home")"));
    EXPECT_EQ(ask("getDownloadStatusForArea", R"(["home"])"), "1");
    EXPECT_THAT(ask("getCacheStatus"), HasSubstr(R"("home")"));
    EXPECT_THAT(ask("getTaskQueues"), HasSubstr("get_tiles"));
    EXPECT_THAT(ask("getCacheInformationAboutTile", formatted(R"(["%S"])", tileAt(zurich)->key())->utf8()),
                HasSubstr(source->getTileChecksum(tileAt(zurich))->utf8()));
    // A key that names no tile gets an error as its answer and does not disturb the source.
    EXPECT_THAT(ask("getCacheInformationAboutTile", R"(["no tile"])"), testing::StartsWith("ERROR"));
    // About four tiles' worth, at some 5 kB a tile.
    EXPECT_GT(std::stoll(ask("getTotalAutoCacheSize")), 20'000);

    remoteCall(VDCacheAreasSettings::shared(), "removeNeighborhood", R"(["home"])");
    // Removing the area only marks its tiles as unneeded; with room left they would stay without
    // this call.
    ask("triggerMaximumCacheShrink");
    EXPECT_TRUE(soon([&] { return !has(zurich); }));
}

// Fills the cache with four areas, two of them over the same tiles, and gives up two. It then
// tightens the limit step by step to see what goes when.
TEST_F(ServerAreas, OverTheLimitTheOldestOutdatedAreaGoesFirstAndSharedTilesLast) {
    ASSERT_TRUE(start());
    const struct {
        BaseString* name;
        BaseGeoPoint place;
    } areas[] = {{"oldest"_S, sydney}, {"shared"_S, lima}, {"sharing"_S, lima}, {"current"_S, zurich}};
    for (const auto& area : areas) {
        keep(area.name, area.place);
        // Waiting for each area before the next is added fixes their ages in the order of the
        // array.
        ASSERT_TRUE(reaches(area.name, kVDDownloaded));
    }
    // "sharing" is given up before "oldest", and still "oldest" has to go first.
    for (BaseString* name : {"sharing"_S, "oldest"_S}) VDCacheAreasSettings::shared()->removeNeighborhood(name);
    ASSERT_TRUE(reaches("oldest"_S, kVDDownloadUnknown));
    settle(source);
    EXPECT_TRUE(has(sydney)) << "there is room";

    const int64_t size = BaseFile::fileSizeAtPath(str(folder.path("0.db")));
    // One notification removes one area, so four rows become three.
    NotificationCenter::notify(notification::shrinkCaches);
    settle(source);
    EXPECT_FALSE(has(sydney));
    EXPECT_EQ(numberFrom("SELECT count(*) FROM areas"_S), 3);

    settings.set(setting::automaticCacheLimit, 1);
    // With the limit at 1 the other outdated area goes too, and two rows remain. Its tiles stay,
    // as "shared" still needs them.
    ASSERT_TRUE(soon([&] { return numberFrom("SELECT count(*) FROM areas"_S) == 2; }));
    EXPECT_TRUE(has(lima));
    VDCacheAreasSettings::shared()->removeNeighborhood("shared"_S);
    EXPECT_TRUE(soon([&] { return !has(lima); }));
    // The cache is still above its limit, but an area that the user wants is not sacrificed to it.
    EXPECT_TRUE(has(zurich));
    stop();
    // Measured after `stop`, when the file is closed. The tiles of Sydney and Lima are gone, and
    // the file must have shrunk by at least six tiles' worth, not merely hold free pages.
    EXPECT_LT(BaseFile::fileSizeAtPath(str(folder.path("0.db"))), size - 30'000);
}

// A row that resists deletion would be the next candidate again and again, so a shrink that did
// not stop there would not end.
TEST_F(ServerAreas, AShrinkStopsAtARowThatCannotBeDeleted) {
    ASSERT_TRUE(start());
    for (BaseString* name : {"gone"_S, "kept"_S}) keep(name, zurich);
    ASSERT_TRUE(reaches("gone"_S, kVDDownloaded));
    VDCacheAreasSettings::shared()->removeNeighborhood("gone"_S);
    // Makes SQLite refuse each DELETE on the table of areas. `numberFrom` serves only to run the
    // statement.
    numberFrom("CREATE TRIGGER stays BEFORE DELETE ON areas BEGIN SELECT RAISE(ABORT, 'no'); END"_S);
    LoggedMessages log(LogLevel::Error);
    NotificationCenter::notify(notification::shrinkCaches);
    settle(source);
    // Exactly one message: the first refusal ends the shrink.
    EXPECT_EQ(log.count("an outdated area cannot be deleted"), 1);
}

// Pairs

TEST_F(MacroTiles, FillTheDisplaySourcesCacheAndLeaveOnlyARecordBehind) {
    auto tiles = allTiles("sparse");
    // This level 1 tile is left out of the edition, while the empty content given to Sydney's
    // deepest tile below makes that one exist without data.
    const uint32_t unlisted = idAt(sydney, 1);
    tiles.erase(unlisted);
    tiles[idAt(sydney)] = "";
    publish("sparse", tiles);
    auto* announced = make<Heard>(notification::tilesArrived);
    ASSERT_TRUE(startPair());
    keep("home"_S, zurich);
    keep("away"_S, sydney);
    ASSERT_TRUE(reaches("home"_S, kVDDownloaded) && reaches("away"_S, kVDDownloaded));

    EXPECT_EQ(pair->getTileData(tileAt(zurich))->view(), contentOf(idAt(zurich), "sparse"));
    // The tile was unpacked from a macro tile, and "_" stands where a tile fetched by itself has
    // its checksum.
    EXPECT_STREQ(pair->getTileChecksum(tileAt(zurich))->utf8(), "_");
    EXPECT_EQ(cached(sydney), "nothing");
    EXPECT_TRUE(pair->getPath()->isEqual(
        formatted("%S|%S", server.url("/tiles/get_tiles/0"), server.url("/tiles/get_tiles/8"))));
    // Not one tile was fetched singly; the contents came through layer 8 alone.
    EXPECT_EQ(requests("/tiles/data/0"), 0u);
    // After the contents are handed to the partner, the row keeps only a short record of them.
    // Negative ids are not tiles, hence the condition.
    EXPECT_LT(numberFrom("SELECT max(length(data)) FROM tiles WHERE id >= 0"_S, 8), 100);
    EXPECT_EQ(numberFrom("SELECT count(*) FROM tiles WHERE id = -1"_S, 8), 1);
    EXPECT_EQ(numberFrom(formatted("SELECT count(*) FROM tiles WHERE id = %u", unlisted), 8), 0) << "never asked for";
    bool isAnnounced = false;
    // The announcements may be spread over several notifications, each with a list of ids, so they
    // are searched together.
    for (BaseDictionary* data : *announced->all)
        isAnnounced |= data->arrayForKey("id"_S)->containsObject(boxed(idAt(zurich)));
    EXPECT_TRUE(isAnnounced);
}

// Two sources can have a claim on one tile: the view fetched it, and a macro area covers it. It
// may only go when neither needs it.
TEST_F(MacroTiles, KeepTheirTilesWhereTheUserOnceLookedUntilTheirOwnAreaGoes) {
    ASSERT_TRUE(startPair());
    keep("home"_S, zurich);
    ASSERT_TRUE(reaches("home"_S, kVDDownloaded));
    stop();

    // Only the display layer has a new tag, so that the view is fetched tile by tile over what the macro tiles brought.
    service.publish(0, TileLayer::fromTiles("second", {}, allTiles("second")));
    ASSERT_TRUE(startPair());
    for (const BaseGeoPoint place : {zurich, sydney}) {
        lookAt(place);
        ASSERT_TRUE(soon([&] { return has(place, "second"); }));
    }
    stop();

    // Set before the start, so that the view no longer covers Zurich or Sydney when the shrink
    // comes.
    lookAt(lima);
    ASSERT_TRUE(startPair());
    shrinkFully();
    ASSERT_TRUE(soon([&] { return cached(sydney) == "(none)"; }));
    // Sydney is gone by now; this lets deletions that are still pending happen too, before Zurich
    // is found to have stayed.
    settle(source);
    EXPECT_TRUE(has(zurich, "second"));

    VDCacheAreasSettings::shared()->removeNeighborhood("home"_S);
    shrinkFully();
    EXPECT_TRUE(soon([&] { return cached(zurich) == "(none)"; }));
    // With the area its records have to go as well, or the macro source would go on believing that
    // the partner has the tiles.
    EXPECT_TRUE(soon([&] { return numberFrom("SELECT count(*) FROM tiles WHERE id >= 0"_S, 8) == 0; }));
}

// A macro tile is not done when it has arrived, only when the partner has stored what was in it.
TEST_F(MacroTiles, CountOnlyWhileThePartnerHasTheirContents) {
    ASSERT_TRUE(startPair());
    LoggedMessages log(LogLevel::Error);
    // Refuses each new tile in the file of layer 0, the partner, as a full disk might. The macro
    // source's own file is untouched.
    numberFrom("CREATE TRIGGER full BEFORE INSERT ON tiles BEGIN SELECT RAISE(ABORT, 'full'); END"_S);
    keep("home"_S, zurich);
    // More than six messages show that the storing is tried again and not given up after the first
    // failure.
    ASSERT_TRUE(soon([&] { return log.count("cannot be stored") > 6; }));
    EXPECT_TRUE(reaches("home"_S, kVDDownloading));
    numberFrom("DROP TRIGGER full"_S);
    ASSERT_TRUE(reaches("home"_S, kVDDownloaded));
    EXPECT_TRUE(has(zurich));
}

// The display source learns of an edition on its own, so the macro source may lag behind. Older
// macro tiles must not overwrite newer single ones meanwhile.
TEST_F(MacroTiles, AreOnlyTakenInTheEditionThatThePartnerHas) {
    server.setFault("/tiles/layers/8", Fault::Unavailable);
    keep("home"_S, zurich);
    ASSERT_TRUE(startPair());
    lookAt(zurich);
    ASSERT_TRUE(soon([&] { return has(zurich); }));
    // The view has its tile, but the area is the macro source's task, and without metadata it
    // cannot confirm it.
    EXPECT_NE(Source::getDownloadStatusForArea("home"_S), kVDDownloaded);
    server.setFault("/tiles/layers/8", Fault::None);
    ASSERT_TRUE(reaches("home"_S, kVDDownloaded));
    stop();

    publish("second");
    server.setFault("/tiles/layers/8", Fault::Unavailable);
    ASSERT_TRUE(startPair());
    ASSERT_TRUE(soon([&] { return has(zurich, "second"); }));
    // Overlaps Zurich and is new, so the macro source is tempted to fetch it in the only edition
    // it knows, "first".
    keep("near home"_S, {zurich.longitude + 1, zurich.latitude}, 500'000);
    ASSERT_TRUE(reaches("near home"_S, kVDDownloading));
    settle(macro);
    // Would be "first" again if those macro tiles had been taken.
    EXPECT_TRUE(has(zurich, "second"));
    server.setFault("/tiles/layers/8", Fault::None);
    EXPECT_TRUE(reaches("near home"_S, kVDDownloaded));
}

// `publish` gives the layers one common tag. Here "map second" goes with "bundles second", so
// equal names cannot be what tells that the two belong together.
TEST_F(MacroTiles, FollowThePartnerWhateverTheServerCallsTheirEditions) {
    const auto publishAs = [&](const std::string& edition) {
        const TileLayer layer = TileLayer::fromTiles("map " + edition, {{"max_lod", "3"}}, allTiles(edition));
        TileLayer macroLayer = layer.macroLayer(2);
        macroLayer.tag = "bundles " + edition;
        service.publish(0, layer);
        service.publish(8, macroLayer);
    };
    publishAs("second");
    keep("home"_S, zurich);
    ASSERT_TRUE(startPair());
    ASSERT_TRUE(reaches("home"_S, kVDDownloaded));
    EXPECT_TRUE(has(zurich, "second"));

    publishAs("third");
    settings.set("VoskelTileLayerTag.0"_S, "map third"_S);  // so that only the partner looks for new metadata
    // Only layer 0 was told of a new tag, so the macro source has to notice through its partner
    // that it needs the next edition.
    EXPECT_TRUE(soon([&] { return has(zurich, "third"); }));
    EXPECT_TRUE(reaches("home"_S, kVDDownloaded));
}

// Lets older macro contents overwrite a newer tile while they are the best on offer, and checks
// that the tile is not mistaken for a new one later.
TEST_F(MacroTiles, OfTheLastEditionDoNotCountAsNewOnceTheirSuccessorsAreThere) {
    const auto second = TileLayer::fromTiles("second", {{"max_lod", "3"}}, allTiles("second"));
    service.publish(0, second);
    lookAt(zurich);
    ASSERT_TRUE(startPair());
    ASSERT_TRUE(soon([&] { return has(zurich, "second"); }));
    // The position is the macro source's task, and layer 8 still holds "first", which lands on top
    // of the "second" that the view has fetched.
    flyTo(zurich);
    ASSERT_TRUE(soon([&] { return has(zurich, "first"); })) << "the server's macro tiles are still those";
    // View and aircraft both leave, so that Zurich is not renewed merely because an area still
    // covers it.
    lookAt(lima);
    flyTo(lima);
    settle(macro);

    service.publish(8, second.macroLayer(2));
    settings.set("VoskelTileLayerTag.8"_S, "second"_S);  // so that the source looks for new metadata
    // Lima in the new edition shows that the macro source has taken it up, before the view returns
    // to Zurich.
    ASSERT_TRUE(soon([&] { return has(lima, "second"); }));
    lookAt(zurich);
    EXPECT_TRUE(soon([&] { return has(zurich, "second"); }));
}

// The macro source's records outlive the file with the contents they speak of. They must be
// checked against that file, whatever tag they were confirmed under.
TEST_F(MacroTiles, OfAnyTagAreFetchedAgainWhenThePartnersFileWasLost) {
    keep("home"_S, zurich);
    keep("away"_S, sydney);
    ASSERT_TRUE(startPair());
    ASSERT_TRUE(reaches("home"_S, kVDDownloaded) && reaches("away"_S, kVDDownloaded));
    stop();

    // The same bytes under a new tag, under which only one of the areas is confirmed.
    VDCacheAreasSettings::shared()->removeNeighborhood("away"_S);
    // Because the contents are unchanged, `has` looks for "first" at the end although the edition
    // is "second".
    publish("second", allTiles("first"));
    ASSERT_TRUE(startPair());
    // Waits until the macro source's file has taken over the new tag, so that the two areas really
    // differ in what confirms them.
    ASSERT_TRUE(soon([&] { return numberFrom("SELECT current_tag = 'second' FROM bake"_S, 8) == 1; }));
    settle(macro);
    stop();

    // Replaces the display source's file, while 8.db still records both areas as handed over.
    BaseFile::writeStringToFile(str(folder.path("0.db")), "a damaged file"_S);
    keep("away"_S, sydney);
    ASSERT_TRUE(startPair());
    ASSERT_TRUE(reaches("home"_S, kVDDownloaded) && reaches("away"_S, kVDDownloaded));
    EXPECT_TRUE(has(zurich));
    EXPECT_TRUE(has(sydney));
}

// A partner's file can open without trouble and still lack tiles that the macro records promise.
TEST_F(MacroTiles, AreFetchedAgainWhenThePartnersFileIsAnOlderOneOrHasHoles) {
    BaseString *file = str(folder.path("0.db")), *copy = str(folder.path("copy"));
    keep("home"_S, zurich);
    ASSERT_TRUE(startPair());
    ASSERT_TRUE(reaches("home"_S, kVDDownloaded));
    stop();
    // Copied after `stop`, when the file is closed and complete.
    ASSERT_TRUE(BaseFile::copyFile(file, copy));
    keep("away"_S, sydney);
    ASSERT_TRUE(startPair());
    ASSERT_TRUE(reaches("away"_S, kVDDownloaded));
    stop();

    // 0.db is now from before "away" was downloaded, whereas 8.db is from after it.
    ASSERT_TRUE(BaseFile::copyFile(copy, file));
    ASSERT_TRUE(startPair());
    EXPECT_TRUE(reaches("away"_S, kVDDownloaded));
    EXPECT_TRUE(has(sydney));
    stop();

    // As earlier versions have left their files.
    numberFrom(formatted("DELETE FROM tiles WHERE id < -1 OR id = %u", idAt(zurich)));
    numberFrom("DELETE FROM tiles WHERE id < -1"_S, 8);
    ASSERT_TRUE(startPair());
    EXPECT_TRUE(reaches("home"_S, kVDDownloaded));
    EXPECT_TRUE(has(zurich));
}

// The new edition arrives in part and then the server fails. Where the successor is missing, the
// old tile must stay although its macro tile is in no list any more.
TEST_F(MacroTiles, OfTheLastEditionStayWhileTheirSuccessorsCannotBeHad) {
    const auto route = makeRetained<StraightRoute>("Trip"_S, zurich, BaseGeoPoint{zurich.longitude + 1, 47});
    publish("coarse", allTiles("coarse"), 1);
    useRoute(route);
    ASSERT_TRUE(startPair());
    ASSERT_TRUE(reaches("#CurrentRoute"_S, kVDDownloaded));
    stop();

    // Macro tiles move from level 1, where each holds 1 + 4 + 16 = 21 tiles, to level 2 with 1 + 4
    // = 5, so old and new ones do not match one to one.
    publish("fine", allTiles("fine"), 2);
    // Holds back just the macro tile with Zurich's deepest tile; the rest of the new edition can
    // be fetched.
    server.setFault("/tiles/data/8/2/" + std::to_string(idAt(zurich, 2)), Fault::Unavailable);
    ASSERT_TRUE(startPair());
    // The tile two levels higher is renewed already, so the cache really holds a mix of both
    // editions.
    ASSERT_TRUE(soon([&] { return cached(zurich, 1) == contentOf(idAt(zurich, 1), "fine"); }));
    settle(macro);
    stop();

    server.setFault("/", Fault::Unavailable);
    RouteOutline::setInUse(nullptr);  // the host loads it after the map
    ASSERT_TRUE(startPair());
    connect(true, false);  // has all areas looked at once more
    // The macro source is asked twice, as what the partner does in between may give it new work.
    for (Source* each : {macro.get(), source.get(), macro.get()}) settle(each);
    EXPECT_TRUE(has(zurich, "coarse"));
}

// The metadata of the new edition can be had but none of its macro tiles, over three starts with a
// full shrink in each.
TEST_F(MacroTiles, OfTheLastEditionOutliveCleanUpsAndRestartsUntilTheirSuccessorsCome) {
    keep("home"_S, zurich);
    ASSERT_TRUE(startPair());
    ASSERT_TRUE(reaches("home"_S, kVDDownloaded));
    stop();

    publish("coarse", allTiles("coarse"), 1);
    server.setFault("/tiles/data/8/", Fault::Unavailable);
    for (int run = 0; run < 3; ++run) {
        ASSERT_TRUE(startPair());
        ASSERT_TRUE(reaches("home"_S, kVDDownloading));
        // The old macro tiles are not in the new edition's list, so a shrink could take them for
        // waste, though nothing has replaced them.
        shrinkFully();
        for (Source* each : {macro.get(), source.get(), macro.get()}) settle(each);
        EXPECT_TRUE(has(zurich)) << run;
        stop();
    }
    server.setFault("/tiles/data/8/", Fault::None);
    ASSERT_TRUE(startPair());
    EXPECT_TRUE(soon([&] { return has(zurich, "coarse"); }));
}

// The view was complete thanks to macro contents, and so the display source has not fetched those
// tiles itself. When their area goes, the view still needs them.
TEST_F(MacroTiles, LeaveNoHoleInTheViewWhenTheyGo) {
    keep("home"_S, zurich);
    ASSERT_TRUE(startPair());
    ASSERT_TRUE(reaches("home"_S, kVDDownloaded));
    lookAt(zurich);
    ASSERT_TRUE(reaches("#CurrentDisplay"_S, kVDDownloaded));

    VDCacheAreasSettings::shared()->removeNeighborhood("home"_S);
    shrinkFully();
    // Waits for the records to go first; otherwise the check below could pass on the old tile
    // before anything was deleted.
    ASSERT_TRUE(soon([&] { return numberFrom("SELECT count(*) FROM tiles WHERE id >= 0"_S, 8) == 0; }));
    EXPECT_TRUE(soon([&] { return has(zurich); }));
}

// Layer 8 offers a single macro tile whose bytes cannot be decoded.
TEST_F(MacroTiles, ThatAreDamagedOrUnlistedDoNotEndTheSource) {
    service.publish(0, TileLayer::fromTiles("broken", {}, allTiles("broken")));
    service.publish(8, TileLayer::fromTiles("broken", {{"max_lod", "0"}}, {{idAt(zurich, 0), "\x12\x7f cut"}}));
    LoggedMessages log(LogLevel::Error);
    keep("home"_S, zurich);
    ASSERT_TRUE(startPair());
    // A second message with the source's path shows that it is still at work after the first
    // failure.
    ASSERT_TRUE(soon([&] { return log.count(macro->getPath()->view()) > 1; }));
    EXPECT_TRUE(reaches("home"_S, kVDDownloading));
    // Nothing of the damaged tile may be recorded as received, or it would not be fetched again.
    EXPECT_EQ(numberFrom("SELECT count(*) FROM tiles WHERE md5 NOT NULL OR id = -1"_S, 8), 0);
}

// Writes to the caches at random and is killed while doing so. The files left behind must not
// promise a tile that they do not hold.
TEST_F(MacroTiles, SurviveAKillAtAnyMoment) {
    const auto useFolder = [](const std::string& path) {
        StoragePaths::setPathForKey(str(path), "sp_path_key_cache"_S);
    };
    std::mt19937 random(std::random_device{}());
    const auto write = [&](const std::string& path) {
        BaseAutoreleaseInstance pool;
        // Only the first call starts the pair; later ones go on with it.
        if (!pair) {
            useFolder(path);
            // Ten times shorter than usual, so that more commits fall into the time in which the
            // kill may come. It has to be set before the start.
            pace.commitDelay = 0.002;
            startPair();
            keep("home"_S, {8, 47}, 1'000'000);
            // However slow the machine is, there is something to lose.
            eventually([&] {
                BaseAutoreleaseInstance turn;
                // A connection of its own sees only what has been committed, which is what a kill
                // leaves. It cannot be opened until the file exists.
                SQLWrapper* macros = SQLWrapper::open(str(path + "/8.db"), SQLMode::ReadOnly | SQLMode::Unshared);
                bool hasRecord = false;
                return macros &&
                       macros->executeQuery("SELECT count(*) FROM tiles WHERE id >= 0 AND md5 NOT NULL"_S,
                                            &hasRecord) &&
                       hasRecord;
            });
        }
        // Longitudes from -180 to 179 and latitudes from -80 to 79, so that areas and view keep
        // changing and tiles are both added and dropped.
        const BaseGeoPoint place{random() % 360 - 180.0, random() % 160 - 80.0};
        keep("home"_S, place, 1'000'000);
        lookAt(place);
        if (random() % 4 == 0) shrinkFully();
        std::this_thread::sleep_for(std::chrono::milliseconds(random() % 200));
    };
    int records = 0;
    const auto check = [&](const std::string& path) {
        BaseAutoreleaseInstance pool;
        const auto validTiles = [&](SQLWrapper* cache) {
            BaseBuffer* list = nullptr;
            EXPECT_TRUE(cache->executeQuery("SELECT tag_tiles_list FROM bake"_S, &list));
            return decodeTileList(list)->numbers();
        };
        // A missing row gives an empty buffer, so that the comparisons below fail with a message
        // instead of on a null pointer.
        const auto dataOf = [](SQLWrapper* cache, uint32_t id) {
            BaseBuffer* data = nullptr;
            cache->executeQuery("SELECT data FROM tiles WHERE id=?"_S, id, &data);
            return data ? data : BaseBuffer::bufferWithBytes("", 0);
        };
        // Opened for writing, because SQLite may first have to recover what the killed writer had
        // left unfinished.
        SQLWrapper* display = SQLWrapper::open(str(path + "/0.db"), SQLMode::ReadWrite);
        SQLWrapper* macros = SQLWrapper::open(str(path + "/8.db"), SQLMode::ReadWrite);
        ASSERT_TRUE(display && macros);
        // Collects what both files claim: the tiles that the display source lists as valid, and
        // those that the macro records say it was given.
        std::vector<uint32_t> promised = validTiles(display);
        BaseBuffer* record = nullptr;
        for (SQLCursor row(macros, "SELECT data FROM tiles WHERE id >= 0 AND md5 NOT NULL"_S, &record); row.hasRow;
             ++row, ++records)
            for (const uint32_t id : idsOf(decodeMacroTile(record)->tile_ids)) promised.push_back(id);
        // A macro tile that counts as valid needs its record; the list's own id is the exception.
        for (const uint32_t id : validTiles(macros))
            EXPECT_TRUE(id == TileLayer::listId || dataOf(macros, id)->length() > 0);
        for (const uint32_t id : promised)
            EXPECT_TRUE(make<TileCubic>(uint64_t{id})->lod > deepestLevel ||
                        dataOf(display, id)->view() == contentOf(id))
                << id;
    };
    killWhileWriting(write, check);
    // Guards against a run that passes because the kills came before there was any record to
    // check.
    EXPECT_TRUE(records > 0 || IsSkipped());
}

// The user's list of areas

TEST_F(UserAreas, AreKnownByNameAndThoseOfRoutesAlsoByTheirRoute) {
    constexpr BaseGeoPoint pole{0, 90};
    auto* changes = make<Heard>(notification::userAreasChanged);
    auto* settings = VDCacheAreasSettings::shared();
    const auto names = [&] {
        auto* list = settings->getNeighborhoodNameList();
        list->sortAscending();
        return std::string(BaseString::componentsJoinedByString(list, " | "_S)->view());
    };
    // "007" and "7" are equal as numbers but must remain two names, also in the database. The
    // second "7" replaces the first.
    keep("007"_S, zurich, 1000);
    keep("7"_S, lima, 1000);
    keep("7"_S, sydney, 5000);
    keep("Pole"_S, pole, 5000);
    // A point without coordinates and a radius that is not a number are both turned away.
    keep("nowhere"_S, {});
    keep("no size"_S, lima, std::nan(""));
    auto* route = make<StraightRoute>("Trip"_S, zurich, lima);
    // Saving a route does not make an area of it by itself.
    NotificationCenter::notify(notification::routeSaved, Dict("route"_S, route));
    EXPECT_EQ(names(), "007 | 7 | Pole");

    UnitVectorPolygon* line = unitVectorsOf(route->getWaypointsPolygon());
    settings->addOrUpdateRouteNeighborhood(1, "Old"_S, line, 10);
    // The same name again replaces the area and now ties it to the timestamp of `route`, so that
    // the rename below applies to it.
    settings->addOrUpdateRouteNeighborhood(1700000000.25, "Old"_S, line, 20);
    EXPECT_EQ(settings->getAllAreas()->dictionaryForKey("Old"_S)->doubleForKey("radius"_S), 20);
    NotificationCenter::notify(notification::routeRenamed, Dict("route"_S, route));
    // Four valid calls of `keep`, two for "Old" and one for the rename make 7; the refused areas
    // and the saved route add none. Removing an unknown name is announced too, which makes 8.
    EXPECT_TRUE(runsUntil([&] { return changes->all->count() == 7u; }));
    settings->removeNeighborhood("unknown"_S);
    EXPECT_EQ(changes->all->count(), 8u);

    // A new object has to read everything from the disk. `names` refers to the variable and so
    // asks this one from here on.
    settings = make<VDCacheAreasSettings>();  // as after a restart
    EXPECT_EQ(names(), "007 | 7 | Pole | Trip (A-B)");
    BaseDictionary* areas = settings->getAllAreas();
    // The rename has also replaced the radius of 20 by the usual one for routes.
    EXPECT_EQ(areas->dictionaryForKey("Trip (A-B)"_S)->doubleForKey("radius"_S), 50'000);
    // "7" must have the place of its second call. The pole is the hard case for a circle, as
    // longitude has no meaning there.
    for (const auto& [name, centre] : {std::pair{"7"_S, sydney}, {"Pole"_S, pole}}) {
        UnitVectorPolygon* circle =
            VDCacheAreasSettings::polygonsOfArea(areas->dictionaryForKey(name))->objectAtIndex(0);
        EXPECT_TRUE(circle->isClosed());
        for (const auto& point : circle->points()) {
            double distance = 0;
            // Measured along the ellipsoid, so the circle has to be right to 10 cm on the earth's
            // true shape, not just on a sphere.
            GeoCalculus::inverseGeodeticCartesian(centre.toCartesian(), point, &distance);
            EXPECT_NEAR(distance, 5000, 0.1);
        }
    }
}

TEST_F(UserAreas, OfARouteFollowItsNewNameButNeitherACopyNorANamesake) {
    constexpr BaseGeoPoint bern{7.5, 46.9};
    const RoutesFolder folder;
    RouteManager* manager = RouteManager::shared();
    auto* settings = VDCacheAreasSettings::shared();
    // One step may post work for the next, from the event loop to the disk writer and back, so
    // both are emptied in turn.
    const auto areas = [&] {
        for (int step = 0; step < 3; ++step) {  // the route is saved, its copies are looked for, the area changes
            DiskWriter::finish();
            BaseEventLoop::sharedInstance()->drain();
        }
        auto* names = settings->getNeighborhoodNameList();
        names->sortAscending();
        return std::string(BaseString::componentsJoinedByString(names, " | "_S)->view());
    };
    const auto plan = [&](BaseString* name, BaseString* file) {
        Route* route = routeThrough({{zurich, NAN, "A"_S}, {bern, NAN, "B"_S}}, name);
        route->setFilePath(folder.file(file->view()));
        // "Alps/Trip.rte" lies in a subfolder that does not exist yet, and saving needs it.
        BaseFile::createDirectoryAtPath(route->filePath()->stringByDeletingLastPathComponent(), true);
        EXPECT_TRUE(route->save());
        return route;
    };
    const auto stampOf = [](Route* route) { return BaseString::doubleValue(route->getOriginalTimestamp()); };
    // Has parentheses in its own name, so the rename must not take "(old)" for the part with the
    // waypoints.
    Route* trip = plan("Trip (old)"_S, "Alps/Trip.rte"_S);
    settings->addOrUpdateRouteNeighborhood(stampOf(trip), "Trip (old) (A-B)"_S, nullptr, 1);

    // The copy lies in another file under another name. Editing it must leave the area to the
    // route it was copied from.
    Route* copy = trip->copy();
    copy->setName("Trip"_S);
    copy->setFilePath(folder.file("Trip.rte"));
    manager->setCurrentRoute(copy, true);
    copy->addWaypointDictionary(PlannedPoint{{7, 46}, NAN, "C"_S}.dictionary());
    EXPECT_EQ(areas(), "Trip (old) (A-B)");

    manager->setCurrentRoute(trip, true);
    manager->renameCurrentRoute("Tour"_S);
    EXPECT_EQ(areas(), "Tour (A-B)");

    // The same waypoints but a route of its own. Given the name "Tour", its area would collide
    // with the first one's and gets a 2 instead of replacing it.
    Route* namesake = plan("Other"_S, "Other.rte"_S);
    settings->addOrUpdateRouteNeighborhood(stampOf(namesake), "Other (A-B)"_S, nullptr, 1);
    manager->setCurrentRoute(namesake, true);
    namesake->setName("Tour"_S);
    EXPECT_EQ(areas(), "Tour (A-B) | Tour (A-B) 2");
}

// The list changes in memory before the disk has agreed, so a refused write has to undo both a new
// area and a changed one.
TEST_F(UserAreas, AreTakenBackWhenTheDiskRefusesThem) {
    keep("home"_S, zurich, 1000);
    DiskWriter::finish();
    auto* changes = make<Heard>(notification::userAreasChanged);
    BaseString* path = StoragePaths::documentsDirectory()->stringByAppendingPathComponent("user_cached_areas.db"_S);
    const Retained file = SQLWrapper::open(path, SQLMode::ReadWrite);
    // Makes SQLite refuse writes over the connection that the list shares, until it is set back to
    // 0.
    file->executeQuery("PRAGMA query_only=1"_S);
    keep("away"_S, lima, 1000);
    keep("home"_S, zurich, 2000);
    DiskWriter::finish();
    file->executeQuery("PRAGMA query_only=0"_S);
    BaseDictionary* areas = VDCacheAreasSettings::shared()->getAllAreas();
    EXPECT_EQ(areas->count(), 1u);
    // The old radius, not the 2000 that could not be written.
    EXPECT_EQ(areas->dictionaryForKey("home"_S)->doubleForKey("radius"_S), 1000);
    // Two changes came from `keep`; at least one more has to tell listeners that they were undone.
    EXPECT_GT(changes->all->count(), 2u);
}

// A locked file is no refusal: unlike above, the changes are kept in memory and written later.
TEST_F(UserAreas, WaitForAFileThatAnotherProgramHolds) {
    keep("old"_S, zurich, 1000);
    DiskWriter::finish();
    BaseString* path = StoragePaths::documentsDirectory()->stringByAppendingPathComponent("user_cached_areas.db"_S);
    // With no waiting time the writes below fail at once instead of after the usual wait for the
    // lock.
    sqlite3_busy_timeout(SQLWrapper::open(path, SQLMode::ReadWrite)->connection(), 0);
    // Unshared, as only a separate connection can lock out the one that the list uses.
    const Retained other = SQLWrapper::open(path, SQLMode::ReadWrite | SQLMode::Unshared);
    ASSERT_TRUE(other->executeQuery("BEGIN EXCLUSIVE"_S));
    keep("new"_S, lima, 1000);
    VDCacheAreasSettings::shared()->removeNeighborhood("old"_S);
    DiskWriter::finish();
    ASSERT_TRUE(other->executeQuery("COMMIT"_S));
    // Gives the changes that found the file locked another chance to be written.
    VDCacheAreasSettings::saveForTheNextStart();
    DiskWriter::finish();
    // The first shows what is in memory, the second what a new start would read from the disk.
    for (VDCacheAreasSettings* areas : {VDCacheAreasSettings::shared(), make<VDCacheAreasSettings>()}) {
        EXPECT_TRUE(areas->getAllAreas()->containsKey("new"_S));
        EXPECT_FALSE(areas->getAllAreas()->containsKey("old"_S));
    }
}

TEST_F(UserAreas, AreKeptAsideWhenTheirFileIsDamaged) {
    constexpr BaseString* key = "sp_path_key_documents"_S;
    VDCacheAreasSettings::shared();  // stays where it is
    BaseString* folderBefore = StoragePaths::getPathForKey(key);
    // The first page, and that of the rows.
    for (const char* text : {"SQLite format", "home"}) {
        const TemporaryFolder documents;
        StoragePaths::setPathForKey(str(documents.path()), key);
        const auto areasAfterKeeping = [](BaseString* name) {
            // Frees the list before the file is damaged or read, so that the next call starts with
            // a new one.
            BaseAutoreleaseInstance pool;
            auto* areas = make<VDCacheAreasSettings>();
            areas->addOrUpdateWaypointNeighborhood(name, zurich.toCartesian(), 1000);
            DiskWriter::finish();
            return areas->getAllAreas()->count();
        };
        BaseString* path = str(documents.path("user_cached_areas.db"));
        EXPECT_EQ(areasAfterKeeping("home"_S), 1u);
        damageFile(path, text, Damage::OfItsPage);
        BaseBuffer* damaged = BaseFile::contentsAtPath(path);

        // Only "away" is there: the damaged file was replaced by a working one, and the new area
        // was not lost with the old.
        EXPECT_EQ(areasAfterKeeping("away"_S), 1u) << text;
        // The damaged file keeps its exact bytes under another name, in case something can be
        // saved from it.
        EXPECT_TRUE(objectsAreEqual(BaseFile::contentsAtPath(formatted("%S.damaged", path)), damaged)) << text;
    }
    StoragePaths::setPathForKey(folderBefore, key);
}

TEST_F(UserAreas, AreKeptOnceTheirFileCanBeOpened) {
    constexpr BaseString* key = "sp_path_key_documents"_S;
    VDCacheAreasSettings::shared();  // stays where it is
    BaseString* folderBefore = StoragePaths::getPathForKey(key);
    const TemporaryFolder documents;
    StoragePaths::setPathForKey(str(documents.path()), key);
    const std::string obstacle = documents.path("user_cached_areas.db");
    // A folder with the file's name makes opening fail while the list is created. It is gone
    // before the first area is added.
    std::filesystem::create_directory(obstacle);
    auto* areas = make<VDCacheAreasSettings>();
    std::filesystem::remove(obstacle);
    areas->addOrUpdateWaypointNeighborhood("home"_S, zurich.toCartesian(), 1000);
    DiskWriter::finish();
    EXPECT_EQ(areas->getAllAreas()->count(), 1u);
    // Read by a second object, which proves that the area has reached the disk.
    EXPECT_EQ(make<VDCacheAreasSettings>()->getAllAreas()->count(), 1u);

    const Retained otherProgram = SQLWrapper::open(str(obstacle), SQLMode::Unshared);
    ASSERT_TRUE(otherProgram->executeQuery("BEGIN EXCLUSIVE"_S));
    // Making the list and changing it must return sooner than this, that is, without waiting for
    // the lock.
    constexpr double asLongAsQueriesWait = 5;  // seconds
    const double start = platform::monotonicSeconds();
    areas = make<VDCacheAreasSettings>();
    areas->addOrUpdateWaypointNeighborhood("away"_S, lima.toCartesian(), 1000);
    // This list could not read the file yet, so it does not know "home". The removal has to be
    // remembered until the file is free.
    areas->removeNeighborhood("home"_S);
    EXPECT_TRUE(areas->getAllAreas()->containsKey("away"_S));
    EXPECT_LT(platform::monotonicSeconds() - start, asLongAsQueriesWait);
    ASSERT_TRUE(otherProgram->executeQuery("COMMIT"_S));
    // A further change after the lock is gone brings the pending ones to the disk as well: "away"
    // and "later" remain, and "home" is gone.
    areas->addOrUpdateWaypointNeighborhood("later"_S, sydney.toCartesian(), 1000);
    DiskWriter::finish();
    for (VDCacheAreasSettings* each : {areas, make<VDCacheAreasSettings>()}) {
        EXPECT_EQ(each->getAllAreas()->count(), 2u);
        EXPECT_FALSE(each->getAllAreas()->containsKey("home"_S));
    }
    StoragePaths::setPathForKey(folderBefore, key);
}
