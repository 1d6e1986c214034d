/*
 * Tests how the map's centre, rotation, scale and mode answer to vehicle messages, pans, zooms,
 * clicks and remote calls. Most input arrives as notifications, and the result is read from the
 * manager or from the notifications it sends in turn. State that has to survive a restart goes
 * through the settings and through location files in a temporary documents folder. Tests that need
 * a certain start therefore write the settings first and then make a new manager.
 */
#include <gmock/gmock.h>

#include "aeronautics/routes/routeNotifications.h"
#include "aeronautics/vehicleKeys.h"
#include "core/io/dataFolders.h"
#include "fixtures/ChangedSettings.h"
#include "fixtures/Heard.h"
#include "fixtures/ScriptedFlight.h"
#include "fixtures/TemporaryFolder.h"
#include "fixtures/remoteCall.h"
#include "movingmap/LocationFile.h"
#include "movingmap/OGLMovingMapInteractionManager.h"
#include "movingmap/OGLWorldManager.h"
#include "movingmap/WorldManagerAbstract.h"
#include "sensors/filters/GlobalTimeRefreshFilters.h"

using testing::HasSubstr;
using Mode = WorldManagerAbstract::Mode;

namespace {

// Allows a millionth of a degree, about 0.11 m of latitude. Longitudes are compared as they are,
// so 180.1 and -179.9 do not match although they are the same meridian.
MATCHER_P(IsAt, place, "") {
    *result_listener << arg.longitude << ", " << arg.latitude;
    return std::abs(arg.longitude - place.longitude) < 1e-6 && std::abs(arg.latitude - place.latitude) < 1e-6;
}

class WorldManager : public testing::Test {
protected:
    static constexpr BaseGeoPoint zurich{8.5, 47.5}, bern{7.5, 46.9};
    static constexpr BaseString* documentsKey = "vsk_sp_path_key_documents"_S;

    WorldManager() {
        setMainThread();
        // The folder has to be set before the first manager is made, since a manager can begin at
        // a location read from a file there.
        StoragePaths::setPathForKey(str(documents.path()), documentsKey);
        for (auto* key : {"ogl_wm_world_mode"_S, "ogl_wm_lat"_S, "ogl_wm_lon"_S, "ogl_wm_crs"_S, "ogl_wm_scale"_S})
            settings.remove(key);
        restart();
    }
    ~WorldManager() override { StoragePaths::setPathForKey(nullptr, documentsKey); }

    // The new manager is made before the old one is let go, and it is handed nothing: what it
    // takes over has to come from state outside both.
    void restart() { world = makeRetained<OGLWorldManager>(); }
    static void send(BaseString* name, BaseDictionary* data = Dict()) { NotificationCenter::notify(name, data); }
    // Only sends the message and leaves the values of the shared Vehicle alone. Without a course
    // it reports 0, which also turns a map that follows the track.
    void flyTo(const BaseGeoPoint& place, double course = 0) {
        send(notification::vehicleMoved, Dict(vehicleKey::longitude, place.longitude, vehicleKey::latitude,
                                              place.latitude, vehicleKey::smoothCourse, course));
    }
    static void panTo(const BaseGeoPoint& place) {
        NotificationCenter::notify(notification::panToLocation, place.toDictionary());
    }
    static BaseDictionary* areaOf(double west, double south, double east, double north) {
        return Dict("area_min_long"_S, west, "area_min_lat"_S, south, "area_max_long"_S, east, "area_max_lat"_S, north);
    }
    static BaseGeoPoint northOf(const BaseGeoPoint& place, double metres) {
        return {place.longitude, place.latitude + metres / metresPerDegree};
    }
    // Mode 0 is Free. The values take effect through the restart, so a vehicle message sent
    // earlier has to be sent again for the new manager.
    void beginFreeAt(const BaseGeoPoint& place, double rotation, double scale) {
        settings.set("ogl_wm_world_mode"_S, 0);
        settings.set("ogl_wm_lon"_S, place.longitude);
        settings.set("ogl_wm_lat"_S, place.latitude);
        settings.set("ogl_wm_crs"_S, rotation);
        settings.set("ogl_wm_scale"_S, scale);
        restart();
    }

