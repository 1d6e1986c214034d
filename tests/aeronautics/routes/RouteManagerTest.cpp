// Route files, the route in use, and the leg that is flown.
#include <filesystem>
#include <future>
#include <random>

#include "RouteTesting.h"
#include "aeronautics/routes/RouteAutoLegSelector.h"
#include "aeronautics/routes/RouteGPXConverter.h"
#include "aeronautics/routes/routeNotifications.h"
#include "aeronautics/vehicleKeys.h"
#include "core/notifications/userMessages.h"
#include "core/values/BaseFormatters.h"
#include "fixtures/LoggedMessages.h"
#include "fixtures/SteppedClock.h"
#include "fixtures/eventually.h"
#include "fixtures/killWhileWriting.h"

namespace {

using RouteFiles = RouteTest;
using RouteInUse = RouteTest;
using ActiveLeg = RouteTest;

// The name holds a slash, which a file name can't take: the route is saved as Old-trip.rte.
constexpr const char* oldFormat = R"(<?xml version="1.0"?><plist version="1.0"><dict>
    <key>waypoint_name</key><string>Old/trip</string><key>Legs</key><array>
    <dict><key>waypoint_id</key><string>A</string><key>waypoint_latitude</key><real>1</real><key>waypoint_longitude</key><real>-30</real></dict>
    <dict><key>waypoint_id</key><string>B</string><key>waypoint_latitude</key><real>2</real><key>waypoint_longitude</key><real>-30</real></dict>
    </array></dict></plist>)";

// At 2410 km this is longer than a route may be.
Route* tooLong() { return routeThrough({{atSea(0)}, {atSea(2'410'000)}}); }

std::string loadedRouteSetting() {
    return std::string(
        orEmpty(ConfigurationManager::sharedInstance()->getStringValue("RouteManager.loadedRoute"_S))->view());
}

std::vector<std::string> idsIn(Heard* heard) {
    std::vector<std::string> ids;
    for (BaseDictionary* data : *heard->all) ids.emplace_back(data->stringForKey("id"_S)->view());
    return ids;
}

void flyTo(BaseGeoPoint place, bool isSimulated = false, double speed = NAN, double course = NAN) {
    NotificationCenter::notify(
        notification::vehicleMoved,
        Dict(vehicleKey::longitude, place.longitude, vehicleKey::latitude, place.latitude, vehicleKey::groundSpeed,
             speed, vehicleKey::course, course, vehicleKey::isSimulated, isSimulated));
}

struct Fix {
    BaseGeoPoint position;
    double speed, course;
    int leg;  ///< that is flown
};

/// From the stand to the turning point, which is passed a kilometre beside it, and back to the stand, with a fix every
/// 600 m.
std::vector<Fix> thereAndBack(const BaseGeoPoint& stand, const BaseGeoPoint& turn) {
    // Square to the way home, so that the flight goes by the turning point at a kilometre and
    // doesn't touch it.
    const BaseGeoPoint besideIt = moved(turn, 1000, initialCourse(turn, stand) + 90);
    std::vector<Fix> flight{{stand, 0, 0, 1}};
    // The way out ends within 600 m of its target, and the way back starts from there, not from
    // the target itself.
    for (const auto& [target, leg] : {std::pair(besideIt, 1), {stand, 2}})
        for (BaseGeoPoint here = flight.back().position; ellipsoidDistance(here, target) > 600;) {
            const double course = initialCourse(here, target);
            here = moved(here, 600, course);
            flight.push_back({here, 50, course, leg});
        }
    flight.push_back({stand, 0, 0, 2});
    return flight;
}

}  // namespace

// Files

