// A day's flying, through all that takes part in it: route files, waypoint database, sensors and flight log.
#include <gmock/gmock.h>

#include "aeronautics/routes/routeGeodesy.h"
#include "aeronautics/routes/routeNotifications.h"
#include "core/values/BaseMutableBuffer.h"
#include "fixtures/ScriptedFlight.h"
#include "fixtures/routes.h"
#include "sensors/events/GPSEventsController.h"

namespace {

using testing::ElementsAre;

// Neither the types nor the elevations are given, and the airports lie a little off.
constexpr BaseString* plan = R"(<?xml version="1.0" encoding="UTF-8"?>
<gpx version="1.1" creator="A planner" xmlns="http://www.topografix.com/GPX/1/1">
  <rte>
    <name>Bern/Grenchen</name>
    <rtept lat="46.9135" lon="7.4980"><name>LSZB</name></rtept>
    <rtept lat="47.0000" lon="7.6000"><name>BRIDGE</name></rtept>
    <rtept lat="47.1810" lon="7.4180"><name>LSZG</name></rtept>
  </rte>
</gpx>)"_S;

// The bridge is where the test moves the waypoint to, not where the plan has it.
constexpr BaseGeoPoint bern{7.4988, 46.9127}, bridge{7.62, 47.06}, grenchen{7.4172, 47.1816}, biel{7.29, 47.0892};
constexpr BaseGeoPoint geneva{6.109, 46.238}, berlin{13.51, 52.36};
// In metres per second and seconds, so that two fixes lie 1200 m apart.
constexpr double cruiseSpeed = 50, secondsBetweenFixes = 24;

class FlightFromFileToLog : public testing::Test {
protected:
    FlightFromFileToLog() {
        // Both kinds of subscription write into the same list, so the order between flight events
        // and selected legs can be checked too.
        for (BaseString* name : {notification::blockOffTimeChanged, notification::takeOffTimeChanged,
                                 notification::landingDetected, notification::flightComplete})
            NotificationCenter::subscribeLambda(
                listener, name, [this](NotificationMessage& message) { events.emplace_back(message.name->view()); });
        NotificationCenter::subscribeLambda(listener, notification::legSelected, [this](NotificationMessage& message) {
            events.push_back("to " + std::string(message.data->stringForKey("waypoint_id"_S)->view()));
        });
    }

    /// Somebody looks at another flight for a minute, which lands at that place and stays there.
    void watch(SensorManagerMode mode, const BaseGeoPoint& place) {
        SensorsModeManager::sharedInstance()->setMode(mode);
        // It arrives at 50 m/s and half a minute later stands still, which would be a landing if
        // it were taken for the real flight.
        for (const double speed : {50, 0}) flight.arriveAfter(30, {.position = place, .speed = speed});
        SensorsModeManager::sharedInstance()->setMode(SensorManagerMode::HardwareDevices);
    }

    /// From the stand at the first point to that at the last, in a wind that would carry an aircraft. Checks the log
    /// against what was really flown, whatever is watched meanwhile.
    void fly(std::initializer_list<BaseGeoPoint> track, const char* departure, const char* arrival) {
        BaseGeoPoint here = *track.begin();
        // Captures here by reference, so it later stands at the destination. It returns the time
        // of its fix, which is the time that the log should show.
        const auto onGround = [&](double seconds, double speed) {
            flight.arriveAfter(seconds,
                               {.position = here, .speed = speed, .altitude = 450, .ground = 450, .airspeed = 16});
            return flight.clock.now();
        };
        onGround(600, 0);
        // The two are initialised from left to right, so taxiing comes before the take-off run.
        // The same goes for landing and block-on below.
        const double blockOff = onGround(60, 4), takeOff = onGround(300, 25);
        double flown = 0;
        for (const BaseGeoPoint& target : track) {
            // The other flight is watched in the air, before the last leg. The elements of the
            // list lie side by side, so the address tells which is the last.
            if (&target == track.end() - 1) watch(SensorManagerMode::Simulation, berlin);
            // The first target is the stand itself, so the loop doesn't run for it. A leg of 2500
            // m is flown in steps of 1200, 1200 and 100 m, and the course is worked out anew for
            // each, since it changes along the way.
            for (double toGo; (toGo = ellipsoidDistance(here, target)) > 50;) {
                const double step = std::min(toGo, cruiseSpeed * secondsBetweenFixes),
                             course = initialCourse(here, target);
                here = moved(here, step, course);
                flown += step;
                flight.arriveAfter(
                    secondsBetweenFixes,
                    {.position = here, .speed = cruiseSpeed, .course = course, .altitude = 1400, .ground = 450});
            }
        }
        const double landing = onGround(20, 10), blockOn = onGround(120, 0);
        watch(SensorManagerMode::TrackingReplay, geneva);
        watch(SensorManagerMode::TrackingReplay, geneva);
        onGround(60, 0);

        const FlightValues* log = GPSEventsController::sharedInstance()->flightValues;
        // Ends the check if a time is missing, since the times are dereferenced below.
        ASSERT_TRUE(log->blockOffTime && log->takeOffTime && log->landingTime && log->blockOnTime);
        EXPECT_STREQ(log->departurePlace->utf8(), departure);
        EXPECT_STREQ(log->arrivalPlace->utf8(), arrival);
        EXPECT_EQ(log->blockOffTime->seconds(), blockOff);
        EXPECT_EQ(log->takeOffTime->seconds(), takeOff);
        EXPECT_EQ(log->landingTime->seconds(), landing);
        EXPECT_EQ(log->blockOnTime->seconds(), blockOn);
        // The landings in Berlin and Geneva that were only watched must not be counted.
        EXPECT_EQ(log->landings, 1);
        EXPECT_NEAR(log->distance, flown, 1000) << "it is counted in steps of a kilometre";
    }

