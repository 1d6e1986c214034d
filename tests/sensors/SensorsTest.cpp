/*
 * Checks how readings travel from sensor adapters through a sensors manager into a Vehicle, and on
 * to the instruments and the flight log. The first tests set values on a Vehicle by hand; later
 * ones let scripted adapters report through the managers, switch modes, or fly whole flights fix
 * by fix. Time is stepped by hand, also backwards, so the seconds a test advances decide what is
 * stale, smoothed or at rest. Asynchronous work is awaited with eventually or runsUntil. The mode
 * and flight log tests work on shared instances, so what they leave behind can reach the tests
 * after them.
 */
#include <gmock/gmock.h>

#include "aeronautics/vehicleKeys.h"
#include "communication/MDnsWrapper.h"
#include "communication/ServicesDetector.h"
#include "core/remote/BaseRPC.h"
#include "core/settings/ConfigurationManager.h"
#include "fixtures/ChangedSettings.h"
#include "fixtures/Heard.h"
#include "fixtures/LoggedMessages.h"
#include "fixtures/ScriptedFlight.h"
#include "geography/magnetism/MagneticDeclinationManager.h"
#include "sensors/SensorsManagers.h"
#include "sensors/SensorsModeManager.h"
#include "sensors/events/GPSEventsController.h"
#include "sensors/sensorSettings.h"
#include "sensors/vehicle/Vehicle2UI.h"

using enum SensorManagerMode;

namespace {

class Sensors : public testing::Test {
protected:
    Sensors() { setMainThread(); }
    // Handlers that capture locals by reference need their notifications to come while the test
    // body still runs, since the listener lives as long as the fixture.
    void hear(BaseString* name, NotificationCenter::Handler handler) {
        NotificationCenter::subscribeLambda(listener, name, std::move(handler));
    }

    // Declared first, so that the stepped clock is there before the vehicle is made and goes after
    // it: members are built in this order and destroyed in reverse.
    SteppedClock clock;
    const Retained<Vehicle> vehicle = makeRetained<Vehicle>();
    const Retained<BaseDictionary> listener = makeRetained<BaseDictionary>();
    LoggedMessages log;
};

}  // namespace

TEST_F(Sensors, TheLocationFallsBackOnTheLastOneAndThenOnTheSettings) {
    EXPECT_FALSE(vehicle->getLocation(false).isValid());
    EXPECT_EQ(vehicle->getLocation(true).latitude,
              ConfigurationManager::sharedInstance()->getDoubleValue(setting::lastLatitude));
    vehicle->setValue(vehicleKey::longitude, 8);
    // 90 is still a latitude, 90.0001 and NaN are not. The last two passes must leave the pole
    // from the first pass in place, so a bad value neither replaces nor clears a good one.
    for (const double latitude : {90.0, 90.0001, double(NAN)}) {
        vehicle->setValue(vehicleKey::latitude, latitude);
        vehicle->dispatchChanges();
        EXPECT_TRUE(vehicle->getLocation(false).isEqual({8, 90})) << latitude;
    }
}

TEST_F(Sensors, AirDataCountsWhileItIsFresh) {
    for (const auto& [key, value] : {std::pair(vehicleKey::altitude, 500),
                                     {vehicleKey::verticalAccuracy, 8},
                                     {vehicleKey::groundSpeed, 40},
                                     {vehicleKey::pressureAltitude, 600},
                                     {vehicleKey::airspeed, 50}})
        vehicle->setValue(key, value);
    double accuracy = 0;
    // Fresh air data goes before the receiver's values: 600 + 50 = 650, not 500 + 40 = 540. The
    // accuracy of 100 goes with the pressure altitude; the receiver's 8 belongs to its own
    // altitude.
    EXPECT_EQ(vehicle->getAltitude(&accuracy) + vehicle->getSpeed(), 650);
    EXPECT_EQ(accuracy, 100);
    clock.advance(1);
    vehicle->setValue(vehicleKey::pressureAltitude, 620);
    vehicle->setValue(vehicleKey::correctedPressureAltitude, 700);
    EXPECT_EQ(vehicle->getAltitude(), 700);
    // The pressure altitude rose by 20 within the second, yet 2 is expected: a single step counts
    // only in part.
    EXPECT_EQ(vehicle->getVerticalSpeed(), 2) << "from the altitudes";
    // A vertical speed that is told goes before one derived from altitudes.
    vehicle->setValue(vehicleKey::airVerticalSpeed, -3);
    EXPECT_EQ(vehicle->getVerticalSpeed(), -3);
    // Five seconds make the air data stale, and the receiver's 500 + 40 = 540 counts again.
    // Setting the clock back by an hour must not make the old readings fresh, although their age
    // is then negative.
    for (const double seconds : {5, -3600}) {
        clock.advance(seconds);
        EXPECT_EQ(vehicle->getAltitude(&accuracy) + vehicle->getSpeed(), 540);
        EXPECT_EQ(accuracy, 8);
    }
}