    // Declared first and so destroyed last, after the manager and the settings.
    const TemporaryFolder documents;
    ChangedSettings settings;
    Retained<OGLWorldManager> world;
};

// Answers with the same dictionary for any place, so a test can check afterwards whether a click
// has changed it.
class Provider final : public InteractiveContentProvider {
public:
    explicit Provider(BaseDictionary* content) : content(content) {}
    BaseDictionary* contentAt(const BasePointT<double>&, const BaseGeoPoint&, BaseString*) override { return content; }
    Retained<BaseDictionary> content;
};

}  // namespace

TEST_F(WorldManager, FollowsTheSensorsUntilItIsPannedAwayAndAgainAfterAReset) {
    ScriptedFlight flight;
    const auto freed = makeRetained<Heard>(notification::freeModeEntered);
    flight.arriveAfter(3, {.position = zurich, .speed = 50, .course = 90});
    EXPECT_THAT(world->centre(), IsAt(zurich));
    EXPECT_EQ(world->rotation(), 0);
    // North up keeps the vehicle in the middle of the 320 by 480 display; track up puts it at a
    // height of 160, a third from the bottom, to show more of what lies ahead.
    EXPECT_EQ(world->pixelForGeographicPoint(zurich, true), (BasePointT<double>{160, 240}));

    world->setMode(Mode::TrackUp, true);
    flight.arriveAfter(3, {.position = bern, .speed = 50, .course = 230});
    EXPECT_EQ(world->rotation(), 230);
    EXPECT_EQ(world->pixelForGeographicPoint(bern, true), (BasePointT<double>{160, 160}));

    NotificationCenter::notify(notification::panToWaypoint, Dict("waypoint_longitude"_S, 9, "waypoint_latitude"_S, 45));
    // The flight goes on, but a panned map keeps both its centre and the rotation of 230 it had
    // when it was panned.
    flight.arriveAfter(3, {.position = zurich, .speed = 50, .course = 10});
    EXPECT_THAT(world->centre(), IsAt((BaseGeoPoint{9, 45})));
    EXPECT_EQ(world->rotation(), 230);
    EXPECT_EQ(freed->all->count(), 1u);

    // A null leaves the map where it was panned to; only false brings it back to the vehicle with
    // north at the top.
    remoteCall(world, "resetWorldMode", "[null]");
    EXPECT_EQ(remoteCall(world, "getMapLocationAndTrack"), "[9,45,230,true]");
    remoteCall(world, "resetWorldMode", "[false]");
    EXPECT_EQ(remoteCall(world, "getMapLocationAndTrack"), "[8.5,47.5,0,false]");
}

