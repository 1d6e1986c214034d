/*
 * Turns aircraft positions into changes of the route's selected leg. Notifications drive it, and
 * the subscriptions ask for the main thread. A position is first stored, then either begins a
 * flight, where the place decides the leg, or is measured against the active waypoint. A new
 * selection is written to the route, whose notification leads back here to rebuild the zone behind
 * the new waypoint. The steps share the last aircraft state, the flown place nearest to the
 * waypoint, and whether the user chose it, so a step that reads them has to run before the one
 * that overwrites them.
 */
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
#include "core/values/Units.h"

namespace {

// Metres
constexpr double farFromDeparture = 3 * metresPerNauticalMile;
constexpr double atWaypoint = 1000;      ///< so near that its direction tells nothing
constexpr double besideWaypoint = 3000;  ///< who turns away so near to a waypoint has flown past it
constexpr double turnedBackWay = 4500;   ///< longer than any circle that is flown on the way

/// A fan that begins a little before the waypoint and opens along the next leg. On the inside of a turn it reaches out
/// from the waypoint itself, so that an aircraft which cuts the corner is caught.
BasePolygonT<BaseGeoPoint>* switchZoneAt(RouteWaypoint* waypoint, const BaseGeoPoint& next) {
    constexpr double lead = 300;  // metres
    const BaseGeoPoint here = waypoint->getLocation();
    const double course = initialCourse(here, next);
    // Half of the next leg, within limits, so that the zone of a short leg ends before its far
    // waypoint. A leg of 3000 m gives 1500 + 300 = 1800 m.
    const double reach = std::clamp(ellipsoidDistance(here, next) / 2, 500.0, 2500.0) + lead;
    RouteWaypoint* previous = waypoint->getPreviousWaypoint();
    const double backwards = previous ? degreesFrom(-180, initialCourse(here, previous->getLocation()) - course) : -180;
    // Half the angle between the way back and the next leg, so the inner edge follows the bisector
    // and stays off the incoming leg in a sharp turn. Arriving northbound and leaving on 090, the
    // way back lies 90 degrees to the right, and the edge runs 45 degrees to the right. Positive
    // values mean a right turn. Without a previous waypoint the route counts as straight.
    const double inside = std::clamp(backwards / 2, -45.0, 45.0);

    const auto towards = [=](const BaseGeoPoint& start, double distance, double offCourse) {
        return moved(start, distance, course + offCourse, GeodeticMethod::GreatCircle);
    };
    const BaseGeoPoint nearLeft = towards(here, lead, 225), nearRight = towards(here, lead, 135);
    const BaseGeoPoint farRight = inside < 0 ? towards(nearRight, reach, 45) : towards(here, reach, inside);
    const BaseGeoPoint farLeft = inside < 0 ? towards(here, reach, inside) : towards(nearLeft, reach, -45);
    // The corners follow the outline from the left rear over the right to the far left. In another
    // order the edges would cross.
    auto* zone = make<BasePolygonT<BaseGeoPoint>>(
        std::initializer_list<BaseGeoPoint>{nearLeft, towards(here, lead, 180), nearRight, farRight, farLeft});
    zone->closeRing();
    return zone;
}

/// How much longer the way between two places is if it leads over a third.
double detourOver(const BaseGeoPoint& place, const BaseGeoPoint& from, const BaseGeoPoint& to) {
    // Near zero for a place on the direct way, and growing to the side as well as beyond the ends.
    // A place 1 km beside the middle of a 10 km leg adds about 200 m; one 2 km beyond its end adds
    // 4 km.
    return ellipsoidDistance(from, place) + ellipsoidDistance(place, to) - ellipsoidDistance(from, to);
}

/// The leg, from the first one on, that leads past the position on that course; -1 for none. A course that isn't known
/// fits every leg.
int32_t legAlong(double course, const BaseGeoPoint& position, Route* route, int32_t first) {
    constexpr double sameDirection = 30, tolerance = 600;  // degrees, metres
    const BasePolygonT<BaseGeoPoint>* points = route->getWaypointsPolygon();
    double shortest = INFINITY;
    int32_t best = -1;
    for (auto leg = static_cast<std::size_t>(std::max(first, 1)); leg < points->pointCount(); ++leg) {
        const BaseGeoPoint from = points->pointAt(leg - 1), to = points->pointAt(leg);
        const double offCourse = std::abs(degreesFrom(-180, initialCourse(position, to) - course));
        // With a course of NaN the first comparison is false, so the leg stays in the running and
        // the detour alone decides.
        if (offCourse > sameDirection && ellipsoidDistance(position, to) > atWaypoint) continue;
        const double detour = detourOver(position, from, to);
        if (!(detour < shortest)) continue;
        best = static_cast<int32_t>(leg);
        // A later leg has to be better by more than the tolerance, so the earlier of two similar
        // legs wins. After a detour of 900 m the bar is at 300 m: a later leg with 400 m loses,
        // one with 200 m wins.
        shortest = detour - tolerance;
    }
    return best;
}

}  // namespace

