#include "aeronautics/routes/RouteAutoLegSelector.h"

#include <algorithm>

#include "aeronautics/routes/Route.h"
#include "aeronautics/routes/RouteManager.h"
#include "aeronautics/routes/routeGeodesy.h"
#include "aeronautics/routes/routeNotifications.h"
#include "aeronautics/routes/userMessages.h"
#include "aeronautics/vehicleKeys.h"
#include "core/text/BaseLocalizationManager.h"
#include "core/threads/BaseTimer.h"
#include "core/values/BaseDate.h"
#include "core/values/Units.h"
#include "core/values/hasElapsed.h"

namespace {

// Metres
constexpr double farFromDeparture = 3 * metresPerNauticalMile;
constexpr double tellingWay = 2000;  ///< so long that its direction is that of the flight

/// A fan that begins a little before the waypoint and opens along the next leg. On the inside of a turn it reaches out
/// from the waypoint itself, so that an aircraft which cuts the corner is caught.
BasePolygonT<BaseGeoPoint>* switchZoneAt(RouteWaypoint* waypoint, const BaseGeoPoint& next) {
    constexpr double lead = 300;  // metres
    const BaseGeoPoint here = waypoint->getLocation();
    const double course = initialCourse(here, next);
    const double reach = std::clamp(ellipsoidDistance(here, next) / 2, 500.0, 2500.0) + lead;
    RouteWaypoint* previous = waypoint->getPreviousWaypoint();
    const double backwards = previous ? degreesFrom(-180, initialCourse(here, previous->getLocation()) - course) : -180;
    const double inside = std::clamp(backwards / 2, -45.0, 45.0);

    const auto towards = [=](const BaseGeoPoint& start, double distance, double offCourse) {
        return moved(start, distance, course + offCourse, GeodeticMethod::GreatCircle);
    };
    const BaseGeoPoint nearLeft = towards(here, lead, 225), nearRight = towards(here, lead, 135);
    const BaseGeoPoint farRight = inside < 0 ? towards(nearRight, reach, 45) : towards(here, reach, inside);
    const BaseGeoPoint farLeft = inside < 0 ? towards(here, reach, inside) : towards(nearLeft, reach, -45);
    auto* zone = make<BasePolygonT<BaseGeoPoint>>(
        std::initializer_list<BaseGeoPoint>{nearLeft, towards(here, lead, 180), nearRight, farRight, farLeft});
    zone->closeRing();
    return zone;
}

/// A course that isn't known leaves nothing behind.
bool isBehind(const BaseGeoPoint& point, const BaseGeoPoint& position, double course) {
    return std::abs(degreesFrom(-180, initialCourse(position, point) - course)) > 90;
}

/// How much farther it is to a waypoint from the one before it when the way leads through the position. Who has yet to
/// reach the departure may be on the way there as well as to the waypoint after it.
double detourOf(std::span<const BaseGeoPoint> points, std::size_t leg, const BaseGeoPoint& position) {
    const bool isDeparture = leg == 0 && points.size() > 1;
    if (isDeparture && ellipsoidDistance(position, points[1]) > ellipsoidDistance(points[0], points[1])) leg = 1;
    const BaseGeoPoint &from = points[leg > 0 ? leg - 1 : 0], &to = points[leg];
    return ellipsoidDistance(from, position) + ellipsoidDistance(position, to) - ellipsoidDistance(from, to);
}

/// The legs that an aircraft may be on, in their order: those ahead with the shortest detours. None where only legs
/// that it has flown are near.
std::vector<int32_t> legsAhead(std::span<const BaseGeoPoint> points, const BaseGeoPoint& position, double course) {
    constexpr double tolerance = 600, elsewhere = 5000, none = std::numeric_limits<double>::infinity();  // metres
    std::vector<double> detours;
    double shortest = none, shortestAhead = none;
    for (std::size_t leg = 0; leg < points.size(); ++leg) {
        const double detour = detourOf(points, leg, position);
        detours.push_back(isBehind(points[leg], position, course) ? none : detour);
        shortest = std::min(shortest, detour);
        shortestAhead = std::min(shortestAhead, detours.back());
    }
    std::vector<int32_t> legs;
    if (shortestAhead > shortest + elsewhere) return legs;
    for (std::size_t leg = 0; leg < points.size(); ++leg)
        if (detours[leg] <= shortestAhead + tolerance) legs.push_back(static_cast<int32_t>(leg));
    return legs;
}

/// The active leg if it is among them, else the one that follows it first.
int32_t chooseFrom(std::span<const int32_t> legs, int32_t active) {
    const auto chosen = std::ranges::lower_bound(legs, active);
    return chosen == legs.end() ? legs.front() : *chosen;
}

}  // namespace