TEST_F(WorldManager, TellsOnlyOfChangesThatShow) {
    // At this scale a pixel is 10 m, so the steps of 4, 6 and 12 m below are 0.4, 0.6 and 1.2
    // pixels.
    beginFreeAt(zurich, 0, 0.1);
    flyTo(zurich);
    world->resetWorldMode();
    // Made after the reset, so that the moves of the preparation are not counted.
    const auto moves = makeRetained<Heard>(notification::worldMoved);
    // A course of 359.8 is 0.2 degrees from north and not 359.8, or it would count as a turn.
    flyTo(northOf(zurich, 4), 359.8);
    EXPECT_THAT(world->centre(), IsAt(zurich));
    flyTo(northOf(zurich, 6), 0.1);
    EXPECT_THAT(world->centre(), IsAt(northOf(zurich, 6)));
    EXPECT_EQ(moves->all->count(), 0u) << "less than a pixel, and less than half a degree";
    // Only 6 m from the present centre but 12 m from the place last told of: small steps add up
    // until they are worth a notification.
    flyTo(northOf(zurich, 12));
    EXPECT_EQ(moves->all->count(), 1u);
    // Without a place in the message the centre stays. Three messages raise the count from 1 to 3,
    // so one of them changes too little to be told.
    for (BaseDictionary* values : {Dict(vehicleKey::smoothAltitude, 9, vehicleKey::smoothSpeed, 0.3),
                                   Dict(vehicleKey::smoothAltitude, 11, vehicleKey::smoothSpeed, 0.3),
                                   Dict(vehicleKey::smoothAltitude, 11, vehicleKey::smoothSpeed, 0.7)})
        send(notification::vehicleMoved, values);
    EXPECT_EQ(moves->all->count(), 3u);

    // The filter lets the first fix through and holds back the second, which follows at once. It
    // belongs to a shared object, so it is taken out again before the check.
    GlobalTimeRefreshFilters::shared()->setFilter("kMapRefreshThresholdFilter"_S, make<TrackPointsFilter>(1000));
    flyTo(bern);
    flyTo(zurich);
    GlobalTimeRefreshFilters::shared()->setFilter("kMapRefreshThresholdFilter"_S, nullptr);
    EXPECT_THAT(world->centre(), IsAt(bern));
}

TEST_F(WorldManager, GradesTheAccuracyOfTheFix) {
    // Level 4 needs both accuracies. At 40 a vertical value of 150 or -1 costs one level, while a
    // vertical NAN or a negative horizontal value drops the level to 0.
    const struct {
        double horizontal, vertical;
        int32_t level;
    } cases[] = {{40, 60, 4},  {40, 150, 3}, {50, 60, 3}, {40, -1, 3}, {3000, 1, 2},
                 {6000, 1, 1}, {9000, 1, 0}, {-1, 1, 0},  {40, NAN, 0}};
    for (const auto& c : cases) {
        send(notification::vehicleMoved,
             Dict(vehicleKey::horizontalAccuracy, c.horizontal, vehicleKey::verticalAccuracy, c.vertical));
        EXPECT_EQ(world->gpsAccuracyLevel(), c.level) << c.horizontal << " " << c.vertical;
    }
}

TEST_F(WorldManager, ProjectsBothWaysWithTheRotationAtTheTopAndOverTheAntimeridian) {
    beginFreeAt({179.9, 60}, 90, 0.01);
    // With east at the top, 0.2 degrees east become y and 0.1 degrees north become negative x. A
    // degree of longitude is half as long at latitude 60, so both are 11'122.63 m, or 111.2263
    // pixels at 0.01. Without the flag, pixels count from the centre.
    const auto [x, y] = world->pixelForGeographicPoint({-179.9, 60.1}, false);
    EXPECT_NEAR(x, -111.2263, 1e-6);
    EXPECT_NEAR(y, 111.2263, 1e-6);
    // The longitude runs on past 180 instead of jumping to -179.9, which keeps shapes across the
    // antimeridian in one piece.
    EXPECT_THAT(world->geographicPointForPixel({160 + x, 240 + y}, true), IsAt((BaseGeoPoint{180.1, 60.1})));

    const auto corners = world->visibleAreaPolygon()->points();
    ASSERT_EQ(corners.size(), 5u);
    // The half height of 240 and half width of 160 are each widened by 16 pixels: 256 and 176
    // pixels are 25'600 and 17'600 m. The rotation of 90 turns the height into longitude, and
    // latitude 60 doubles its degrees.
    EXPECT_THAT(corners[2], IsAt((BaseGeoPoint{179.9 + 2 * 25600 / metresPerDegree, 60 - 17600 / metresPerDegree})));
    EXPECT_THAT(corners[4], IsAt(corners[0]));

    // A click reaches 31 pixels around it, which is 3100 m at 0.01 pixels per metre.
    EXPECT_EQ(remoteCall(world, "getNotamRadiusInMetersForClick"), "3100");
    const BaseGeoRect hit = world->hitRect({0, 60});
    EXPECT_NEAR(hit.east, 2 * 3100 / metresPerDegree, 1e-9);
    EXPECT_NEAR(hit.south, 60 - 3100 / metresPerDegree, 1e-9);
    // Zero metres per pixel would be an infinite scale; the answer is 6.4 instead.
    EXPECT_EQ(world->scaleForMetersPerPixel(0), 320 / 50.0);
}