RouteAutoLegSelector::RouteAutoLegSelector(RouteManager* manager) : manager_(manager) {
    const auto hear = [this](BaseString* name, auto handler) {
        NotificationCenter::subscribe(this, name, handler, NotifyMainThread);
    };
    // Filters on the state at the time of the message. The change of the edit mode passes through
    // it too, so the route is followed anew when editing ends, not when it begins.
    const auto hearOutsideEditMode = [=, this](BaseString* name, auto handler) {
        hear(name, [=, this](NotificationMessage& message) {
            RouteManager* manager = manager_.get();
            if (manager && !manager->isEditMode()) handler(message.data);
        });
    };
    hearOutsideEditMode(notification::vehicleMoved, [this](BaseDictionary* values) { vehicleMoved(values); });
    hearOutsideEditMode(notification::routeChanged, [this](BaseDictionary*) { buildSwitchZone(); });
    hearOutsideEditMode(notification::routeEditModeChanged, [this](BaseDictionary*) { followRoute(); });
    hear(notification::legSelected, [this](NotificationMessage&) { legSelected(); });
    hear(notification::routeCleared, [this](NotificationMessage&) { followRoute(); });
    hear(notification::routeTaken, [this](NotificationMessage&) { beginRoute(); });
    hear(notification::routeReversed, [this](NotificationMessage&) {
        beginRoute();
        // Has to come before the selection: legAlong then ignores the old direction of flight,
        // which would rule out the legs of the reversed route.
        aircraft_.course = NAN;  // it has yet to turn
        selectLegForPosition();
    });
}

RouteAutoLegSelector::~RouteAutoLegSelector() = default;

// Positions are stored even while this is off, but the zone is dropped and no leg is picked.
// Switching it on builds the zone for the leg that is selected by then.
void RouteAutoLegSelector::setEnabled(bool isEnabled) {
    isEnabled_ = isEnabled;
    buildSwitchZone();
}

// Leaves the nearest place and the user's choice as they are, so that the end of editing doesn't
// count as the beginning of a flight. For that, see beginRoute.
void RouteAutoLegSelector::followRoute() {
    RouteManager* manager = manager_.get();
    route_ = manager ? manager->getCurrentRoute() : nullptr;
    zoomBand_ = widestZoomBand;
    buildSwitchZone();
}

void RouteAutoLegSelector::beginRoute() {
    followRoute();
    // Without a nearest place, isFlightBeginning judges the next position by its distance from the
    // departure.
    nearest_ = {};
    choice_ = Choice::None;
    RouteManager* manager = manager_.get();
    if (manager && !manager->isEditMode()) checkDeparturePoint();
}

void RouteAutoLegSelector::vehicleMoved(BaseDictionary* values) {
    constexpr double unseenWay = 2000, impossibleWay = 1'000'000;  // metres
    const auto position = BaseGeoPoint::fromDictionaryKeys(values, vehicleKey::longitude, vehicleKey::latitude);
    const bool isKnown = position.isValid() && !position.isEqual({0, 0});  // as a receiver says that has lost its fix
    if (!isKnown || values->boolForKey(vehicleKey::isReplay)) return;
    const Aircraft before = aircraft_;
    const double way = ellipsoidDistance(before.position, position);
    // The old position is forgotten before the jump is judged. After a jump of 1200 km neither
    // place is kept, and the next position isn't measured against a wrong one.
    aircraft_.position = {};
    if (way > impossibleWay) return;  // the next position tells which of them is wrong
    aircraft_ = {position, values->doubleForKey(vehicleKey::groundSpeed, NAN),
                 values->doubleForKey(vehicleKey::course, NAN), values->boolForKey(vehicleKey::isSimulated)};
    if (!route_ || !isEnabled_) return;
    // Written as a negation so that a distance of NaN counts as unseen too.
    const bool wasUnseen = !(way < unseenWay);
    // legFlown must not run without a selected leg, as it reads the waypoint of that index.
    // isFlightBeginning answers true for -1 and so keeps it away.
    if (aircraft_.isSimulated != before.isSimulated || isFlightBeginning(wasUnseen))
        selectLegForPosition();
    else if (const int32_t leg = legFlown(wasUnseen); leg != route_->getSelectedLeg())
        pick(leg);
    requestAutoZoom();
}