RouteAutoLegSelector::RouteAutoLegSelector(RouteManager* manager) : manager_(manager) {
    const auto hear = [this](BaseString* name, auto handler) {
        NotificationCenter::subscribe(this, name, handler, NotifyMainThread);
    };
    const auto hearOutsideEditMode = [=, this](BaseString* name,
                                               void (RouteAutoLegSelector::*handler)(BaseDictionary*)) {
        hear(name, [=, this](NotificationMessage& message) {
            RouteManager* manager = manager_.get();
            if (manager && !manager->isEditMode()) (this->*handler)(message.data);
        });
    };
    hearOutsideEditMode(notification::vehicleMoved, &RouteAutoLegSelector::vehicleMoved);
    hearOutsideEditMode(notification::legSelected, &RouteAutoLegSelector::legSelected);
    hearOutsideEditMode(notification::routeChanged, &RouteAutoLegSelector::routeChanged);
    hearOutsideEditMode(notification::routeEditModeChanged, &RouteAutoLegSelector::editModeEnded);
    hear(notification::routeTaken, [this](NotificationMessage&) { followRoute(true); });
    hear(notification::routeReversed, &RouteAutoLegSelector::routeReversed);
    hear(notification::routeCleared, [this](NotificationMessage&) { followRoute(false); });
}

RouteAutoLegSelector::~RouteAutoLegSelector() = default;

void RouteAutoLegSelector::setEnabled(bool isEnabled) {
    isEnabled_ = isEnabled;
    buildSwitchZone();
}

void RouteAutoLegSelector::vehicleMoved(BaseDictionary* values) {
    const bool isReplay = values->boolForKey(vehicleKey::isReplay),
               isSimulated = values->boolForKey(vehicleKey::isSimulated);
    Aircraft aircraft;
    if (!isReplay)
        aircraft.position = BaseGeoPoint::fromDictionaryKeys(values, vehicleKey::longitude, vehicleKey::latitude);
    aircraft.speed = values->doubleForKey(vehicleKey::groundSpeed, NAN);
    aircraft.course = values->doubleForKey(vehicleKey::course, NAN);
    const bool isOther = aircraft.position.isValid() && std::exchange(isSimulated_, isSimulated) != isSimulated;
    if (isOther) pickByNextPosition();
    aircraftDidMove(aircraft);
}

void RouteAutoLegSelector::routeChanged(BaseDictionary*) {
    const bool wasLast = !switchZone_;
    buildSwitchZone();
    if (wasLast && switchZone_) selectLegForPosition();  // the aircraft may have turned back before the route did
}

void RouteAutoLegSelector::followRoute(bool hasNewStart) {
    RouteManager* manager = manager_.get();
    Route* route = manager ? manager->getCurrentRoute() : nullptr;
    const bool isEdited = manager && manager->isEditMode();
    if (!manager || (isEdited && !(hasNewStart && route))) return;
    route_ = route;
    if (!isEdited) {
        zoomBand_ = widestZoomBand;
        pickedLeg_ = -1;
        isChosen_ = mustLeaveZone_ = isOver_ = false;
    }
    buildSwitchZone();
    if (!isEdited && hasNewStart) checkDeparturePoint();
}

void RouteAutoLegSelector::editModeEnded(BaseDictionary*) {
    followRoute(false);
    pickByNextPosition();  // the aircraft has flown on meanwhile
}

void RouteAutoLegSelector::routeReversed(NotificationMessage&) {
    followRoute(true);
    if (!route_ || route_->getLegCount() == 0) return;
    aircraft_.course = NAN;  // it has yet to turn
    selectLegForPosition();
}

// The selected leg

