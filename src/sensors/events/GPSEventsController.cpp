/*
 * Runs the flight log as a state machine, from Parked through Taxiing, InFlight and Landed back to
 * Parked. Each update first settles a block-on that is due, then drops positions that are poor or
 * of another flight, and only then counts distance and looks for changes of phase. Values are
 * written before their notification is posted, so receivers can read them at once. Without
 * recording of times, only the speed for take-off and the landing are posted, and only a change of
 * mode leads back to Parked.
 */
#include "sensors/events/GPSEventsController.h"

#include "aeronautics/vehicleKeys.h"
#include "aeronautics/wp/WaypointsDatabase.h"
#include "core/notifications/NotificationCenter.h"
#include "core/objects/SharedInstanceHolder.h"
#include "core/settings/ConfigurationManager.h"
#include "core/values/Units.h"
#include "geography/geodesy/GeoCalculus.h"
#include "geography/waypointKeys.h"
#include "sensors/sensorSettings.h"

namespace {

// Metres a second
constexpr double knot = metresPerNauticalMile / 3600;
// The gaps keep a wavering speed from switching back and forth: between 25 and 30 knots, or
// between 1 and 3 metres a second, the state stays as it is.
constexpr double takeOffSpeed = 30 * knot, landingSpeed = 25 * knot, rollingSpeed = 3, restSpeed = 1;

// Metres
constexpr double landingHeight = 100, landingSiteRadius = 2.5 * metresPerNauticalMile;
constexpr double worstAccuracy = 50, distanceStep = 1000;
constexpr double besideNearestSite = 1000;  ///< so much farther a field with a code still names the place

constexpr double blockOnDelay = 90;  // seconds

void post(BaseString* name) { NotificationCenter::notify(name); }

/// Metres. Records leave out an elevation of 0.
double elevationOf(BaseDictionary* site) { return site->doubleForKey(waypointKey::elevation) * metresPerFoot; }

}  // namespace

GPSEventsController* GPSEventsController::sharedInstance() { return ::sharedInstance<GPSEventsController>(); }

// flightValues is declared before vehicle_ and so is built first; it cannot use that member and
// asks for the shared vehicle itself.
GPSEventsController::GPSEventsController()
    : flightValues(makeRetained<AutomaticFlightsValues>(Vehicle::shared())),
      vehicle_(Vehicle::shared()),
      recordsTimes_(ConfigurationManager::sharedInstance()->getBoolValue(setting::recordsFlightTimes)) {
    NotificationCenter::subscribe(this, notification::vehicleMoved,
                                  [this](NotificationMessage&) { vehicleDidUpdate(); });
}

void GPSEventsController::vehicleDidUpdate() {
    blockOnIfRested();  // first: the aircraft may have been unobserved since, and roll again
    // Asked first, since a new mode begins without a location.
    const SensorManagerMode mode = SensorsModeManager::currentMode();
    double accuracy = 0;
    const BaseGeoPoint location = vehicle_->getLocationWithAccuracy(&accuracy);
    // isOfThisFlight must come last: it may begin a new record, which a poor position must not do.
    if (location.isValid() && accuracy <= worstAccuracy && isOfThisFlight(mode)) {
        const double speed = vehicle_->getGroundSpeed();
        countDistance(location);
        // Before the take-off: if the first good position is already fast, blockOff still clears
        // the old record before takeOff writes to it.
        checkBlocks(speed);
        if (phase_ != Phase::InFlight && speed >= takeOffSpeed) takeOff();
        if (phase_ == Phase::InFlight && speed < landingSpeed && hasLanded(speed)) land();
        seenAt_ = BaseDate::currentTime();
    }
}

bool GPSEventsController::isOfThisFlight(SensorManagerMode mode) {
    if (mode == mode_) return true;
    // A real flight under way is not given up for a simulator until the aircraft has stood for 90
    // seconds.
    const bool isRealFlight = mode_ == SensorManagerMode::HardwareDevices && phase_ != Phase::Parked && !hasRested();
    // mode_ never becomes TrackingReplay, so the comparison above cannot let a replay in.
    if (mode == SensorManagerMode::TrackingReplay || isRealFlight) return false;
    mode_ = mode;
    phase_ = Phase::Parked;
    restTime_ = nullptr;
    return true;
}

/// In long steps, so that the noise of the positions adds nothing.
void GPSEventsController::countDistance(const BaseGeoPoint& location) {
    constexpr double fastest = 2000;  // metres a second: who is faster has got a wrong position
    const double now = BaseDate::currentTime();
    if (phase_ == Phase::InFlight) {
        const double step = GeoCalculus::distanceBetween(countedUpTo_, location);
        // The starting point stays, so short moves add up until they exceed 1000 metres together.
        if (step <= distanceStep) return;
        // A jump of 5000 metres in 2 seconds exceeds 4000 and is not added, but counting goes on
        // from the new place.
        if (step <= fastest * (now - countedAt_)) flightValues->distance += step;
    }
    countedUpTo_ = location;
    countedAt_ = now;
}