// The selected leg

int32_t RouteAutoLegSelector::legForPosition(const BaseGeoPoint& position, Route* route) {
    if (!position.isValid() || !route) return -1;
    if (route->isDirect()) return 1;
    const std::span<const BaseGeoPoint> points = route->getWaypointsPolygon()->points();
    if (points.empty()) return -1;
    const auto distanceTo = [&](const BaseGeoPoint& point) { return ellipsoidDistance(position, point); };
    auto nearest = std::ranges::min_element(points, {}, distanceTo);
    // On a round trip the last point may be the nearest by a few metres. It is then replaced by
    // the first, or the flight would begin on its last leg.
    if (ellipsoidDistance(*nearest, points.front()) < RouteWaypoint::samePlaceRadius) nearest = points.begin();
    const auto next = nearest + 1;
    // Passed means no farther from the next waypoint than the nearest one is. With 20 km between
    // them, an aircraft 17 km from the next has passed. Standing exactly on the waypoint counts as
    // well, so at the departure the first leg is chosen.
    const bool isPassed = next != points.end() && ellipsoidDistance(*nearest, *next) >= distanceTo(*next);
    return static_cast<int32_t>((isPassed ? next : nearest) - points.begin());
}

void RouteAutoLegSelector::selectLegForPosition() {
    if (!route_ || !isEnabled_ || !aircraft_.position.isValid()) return;
    const bool isOnTheWay = aircraft_.isFlying() && !route_->isDirect();
    // In flight the course helps to choose among the legs. On the ground, on a direct-to, or when
    // no leg fits, the nearest waypoint decides.
    const int32_t leg = isOnTheWay ? legAlong(aircraft_.course, aircraft_.position, route_, 1) : -1;
    pick(leg < 0 ? legForPosition(aircraft_.position, route_) : leg);
    zoomBand_ = widestZoomBand;
}

void RouteAutoLegSelector::pick(int32_t leg) {
    // The selection comes first: if legSelected is called from within it, that marks the leg as
    // the user's choice, and the lines below take this back.
    route_->setSelectedLeg(leg, true);
    nearest_ = aircraft_.position;
    choice_ = Choice::None;
}

void RouteAutoLegSelector::legSelected() {
    buildSwitchZone();
    nearest_ = aircraft_.position;
    choice_ = Choice::Made;
}

// The index must be that of an existing waypoint; -1 would become a huge number in the conversion.
BaseGeoPoint RouteAutoLegSelector::waypointAt(int32_t index) const {
    return route_->getWaypointsPolygon()->pointAt(static_cast<std::size_t>(index));
}

bool RouteAutoLegSelector::isEndOfRoundTrip() const {
    const int32_t last = route_->getLegCount();
    // The number of legs is also the index of the last waypoint. A single leg is no round trip,
    // however short it is.
    return last > 1 && route_->isLastLegSelected() &&
           ellipsoidDistance(waypointAt(last), waypointAt(0)) < RouteWaypoint::samePlaceRadius;
}

// The user's choice outlasts gaps in the positions. Without one, a gap begins a new flight if the
// departure is still selected or less than 3 NM away: 10 NM out on leg 3, leg 3 stays. Without a
// gap, it takes an aircraft that stands at the end of a round trip.
bool RouteAutoLegSelector::isFlightBeginning(bool wasUnseen) const {
    const int32_t active = route_->getSelectedLeg();
    if (active < 0) return true;
    if (choice_ != Choice::None && nearest_.isValid()) return false;
    const double fromDeparture = ellipsoidDistance(waypointAt(0), aircraft_.position);
    if (wasUnseen || !nearest_.isValid()) return active == 0 || fromDeparture < farFromDeparture;
    return aircraft_.isStanding() && isEndOfRoundTrip() && fromDeparture < metresPerNauticalMile;
}