int32_t RouteAutoLegSelector::legForPosition(const BaseGeoPoint& position, Route* route) {
    if (!position.isValid() || !route) return -1;
    if (route->isDirect()) return 1;
    const std::span<const BaseGeoPoint> points = route->getWaypointsPolygon()->points();
    if (points.empty()) return -1;
    const auto distanceTo = [&](const BaseGeoPoint& point) { return ellipsoidDistance(position, point); };
    auto nearest = std::ranges::min_element(points, {}, distanceTo);
    if (ellipsoidDistance(*nearest, points.front()) < RouteWaypoint::samePlaceRadius) nearest = points.begin();
    const auto next = nearest + 1;
    const bool isPassed = next != points.end() && ellipsoidDistance(*nearest, *next) >= distanceTo(*next);
    return static_cast<int32_t>((isPassed ? next : nearest) - points.begin());
}

double RouteAutoLegSelector::distanceTo(int32_t waypoint) const {
    return ellipsoidDistance(aircraft_.position,
                             route_->getWaypointsPolygon()->pointAt(static_cast<std::size_t>(waypoint)));
}

bool RouteAutoLegSelector::isAtEnd() const {
    return route_->isLastLegSelected() && distanceTo(route_->getLegCount()) < metresPerNauticalMile;
}

void RouteAutoLegSelector::pickByNextPosition() {
    aircraft_ = {};
    isChosen_ = mustLeaveZone_ = false;
}

void RouteAutoLegSelector::selectLegForPosition() {
    if (!route_ || !isEnabled_ || !aircraft_.position.isValid()) return;
    const double course = aircraft_.courseOfFlight();
    const bool isBeforeFlight = std::isnan(course) && (route_->getSelectedLeg() <= 0 || isAtEnd());
    if (isBeforeFlight || route_->isDirect()) return beginRoute();
    const std::span<const BaseGeoPoint> points = route_->getWaypointsPolygon()->points();
    std::vector<int32_t> legs = legsAhead(points, aircraft_.position, course);
    if (legs.empty()) legs = legsAhead(points, aircraft_.position, NAN);
    pick(legs.empty() ? -1 : chooseFrom(legs, route_->getSelectedLeg()));
    pickedAt_ = aircraft_.position;
}

void RouteAutoLegSelector::beginRoute() {
    pick(legForPosition(aircraft_.position, route_));
    if (route_->getSelectedLeg() != 1) pickedAt_ = aircraft_.position;
}

void RouteAutoLegSelector::pick(int32_t leg) {
    pickedLeg_ = leg;
    pickedAt_ = {};
    isChosen_ = mustLeaveZone_ = false;
    route_->setSelectedLeg(leg, true);
    buildSwitchZone();
}

void RouteAutoLegSelector::legSelected(BaseDictionary*) {
    buildSwitchZone();
    if (!route_ || route_->getSelectedLeg() == pickedLeg_) return;
    pickedLeg_ = -1;
    pickedAt_ = {};
    isOver_ = false;
    isChosen_ = aircraft_.position.isValid();
    mustLeaveZone_ = isInSwitchZone();
}

void RouteAutoLegSelector::aircraftDidMove(const Aircraft& aircraft) {
    constexpr double longestSilence = 30;  // seconds: the machine has slept
    if (!isEnabled_) return;
    const double now = BaseDate::currentTime();
    const bool wasSilent = hasElapsed(longestSilence, std::exchange(lastHeard_, now), now);
    const bool wasLost = !std::exchange(aircraft_, aircraft).position.isValid() || wasSilent;
    if (!route_ || !aircraft.position.isValid()) return;
    if (aircraft.isStanding() && isAtEnd()) {
        isOver_ = true;
        isChosen_ = mustLeaveZone_ = false;
    }
    if (isChosen_)
        followChoice();
    else
        followFlight(wasLost);
    if (!isInSwitchZone())
        mustLeaveZone_ = false;
    else if (!mustLeaveZone_ && route_->getSelectedLeg() >= 0)
        pick(route_->getSelectedLeg() + 1);
    requestAutoZoom();
}