TEST_F(Sensors, EachAltitudeCountsAsLongAsItIsTold) {
    // Time passes before the values are set, so each call is one beat of a device that reports
    // once a second.
    const auto tell = [&](std::initializer_list<std::pair<BaseString*, double>> values) {
        clock.advance(1);
        for (const auto& [key, value] : values) vehicle->setValue(key, value);
    };
    for (int second = 0; second < 20; ++second)
        tell({{vehicleKey::altitude, 1500 + 2 * second},
              {vehicleKey::pressureAltitude, 3000 + 5 * second},
              {vehicleKey::airspeed, 50}});
    // The last pass is second 19: 3000 + 5 * 19 = 3095.
    EXPECT_EQ(vehicle->getAltitude(), 3095);
    // The pressure altitude climbs by 5 a second and the receiver's by 2, so the result follows
    // the former and still lags behind it. It fits a mean that takes in a tenth of each new rate:
    // 5 * (1 - 0.9^19) is about 4.3.
    EXPECT_NEAR(vehicle->getVerticalSpeed(), 4.3, 0.3);

    // The probe's altitude falls silent, its airspeed goes on.
    for (int second = 20; second < 26; ++second)
        tell({{vehicleKey::altitude, 1500 + 2 * second}, {vehicleKey::airspeed, 50}});
    // At second 25 the receiver tells 1500 + 2 * 25 = 1550. The airspeed that goes on must not
    // keep the old 3095 alive: freshness belongs to each value, not to the device.
    EXPECT_EQ(vehicle->getAltitude(), 1550);
    // The narrow tolerance leaves no room for a remainder of the probe's 4.3, so the rate has to
    // come from the receiver's altitudes alone.
    EXPECT_NEAR(vehicle->getVerticalSpeed(), 2, 0.01);

    // One sentence of the receiver has the altitude, the next the speed and the course.
    tell({{vehicleKey::altitude, 1552}, {vehicleKey::groundSpeed, 40}, {vehicleKey::course, 270}});
    // Even seconds tell the altitude and odd ones the speed and course, with NaN for the rest. At
    // second 27 the altitude is still the 1552 of second 26, and at second 28 speed and course
    // still add up to 40 + 270 = 310.
    for (int second = 27; second < 33; ++second) {
        const bool hasAltitude = second % 2 == 0;
        tell({{vehicleKey::altitude, hasAltitude ? 1500 + 2 * second : NAN},
              {vehicleKey::groundSpeed, hasAltitude ? NAN : 40},
              {vehicleKey::course, hasAltitude ? NAN : 270}});
        EXPECT_EQ(vehicle->getAltitude(), 1500 + 2 * (second - second % 2));
        EXPECT_NEAR(vehicle->getVerticalSpeed(), 2, 0.01);
        EXPECT_EQ(vehicle->getGroundSpeed() + vehicle->getCourse(), 310);
    }
    // A gap of one second is bridged, one of three is not. The altitude then becomes NaN, but the
    // vertical speed 0.
    for (int second = 0; second < 3; ++second) tell({{vehicleKey::altitude, NAN}});
    EXPECT_THAT(vehicle->getAltitude(), testing::IsNan());
    EXPECT_EQ(vehicle->getVerticalSpeed(), 0);
}

TEST_F(Sensors, InstrumentsFollowWithinASecondAtAnyFrameRate) {
    for (const int framesPerSecond : {60, 25, 17, 6}) {
        const auto display = makeRetained<Vehicle2UI>();
        vehicle->addReceiver(display);
        double shown = 0;
        hear(notification::instrumentsChanged,
             [&](NotificationMessage& message) { shown = message.data->doubleForKey(vehicleKey::smoothAltitude); });
        // The first pass brings the display to 500. Only the second, from 500 to 1000, is also
        // checked on its way.
        for (const double altitude : {500, 1000}) {
            vehicle->setValue(vehicleKey::altitude, altitude);
            vehicle->addChanges(vehicleChange::Location | vehicleChange::Altitude);
            vehicle->dispatchChanges();
            for (int frame = 0; frame < framesPerSecond; ++frame) {
                clock.advance(1.0 / framesPerSecond);
                display->refresh();
                // This frame comes just after half a second: 31/60 s at 60 frames, but 4/6 s at 6
                // frames. A straight line from 500 to 1000 gives 758 and 833 there, both within 90
                // of 750. On other frames 750 is compared with itself.
                const bool isHalfWay = altitude == 1000 && frame == framesPerSecond / 2;
                EXPECT_NEAR(isHalfWay ? shown : 750, 750, 90) << framesPerSecond;
            }
            // After a full second the value has to be reached exactly, not just approached, also
            // at 17 frames, where the steps of 1/17 s are rounded.
            EXPECT_EQ(shown, altitude) << framesPerSecond;
        }
        // The handler keeps whatever was posted last, so this display must stop following the
        // vehicle before the next one starts.
        vehicle->removeReceiver(display);
    }
}