// On the ground

void GPSEventsController::checkBlocks(double speed) {
    if (speed >= rollingSpeed) {
        restTime_ = nullptr;
        if (phase_ == Phase::Parked) blockOff();
    } else if (phase_ != Phase::Parked && phase_ != Phase::InFlight && speed < restSpeed && !restTime_) {
        restTime_ = BaseDate::date();
        // Noted at the stop, because the block-on is found later, when the aircraft may be
        // elsewhere.
        restPlace_ = nameOfPlace();
    }
}

void GPSEventsController::blockOff() {
    phase_ = Phase::Taxiing;
    flightValues->clear();
    if (!recordsTimes_) return;
    flightValues->blockOffTime = BaseDate::date();
    flightValues->departurePlace = nameOfPlace();
    post(notification::blockOffTimeChanged);
}

bool GPSEventsController::hasRested() {
    if (!restTime_) return false;
    const double rest = BaseDate::currentTime() - restTime_->seconds();
    if (rest < 0) restTime_ = BaseDate::date();  // the clock was set back
    return rest >= blockOnDelay;
}

void GPSEventsController::noteUnseenRest() {
    constexpr double longestTaxi = 900;  // seconds
    // Last seen at 1000 and asked at 2000, the aircraft counts as standing since 1000, which
    // becomes the block-on time. The place is then that of the landing.
    if (!restTime_ && BaseDate::currentTime() - seenAt_ > longestTaxi) restTime_ = make<BaseDate>(seenAt_);
}

void GPSEventsController::blockOnIfRested() {
    if (!recordsTimes_ || phase_ != Phase::Landed) return;
    noteUnseenRest();
    if (!hasRested()) return;
    phase_ = Phase::Parked;
    flightValues->blockOnTime = std::exchange(restTime_, nullptr);
    flightValues->arrivalPlace = restPlace_;
    post(notification::blockOnTimeChanged);
    post(notification::flightComplete);
}

// Into the air and back

void GPSEventsController::takeOff() {
    phase_ = Phase::InFlight;
    post(notification::takeOffSpeedReached);
    if (!recordsTimes_) return;
    // After a touch-and-go the first take-off time stays, while the landing time is withdrawn
    // until the next landing.
    if (!flightValues->takeOffTime) {
        flightValues->takeOffTime = BaseDate::date();
        post(notification::takeOffTimeChanged);
    }
    flightValues->landingTime = flightValues->blockOnTime = nullptr;
    post(notification::landingTimeChanged);
    post(notification::blockOnTimeChanged);
}

/// For an aircraft that is slow over ground: in a strong wind, a glider may be so high up.
bool GPSEventsController::hasLanded(double speed) {
    constexpr double noElevation = -9999;
    // That of the position: a pressure altitude is off by hundreds of metres in a storm.
    const double altitude = vehicle_->getPositionAltitude(), ground = vehicle_->getGroundElevation();
    const bool isHeightKnown = ground > noElevation && !std::isnan(altitude);
    if (isHeightKnown && altitude - ground < landingHeight) return true;
    BaseDictionary* site = nearestLandingSite();
    // Without a ground elevation, that of the nearest site stands in. An unknown altitude is NaN
    // and fails the comparison.
    if (!isHeightKnown && site && std::abs(altitude - elevationOf(site)) < landingHeight) return true;
    bool isAirspeed = false;
    const double airspeed = vehicle_->getSpeed(&isAirspeed);
    // The caller has already found the ground speed below 25 knots, so without an airspeed
    // near-standstill is required.
    const bool isSlow = isAirspeed ? airspeed < landingSpeed : speed < restSpeed;
    // At a known height of 100 metres or more with no site near, the aircraft stays in flight,
    // however slow.
    return isSlow && (site || !isHeightKnown);
}

void GPSEventsController::land() {
    phase_ = Phase::Landed;
    post(notification::landingDetected);
    if (!recordsTimes_) return;
    flightValues->landingTime = BaseDate::date();
    restPlace_ = nameOfPlace();
    ++flightValues->landings;
    post(notification::landingTimeChanged);
}

// Places

WaypointRecords* GPSEventsController::landingSites() {
    return WaypointsDatabase::shared()->getWaypointsAround(vehicle_->getLocation(false), landingSiteRadius,
                                                           WaypointsDatabase::AllSources,
                                                           WaypointsDatabase::LandingSites);
}

BaseString* GPSEventsController::nameOfPlace() {
    double farthest = landingSiteRadius;
    for (BaseDictionary* site : *landingSites()) {
        const double distance = site->doubleForKey("current_distance"_S);
        BaseString* identifier = site->stringForKey(waypointKey::identifier, ""_S);
        if (distance > farthest) break;
        if (!identifier->isEmpty()) return identifier;
        // Relies on the nearest coming first. After a site without identifier at 300 metres the
        // limit is 1300: a named one at 1200 is taken, one at 1400 ends the search.
        farthest = std::min(farthest, distance + besideNearestSite);
    }
    return ""_S;
}