TEST_F(RouteFiles, KeepAllThatTheyWereGiven) {
    // The id is 2^53 + 1, which a double can't hold, so it has to be kept as an integer.
    BaseDictionary* waypoint = storedWaypoint(
        "Zürich"_S, atSea(9000), R"({waypoint_name: "a \"name\"", user_tag: "t", id: 9007199254740993, weight: 3,
        custom: 1, closed_field: true, platform: "p", remark: "r", planned_altitude: 900, waypoint_category: "mine",
        route_waypoint_additional_information: {fuel: {litres: [1, 2]}},
        SAR_pattern: {SAR_type: 3, SAR_length: 5000, SAR_width: 2000, SAR_orientation: 45, SAR_track_spacing: 99, SAR_turn_right: false, SAR_speed: 30},
        wp_leg_values: {leg_man_msa: 700, leg_man_msa_valid: 1, leg_burned_fuel: 12.5}})");
    const char* values =
        R"({route_name: "N", route_original_timestamp: "17.5", route_date_of_flight: 600, route_category_name: "C",
        route_fms_category_name: "F", route_selected_leg: 1, route_global_ias: 51.5, wind_mode: 1, route_holding_time: 90})";
    Route* route =
        storedRoute(values, Array(storedWaypoint("A"_S, atSea(0)), waypoint, storedWaypoint("B"_S, atSea(30'000))));
    BaseDictionary* again = Route::routeWithFile(store(route->copy(), "all.RTE"))->routeDictionary();

    // Looks for what is in part within whole, level by level, and lets whole have more. Values are
    // compared as JSON text, which works alike for numbers, texts and lists.
    const std::function<void(BaseDictionary*, BaseDictionary*)> expectIn = [&](BaseDictionary* whole,
                                                                               BaseDictionary* part) {
        for (const auto& [key, value] : *part) {
            if (auto* inner = castToBaseDictionary(value))
                expectIn(whole->dictionaryForKey(key), inner);
            else
                EXPECT_EQ(BaseObject::toString(whole->objectForKey(key), describe::JSON)->view(),
                          BaseObject::toString(value, describe::JSON)->view())
                    << castToBaseString(key)->utf8();
        }
    };
    expectIn(again, dictionaryOf(values));
    expectIn(castToBaseDictionary(again->arrayForKey("route_waypoints"_S)->objectAtIndex(1)), waypoint);
    EXPECT_EQ(make<Route>()->routeDictionary()->intForKey("wind_mode"_S), 1);
    // A new route has wind mode 1, but one that was stored without the key is read as 0 and isn't
    // given the new default.
    EXPECT_EQ(storedRoute("{}", Array())->routeDictionary()->intForKey("wind_mode"_S), 0);
}

TEST_F(RouteFiles, AreWrittenAgainForANewCategory) {
    Route* route = Route::routeWithFile(store(threeLegs(), "Trip.rte"));
    route->setCategoryName("User category"_S);
    // The result of save tells whether there was something to write: this name makes no difference
    // to a route without a category.
    EXPECT_FALSE(route->save());
    route->setCategoryName("Alps"_S);
    EXPECT_TRUE(route->save());
    route->setFMSCategoryName("VFR"_S);
    EXPECT_TRUE(route->save());
    EXPECT_THAT(textOfFile(route->filePath()), testing::AllOf(testing::HasSubstr("Alps"), testing::HasSubstr("VFR")));
}

TEST_F(RouteFiles, LoseOnlyTheWaypointsThatAreBrokenOrThereTwice) {
    // Of the points at 0, 60 and 120 m the middle one is too close to A and goes; B is then
    // measured from A and stays. The others go because they have no place, are no dictionary, have
    // no identifier, or lie beyond the pole.
    Route* route =
        storedRoute("{route_selected_leg: 7}",
                    Array(dictionaryOf("{waypoint_id: 'nowhere'}"),
                          storedWaypoint("A"_S, atSea(0), "{wp_leg_values: {}}"), storedWaypoint("twin"_S, atSea(60)),
                          storedWaypoint("B"_S, atSea(120)), 5, storedWaypoint(nullptr, atSea(500)),
                          storedWaypoint("pole"_S, {0, 91}), storedWaypoint("C"_S, atSea(1000))));
    EXPECT_EQ(identifiersOf(route), "A B C");
    EXPECT_NEAR(route->getTotalDistance(false), 1000, 0.01);
    // Leg 7 doesn't exist in a route of three points and becomes the last one, 2.
    EXPECT_EQ(route->getSelectedLeg(), 2);

    // A point that is added without an identifier isn't dropped, as one in a file is, but called
    // WP.
    route->addWaypointDictionaries(Array(storedWaypoint(nullptr, atSea(2000)), storedWaypoint("nowhere"_S, {})));
    EXPECT_EQ(identifiersOf(route->copy()), "A B C WP");
}

TEST_F(RouteFiles, ThatAreDamagedOrForeignAreRefusedAndLeftAlone) {
    const std::string good(threeLegs()->serializedBuffer()->view());
    std::string tampered = good;
    // Turns the identifier B into X. The text is still proper JSON, so the file has to carry
    // something that gives the change away.
    tampered[tampered.find("\"B\"") + 1] = 'X';
    const std::pair<const char*, std::string> cases[] = {{"cut.rte", good.substr(0, good.size() / 2)},
                                                         {"tampered.rte", tampered},
                                                         {"empty.rte", ""},
                                                         {"list.rte", "[1]"},
                                                         {"other.rte", R"({"type": "Feature"})"},
                                                         {"binary.dct", std::string("\0\xff\xfe{", 4)},
                                                         {"good.txt", good},
                                                         {"json.nav", good},
                                                         {"json.gpx", good},
                                                         {"track.gpx", "<gpx><trk/></gpx>"}};
    for (const auto& [name, content] : cases) {
        writeFile(folder.file(name), content);
        EXPECT_EQ(Route::routeWithFile(folder.file(name)), nullptr) << name;
        EXPECT_EQ(textOfFile(folder.file(name)), content) << name;
    }
    EXPECT_EQ(Route::routeWithFile(folder.file("missing.rte")), nullptr);

    // A file that the settings name gets no milder treatment, and neither does one that is loaded
    // again while its route is in use: it is refused and stays as it is.
    settings.set("RouteManager.loadedRoute"_S, "tampered.rte"_S);
    EXPECT_EQ(manager()->getCurrentRoute(), nullptr);
    Route* inUse = use(store(threeLegs(), "changed.rte"));
    DiskWriter::finish();
    writeFile(inUse->filePath(), tampered);
    EXPECT_FALSE(inUse->load());
    EXPECT_EQ(textOfFile(inUse->filePath()), tampered);
}

TEST_F(RouteFiles, WithAnyValueInAnyPlaceAreWrittenSoThatTheyLoadAgain) {
    settings.set("operational_flightplan.account_climb_descents"_S, true);
    Route* model =
        storedRoute("{route_global_ias: 50}", Array(storedWaypoint("A"_S, atSea(0)),
                                                    storedWaypoint("S"_S, atSea(900), "{SAR_pattern: {SAR_type: 2}}"),
                                                    storedWaypoint("B"_S, atSea(1500))));
    // Compact, so that a value starts right behind its colon and ends at the next comma or brace.
    const std::string good(BaseObject::toString(model->routeDictionary(), describe::JSON | describe::Compact)->view());
    const char* values[] = {"null", "1e308",           "-1e308",    "-0.0",    "1e-320", "-1", "true",
                            "\"\"", "\"\xff\\u0000\"", "\"1e999\"", "\"nan\"", "[]",     "{}"};
    std::mt19937 random(1);
    for (size_t colon = good.find(':'); colon != std::string::npos; colon = good.find(':', colon + 1)) {
        if (good[colon + 1] == '{' || good[colon + 1] == '[') continue;
        for (int round = 0; round < 3; ++round) {
            BaseAutoreleaseInstance pool;
            std::string text = good;
            text.replace(colon + 1, good.find_first_of(",}", colon) - colon - 1, values[random() % std::size(values)]);
            auto* route = make<Route>();
            // Refusing the text is fine. What is accepted has to come through a save with as many
            // waypoints, or the route would be lost when it is next loaded.
            if (!route->loadFromBuffer(BaseBuffer::bufferWithBytes(text.data(), text.size()))) continue;
            auto* again = make<Route>();
            ASSERT_TRUE(again->loadFromBuffer(route->serializedBuffer())) << text;
            ASSERT_EQ(again->getWaypointCount(), route->getWaypointCount()) << text;
        }
    }
}

TEST_F(RouteFiles, ThatAreTooLongAreDeletedOnlyIfTheyAreOurOwn) {
    auto* messages = make<Heard>(notification::userMessage);
    writeFile(folder.file("far.gpx"), R"(<gpx><rte><rtept lat="0" lon="-30"/><rtept lat="0" lon="-8"/></rte></gpx>)");
    for (BaseString* path : {folder.file("far.gpx"), store(tooLong(), ".cloud/far.rte")}) {
        LoggedMessages log(LogLevel::Error);
        EXPECT_EQ(Route::routeWithFile(path), nullptr);
        EXPECT_TRUE(BaseFile::fileExistsAtPath(path));
        EXPECT_EQ(log.count("too long"), 1);
    }
    // This one lies directly in our own folder, so it is deleted and the user is told. The two
    // before it stayed, without a message.
    EXPECT_EQ(Route::routeWithFile(store(tooLong(), "far.rte")), nullptr);
    EXPECT_EQ(files(), "far.gpx");
    EXPECT_THAT(idsIn(messages), testing::ElementsAre("kOverlongRouteDeleted"));
}

TEST(RouteFile, HoldsTheOldRouteOrTheNewAfterAKill) {
    Retained<Route> route;
    int edits = 0;
    const auto edit = [&](const std::string& folder) {
        BaseAutoreleaseInstance pool;
        // Made at the first call, since the folder isn't known earlier, and kept for the calls
        // that follow.
        if (!route) {
            route = make<Route>();
            route->setFilePath(str(folder + "/Trip.rte"));
            for (int i = 0; i < 12; ++i) route->addWaypointDictionary(PlannedPoint{atSea(1000 * i)}.dictionary());
            route->enableNotifications();
        }
        // Shifts the last point north by 1 m, then 2 m, up to 999 and from 0 again, so that two
        // saves in a row differ and there is something to write.
        route->getLastWaypoint()->setLocation(atSea(11'000, ++edits % 1000), 0);
        route->recomputeGraph();
        DiskWriter::finish();
    };
    killWhileWriting(edit, [](const std::string& folder) {
        BaseAutoreleaseInstance pool;
        Route* found = Route::routeWithFile(str(folder + "/Trip.rte"));
        ASSERT_NE(found, nullptr);
        // Whenever the kill came, the file holds a whole route: an edit changes a place but not
        // the number of points.
        EXPECT_EQ(found->getWaypointCount(), 12);
    });
}

TEST_F(RouteFiles, OfGPXGiveTheirFirstRoute) {
    writeFile(
        folder.file("two.GPX"),
        R"(<gpx version="1.1" creator="t"><metadata><extensions><userDefinedSpeed>100 kts</userDefinedSpeed></extensions></metadata>
        <rte><name>First</name><rtept lat="0.5" lon="-30"><ele>100</ele><geoidheight>5</geoidheight></rtept><rtept/>
            <rtept lat="0.75" lon="-30"><name>B</name><extensions><planned_altitude>3000 ft</planned_altitude></extensions></rtept></rte>
        <rte><name>Second</name></rte></gpx>)");
    EXPECT_EQ(make<RouteGPXConverter>(folder.file("two.GPX"))->loadRoutes()->count(), 2u);
    Route* route = Route::routeWithFile(folder.file("two.GPX"));
    EXPECT_STREQ(route->getName()->utf8(), "First");
    // The second point has no coordinates and is left out; the first has no name and is called WP.
    EXPECT_EQ(identifiersOf(route), "WP B");
    // 100 knots are 100 * 1852 / 3600 = 51.444 m/s.
    EXPECT_NEAR(route->getGlobalIAS(), 51.444, 0.001);
    EXPECT_EQ(route->getFirstWaypoint()->getElevation(), 100);
    EXPECT_DOUBLE_EQ(route->getLastWaypoint()->getPlannedAltitude(), 914.4);
    EXPECT_FALSE(route->save());

    for (const auto& [name, code] : {std::pair{"Airport", 1}, {"Unknown", 17}, {"Castle", 3}})
        EXPECT_EQ(RouteGPXConverter::pointFromGPX(Dict("type"_S, name))->intForKey("waypoint_type"_S), code);
    // -9999 and 1e25 can't be heights of ground on Earth and become NaN; -427.5 can, as there is
    // land that far below the sea. NaN doesn't equal itself, hence the special matcher.
    for (const auto& [text, metres] : {std::pair{"-9999", NAN}, {"1.0000000e+25", NAN}, {"-427.5", -427.5}})
        EXPECT_THAT(
            RouteGPXConverter::pointFromGPX(Dict("ele"_S, text))->doubleForKey(waypointKey::elevationInMetres, NAN),
            testing::NanSensitiveDoubleEq(metres));
}

// The route in use

TEST_F(RouteInUse, IsFoundAgainByItsFileName) {
    store(threeLegs(), "Trip 1.5.rte");
    store(routeThrough({{atSea(0)}, {atSea(5000)}}), "_direct_to.dct");
    // Just the name at the end counts: folders before it are dropped with either kind of slash,
    // .nav leads to the .rte file, and a .dct of another name to the direct-to file.
    for (const auto& [value, name] :
         {std::pair{"Trip 1.5.rte", "Trip 1.5"}, {"..\\../Trip 1.5.nav", "Trip 1.5"}, {"any.dct", "_direct_to"}}) {
        BaseAutoreleaseInstance pool;
        folder.endManager();
        settings.set("RouteManager.loadedRoute"_S, value);
        auto* announced = make<Heard>(notification::routeTaken);
        Route* route = RouteManager::sharedCurrentRoute();
        ASSERT_NE(route, nullptr) << value;
        EXPECT_STREQ(route->getName()->utf8(), name);
        EXPECT_EQ(route->getSelectedLeg(), 0);
        EXPECT_EQ(announced->all->lastObject()->objectForKey("route"_S), route);
        EXPECT_EQ(RouteOutline::inUse(), route);
    }
    manager()->clearRoute(true, 0);
    EXPECT_EQ(RouteOutline::inUse(), nullptr);
    EXPECT_EQ(loadedRouteSetting(), "");
}

TEST_F(RouteInUse, InEditModeThereAlwaysIsOneAndAnEmptyOneLeavesNoFile) {
    store(threeLegs(), "Route.rte");
    auto *firstPoints = make<Heard>(notification::routeGotFirstPoint),
         *discarded = make<Heard>(notification::userMessageOver);
    manager()->setEditMode(true, true);
    EXPECT_EQ(files(), "Route 1.rte | Route.rte");
    // Mode 0 ends the editing and 1 starts it again. A route without points leaves neither a file
    // nor a setting.
    NotificationCenter::notify(notification::mapModeChanged, Dict(notification::mapModeChanged, 0));
    EXPECT_EQ(files(), "Route.rte");
    EXPECT_EQ(loadedRouteSetting(), "");

    NotificationCenter::notify(notification::mapModeChanged, Dict(notification::mapModeChanged, 1));
    for (const double east : {0, 5000})
        manager()->getCurrentRoute()->addWaypointDictionary(PlannedPoint{atSea(east)}.dictionary());
    EXPECT_EQ(firstPoints->all->count(), 1u);
    // The second point makes the first leg, which takes back the message that there is none.
    EXPECT_THAT(idsIn(discarded), testing::ElementsAre("kNoLegsRoute"));
    EXPECT_EQ(Route::routeWithFile(folder.file("Route 1.rte"))->getLegCount(), 1);
    // Editing is still on, so clearing brings a new empty route at once; Route and Route 1 are
    // taken, which makes it Route 2.
    manager()->clearRoute(true, 0);
    EXPECT_STREQ(manager()->getCurrentRoute()->getName()->utf8(), "Route 2");
    EXPECT_STREQ(manager()->getCurrentRoute()->getDescription(true)->utf8(), "kIncompleteRoute");
}

TEST_F(RouteInUse, TakesBackAnEditThatMakesItTooLongWhateverHasBecomeOfItsFile) {
    const std::string good(threeLegs()->serializedBuffer()->view());
    // The route has to go back to what it was in memory, as the file may be whole, cut after 99
    // characters or too long itself. Leaving edit mode then puts a good file in its place.
    for (const std::string& onDisk : {good, good.substr(0, 99), std::string(tooLong()->serializedBuffer()->view())}) {
        auto* reverts = make<Heard>(notification::routeReverted);
        manager()->clearRoute(true, 0);
        Route* route = use(store(threeLegs(), "Trip.rte"));
        manager()->setEditMode(true, false);
        route->setSelectedLeg(2, true);
        writeFile(route->filePath(), onDisk);
        route->addWaypointDictionary(PlannedPoint{atSea(2'500'000)}.dictionary());
        EXPECT_EQ(identifiersOf(route), "A B C D");
        EXPECT_EQ(route->getSelectedLeg(), 2);
        EXPECT_EQ(reverts->all->count(), 1u);

        manager()->setEditMode(false, false);
        Route* saved = Route::routeWithFile(folder.file("Trip.rte"));
        ASSERT_NE(saved, nullptr);
        EXPECT_EQ(identifiersOf(saved), "A B C D");
    }
}

TEST_F(RouteInUse, ThatCannotBeSavedLosesOnlyTheEditThatLeadsTooFar) {
    Route* route = threeLegs();
    manager()->setCurrentRoute(route, true);
    route->addWaypointDictionary(PlannedPoint{atSea(2'500'000)}.dictionary());
    EXPECT_EQ(identifiersOf(route), "A B C D");
    // 60 km is kept and 2500 km is taken back: the undoing goes to the last good edit and not to
    // the route as it was taken into use.
    for (const double east : {60'000, 2'500'000}) route->addWaypointDictionary(PlannedPoint{atSea(east)}.dictionary());
    EXPECT_EQ(identifiersOf(route), "A B C D WP");
}

TEST_F(RouteInUse, IsCheckedForItsMapSomeSecondsAfterAnEdit) {
    use(store(threeLegs(), "Trip.rte"));
    auto* questions = make<Heard>(notification::routeCacheQuery);
    for (const bool isOn : {true, false}) manager()->setEditMode(isOn, false);
    // The question is put off until the event loop has run for a while, and two changes of mode
    // lead to just one.
    EXPECT_EQ(questions->all->count(), 0u);
    EXPECT_TRUE(runsUntil([&] { return questions->all->count() == 1; }));
}

TEST_F(RouteInUse, DraggedTooFarNeverReplacesItsFile) {
    Route* route = use(store(threeLegs(), "Trip.rte"));
    const auto dragTooFar = [&] {
        manager()->setEditMode(true, false);
        // As in the middle of a drag: the point has moved, but recomputeGraph hasn't been called.
        route->getLastWaypoint()->setLocation(atSea(2'500'000), 0);
    };
    dragTooFar();
    manager()->setEditMode(false, false);
    EXPECT_NEAR(route->getTotalDistance(false), 60'000, 1);

    dragTooFar();
    folder.endManager();
    ASSERT_NE(RouteManager::sharedCurrentRoute(), nullptr);
    EXPECT_NEAR(RouteManager::sharedCurrentRoute()->getTotalDistance(false), 60'000, 1);
}

TEST_F(RouteInUse, ComesFromALinkUnlessThatLeadsTooFar) {
    auto *alerts = make<Heard>(notification::userAlert), *messages = make<Heard>(notification::userMessage);
    manager();
    for (Route* linked : {threeLegs(), tooLong()})
        NotificationCenter::notify(notification::routeRequested,
                                   Dict("route_name"_S, "../..\\far"_S, "waypoints"_S, linked->waypointTable(false)));
    EXPECT_EQ(identifiersOf(manager()->getCurrentRoute()), "A B C D");
    // Both kinds of slash in the name become dashes, so the file stays in the folder of the
    // routes.
    EXPECT_EQ(loadedRouteSetting(), "..-..-far.rte");
    EXPECT_FALSE(BaseFile::fileExistsAtPath(folder.file("..-..-far 1.rte")));
    EXPECT_EQ(alerts->all->count(), 1u);
    EXPECT_THAT(idsIn(messages), testing::ElementsAre("kOverlongRouteDeleted"));
}

TEST_F(RouteInUse, MovesToItsNewName) {
    Route* route = use(store(threeLegs(), "Direct Route.rte"));
    manager()->setEditMode(true, false);
    manager()->renameCurrentRoute("Route"_S);
    EXPECT_EQ(files(), "Route.rte");
    manager()->renameCurrentRoute(str(std::string(5000, '?')));
    // 5000 characters are more than a file name may have, so it is cut, but keeps its ending.
    EXPECT_THAT(files(), testing::MatchesRegex("\\?+\\.rte"));
    EXPECT_GT(files().size(), 50u) << "as much as a folder takes";
    manager()->renameCurrentRoute("A/B"_S);
    EXPECT_EQ(files(), "A-B.rte");
    EXPECT_TRUE(runsUntil([] { return loadedRouteSetting() == "A-B.rte"; }));
    EXPECT_STREQ(route->getName()->utf8(), "A-B");
    route->addWaypointDictionary(PlannedPoint{atSea(0)}.dictionary());
    EXPECT_EQ(identifiersOf(Route::routeWithFile(folder.file("A-B.rte"))), "A B C D WP");
}

TEST_F(RouteInUse, NeverWaitsForTheDisk) {
    Route* route = use(store(threeLegs(), "Trip.rte"));
    DiskWriter::finish();
    std::promise<void> disk;
    bool wasInTime = false;
    // Blocks the queue of writes, as a slow disk would, until the test lets it go. wasInTime tells
    // that this happened before the ten seconds were up, so what is checked meanwhile was seen
    // with nothing written.
    DiskWriter::write(
        [&] { wasInTime = disk.get_future().wait_for(std::chrono::seconds(10)) == std::future_status::ready; });

    auto* saves = make<Heard>(notification::routeSaved);
    route->addWaypointDictionary(PlannedPoint{atSea(0)}.dictionary());
    for (const char* name : {"Zoo", "Alps"}) manager()->renameCurrentRoute(str(name));
    // Reading gives what is queued for this name, and pathForName counts the name as taken, though
    // the file isn't on disk yet.
    EXPECT_EQ(identifiersOf(Route::routeWithFile(folder.file("Alps.rte"))), "A B C D WP");
    EXPECT_EQ(Route::pathForName("Alps"_S)->view(), folder.path("Alps 1.rte"));
    BaseEventLoop::sharedInstance()->drain();
    EXPECT_EQ(saves->all->count(), 0u);
    // The setting must not run ahead of the files: if the program crashed now, it would have to
    // name one that exists.
    EXPECT_EQ(loadedRouteSetting(), "Trip.rte") << "which is there";

    disk.set_value();
    EXPECT_TRUE(runsUntil([] { return loadedRouteSetting() == "Alps.rte"; }));
    EXPECT_GE(saves->all->count(), 1u);
    EXPECT_EQ(files(), "Alps.rte");
    EXPECT_TRUE(wasInTime);
}

TEST_F(RouteInUse, IsSavedAsSoonAsTheDiskTakesIt) {
    const std::filesystem::path there = folder.path(), away = folder.path() + " away";
    Route* route = use(store(threeLegs(), "Trip.rte"));
    DiskWriter::finish();
    BaseEventLoop::sharedInstance()->drain();
    auto* saves = make<Heard>(notification::routeSaved);
    const auto editWithoutDisk = [&] {
        std::filesystem::rename(there, away);
        // The place follows from the number of points, 40 km at first and 50 km the next time, so
        // the two don't coincide.
        route->addWaypointDictionary(PlannedPoint{atSea(10'000 * route->getWaypointCount())}.dictionary());
        EXPECT_FALSE(route->save());
        EXPECT_NE(Route::pathForName("Trip"_S)->view(), route->filePath()->view()) << "nobody knows what is there";
        BaseEventLoop::sharedInstance()->drain();
        std::filesystem::rename(away, there);
    };
    editWithoutDisk();
    EXPECT_EQ(saves->all->count(), 0u);
    // No further edit is made: the save is tried again by itself.
    EXPECT_TRUE(runsUntil([&] { return saves->all->count() > 0; }));
    EXPECT_EQ(textOfFile(route->filePath()), route->serializedBuffer()->view());

    editWithoutDisk();
    // When the program ends there is no event loop to try again in, so this call has to see to the
    // file itself.
    RouteManager::saveForTheNextStart();
    EXPECT_EQ(textOfFile(route->filePath()), route->serializedBuffer()->view());
}

TEST_F(RouteInUse, IsFoundAgainUnderAnyName) {
    use(store(threeLegs(), "Trip.rte"));
    // Letters beyond ASCII, separators, a percent code that must not be decoded, an ending like
    // our own, a device name of Windows and a leading dot: the route has to keep its name,
    // whatever the file is called.
    for (const char* name : {"Zürich: 100% fun?", "a%20b", "v1.2.rte", "<*|\">", "CON", ".hidden"}) {
        BaseAutoreleaseInstance pool;
        manager()->renameCurrentRoute(str(name));
        folder.endManager();
        ASSERT_NE(RouteManager::sharedCurrentRoute(), nullptr) << name;
        EXPECT_STREQ(RouteManager::sharedCurrentRoute()->getName()->utf8(), name);
    }
}

TEST_F(RouteInUse, ADirectToBecomesARouteWithItsSecondLeg) {
    Route* route = use(store(routeThrough({{atSea(0)}, {atSea(5000)}}), "_direct_to.dct"));
    // Nine kilometres short of the start an ordinary route would lead to its departure, leg 0; a
    // direct-to has just the way to its goal.
    EXPECT_EQ(RouteAutoLegSelector::legForPosition(atSea(-9000), route), 1);
    route->addWaypointDictionary(PlannedPoint{atSea(9000)}.dictionary());
    EXPECT_FALSE(route->isDirect());
    EXPECT_EQ(files(), "Route.rte");
    EXPECT_EQ(Route::routeWithFile(folder.file("Route.rte"))->getLegCount(), 2);
}

TEST_F(RouteInUse, NeverTouchesWhatItWasImportedFrom) {
    Route* shared = threeLegs();
    shared->setName("Shared"_S);
    store(shared, ".cloud/a.rte");
    store(make<Route>(), ".cloud/empty.rte");
    writeFile(folder.file("b.nav"), oldFormat);
    writeFile(folder.file("empty.gpx"), "<gpx><rte/></gpx>");
    for (const char* name : {".cloud/a.rte", ".cloud/empty.rte", "b.nav", "empty.gpx"}) {
        // Editing, recomputing and leaving edit mode are each a chance to save; the source has to
        // read the same after them.
        const std::string source = textOfFile(folder.file(name));
        manager()->setEditMode(true, false);
        use(folder.file(name))->recomputeGraph();
        if (!manager()->getCurrentRoute()->isEmpty()) manager()->setEditMode(true, false);
        manager()->setEditMode(false, false);
        EXPECT_EQ(textOfFile(folder.file(name)), source) << name;
    }
    use(folder.file(".cloud/a.rte"));
    // Renaming moves a file of our own but must leave an imported one, so a new file appears
    // beside it.
    manager()->renameCurrentRoute("Mine"_S);
    EXPECT_TRUE(BaseFile::fileExistsAtPath(folder.file(".cloud/a.rte")));
    EXPECT_EQ(files(), "Mine.rte | Old-trip.rte | Shared.rte | b.nav | empty.gpx");
    EXPECT_EQ(identifiersOf(Route::routeWithFile(folder.file("Shared.rte"))), "A B C D");
    EXPECT_EQ(identifiersOf(Route::routeWithFile(folder.file("Old-trip.rte"))), "A B");
}

// The leg that is flown

TEST_F(ActiveLeg, IsTheOneAheadOfTheAircraft) {
    Route* route = threeLegs();
    // Leg n leads to waypoint n, so 0 leads to the departure, and -1 stands for none. The points
    // are A at 0, B at 20 and C at 40 km east, with D 20 km north of C; a position 70 km beyond D
    // still belongs to leg 3.
    const struct {
        BaseGeoPoint position;
        int leg;
    } cases[] = {{{}, -1},           {atSea(-500), 0},           {atSea(500), 1},           {atSea(19'000), 1},
                 {atSea(21'000), 2}, {atSea(40'000, 10'000), 3}, {atSea(40'000, 90'000), 3}};
    for (const auto& c : cases) EXPECT_EQ(RouteAutoLegSelector::legForPosition(c.position, route), c.leg) << c.leg;
    EXPECT_EQ(RouteAutoLegSelector::legForPosition(atSea(0), make<Route>()), -1);
}

TEST_F(ActiveLeg, AdvancesJustBehindEachWaypointButNotWhileTheRouteIsEdited) {
    Route* route = use(store(threeLegs(), "Trip.rte"));
    auto* changes = make<Heard>(notification::legSelected);
    // B isn't passed yet when the aircraft is abeam of it at 900 m, but is at 21'500. At C the
    // route turns north, so 39'500 is still before it, and a kilometre up the new leg is behind
    // it.
    const struct {
        BaseGeoPoint position;
        int leg;
    } flight[] = {{atSea(-500), 0},   {atSea(500, -400), 1}, {atSea(19'600), 1},      {atSea(20'000, 900), 1},
                  {atSea(21'500), 2}, {atSea(39'500), 2},    {atSea(39'500, 1000), 3}};
    for (const auto& step : flight) {
        flyTo(step.position);
        EXPECT_EQ(route->getSelectedLeg(), step.leg) << &step - flight;
    }
    ASSERT_EQ(changes->all->count(), 3u);
    EXPECT_STREQ(changes->all->lastObject()->stringForKey("waypoint_id"_S)->utf8(), "D");

    route->setSelectedLeg(2, false);  // silently: this is no choice of the user's
    manager()->setEditMode(true, false);
    flyTo(atSea(39'500, 1000));
    EXPECT_EQ(route->getSelectedLeg(), 2);
    manager()->setEditMode(false, false);

    flyTo(atSea(39'500, 1000));
    auto* zooms = make<Heard>(notification::autoZoomRequested);
    for (const double toGo : {9000, 8000, 12'000, 2000, 100}) flyTo(atSea(40'000, 20'000 - toGo));
    std::vector<double> levels;
    for (BaseDictionary* data : *zooms->all)
        levels.push_back(std::round(data->doubleForKey("kAutoZoomLevel"_S) * 1852));
    EXPECT_THAT(levels, testing::ElementsAre(35, 115));
}

TEST_F(ActiveLeg, IsThatOfTheFlightWhateverElseHappens) {
    Route* route = use(store(threeLegs(), "Trip.rte"));
    flyTo(atSea(5000));
    manager()->setEditMode(true, false);
    // B at 20 km is passed here, but the leg waits for the first position after the edit.
    flyTo(atSea(25'000));
    manager()->setEditMode(false, false);
    EXPECT_EQ(route->getSelectedLeg(), 1);
    flyTo(atSea(26'000));
    EXPECT_EQ(route->getSelectedLeg(), 2) << "B was passed during the edit";

    const BaseGeoPoint behindC = atSea(39'500, 1000), outsideItsZone = atSea(39'500, 8000);
    NotificationCenter::notify(notification::vehicleMoved,
                               Dict(vehicleKey::longitude, behindC.longitude, vehicleKey::latitude, behindC.latitude,
                                    vehicleKey::isSimulated, true, vehicleKey::isReplay, true));
    flyTo(atSea(27'000));
    EXPECT_EQ(route->getSelectedLeg(), 2) << "only a replay went on to D";

    flyTo(behindC);
    EXPECT_EQ(route->getSelectedLeg(), 3);
    route->setSelectedLeg(2, true);
    // A choice made just behind C isn't undone by the same position, by a lost one or by flying 8
    // km off. Leaving the surroundings of C does prepare the next step: when the aircraft comes
    // back there, C counts as reached.
    for (const BaseGeoPoint& position : {behindC, BaseGeoPoint{}, behindC, outsideItsZone}) {
        flyTo(position);
        EXPECT_EQ(route->getSelectedLeg(), 2) << "the pilot turns back to C";
    }
    flyTo(behindC);
    EXPECT_EQ(route->getSelectedLeg(), 3);

    flyTo(atSea(5000), true);
    route->setSelectedLeg(2, true);
    flyTo(atSea(5000));
    EXPECT_EQ(route->getSelectedLeg(), 1) << "C was chosen for a simulated flight";
}

TEST_F(ActiveLeg, OfARoundTripLeadsHomeUntilThatIsReached) {
    BaseString* path =
        store(routeThrough({{atSea(0), NAN, "HOME"_S}, {atSea(40'000)}, {atSea(0), NAN, "HOME"_S}}), "Round.rte");
    Route* route = use(path);
    flyTo(atSea(30'000));
    // Chosen 10 km before the turning point. The flight then crosses the line a kilometre short of
    // it, from 800 m north to 800 m south, which has to do as passing it.
    route->setSelectedLeg(1, true);
    flyTo(atSea(39'000, 800));
    flyTo(atSea(39'000, -800));
    ASSERT_EQ(route->getSelectedLeg(), 2);
    // The way out and the way home lie on the same line, so the position alone can't tell them
    // apart; the leg has to be remembered.
    for (const double east : {double(NAN), 30'000., 15'000.}) flyTo(std::isnan(east) ? BaseGeoPoint{} : atSea(east));
    EXPECT_EQ(route->getSelectedLeg(), 2);
    EXPECT_EQ(Route::routeWithFile(path)->getSelectedLeg(), 2) << "the program may end at any time";
    for (double east = 14'000; east > 3500; east -= 1000) flyTo(atSea(east));
    for (const BaseGeoPoint& position : {BaseGeoPoint{0, 0}, atSea(3500)}) flyTo(position);
    EXPECT_EQ(route->getSelectedLeg(), 2) << "the receiver had no fix for a moment";

    // After a restart at 10 km the way home goes on. At 200 m the aircraft is home, so a restart
    // there means a new trip and leg 1.
    for (const auto& [east, leg] : {std::pair{10'000, 2}, {200, 1}}) {
        BaseAutoreleaseInstance pool;
        folder.endManager();
        ASSERT_NE(RouteManager::sharedCurrentRoute(), nullptr);
        flyTo(atSea(east));
        EXPECT_EQ(RouteManager::sharedCurrentRoute()->getSelectedLeg(), leg) << east;
    }
}

TEST_F(ActiveLeg, OfATripThereAndBackIsTheFlownOneWhateverHappensOnTheWay) {
    // The order matters: whatever comes after Choice withholds the real positions from one fix to
    // another.
    enum Disturbance { None, Choice, Edit, LostPosition, Sleep, Restart, Simulation, LateStart, ReturnAppended };
    std::mt19937 random(1);
    const auto any = [&](std::size_t low, std::size_t high) { return low + random() % (high - low); };
    SteppedClock clock;
    const auto fly = [&](Disturbance disturbance) {
        BaseAutoreleaseInstance pool;
        const BaseGeoPoint home = atSea(0), turn = moved(home, double(any(12'000, 30'000)), double(any(0, 360)));
        // The aircraft starts and ends 60 m from the first waypoint. Both points are called HOME,
        // but their places differ.
        const PlannedPoint end{moved(home, 60, double(any(0, 360))), NAN, "HOME"_S};
        const std::vector<Fix> flight = thereAndBack(end.location, turn);
        // Unless changed below, at least one fix comes before the disturbance and at least one
        // after it, within the first of the two flights.
        std::size_t from = any(1, flight.size() - 2), to = any(from + 1, flight.size() - 1);
        if (disturbance == LateStart) from = 0;
        // With both ends equal no position is held back. The number marks the fix, past the middle
        // of the flight, at which the return is added.
        if (disturbance == ReturnAppended) from = to = any(flight.size() / 2 + 1, flight.size() - 1);
        Route* planned = routeThrough({{home, NAN, "HOME"_S}, {turn, NAN, "TURN"_S}});
        if (disturbance != ReturnAppended) planned->addWaypointDictionary(end.dictionary());
        planned->setSelectedLeg(2, false);  // as yesterday's flight left it
        use(store(planned, "Trip.rte"));

        for (std::size_t i = 0; i < 2 * flight.size(); ++i) {  // it is flown twice
            BaseAutoreleaseInstance untilTheNext;
            const Fix& fix = flight[i % flight.size()];
            const bool isDisturbed = disturbance > Choice && i >= from && i < to;
            clock.advance(12);
            if (disturbance == Edit && (i == from || i == to)) manager()->setEditMode(i == from, false);
            // Before the route is asked for, because the restart brings another Route object.
            if (disturbance == Restart && i == to) folder.endManager();
            Route* route = manager()->getCurrentRoute();
            if (disturbance == ReturnAppended && i == to) route->addWaypointDictionary(end.dictionary());
            if (disturbance == Choice && i == 2)
                for (const int leg : {2, 1}) route->setSelectedLeg(leg, true);
            if (isDisturbed && disturbance == LostPosition) flyTo({});
            if (isDisturbed && disturbance == Simulation) flyTo(flight[i * 5 % flight.size()].position, true, 50, 0);
            if (isDisturbed) continue;
            flyTo(fix.position, false, fix.speed, fix.course);
            // Near the turning point either leg will do, and on the stand the speed is zero, so
            // just the way between is checked.
            const bool isOnLeg = fix.speed > 0 && ellipsoidDistance(fix.position, turn) > 5000;
            if (!isOnLeg) continue;
            // Until the return is appended the route has a single leg, so 1 is right even on the
            // way home.
            ASSERT_EQ(route->getSelectedLeg(), std::min(fix.leg, route->getLegCount()))
                << i << " of " << flight.size() << ", disturbed from " << from << " to " << to;
        }
    };
    // Four trips for each disturbance, with other random places and times, and no more after a
    // failure.
    for (const Disturbance disturbance :
         {None, Choice, Edit, LostPosition, Sleep, Restart, Simulation, LateStart, ReturnAppended})
        for (int trip = 0; trip < 4 && !HasFailure(); ++trip) {
            SCOPED_TRACE(testing::Message() << "disturbance " << disturbance << ", trip " << trip);
            fly(disturbance);
        }
}

TEST_F(ActiveLeg, ChosenByHandStaysWhenAWaypointIsAppended) {
    Route* route = use(store(routeThrough({{atSea(0)}, {atSea(20'000)}}), "Trip.rte"));
    flyTo(atSea(15'000), false, 50, 90);
    // The return is added five kilometres before what was the last point. Leg 1 stays until the
    // pilot chooses 2, and flying on eastwards for 100 m doesn't take that back.
    route->addWaypointDictionary(PlannedPoint{atSea(0)}.dictionary());
    EXPECT_EQ(route->getSelectedLeg(), 1);
    route->setSelectedLeg(2, true);
    flyTo(atSea(15'100), false, 50, 90);
    EXPECT_EQ(route->getSelectedLeg(), 2) << "the pilot is about to turn back";

    route = use(store(threeLegs(), "Trip.rte"));
    flyTo(atSea(10'000), false, 50, 90);
    route->setSelectedLeg(3, true);
    route->addWaypointDictionary(PlannedPoint{atSea(60'000)}.dictionary());
    EXPECT_EQ(route->getSelectedLeg(), 3) << "the pilot flies directly to what was the last waypoint";
}

TEST_F(ActiveLeg, ChosenByHandStaysWhileTheAircraftFliesThere) {
    const BaseGeoPoint a = atSea(0), b = atSea(20'000, 20'000), c = atSea(60'000), d = atSea(60'000, 60'000);
    BaseString* path = store(routeThrough({{a}, {b}, {c}, {d}}), "Trip.rte");
    use(path);
    const auto flyStraight = [](BaseGeoPoint here, const BaseGeoPoint& target) {
        // Steps 300 m at a time and stops within 500 m, so a waypoint is approached and not
        // reached by the last position sent.
        for (; ellipsoidDistance(here, target) > 500; here = moved(here, 300, initialCourse(here, target)))
            flyTo(here, false, 50, initialCourse(here, target));
        return here;
    };
    const auto leg = [] { return manager()->getCurrentRoute()->getSelectedLeg(); };
    BaseGeoPoint here = flyStraight(a, atSea(8000, 8000));
    // Cuts the corner: the flight makes for C from here, and B, 20 km to the north, isn't visited.
    manager()->getCurrentRoute()->setSelectedLeg(2, true);
    here = flyStraight(here, atSea(20'000, 6000));
    EXPECT_EQ(leg(), 2);
    here = flyStraight(here, atSea(13'000, 4000));
    EXPECT_EQ(leg(), 2) << "back around a storm";
    for (const bool isOn : {true, false}) manager()->setEditMode(isOn, false);
    here = flyStraight(here, atSea(30'000, 4000));
    EXPECT_EQ(leg(), 2);
    folder.endManager();
    // Calling manager first makes the new one, which has to be there to hear the positions; it
    // isn't null, so the flight goes on from where it was.
    here = flyStraight(manager() ? here : a, c);
    EXPECT_EQ(leg(), 2);

    here = flyStraight(here, atSea(60'000, 1500));
    EXPECT_EQ(leg(), 3);
    manager()->getCurrentRoute()->setSelectedLeg(2, true);
    here = flyStraight(here, atSea(61'000, 4000));
    // The choice was made with C just passed. Going out to 4 km and back to less than 3 isn't
    // reaching C yet.
    here = flyStraight(here, atSea(62'000, 2000));
    EXPECT_EQ(leg(), 2) << "the pilot turns back to it";
    flyStraight(flyStraight(here, c), d);
    EXPECT_EQ(leg(), 3);
}

TEST_F(ActiveLeg, LeadsToTheNextWaypointWhenOneIsPassedKilometresBeside) {
    Route* route = use(store(threeLegs(), "Trip.rte"));
    for (double east = 0; east < 38'000; east += 500) {
        // The track runs parallel to the route 2.5 km south of it, so B isn't approached closer
        // than that, and still has to count as passed.
        flyTo(atSea(east, -2500), false, 50, 90);
        if (std::abs(east - 10'000) < 1) flyTo({0, 0}, false, 50, 90);  // the receiver errs
        // Where exactly the leg changes is left open within 3.5 km of B.
        if (std::abs(east - 20'000) < 3500) continue;
        EXPECT_EQ(route->getSelectedLeg(), east < 20'000 ? 1 : 2) << east;
    }
}

TEST_F(ActiveLeg, LeadsHomeWhenTheAircraftTurnsBackLongBeforeTheTurningPoint) {
    Route* route = use(store(routeThrough({{atSea(0)}, {atSea(40'000)}, {atSea(0)}}), "Round.rte"));
    const auto fly = [](double from, double to) {
        const double step = from < to ? 500 : -500;
        // The steps are whole multiples of 500, which doubles hold exactly, so east does meet to.
        for (double east = from; east != to; east += step) flyTo(atSea(east), false, 50, step > 0 ? 90 : 270);
    };
    fly(0, 20'000);
    fly(20'000, 17'000);
    fly(17'000, 30'000);
    EXPECT_EQ(route->getSelectedLeg(), 1) << "a look at something on the way";
    // Three kilometres back, from 20 to 17, were a detour. Going back from 30 towards 23 means the
    // way home, although the turning point at 40 km was not reached.
    fly(30'000, 23'000);
    EXPECT_EQ(route->getSelectedLeg(), 2);
}

TEST_F(ActiveLeg, StaysDuringCircuitsAtTheDeparture) {
    // Leg 2 leads from 20 km east back over the departure to 40 km west, so an aircraft that
    // circles there is close to it as well. That must not count before the second waypoint was
    // passed; 0 and 1 are both fine.
    Route* route = use(store(routeThrough({{atSea(0)}, {atSea(20'000)}, {atSea(-40'000)}}), "Trip.rte"));
    for (const double side : {0, 1500})
        for (const double along : {0, 1500, 3000, 1500, 0, -1500, -3000, -1500, 0}) {
            flyTo(atSea(along, side), false, 50, 90);
            EXPECT_LE(route->getSelectedLeg(), 1) << along;
        }
}

TEST_F(ActiveLeg, LeadsToTheSamePlaceWhenWaypointsBeforeItMerge) {
    // B goes onto C and then onto A. Either way the place of C had number 2 and has 1 after the
    // merging: in A B D the one called B lies there, and in A C D it is C itself.
    for (const auto& [dragged, onto, left] : {std::tuple{1, 2, "A B D"}, {1, 0, "A C D"}}) {
        Route* route = use(store(threeLegs(), "Trip.rte"));
        route->setSelectedLeg(2, true);
        route->getWaypointAtIndex(dragged)->setLocation(route->getWaypointAtIndex(onto)->getLocation(), 0);
        route->recomputeGraph();
        EXPECT_EQ(identifiersOf(route), left);
        EXPECT_EQ(route->getSelectedLeg(), 1);
    }
}

TEST_F(ActiveLeg, OfARouteThatWasPlannedFromNothingIsPickedByTheNextPosition) {
    manager();
    // A position from before the route must not settle its leg for good: the points come later,
    // and the next positions decide.
    flyTo(atSea(-500));
    manager()->setEditMode(true, false);
    Route* route = manager()->getCurrentRoute();
    route->addWaypointDictionaries(threeLegs()->waypointTable(false));
    manager()->setEditMode(false, false);
    flyTo(atSea(5000));
    EXPECT_EQ(route->getSelectedLeg(), 1);
    flyTo(atSea(20'100));
    EXPECT_EQ(route->getSelectedLeg(), 2);
}

TEST_F(ActiveLeg, ChosenByHandHoldsUntilTheRouteIsReversed) {
    Route* route = use(store(threeLegs(), "Trip.rte"));
    flyTo(atSea(10'000));
    auto* changes = make<Heard>(notification::legSelected);
    auto* pans = make<Heard>(notification::panToWaypoint);
    route->setSelectedLeg(3, true);
    // The same leg again is no change and goes unheard. With the third argument true it is
    // announced as though new, and just then the map is moved.
    route->setSelectedLeg(3, true, false, true);
    EXPECT_EQ(changes->all->count(), 1u);
    route->setSelectedLeg(3, true, true, true);
    EXPECT_EQ(changes->all->count(), 2u);
    ASSERT_EQ(pans->all->count(), 1u);
    EXPECT_STREQ(pans->all->lastObject()->stringForKey("waypoint_id"_S)->utf8(), "D");

    flyTo(atSea(11'000));
    EXPECT_EQ(route->getSelectedLeg(), 3);
    // The choice doesn't outlast a change of direction: it is dropped, and the last position, at
    // 11 km, decides again.
    NotificationCenter::notify(notification::routeReversed);
    EXPECT_EQ(route->getSelectedLeg(), 1);
}

TEST_F(ActiveLeg, ARoundTripZoomsInOnItsReturnAndNotBeforeItBegins) {
    Route* route = use(store(routeThrough({{atSea(0)}, {atSea(40'000)}, {atSea(0)}}), "Round.rte"));
    auto *zooms = make<Heard>(notification::autoZoomRequested), *pans = make<Heard>(notification::panToWaypoint);
    // Home is half a kilometre away and also the last waypoint, but this is the start of the trip
    // and not its end.
    flyTo(atSea(-500));
    EXPECT_EQ(zooms->all->count(), 0u);
    for (const bool force : {false, false, true}) route->setSelectedLeg(2, true, force, true);
    EXPECT_EQ(pans->all->count(), 2u);
    flyTo(atSea(9000));
    EXPECT_EQ(zooms->all->count(), 1u);
}

TEST_F(ActiveLeg, ADepartureMoreThanThreeMilesAwayIsPointedOut) {
    BaseFormatters::sharedInstance();
    auto *posted = make<Heard>(notification::userMessage), *discarded = make<Heard>(notification::userMessageOver);
    BaseString* path = store(threeLegs(), "Trip.rte");
    manager();
    // Three nautical miles are 5556 m. 6000 m are 3.24 and are pointed out as 3.2 NM; 5000 m are
    // 2.7 and take the message back. The position comes first and the route is then taken into
    // use, which is when the distance is looked at.
    for (const double east : {6000, 5000}) {
        flyTo(atSea(east));
        EXPECT_EQ(use(path)->getSelectedLeg(), 1);
    }
    ASSERT_THAT(idsIn(posted), testing::ElementsAre("kDeparturePointFar"));
    EXPECT_THAT(posted->all->lastObject()->stringForKey("detail"_S)->view(), testing::HasSubstr("3.2 NM"));
    EXPECT_THAT(idsIn(discarded), testing::ElementsAre("kDeparturePointFar"));
}