TEST_F(Sensors, InstrumentsShowTheHeadingUntilTheAircraftRolls) {
    const auto display = makeRetained<Vehicle2UI>();
    vehicle->addReceiver(display);
    double shown = 0;
    int texts = 0;
    hear(notification::instrumentsChanged,
         [&](NotificationMessage& message) { shown = message.data->doubleForKey(vehicleKey::smoothCourse); });
    hear(notification::vehicleMoved, [&](NotificationMessage&) { ++texts; });
    vehicle->setValue(vehicleKey::heading, 100);
    vehicle->setValue(vehicleKey::course, 200);
    // The direction depends on the speeds before as well. 0.5 is too slow to leave the heading of
    // 100 and 0.6 is enough for the course of 200, which then holds at 0.3. After 0.2, the same
    // 0.5 shows the heading again, so a speed that wavers about one limit does not make the
    // display jump.
    for (const auto& [speed, direction] : {std::pair(0.5, 100), {0.6, 200}, {0.3, 200}, {0.2, 200}, {0.5, 100}}) {
        vehicle->setValue(vehicleKey::groundSpeed, speed);
        vehicle->addChanges(vehicleChange::Location | vehicleChange::Course);
        vehicle->dispatchChanges();
        display->refresh();
        clock.advance(0.4);
        EXPECT_EQ(shown, direction) << speed;
    }
    // The refreshes come at 0, 0.4, 0.8, 1.2 and 1.6 s, but vehicleMoved is posted for two of them
    // only: it has a slower beat than the instruments.
    EXPECT_EQ(texts, 2);
    // With the clock set back, the time since the last post is negative. Waiting for it to grow
    // again would silence vehicleMoved for an hour.
    clock.advance(-3600);
    display->refresh();
    EXPECT_EQ(texts, 3);
}

TEST_F(Sensors, TheNextDeviceTakesOverWithoutTheValuesOfTheLast) {
    auto *first = make<ScriptedAdapter>("first"_S), *second = make<ScriptedAdapter>("second"_S);
    // Halves are exact in binary floating point, so the equality checks below need no tolerance.
    first->report(Dict(vehicleKey::longitude, 8, vehicleKey::latitude, 47.5, vehicleKey::altitude, 500.5,
                       vehicleKey::horizontalAccuracy, 5.5));
    second->report(Dict(vehicleKey::longitude, 8, vehicleKey::latitude, 48.5, vehicleKey::horizontalAccuracy, 5.5));
    auto* manager = make<SensorsManagerHardwareDevices>(SensorAdapters{first, second});
    vehicle->setSensorsManager(manager);
    manager->start();
    // The second start, like the second stop below, leaves a message in the log; together they
    // make the 2 counted at the end.
    manager->start();
    const auto comesFrom = [&](BaseString* name) {
        return eventually([&] { return name->isEqual(manager->getSources()->objectForKey("vsc_loc"_S)); });
    };
    ASSERT_TRUE(comesFrom("first"_S));
    EXPECT_EQ(vehicle->value(vehicleKey::latitude), 47.5);

    first->setStatus(SensorAdapter::NotConnected);
    // The change of device must not wait until the clock has caught up with the hour it lost.
    clock.advance(-3600);
    ASSERT_TRUE(comesFrom("second"_S));
    // 48.5 + 5.5 = 54, both from the second device. It never told an altitude, so the 500.5 of the
    // first has to be gone instead of being mixed with the new position.
    EXPECT_EQ(vehicle->value(vehicleKey::latitude) + vehicle->value(vehicleKey::horizontalAccuracy), 54);
    EXPECT_TRUE(std::isnan(vehicle->value(vehicleKey::altitude)));

    second->setStatus(SensorAdapter::NotConnected);
    // The source is given up before its values are: after 4 seconds none is named but the latitude
    // still stands, and after 6 it is NaN.
    clock.advance(4);
    ASSERT_TRUE(comesFrom("n/a"_S));
    EXPECT_EQ(vehicle->value(vehicleKey::latitude), 48.5);
    clock.advance(2);
    EXPECT_TRUE(eventually([&] { return std::isnan(vehicle->value(vehicleKey::latitude)); }));
    manager->stop();
    manager->stop();
    EXPECT_EQ(log.count("already running") + log.count("was not started"), 2);
    EXPECT_STREQ(first->getStringStatus()->utf8(), "off");
}

