/*
 * Starts the moving map with numbered sets of data sources and checks which loaders each set
 * brings, what they draw and what a pick on the map finds. The fixture's startSet writes the
 * settings and starts the map, loaderTypes reads the loaders' kinds once the background thread has
 * caught up, and leadsTo follows a pick from a place on the globe to the payload behind it. Data
 * comes from the fixture's own server or from database files the tests write. Settings, files and
 * published data have to be in place before the step that reads them, so the order within a test
 * matters.
 */
#include <gmock/gmock.h>

#include <iostream>

#include "aeronautics/wp/waypointNotifications.h"
#include "core/io/CloudFoldersManager.h"
#include "core/io/dataFolders.h"
#include "core/notifications/NotificationCenter.h"
#include "core/values/BaseDate.h"
#include "fixtures/HostedMap.h"
#include "fixtures/PlainWaypointFile.h"
#include "fixtures/TemporaryFolder.h"
#include "geography/tiles/TileCubic.h"
#include "server/TileService.h"
#include "server/sampleNotams.h"
#include "vectordataengine/database/VDPayloadGetter.h"
#include "vectorengine/scene/VERaycastResult.h"
#include "vectormovingmap/loading/DataSourceSetup.h"
#include "writer/VectorDatabaseWriter.h"

namespace {

using enum VEDataKind;
using Aero::AirspaceType;
using Aero::WaypointType;
using testing::Contains;

class SourceSets : public HostedMap {
protected:
    // Can be called repeatedly in one test, as the loop over the sets does. Only the notam server
    // is named here; a test that needs the tile server names it itself.
    void startSet(int32_t set) {
        settings.set("VoskelNotamURL"_S, server.url("/notams/get_files"));
        settings.set("vector_sources_set"_S, set);
        start();
    }
    std::vector<VEDataKind> loaderTypes() {
        // Held by shared pointer and captured by value, because the queued task may still run
        // after the wait has given up and this method has returned.
        const auto isServed = std::make_shared<std::atomic<bool>>();
        // The list belongs to the background's work, so a marker is sent through its thread first.
        // Once the marker is set, the thread has come round to tasks from this side, and the list
        // is read after that.
        background()->runOnThread([=] { *isServed = true; });
        EXPECT_TRUE(framesUntil([=] { return isServed->load(); }));
        std::vector<VEDataKind> types;
        for (auto* loader : *background()->getSourcesList()) types.push_back(loader->type);
        return types;
    }

    /// Whether a pick at the place comes to lead to a payload that has the text under the key.
    bool leadsTo(const BaseGeoPoint& place, BaseString* key, std::string_view text) {
        // Tiles arrive over several frames, so the pick is repeated until it succeeds or the wait
        // gives up. A place that never matches therefore costs the full waiting time.
        return framesUntil([&] {
            BaseGeoPoint picked;
            for (auto* hit : ItemsOf<VERaycastResult>(api()->raycast(api()->geoToPixel(place), picked))) {
                // A hit carries no payload itself; its category and identifier together are what
                // the payload is looked up by.
                BaseDictionary* payload = VDPayloadGetter::findPayload(static_cast<uint8_t>(hit->category),
                                                                       static_cast<uint64_t>(hit->identifier));
                // A hit whose payload isn't found counts as a miss and the next hit is tried, so
                // things lying over each other don't hide the one sought.
                if (orEmpty(payload)->stringForKey(key, ""_S)->view() == text) return true;
            }
            return false;
        });
    }