    RoutesFolder folder;
    ScriptedFlight flight;
    std::vector<std::string> events;
    // As the last member it is destroyed before events, into which the lambdas that are subscribed
    // with it write.
    const Retained<BaseDictionary> listener = makeRetained<BaseDictionary>();
};

}  // namespace

TEST_F(FlightFromFileToLog, IsPlannedFlownAndLoggedAndSoIsTheNext) {
    {
        // Releases what was made with the first manager before endManager is called.
        BaseAutoreleaseInstance untilTheRestart;
        ASSERT_TRUE(BaseFile::writeStringToFile(folder.file("plan.gpx"), plan));
        Route* route = Route::routeWithFile(folder.file("plan.gpx"));
        ASSERT_NE(route, nullptr);
        RouteManager::shared()->setCurrentRoute(route, true);
        RouteManager::shared()->setEditMode(true, false);
        route->getWaypointAtIndex(1)->setLocation(bridge, 530);
        route->getWaypointAtIndex(1)->setPlannedAltitude(1400);
        route->setGlobalIASFromText("95 kts"_S, false);
        RouteManager::shared()->setEditMode(false, false);
        // Editing is begun again and left open, so the manager ends in the middle of it.
        RouteManager::shared()->setEditMode(true, false);
    }
    folder.endManager();
    // The changes belong in a route file of their own; the imported plan must stay as it was.
    EXPECT_EQ(BaseFile::contentsAtPath(folder.file("plan.gpx"))->view(), plan->view());

    events.clear();
    Route* route = RouteManager::sharedCurrentRoute();
    ASSERT_NE(route, nullptr);
    // The slash in the route's name would split the path, so the file has a hyphen in its place.
    EXPECT_STREQ(route->filePath()->lastPathComponent()->utf8(), "Bern-Grenchen.rte");
    EXPECT_STREQ(route->getDescription(true)->utf8(), "LSZB-LSZG");
    // Type, exact place and elevation can't come from the plan, so they show that both ends were
    // matched with the waypoint database. The elevations are given in feet: 1671 ft is about 509
    // m.
    for (const auto& [airport, place, feet] :
         {std::tuple{route->getFirstWaypoint(), bern, 1671}, {route->getLastWaypoint(), grenchen, 1411}}) {
        EXPECT_EQ(airport->getType(), Waypoint_Type::Airport);
        EXPECT_TRUE(airport->isWithinDistance(place, 5));
        EXPECT_NEAR(airport->getElevation(), feet * 0.3048, 0.5);
    }
    double distance = 0, time = 0;
    route->getTotals(distance, time, false, false);
    EXPECT_NEAR(distance, 18'792 + 20'482, 10);
    // The same indicated speed is a higher true speed in thinner air: 50.09 m/s on the first leg
    // and 52.33 m/s on the second, which makes about 375 and 391 seconds.
    EXPECT_NEAR(time, 18'792 / 50.09 + 20'482 / 52.33, 2) << "95 kt at 509 m, then at 1400 m";

    // The stand is 400 m from the airport's own position, and the log must still name LSZB as the
    // departure.
    fly({moved(bern, 400, 200), bridge, grenchen}, "LSZB", "LSZG");
    EXPECT_THAT(events, ElementsAre("kSetFlightBlockOffTime", "kSetFlightTakeOffTime", "to BRIDGE", "to LSZG",
                                    "LandingDetected", "kSaveFlightToLogBook"));

    events.clear();
    RouteManager::shared()->setCurrentRoute(routeThrough({{grenchen, NAN, "LSZG"_S}, {biel, NAN, "LSZP"_S}}), true);
    // The same log is used for a second flight, so its times, places, distance and single landing
    // must replace those of the first.
    fly({grenchen, biel}, "LSZG", "LSZP");
    EXPECT_THAT(events, testing::IsSupersetOf({"to LSZP"}));
    // When the leg is selected among the other events is left open here, so it is checked by
    // itself and removed before the order is compared.
    std::erase_if(events, [](const std::string& event) { return event.starts_with("to "); });
    EXPECT_THAT(events, ElementsAre("kSetFlightBlockOffTime", "kSetFlightTakeOffTime", "LandingDetected",
                                    "kSaveFlightToLogBook"));
}