TEST_F(Sensors, TellWhatTheyKnowAlsoWhenTheFirstReceiverHasNoFix) {
    auto *blind = make<ScriptedAdapter>("blind"_S), *seeing = make<ScriptedAdapter>("seeing"_S);
    auto* manager = make<SensorsManagerHardwareDevices>(SensorAdapters{blind, seeing});
    vehicle->setSensorsManager(manager);
    manager->start();
    // Returns true once each reported value has arrived in the vehicle. The half second between
    // reports gives the altitudes a time base for a vertical speed.
    const auto report = [&](ScriptedAdapter* adapter, BaseDictionary* values, SensorGroup group) {
        adapter->report(values, group);
        clock.advance(0.5);
        return eventually([&] {
            for (const auto& [key, value] : *values)
                if (vehicle->value(castToBaseString(key)) != doubleValueOfObject(value)) return false;
            return true;
        });
    };
    for (const double altitude : {500, 503, 506}) {
        // The first receiver reports in each pass, but neither an accuracy of 9999 nor the
        // position 0, 0 counts as a fix. It must not keep the second one out, although it comes
        // first in the list.
        blind->report(altitude > 500 ? Dict(vehicleKey::longitude, 0, vehicleKey::latitude, 0)
                                     : Dict(vehicleKey::horizontalAccuracy, 9999));
        ASSERT_TRUE(report(seeing,
                           Dict(vehicleKey::longitude, 8, vehicleKey::latitude, 47, vehicleKey::altitude, altitude),
                           SensorGroup::Location));
        EXPECT_STREQ(manager->getSources()->stringForKey("vsc_loc"_S)->utf8(), "seeing");
    }
    EXPECT_GE(blind->altitudeBefore, 500) << "it can read what others tell";
    // The altitude rises by 3 every half second, which is 6 a second; smoothing may hold the
    // result below that, but not below 2.
    const double climb = vehicle->getVerticalSpeed();
    EXPECT_GT(climb, 2) << "from the altitudes";
    ASSERT_TRUE(report(blind, Dict(vehicleKey::airspeed, 50), SensorGroup::AirData));
    EXPECT_EQ(vehicle->getVerticalSpeed(), climb) << "an airspeed tells nothing of it";
    // With a real fix the first receiver goes before the second. It tells no altitude, and the 506
    // of the other must not be joined to its position.
    ASSERT_TRUE(report(blind, Dict(vehicleKey::longitude, 9, vehicleKey::latitude, 48), SensorGroup::Location));
    EXPECT_THAT(vehicle->value(vehicleKey::altitude), testing::IsNan());
    manager->stop();
}

TEST_F(Sensors, WhatAnAdapterHeardBeforeItStoppedIsNoNewsAfterwards) {
    auto* adapter = make<ScriptedAdapter>("device"_S);
    adapter->start();
    adapter->report(Dict(vehicleKey::latitude, 47.5));
    adapter->stop();
    adapter->start();
    // The result is true all the same, so it is the missing latitude that shows that stop dropped
    // the waiting report.
    EXPECT_TRUE(adapter->writePendingGroup(SensorGroup::Location, vehicle));
    EXPECT_THAT(vehicle->value(vehicleKey::latitude), testing::IsNan());
}