TEST_F(WorldManager, FitsAnAreaIntoTheDisplay) {
    constexpr double kilometre = 1000 / metresPerDegree;
    // 100 km wide and 50 km high. West is greater than east because the area crosses the
    // antimeridian, and at the equator a kilometre is the same in degrees both ways.
    BaseDictionary* area = areaOf(180 - 50 * kilometre, -25 * kilometre, -180 + 50 * kilometre, 25 * kilometre);
    NotificationCenter::notify(notification::panAndZoom, area);
    EXPECT_EQ(world->scale(), 0.00033);
    EXPECT_EQ(world->mode(), Mode::Free);
    EXPECT_THAT(world->centre(), IsAt((BaseGeoPoint{180, 0})));
    const struct {
        double width, height, scale;
    } cases[] = {{320, 480, 0.00288}, {2000, 100, 0.0018}, {NAN, 100, 0.00288}};
    for (const auto& c : cases) {
        area->addEntriesFromDictionary(Dict("display_w"_S, c.width, "display_h"_S, c.height));
        send(notification::panAndZoom, area);
        EXPECT_NEAR(world->scale(), c.scale, 1e-7);
    }
    send(notification::panAndZoom, areaOf(8, 47, 8, 47));
    EXPECT_EQ(world->scale(), 0.00033) << "a point in a display of no size";
}

TEST_F(WorldManager, IgnoresWhatIsNoPlace) {
    flyTo(zurich);
    world->setMode(Mode::TrackUp, false);
    for (auto* name : {notification::panAndZoom, notification::panToWaypoint, notification::panToLocation})
        NotificationCenter::notify(name);
    flyTo({NAN, NAN}, NAN);
    for (const char* argument : {"[null]", "[{\"latitude\":3}]", "[{\"latitude\":91,\"longitude\":0}]"})
        remoteCall(world, "setLocation", argument);
    EXPECT_EQ(remoteCall(world, "getGeoHitRectForGeoPoint", "[null]"), "null");
    // The last value is true in TrackUp just as it is after a pan, so it does not tell the two
    // modes apart.
    EXPECT_EQ(remoteCall(world, "getMapLocationAndTrack"), "[8.5,47.5,0,true]");
    EXPECT_EQ(world->mode(), Mode::TrackUp);
}

TEST_F(WorldManager, AZoomStepSnapsToTheVehicleAndToNorth) {
    // The snap reaches 20 mm at the new scale. At 0.5 these are 75 and 82.5 pixels, on either side
    // of the limit; at the old 0.45 both would be within it.
    const BaseGeoPoint beside = northOf(zurich, 150), away = northOf(zurich, 165);  // 19 mm and 21 mm
    const struct {
        BaseGeoPoint centre;
        double rotation;
        bool snapIsOff;
        BaseGeoPoint centreAfter;
        double rotationAfter;
        Mode mode;
    } cases[] = {
        {beside, 10, false, zurich, 0, Mode::NorthUp}, {beside, 30, false, zurich, 30, Mode::Free},
        {away, 350, false, away, 0, Mode::Free},       {away, 30, false, away, 30, Mode::Free},
        {beside, 10, true, beside, 10, Mode::Free},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        settings.set("mapSnapOff"_S, c.snapIsOff);
        beginFreeAt(c.centre, c.rotation, 0.45);
        // Sent after the restart so that the new manager knows where the vehicle is; in Free mode
        // this does not move the centre.
        flyTo(zurich);
        const auto zooms = makeRetained<Heard>(notification::worldZoomed);
        world->zoomIn();
        // 0.5 is the last step, so the second zoom changes nothing and sends no notification.
        world->zoomIn();
        EXPECT_EQ(world->scale(), 0.5);
        EXPECT_EQ(zooms->all->count(), 1u);
        EXPECT_THAT(world->centre(), IsAt(c.centreAfter));
        EXPECT_EQ(world->rotation(), c.rotationAfter);
        EXPECT_EQ(world->mode(), c.mode);
    }
    world->zoomOut();
    EXPECT_EQ(world->scale(), 0.4);
}