bool RouteAutoLegSelector::isBoundFor(const BaseGeoPoint& waypoint) {
    const double left = ellipsoidDistance(aircraft_.position, waypoint);
    // Compares with the nearest place before that is overwritten below. While the choice is Made,
    // that place moves along with the aircraft, so one step towards the waypoint is enough: at
    // 12.0, 12.3 and 12.1 km, the third position turns the choice into Followed.
    const bool isNearest = !(ellipsoidDistance(nearest_, waypoint) < left);
    // Inside the zone a chosen waypoint would be switched away at once. The choice therefore stays
    // Made until the aircraft has been outside or comes close to the waypoint.
    const bool comesFromOutside = !isInSwitchZone(nearest_) || left < atWaypoint;
    if (choice_ == Choice::Made && isNearest && comesFromOutside) choice_ = Choice::Followed;
    if (choice_ == Choice::Made || isNearest) nearest_ = aircraft_.position;
    return choice_ != Choice::Made;
}

// The last condition limits how far to the side it may pass. Nearest at 2 km abeam and now 4 km
// further on, the way over the waypoint is 2 + 4.5 - 4 = 2.5 km longer, which is within 6 km. At 5
// km abeam it is 5 + 6.4 - 4 = 7.4 km, and the leg stays.
bool RouteAutoLegSelector::hasFlownPast(const BaseGeoPoint& waypoint, const BaseGeoPoint& next) const {
    const BaseGeoPoint position = aircraft_.position;
    return ellipsoidDistance(position, waypoint) > besideWaypoint &&
           ellipsoidDistance(position, next) < ellipsoidDistance(waypoint, next) &&
           detourOver(waypoint, nearest_, position) < 2 * besideWaypoint;
}

int32_t RouteAutoLegSelector::legFlown(bool wasUnseen) {
    const int32_t active = route_->getSelectedLeg();
    const BaseGeoPoint position = aircraft_.position, waypoint = waypointAt(active);
    if (!isBoundFor(waypoint)) return active;
    // There is a next leg here, because no zone exists on the last one.
    if (isInSwitchZone(position)) return active + 1;

    const double left = ellipsoidDistance(position, waypoint);
    if (left < besideWaypoint && aircraft_.isFlying()) choice_ = Choice::None;  // it has come there
    // The test for the last leg has to stand first, as there is no waypoint behind the last one to
    // read.
    const bool isPast = !route_->isLastLegSelected() && hasFlownPast(waypoint, waypointAt(active + 1));
    const int32_t next = isPast ? active + 1 : active;
    if (!isPast && choice_ == Choice::Followed) return active;

    // Circuits at the field where the leg begins lead to and fro.
    const bool isAtBeginning = active > 0 && ellipsoidDistance(position, waypointAt(active - 1)) < farFromDeparture;
    // With a nearest distance of 6 km, the aircraft has turned back once it is more than 10.5 km
    // away.
    const bool hasTurnedBack = !isAtBeginning && left > ellipsoidDistance(nearest_, waypoint) + turnedBackWay;
    if (!wasUnseen && !hasTurnedBack) return next;
    const double course = wasUnseen ? aircraft_.courseOfFlight() : initialCourse(nearest_, position);
    // Later positions are measured from here, not from a place before the gap. This has to follow
    // hasTurnedBack and the course, which still need the old place.
    if (wasUnseen) nearest_ = position;
    // The search begins at the active leg or the one after it, so that it doesn't lead backwards.
    // The end of a round trip is the exception: who turns back there may be flying the route
    // again.
    const int32_t leg = legAlong(course, position, route_, hasTurnedBack && isEndOfRoundTrip() ? 1 : next);
    return leg < 0 ? next : leg;
}

void RouteAutoLegSelector::buildSwitchZone() {
    // Cleared first, so that each early way out leaves no zone of an earlier leg behind.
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
    // The bands run from the innermost outwards, and the stored band only shrinks here, so each is
    // used once per approach. At 4 NM the 5 NM band is taken; back at 6 NM nothing happens, as 5
    // isn't greater than 10; at 1.9 NM the 2 NM band follows.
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
    // Without a position there is no warning, and the first position to arrive doesn't bring it
    // about later.
    if (!route_ || route_->getLegCount() == 0 || !aircraft_.position.isValid()) return;
    const double distance = ellipsoidDistance(route_->getWaypointsPolygon()->pointAt(0), aircraft_.position);
    // Also takes away the warning that an earlier route may have left.
    if (!(distance > farFromDeparture)) return discardUserMessage(id);
    BaseString* detail = formatWithLocalizedFormat("kDeparturePointFar%U", localizedText("kDeparturePointFar%U"_S),
                                                   Metres(distance), "kDistance"_S);
    postUserMessage(id, localizedText("kDepartureFar"_S), detail, 10);
    BaseTimer::startTimer(
        secondsShown, this, [] { discardUserMessage(id); }, 0, BaseTimer::OnMainThread | BaseTimer::OneShot);
}