TEST_F(Sensors, EachModeRunsItsOwnAdaptersUntilTheyEnd) {
    BaseAutoreleaseInstance pool;
    // The numbers give the order of the sensors: replay has 1 and comes first in getAllSensors,
    // though it is passed fourth.
    auto *device = make<ScriptedAdapter>("device"_S, 3), *unwanted = make<ScriptedAdapter>("unwanted"_S, 4);
    auto *simulator = make<ScriptedAdapter>("simulator"_S, 2, Simulation),
         *replay = make<ScriptedAdapter>("replay"_S, 1, TrackingReplay);
    auto* declination = MagneticDeclinationManager::sharedManager();
    // Stopped with true, it has to stay off when the manager starts the adapters of its mode.
    unwanted->stop(true);
    device->report(Dict(vehicleKey::longitude, 8, vehicleKey::latitude, 47.5));
    auto* modes = make<SensorsModeManager>(Array(device, unwanted, simulator, replay, declination, "no sensor"_S));
    Vehicle* own = Vehicle::shared();
    EXPECT_EQ(own->getMagneticDeclinationManager(), declination);
    // The vehicle is shared with other tests, so the declination manager that the constructor
    // attached is taken off again.
    own->setMagneticDeclinationManager(nullptr);
    int changes = 0;
    hear(notification::sensorsModeChanged, [&](NotificationMessage&) { ++changes; });
    EXPECT_EQ(modes->getAllSensors()->objectAtIndex(0), replay);
    EXPECT_EQ(log.count("Unknown sensor object of type BaseString"), 1);
    EXPECT_EQ(unwanted->getStatus(), SensorAdapter::Off);
    ASSERT_TRUE(eventually([&] { return own->value(vehicleKey::latitude) == 47.5; }));

    modes->setMode(Simulation);
    // Setting the mode that already runs is no change and posts nothing, hence a single
    // notification.
    modes->setMode(Simulation);
    EXPECT_EQ(changes, 1);
    EXPECT_EQ(device->getStatus(), SensorAdapter::Off);
    // The real position has to go with its adapter, or the simulated flight would begin at the
    // place of the device.
    EXPECT_TRUE(std::isnan(own->value(vehicleKey::latitude)));
    simulator->report(Dict(vehicleKey::pressureAltitude, 900.5), SensorGroup::AirData);
    EXPECT_TRUE(eventually([&] { return own->getAltitude() == 900.5; }));
    BaseDictionary* sources = own->getSensorsManager()->getSources();
    // In simulation the source is named "Network", not after the adapter; in the replay below it
    // is the adapter's own name.
    EXPECT_STREQ(sources->stringForKey("vsc_pal"_S)->utf8(), "Network");
    EXPECT_FALSE(sources->containsKey("vsc_cas"_S));
    const BaseGeoPoint simulated{9, 48};
    simulator->report(Dict(vehicleKey::longitude, simulated.longitude, vehicleKey::latitude, simulated.latitude));
    EXPECT_TRUE(eventually([&] { return own->getLocation(false).isEqual(simulated); }));
    // When the only adapter of the mode stops, its manager ends too. Starting the adapter again
    // leaves it running without a manager, and the next change of mode still has to turn it off.
    simulator->stop();
    EXPECT_FALSE(own->getSensorsManager()->isRunning());
    simulator->start();

    modes->setMode(TrackingReplay, false, Dict("path"_S, "a.gpx"_S));
    EXPECT_EQ(simulator->getStatus(), SensorAdapter::Off) << "though its manager had stopped before";
    EXPECT_FALSE(own->getLocation(false).isEqual(simulated));
    EXPECT_STREQ(replay->replayedPath->utf8(), "a.gpx");
    EXPECT_STREQ(own->getSensorsManager()->getSources()->stringForKey("vsc_cas"_S)->utf8(), "replay");
    // A replay that loses its connection has ended, and its manager with it.
    replay->setStatus(SensorAdapter::NotConnected);
    EXPECT_FALSE(own->getSensorsManager()->isRunning());
    // The mode is the same as before, but its manager has ended, so this call starts it anew with
    // the other path.
    modes->setMode(TrackingReplay, false, Dict("path"_S, "b.gpx"_S));
    EXPECT_STREQ(replay->replayedPath->utf8(), "b.gpx");
    EXPECT_TRUE(own->getSensorsManager()->isRunning());
    modes->setMode(None);
    EXPECT_EQ(own->getSensorsManager(), nullptr);
    // The settings outlast this test, and the value would keep an adapter of this name switched
    // off later.
    ConfigurationManager::sharedInstance()->removeValue("sensor_unwanted_enabled"_S);
}

TEST_F(Sensors, ALongStandstillInTheBackgroundIsPostedOnce) {
    BaseAutoreleaseInstance pool;
    auto* modes = make<SensorsModeManager>();
    // The handler holds its own share of the counter, so it may still run when the locals are
    // gone, and on another thread, as the count is atomic.
    const auto stops = std::make_shared<std::atomic<int>>(0);
    hear(notification::locationsNotNeeded, [=](NotificationMessage&) { ++*stops; });
    // Only time in the background counts: the first two passes add nothing, the third makes 400 s,
    // too short, and the fourth 800 s, which posts. The fifth, at 1200 s, must not post again.
    for (const auto& [isInBackground, expected] : {std::pair(false, 0), {false, 0}, {true, 0}, {true, 1}, {true, 1}}) {
        modes->setInBackground(isInBackground);
        clock.advance(400);
        modes->checkStandstill();
        EXPECT_EQ(*stops, expected);
    }
    // Who was seen moving and lost its position may be on the way still.
    Vehicle::shared()->setValue(vehicleKey::groundSpeed, 50);
    modes->checkStandstill();
    Vehicle::shared()->setValue(vehicleKey::groundSpeed, NAN);
    clock.advance(700);
    modes->checkStandstill();
    EXPECT_EQ(*stops, 1);
}