/// It holds until the aircraft comes to the waypoint from afar.
void RouteAutoLegSelector::followChoice() {
    if (!isNearWaypoint())
        pickedAt_ = aircraft_.position;
    else if (pickedAt_.isValid())
        isChosen_ = false;
}

void RouteAutoLegSelector::followFlight(bool wasLost) {
    if (aircraft_.isFlying() && std::exchange(isOver_, false)) {
        zoomBand_ = widestZoomBand;
        beginRoute();
    } else if (wasLost) {
        selectLegForPosition();
    } else if (hasDeparted()) {
        pick(1);
    } else {
        confirmPick();
    }
}

bool RouteAutoLegSelector::hasDeparted() const {
    return route_->getSelectedLeg() == 0 && distanceTo(0) < farFromDeparture &&
           isBehind(route_->getWaypointsPolygon()->pointAt(0), aircraft_.position, aircraft_.courseOfFlight());
}

bool RouteAutoLegSelector::isNearWaypoint() const {
    const int32_t active = route_->getSelectedLeg();
    return active >= 0 && active < route_->getLegCount() && distanceTo(active) < tellingWay;
}

void RouteAutoLegSelector::confirmPick() {
    const BaseGeoPoint position = aircraft_.position;
    const int32_t active = route_->getSelectedLeg();
    if (isNearWaypoint()) pickedAt_ = position;  // who turns beside it may miss its zone
    if (!pickedAt_.isValid() || ellipsoidDistance(pickedAt_, position) < tellingWay) return;
    const double course = initialCourse(pickedAt_, position);
    const std::vector<int32_t> legs = legsAhead(route_->getWaypointsPolygon()->points(), position, course);
    const int32_t leg = legs.empty() ? active : chooseFrom(legs, active);
    const bool isConfirmed = legs.size() == 1 && leg == active;
    if (leg != active) pick(leg);
    pickedAt_ = isConfirmed ? BaseGeoPoint{} : position;
}

void RouteAutoLegSelector::buildSwitchZone() {
    switchZone_ = nullptr;
    if (!route_ || !isEnabled_) return;
    const auto lock = route_->scopedLock();
    RouteWaypoint* active = route_->getWaypointAtIndex(route_->getSelectedLeg());
    if (RouteWaypoint* next = active ? active->getNextWaypoint() : nullptr)
        switchZone_ = switchZoneAt(active, next->getLocation());
}

// At both ends of the route

void RouteAutoLegSelector::requestAutoZoom() {
    if (!route_ || route_->getLegCount() == 0 || !route_->isLastLegSelected()) return;
    constexpr struct { double miles, pixelsPerMile; } bands[] = {{1.2, 115}, {2, 70}, {5, 35}, {10, 22}};
    const double miles = GeoCalculus::distanceBetween(route_->getWaypointsPolygon()->lastPoint(), aircraft_.position) /
                         metresPerNauticalMile;
    for (const auto& band : bands) {
        if (!(miles < band.miles && zoomBand_ > band.miles)) continue;
        zoomBand_ = band.miles;
        BaseNumber* level =
            BaseNumber::numberWithDouble(band.pixelsPerMile / metresPerNauticalMile, unitKind::PerDistance);
        return NotificationCenter::notifyOnMainThread(notification::autoZoomRequested, Dict("kAutoZoomLevel"_S, level),
                                                      this);
    }
}

void RouteAutoLegSelector::checkDeparturePoint() {
    constexpr BaseString* id = "kDeparturePointFar"_S;
    constexpr double secondsShown = 20;
    if (!route_ || route_->getLegCount() == 0 || !aircraft_.position.isValid()) return;
    const double distance = ellipsoidDistance(route_->getWaypointsPolygon()->pointAt(0), aircraft_.position);
    if (!(distance > farFromDeparture)) return discardUserMessage(id);
    BaseString* detail = formatWithLocalizedFormat("kDeparturePointFar%U", localizedText("kDeparturePointFar%U"_S),
                                                   Metres(distance), "kDistance"_S);
    postUserMessage(id, localizedText("kDepartureFar"_S), detail, 10);
    BaseTimer::startTimer(
        secondsShown, this, [] { discardUserMessage(id); }, 0, BaseTimer::OnMainThread | BaseTimer::OneShot);
}