TEST_F(WorldManager, ComesBackAsItWasLeft) {
    panTo(bern);
    world->setRotation(-30);
    world->zoomIn();
    // Going to the background writes the state that the restart reads.
    send(notification::enteredBackground);
    restart();
    EXPECT_EQ(world->mode(), Mode::Free);
    EXPECT_THAT(world->centre(), IsAt(bern));
    // Rotations are kept from 0 to 360, so -30 comes back as 330.
    EXPECT_EQ(world->rotation(), 330);
    EXPECT_EQ(world->scale(), 0.00033);

    beginFreeAt({8, 147}, 0, 1e9);
    // Written after the restart in beginFreeAt, so it is the return to the foreground that meets
    // the unknown mode. The latitude of 147 and the huge scale are met by the restart already.
    settings.set("ogl_wm_world_mode"_S, 7);
    send(notification::enteringForeground);
    EXPECT_TRUE(world->centre().isValid());
    EXPECT_EQ(world->mode(), Mode::Free);
    EXPECT_EQ(world->scale(), 10);
}

TEST_F(WorldManager, IsWithTheAircraftThatFlewOnInTheBackground) {
    ScriptedFlight flight;
    for (auto* persistence : {"persistVehicleData"_S, "initToHomeLocation"_S}) {
        settings.set(persistence, true);
        flight.arriveAfter(3, {.position = zurich, .speed = 50});
        send(notification::enteredBackground);
        // Set on the vehicle without a message, so the map can learn of the new place only by
        // asking when it returns to the foreground.
        Vehicle::shared()->setValue(vehicleKey::longitude, bern.longitude);
        Vehicle::shared()->setValue(vehicleKey::latitude, bern.latitude);
        send(notification::enteringForeground);
        EXPECT_THAT(world->centre(), IsAt(bern));
    }
    // A panned map stays where the user left it, although the vehicle is still at the other place.
    panTo(zurich);
    send(notification::enteredBackground);
    send(notification::enteringForeground);
    EXPECT_THAT(world->centre(), IsAt(zurich));
}

TEST_F(WorldManager, BeginsWhereTheVehicleWasOrAtHome) {
    SteppedClock clock;
    // Reads the file anew at each call, so that eventually can wait for a write that is not
    // finished when the message returns.
    const auto saved = [](BaseString* name) { return make<LocationFile>(name)->read(); };
    const auto savedLatitude = [&] { return saved("vehicleSave.json"_S).latitude; };
    settings.set("persistVehicleData"_S, true);
    flyTo(zurich);
    ASSERT_TRUE(eventually([&] { return savedLatitude() == zurich.latitude; }));
    flyTo({8, 47});
    EXPECT_EQ(savedLatitude(), zurich.latitude) << "not at every fix";
    // Writes are spaced by time: the fix before this came too soon, the one after it is saved.
    clock.advance(6);
    flyTo({8, 48});
    ASSERT_TRUE(eventually([&] { return savedLatitude() == 48; }));
    flyTo(bern);
    // Saves the last fix even though the interval has not passed.
    send(notification::enteredBackground);
    // Without a stored mode the manager begins at the saved vehicle instead of the stored map
    // position.
    settings.remove("ogl_wm_world_mode"_S);
    restart();
    EXPECT_THAT(world->centre(), IsAt(bern));

    // Persistence is still on, so this also shows that home goes before the saved vehicle.
    settings.set("initToHomeLocation"_S, true);
    BaseString* home = str(documents.path("homeLocationSave.json"));
    BaseFile::writeStringToFile(home, "{\"lon\": 8.5, \"lat\": 47.5}"_S);
    restart();
    EXPECT_THAT(world->centre(), IsAt(zurich));
    BaseFile::writeStringToFile(home, "{\"lon\": 8."_S);
    restart();
    // A damaged file is not compared with a fixed place but with what the same reader makes of it.
    EXPECT_THAT(world->centre(), IsAt(saved("homeLocationSave.json"_S)));
}