TEST_F(Sensors, DebugModeTurnsOnceToTheSimulatorOfTheRememberedHost) {
    if (!MDnsWrapper::sharedMDNSWrapper()) GTEST_SKIP() << "no DNS-SD client in the folders for libraries";
    ChangedSettings settings;
    settings.set("xplane.host"_S, "127.0.0.1"_S);
    for (BaseString* key : {"xplane_v2_host"_S, "xplane_v2_port"_S}) settings.remove(key);
    BaseAutoreleaseInstance pool;
    auto* modes = make<SensorsModeManager>();
    const auto modeAfterAnnouncement = [&] {
        // The service on the remembered host comes second, so taking simply the first of the list
        // would store 10.0.0.1.
        BaseArray* services = Array(Dict("mdns_service_name"_S, "other"_S, "mdns_host"_S, "10.0.0.1"_S),
                                    Dict("mdns_service_name"_S, "feed"_S, "mdns_host"_S, "127.0.0.1"_S));
        NotificationCenter::notify(notification::networkServicesChanged, Dict("services"_S, services));
        return modes->getMode();
    };
    EXPECT_EQ(modeAfterAnnouncement(), HardwareDevices);

    NotificationCenter::notify(notification::debugModeEnabled);
    // The host has to be resolved first, which takes a while, so the announcement is repeated
    // until the mode has changed.
    ASSERT_TRUE(eventually([&] { return modeAfterAnnouncement() == Simulation; }));
    auto* stored = ConfigurationManager::sharedInstance();
    EXPECT_STREQ(stored->getStringValue("xplane_v2_host"_S)->utf8(), "127.0.0.1");
    EXPECT_EQ(stored->getIntValue("xplane_v2_port"_S), 4711);
    // The mode was not chosen by the user and must not be stored, or the next start would begin in
    // simulation.
    EXPECT_FALSE(stored->hasValue(setting::sensorsMode));
    // A user who leaves the simulator is not sent back to it by the next announcement.
    modes->setMode(None);
    EXPECT_EQ(modeAfterAnnouncement(), None);
    runsUntil([] { return true; });  // the detector's own announcement, which no later test is to hear
}

TEST_F(Sensors, DebugModeTakesAnotherSimulatorButRemembersOnlyTheFirstOfAll) {
    if (!MDnsWrapper::sharedMDNSWrapper()) GTEST_SKIP() << "no DNS-SD client in the folders for libraries";
    // The cast gives both elements one type; with a bare nullptr the list could not be deduced.
    for (BaseString* remembered : {"10.0.0.1"_S, static_cast<BaseString*>(nullptr)}) {
        ChangedSettings settings;
        settings.set("xplane.host"_S, remembered);
        for (BaseString* key : {"xplane_v2_host"_S, "xplane_v2_port"_S}) settings.remove(key);
        BaseAutoreleaseInstance pool;
        auto* modes = make<SensorsModeManager>();
        NotificationCenter::notify(notification::debugModeEnabled);
        // No announcement is made by hand here: the detector finds the service by itself, at
        // 127.0.0.1. That host is taken even if another is remembered, but stored only where none
        // was.
        ASSERT_TRUE(runsUntil([&] { return modes->getMode() == Simulation; }));
        EXPECT_STREQ(ConfigurationManager::sharedInstance()->getStringValue("xplane.host"_S)->utf8(),
                     remembered ? "10.0.0.1" : "127.0.0.1");
        modes->setMode(None);
    }
    runsUntil([] { return true; });  // what the detectors announced, which no later test is to hear
}

TEST(SensorsRemotely, PeersSwitchTheModeAndAskTheAdapters) {
    // Not used by name, but the shared instances and the connected device come with it, so it has
    // to live until the last call.
    const ScriptedFlight flight;
    // References and results travel as JSON text: "null" calls without an object, the returned
    // text names the object for later calls, and a string result keeps its quotes.
    BaseString* modes = BaseRPC::callRPCWithLiterals("null"_S, "SensorsModeManager::sharedInstance", "[]");
    BaseString* device = BaseRPC::callRPCWithLiterals(modes, "getSensorByShortID", R"(["device"])");
    EXPECT_STREQ(BaseRPC::callRPCWithLiterals(device, "getStringStatus", "[]")->utf8(), R"("connected")");
    BaseRPC::callRPCWithLiterals(modes, "setMode", "[8]");
    EXPECT_STREQ(BaseRPC::callRPCWithLiterals(modes, "getMode", "[]")->utf8(), "8");
    EXPECT_STREQ(BaseRPC::callRPCWithLiterals(device, "getStringStatus", "[]")->utf8(), R"("off")");
    EXPECT_FALSE(ConfigurationManager::sharedInstance()->hasValue(setting::sensorsMode));
    // A peer gives back what it was handed, so both references are released by calls as well.
    for (BaseString* reference : {modes, device}) BaseRPC::callRPCWithLiterals(reference, "release", "[]");
}