    SampleServer server;
};

// The kinds are compared with their order, so moving a loader within a set fails here too. Set 3
// has no loaders and still has to get through a pass.
TEST_F(SourceSets, EachStartsWithItsLoadersAndGetsThroughAPass) {
    const struct {
        int32_t set;
        std::vector<VEDataKind> types;
    } cases[] = {
        {0,  // weather stations only where the host brings their list along
         {kAdvisory, kTerrain, kNone, kTileCacheInfo, kHPK, kSatelliteImages, kOSM, kGeoObjects, kMoraGrid, kNotam,
          kBuiltinWaypoint, kBuiltinAirspaces, kUserWaypoint, kUserAirspace}},
        {1, {kTerrain}},
        {2, {kVMap0Borders, kTestLayer}},
        {3, {}},
        {4, {kOSM}},
        {5, {kTerrain}},
        {6, {kSatelliteImages}},
        {7, {kGeoObjects}},
        {8, {kNotam}},
        {92, {kSatelliteImages}},
        {93, {kOSM, kBuiltinWaypoint, kTileCacheInfo}},
        {94, {kHPK}},
        {95, {kBuiltinWaypoint}},
        {96, {kNone}},
        {97, {kUserAirspace}},  // set 0 has made the user's file
        {98, {kBuiltinAirspaces}},
    };
    // Both files are written and finished before the first start, with a tile table but no tiles
    // in it.
    for (const auto& [file, table] : {std::pair{"satellite", "tiles"_S}, {"tiles", "tiles_compr"_S}}) {
        VectorDatabaseWriter database(
            formatted("%S/development_%s.vtdb", StoragePaths::privateDirectory(), file)->utf8());
        database.addTileTable(table);
        database.finish();
    }
    // Without this setting the complete map has no kNotam loader, and the list for set 0 wouldn't
    // match.
    settings.set(setting::notamsOnMap, true);
    for (const auto& c : cases) {
        SCOPED_TRACE(c.set);
        startSet(c.set);
        EXPECT_EQ(loaderTypes(), c.types);
        // The witness joins after the kinds were compared, so it isn't among them. It returns no
        // data; a count above zero just shows that the loading reached it with the set's own
        // loaders present.
        auto* witness = make<ScriptedLoader>([](TileAbstract*) { return nullptr; });
        background()->addSource(witness);
        EXPECT_TRUE(framesUntil([=] { return witness->loadedTileCount > 0; }));
    }
}

// Red rises with the column and green with the row, so a colour tells which texel it came from. At
// a local point of 0.25 the channel should be near 64; a mirrored picture would show about 192.
TEST_F(SourceSets, AServedPictureLiesOnItsTileTheRightWayRound) {
    const CubicGeoPointT<double> centre = BaseGeoPoint{8, 47}.toCartesian().toCubic(anyFace);
    auto* tile = make<TileCubic>(centre, 3);
    BaseImage* ramps = BaseImage::imageWithSize(256, 256, 4);
    for (uint32_t y = 0; y < 256; ++y)
        for (uint32_t x = 0; x < 256; ++x)
            ramps->pixelRow(y)[x] = {static_cast<uint8_t>(x), static_cast<uint8_t>(y), 0, 255};
    // The layer has this one tile, which contains the middle of the picture.
    TileService(server).publish(
        100, TileLayer::fromTiles(
                 "ramps", {{"data_structure", "\"cubic_tile\""}, {"max_lod", "3"}},
                 {{static_cast<uint32_t>(tile->packedId()), std::string(BaseImage::encodePNG(ramps)->view())}}));
    settings.set("VoskelTileServerURL"_S, server.url());
    startSet(2);

    // The ramps have no blue, so blue falling to 0 in the middle tells that the served picture has
    // replaced the ground there.
    EXPECT_TRUE(framesUntil([&] { return (colorAt(middle) & 0xFF) == 0; }));
    settle();
    picture().keepAs("raster");
    const BasePointT<double> local = tile->localPointForCubicPoint(centre);
    // The packed colour has red above green above blue. The tolerance of 2 allows for about two
    // texels, as neighbouring texels differ by one step.
    EXPECT_NEAR(colorAt(middle) >> 16, 256 * local.x, 2);
    EXPECT_NEAR(colorAt(middle) >> 8 & 0xFF, 256 * local.y, 2);
}

TEST_F(SourceSets, TheCompleteMapComesOnceTheSettingsNameItsServer) {
    server.recordRequests();
    // Starts the map with no tile server known, so that the later setting alone has to set off the
    // requests.
    settings.remove("VoskelTileServerURL"_S);
    startSet(0);
    const std::vector<VEDataKind> types = loaderTypes();
    settings.set("VoskelTileServerURL"_S, server.url());
    for (const char* layer : {"/tiles/layers/0", "/tiles/layers/5", "/tiles/layers/7", "/tiles/layers/8"})
        EXPECT_TRUE(framesUntil([&] { return !server.requests(layer).empty(); })) << layer;
    // The order may change when the server becomes known, but the comparison counts duplicates: a
    // second loader of a kind left beside the first would fail.
    EXPECT_THAT(loaderTypes(), testing::UnorderedElementsAreArray(types));
}

TEST_F(SourceSets, TheCompleteMapHasNotamsWhileTheyAreWantedAndAPickLeadsToEachKindOfThing) {
    NotamService(server).publishDatabase(sampleNotams(BaseDate::currentTime()));
    // Places the camera before the start so that the points picked below, from 8.15 to 8.6 east
    // and 47.15 to 47.46 north, are in view.
    settings.set("camera.positionLon"_S, 8.4);
    settings.set("camera.positionLat"_S, 47.3);
    startSet(0);
    // Notams haven't been switched on yet. Asking for three other kinds as well keeps an empty
    // list from passing.
    EXPECT_THAT(loaderTypes(), testing::AllOf(testing::IsSupersetOf({kSatelliteImages, kUserWaypoint, kUserAirspace}),
                                              testing::Not(Contains(kNotam))));
    settings.set(setting::notamsOnMap, true);
    PlainWaypointFile own(userWaypointDatabasePath());
    own.addWaypoint("HOME", WaypointType::Waypoint, {8.6, 47.15});
    own.addZone("Meadow", AirspaceType::Danger, PlainWaypointFile::boxAround({8.15, 47.4}, 0.08, 0.05));
    // The rows went straight into the database, so the running map is told of them here, once for
    // waypoints and once for airspaces.
    for (auto* name : {notification::userWaypointsChanged, notification::userAirspacesChanged})
        NotificationCenter::notify(name);

    // LSZH isn't written by this test, unlike HOME and Meadow, so it shows that other waypoints
    // are found beside the user's own.
    EXPECT_TRUE(leadsTo({8.5481, 47.4581}, "waypoint_id"_S, "LSZH"));
    EXPECT_TRUE(leadsTo({8.6, 47.15}, "waypoint_id"_S, "HOME"));
    EXPECT_TRUE(leadsTo({8.15, 47.4}, "zone_name"_S, "Meadow"));
    EXPECT_TRUE(leadsTo({8.31, 47.2}, "payloadType"_S, "notams"));
    // Lies 0.025 degrees, about 2.8 km, north of the point before, where the pick has to lead to
    // the area instead.
    EXPECT_TRUE(leadsTo({8.31, 47.225}, "payloadType"_S, "area_notams"));
    settle();
    picture().keepAs("things to pick");

    own.database->executeQuery("DELETE FROM waypoints; DELETE FROM zones"_S);
    settings.set(setting::notamsOnMap, false);
    EXPECT_THAT(loaderTypes(), testing::Not(Contains(kNotam)));
}

// Answers with the paths a test has put under the kind, whatever the other two arguments are. The
// dictionary is public so that it can be filled after the shared manager exists.
class GroupFiles final : public CloudFoldersManager {
public:
    BaseArray* localFilesOfKind(BaseString* kind, BaseString*, bool) override { return paths->arrayForKey(kind); }
    const Retained<BaseDictionary> paths = makeRetained<BaseDictionary>();
};

/// In a process of its own: the first to ask for the manager of the groups' folders decides what that is.
using SourceSetsDeathTest = SourceSets;

TEST_F(SourceSetsDeathTest, APickLeadsToTheWaypointsAndAirspacesInTheFilesOfAGroup) {
    // The child runs the program anew up to the death test instead of forking, which would carry
    // over just the calling thread and not the map's others.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto tellWhatIsFound = [this] {
        // Declared before the pool and the databases, so the folder is destroyed after them.
        const TemporaryFolder folder;
        const BaseAutoreleaseInstance pool;
        PlainWaypointFile first(str(folder.path("first.db"))), second(str(folder.path("second.db")));
        first.addWaypoint("PLAIN", WaypointType::VOR, {7.8, 47});
        first.addZone("North", AirspaceType::C, PlainWaypointFile::boxAround({8, 47.15}, 0.1, 0.05));
        second.addZone("South", AirspaceType::C, PlainWaypointFile::boxAround({8, 46.85}, 0.1, 0.05));
        ensureAeroMessagesRegistered();
        auto* beacon = make<Aero::Waypoint>();
        beacon->idtext = "TILED"_S;
        beacon->type = WaypointType::NDB;
        VectorDatabaseWriter tiled(folder.path("tiled.vtdb"));
        tiled.addPointTable("points"_S, Aero::Waypoint::className);
        tiled.addPoint({8.2, 47}, beacon);
        tiled.finish();
        auto* group = cast<GroupFiles>(
            CloudFoldersManager::sharedManager([](auto) -> CloudFoldersManager* { return make<GroupFiles>(); }));
        // The first file is listed under both kinds, as it holds a waypoint and a zone. The
        // waypoints thus come from a plain and a tiled file, the airspaces from two plain ones.
        group->paths->setObjectForKey(Array(first.path, str(folder.path("tiled.vtdb"))), "waypoints"_S);
        group->paths->setObjectForKey(Array(first.path, second.path), "airspaces"_S);

        startSet(0);
        // The parent sees just the child's error output and exit code, so the results are printed
        // as digits. For example, 1011 would mean that TILED alone wasn't found.
        std::cerr << "found " << leadsTo({7.8, 47}, "waypoint_id"_S, "PLAIN")
                  << leadsTo({8.2, 47}, "waypoint_id"_S, "TILED") << leadsTo({8, 47.15}, "zone_name"_S, "North")
                  << leadsTo({8, 46.85}, "zone_name"_S, "South");
        end();
    };
    // std::exit doesn't destroy local objects. With the work in a lambda of its own, the folder,
    // pool and databases are gone before the exit.
    const auto child = [&] {
        tellWhatIsFound();
        std::exit(0);
    };
    EXPECT_EXIT(child(), testing::ExitedWithCode(0), "found 1111");
}

}  // namespace