TEST_F(WorldManager, AClickReportsTheFirstKindOfContentUnderItAndEachWaypointOnce) {
    using Interaction = OGLMovingMapInteractionManager;
    const auto clicks = makeRetained<Heard>(notification::mapClicked);
    const auto provide = [&](BaseString* kind, BaseDictionary* content) {
        auto* provider = make<Provider>(content);
        world->interactionManager->contentProviders->arrayForKey(kind)->addObject(provider);
        return provider;
    };
    const auto click = [&] {
        world->interactionManager->handleClick({3, 4}, zurich);
        // Takes the notification away, so each click is judged by its own; with none left the cast
        // gives null.
        auto* heard = castToBaseDictionary(clicks->all->removeLastObject());
        return heard ? describe::textOf(heard->objectForKey("payload"_S),
                                        describe::JSON | describe::Compact | describe::SortKeys)
                     : "nothing";
    };
    const auto waypoint = [](int id) { return Dict("waypoint_id"_S, id); };

    provide(Interaction::widgets, Dict());
    // Empty content does not count as a hit, so a widget that returns it does not hide the kinds
    // after it.
    EXPECT_EQ(click(), "nothing");
    provide(Interaction::polygons, Dict("airspaces"_S, 1));
    EXPECT_EQ(click(), R"({"airspaces":1})");
    provide(Interaction::points, Dict("waypoints"_S, Array(waypoint(1))));
    auto* route = provide(Interaction::points, Dict("routeWaypoints"_S, Array(waypoint(1), waypoint(2))));
    // Points go before polygons, so the airspaces are gone. Waypoint 1 is in both lists and stays
    // only in the first.
    EXPECT_EQ(click(), R"({"routeWaypoints":[{"waypoint_id":2}],"waypoints":[{"waypoint_id":1}]})");
    // The duplicate was dropped from a copy; the provider's own list still has both.
    EXPECT_EQ(route->content->arrayForKey("routeWaypoints"_S)->count(), 2u);
    auto* compass = provide(Interaction::widgets, Dict("compass"_S, 1));
    EXPECT_EQ(click(), R"({"compass":1})");
    // A skipped provider is passed over, and the click reaches the points again.
    compass->flags = InteractiveContentProvider::Skipped;
    EXPECT_THAT(click(), HasSubstr("waypoints"));
}

TEST_F(WorldManager, ALongPressTellsWhereItIs) {
    const auto presses = makeRetained<Heard>(notification::mapLongPressed);
    flyTo(zurich);
    world->longPressAt({160, 240});
    ASSERT_EQ(presses->all->count(), 1u);
    BaseDictionary* press = presses->all->lastObject();
    EXPECT_EQ(press->dictionaryForKey("pixelLocation"_S)->doubleForKey("y"_S), 240);
    // The pressed pixel is the middle of the display, where a map that follows has the vehicle.
    EXPECT_THAT(BaseGeoPoint::fromDictionary(press->dictionaryForKey("geographicLocation"_S)), IsAt(zurich));
}