TEST(FlightLog, SlowFlightIsNoLandingAndAShortStopNoBlockOn) {
    ScriptedFlight flight;
    const auto listener = makeRetained<BaseDictionary>();
    std::vector<std::string> events;
    for (BaseString* name : {notification::blockOffTimeChanged, notification::takeOffSpeedReached,
                             notification::landingDetected, notification::flightComplete})
        NotificationCenter::subscribeLambda(
            listener, name, [&](NotificationMessage& message) { events.push_back(message.name->utf8()); });
    // Positions lie on one meridian, from the equator northwards, so a distance is simply the
    // difference in metres, with no cosine of the latitude.
    const auto overTheOcean = [](double metres) { return BaseGeoPoint{-30, metres / metresPerDegree}; };
    FlightValues* log = GPSEventsController::sharedInstance()->flightValues;

    flight.arriveAfter(3, {.position = overTheOcean(0), .speed = 20, .accuracy = 60});
    EXPECT_TRUE(events.empty()) << "too inaccurate";
    flight.arriveAfter(3, {.position = overTheOcean(0), .speed = 20});
    // A told speed of 10 is slow enough for a landing roll; the altitude of 500 has to prevent a
    // landing from being seen.
    for (const double metres : {900, 1800, 2700, 3600})
        flight.arriveAfter(30, {.position = overTheOcean(metres), .speed = 10, .altitude = 500});
    flight.arriveAfter(3, {.position = {8, 47}, .speed = 10, .altitude = 500});  // the receiver errs
    flight.arriveAfter(3, {.position = {0, 0}});                                 // and loses its fix
    flight.arriveAfter(3, {.position = overTheOcean(3600), .speed = 20, .altitude = 500});
    // Neither the jump to 8, 47 nor the point 0, 0 may add to the distance, which would otherwise
    // grow by thousands of kilometres.
    EXPECT_NEAR(log->distance, 3600, 1);
    flight.arriveAfter(30, {.position = overTheOcean(3600), .altitude = 50});
    flight.arriveAfter(3, {overTheOcean(3600)});
    // A stop of 60 seconds followed by more rolling does not end the flight. The rest that does
    // begins with the next fix, whose time is kept in stopped.
    flight.arriveAfter(60, {.position = overTheOcean(3600), .speed = 4});
    flight.arriveAfter(60, {overTheOcean(3600)});
    const double stopped = flight.clock.now();
    EXPECT_THAT(events, testing::ElementsAre("kSetFlightBlockOffTime", "didReachTakeOffSpeed", "LandingDetected"));

    flight.arriveAfter(90, {.position = overTheOcean(3600), .accuracy = NAN});
    EXPECT_EQ(events.back(), "kSaveFlightToLogBook");
    // The block-on time is when the aircraft came to rest, not 90 seconds later when the rest had
    // lasted long enough to count.
    EXPECT_EQ(log->blockOnTime->seconds(), stopped);
    EXPECT_STREQ(log->arrivalPlace->utf8(), "");

    flight.arriveAfter(3, {.position = overTheOcean(3600), .speed = 4});
    flight.arriveAfter(3, {overTheOcean(3600)});
    flight.arriveAfter(100, {overTheOcean(3600)});
    // The taxi adds one event to the four of the flight, and the values of that flight have been
    // cleared.
    EXPECT_EQ(events.size(), 5u) << "taxiing alone is no flight";
    EXPECT_TRUE(!log->takeOffTime && log->landings == 0 && log->distance == 0);
}

TEST(FlightLog, AFlightIsOverWhenTheAircraftRollsAgainAfterALongRestThatNobodySaw) {
    constexpr BaseGeoPoint atSea{-30, 0};
    for (const double lastSpeed : {0, 5}) {  // seen at its place, and on the way there
        ScriptedFlight flight;
        const auto completed = makeRetained<Heard>(notification::flightComplete);
        for (const double speed : {20., lastSpeed, lastSpeed})
            flight.arriveAfter(3, {.position = atSea, .speed = speed});
        // The time of the second fix, 3 seconds after the take-off and 3 before the last fix.
        const double stopped = flight.clock.now() - 3;
        // The 50,000 seconds hold no fix at all, so the old flight can only be completed now, by
        // the same fix that begins the next one.
        flight.arriveAfter(50'000, {.position = atSea, .speed = 20});
        EXPECT_EQ(completed->all->count(), 1u) << lastSpeed;
        const FlightValues* log = GPSEventsController::sharedInstance()->flightValues;
        EXPECT_EQ(log->blockOffTime->seconds(), flight.clock.now());
        // The first take-off was before stopped, so a later time proves that it was replaced by
        // that of the new flight.
        EXPECT_GT(log->takeOffTime->seconds(), stopped);
    }
}

TEST(FlightLog, ALandingIsToldByTheHeightOrElseByStandingInTheAir) {
    constexpr double none = NAN;
    const BaseGeoPoint bern{7.4988, 46.9127}, atSea{-30, 0};  // at 509 m, and far from any field
    // Each pair changes what has to decide. Near the field at 509 m, 520 is 11 m above it, so the
    // height tells although speed and airspeed stay. In the storm the altitude of 0 decides
    // against a pressure altitude of 300. Without an altitude it is the airspeed, down from 23 to
    // 9, and with neither airspeed nor ground it is the speed of 0.
    const struct {
        const char* what;
        ScriptedFlight::Fix aloft, landed;
    } cases[] = {
        {"against the wind",
         {.position = bern, .speed = 9, .altitude = 1100, .ground = 500, .airspeed = 23},
         {.position = bern, .speed = 0, .altitude = 500, .ground = 500, .airspeed = 14}},
        {"over unknown ground",
         {.position = bern, .speed = 9, .altitude = 1100, .ground = none, .airspeed = 23},
         {.position = bern, .speed = 9, .altitude = 520, .ground = none, .airspeed = 23}},
        {"without an airspeed",
         {.position = bern, .speed = 9, .altitude = 1100, .ground = none},
         {.position = bern, .speed = 9, .altitude = 520, .ground = none}},
        {"far from any field",
         {.position = atSea, .speed = 9, .altitude = 20, .ground = none},
         {.position = atSea, .speed = 0, .altitude = 20, .ground = none}},
        {"in a storm",
         {.position = atSea, .speed = 9, .altitude = 300, .ground = 0, .airspeed = 23, .pressureAltitude = 600},
         {.position = atSea, .speed = 9, .altitude = 0, .ground = 0, .airspeed = 16, .pressureAltitude = 300}},
        {"without an altitude",
         {.position = atSea, .speed = 9, .altitude = none, .ground = 0, .airspeed = 23, .pressureAltitude = 600},
         {.position = atSea, .speed = 9, .altitude = none, .ground = 0, .airspeed = 9, .pressureAltitude = 300}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        ScriptedFlight flight;
        const auto landings = makeRetained<Heard>(notification::landingDetected);
        ScriptedFlight::Fix takeOff = c.aloft;
        // The cases are flown at a ground speed of only 9, so a faster first fix makes sure of a
        // take-off, without which there is no landing to detect.
        takeOff.speed = 30;
        flight.arriveAfter(3, takeOff);
        for (int beat = 0; beat < 2; ++beat) flight.arriveAfter(3, c.aloft);
        EXPECT_EQ(landings->all->count(), 0u);
        flight.arriveAfter(9, c.landed);
        EXPECT_EQ(landings->all->count(), 1u);
    }
}

TEST(FlightLog, AReportWithoutAnAltitudeIsNoLandingOfAGliderThatHoldsAgainstTheWind) {
    ScriptedFlight flight;
    const auto landings = makeRetained<Heard>(notification::landingDetected);
    // 3000 over ground at 500 leaves 2500 below the glider, so 0.5 over the ground is a hover in
    // the wind.
    for (const double speed : {20., 0.5})
        flight.arriveAfter(3, {.position = {-30, 0}, .speed = speed, .altitude = 3000, .ground = 500});
    // The clock does not move, so the altitude was told just before. The notification is posted by
    // hand to make the log look at this very moment.
    Vehicle::shared()->setValue(vehicleKey::altitude, NAN);  // many receivers tell it with every other sentence
    NotificationCenter::notify(notification::vehicleMoved, Dict());
    EXPECT_EQ(landings->all->count(), 0u);
}

TEST(FlightLog, BeginsAtTheAerodromeAlsoBesideANearerHeliportWithoutACode) {
    ScriptedFlight flight;
    const FlightValues* log = GPSEventsController::sharedInstance()->flightValues;
    // A single fix at taxi speed sets the departure; no take-off is needed.
    flight.arriveAfter(3, {.position = {2.1042, 48.7500}, .speed = 4});  // Toussus-le-Noble has both
    EXPECT_STREQ(log->departurePlace->utf8(), "LFPN");
}

TEST(FlightLog, TellsOfASimulatedFlightOnceTheRealAircraftHasComeToRest) {
    constexpr BaseGeoPoint atSea{-30, 0};
    for (const bool recordsTimes : {true, false})
        for (const double speed : {4, 20}) {  // a taxi alone, and a flight
            ChangedSettings settings;
            settings.set(setting::recordsFlightTimes, recordsTimes);
            ScriptedFlight flight;
            // Tells whether a simulated take-off was announced. The listener is made anew for each
            // call and so hears this excursion only, and the way back to HardwareDevices lets the
            // real aircraft go on from where it was.
            const auto fliesInSimulator = [&] {
                const auto takeOffs = makeRetained<Heard>(notification::takeOffSpeedReached);
                SensorsModeManager::sharedInstance()->setMode(Simulation);
                flight.arriveAfter(3, {.position = atSea, .speed = 20});
                SensorsModeManager::sharedInstance()->setMode(HardwareDevices);
                return takeOffs->all->count() > 0;
            };
            flight.arriveAfter(3, {.position = atSea, .speed = speed});
            EXPECT_FALSE(fliesInSimulator());
            // One fix at rest is not enough: the aircraft may roll on, so its flight still goes
            // before the simulated one.
            flight.arriveAfter(3, {atSea});
            EXPECT_FALSE(fliesInSimulator());
            // The rest has to last, as for a block on: 100 seconds are enough, and only then may
            // the simulator have the log, whether or not times are recorded.
            for (const double seconds : {3, 100}) flight.arriveAfter(seconds, {atSea});
            EXPECT_TRUE(fliesInSimulator()) << recordsTimes << " " << speed;
        }
}
