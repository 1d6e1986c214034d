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

/// How much farther it is to a waypoint from the one before it when the way leads through the position.
double detourOf(std::span<const BaseGeoPoint> points, int32_t leg, const BaseGeoPoint& position) {
    const BaseGeoPoint &from = points[static_cast<std::size_t>(std::max(leg - 1, 0))],
                       &to = points[static_cast<std::size_t>(leg)];
    return ellipsoidDistance(from, position) + ellipsoidDistance(position, to) - ellipsoidDistance(from, to);
}

/// Whether the aircraft may be on its way to the active waypoint, though another would be picked by its position alone.
bool fitsAsWell(int32_t active, int32_t picked, Route* route, const BaseGeoPoint& position) {
    constexpr double tolerance = 600, arrival = metresPerNauticalMile;  // metres
    const std::span<const BaseGeoPoint> points = route->getWaypointsPolygon()->points();
    if (active < 1 || picked < 0 || active >= std::ssize(points)) return false;
    // At the end of a round trip the next begins.
    if (active == route->getLegCount() && ellipsoidDistance(points.back(), position) < arrival) return false;
    return detourOf(points, active, position) <= detourOf(points, picked, position) + tolerance;
}

}  // namespace

RouteAutoLegSelector::RouteAutoLegSelector(RouteManager* manager) : manager_(manager) {
    NotificationCenter::subscribeLambdaToNames(
        this,
        {notification::routeEditModeChanged, notification::routeTaken, notification::routeCleared,
         notification::legSelected, notification::routeChanged, notification::routeReversed,
         notification::vehicleMoved},
        {}, NotifyMainThread);
}

RouteAutoLegSelector::~RouteAutoLegSelector() = default;

void RouteAutoLegSelector::setEnabled(bool isEnabled) {
    isEnabled_ = isEnabled;
    buildSwitchZone();
}

void RouteAutoLegSelector::receiveMessage(BaseString* name, BaseKeyPathStorageObject* info, BaseObject*) {
    RouteManager* manager = manager_.get();
    if (!manager) return;
    const bool isReversed = name->isEqual(notification::routeReversed);
    const bool hasNewStart = isReversed || name->isEqual(notification::routeTaken);
    if (manager->isEditMode()) {
        if (!hasNewStart || !manager->getCurrentRoute()) return;
        route_ = manager->getCurrentRoute();
        buildSwitchZone();
    } else if (name->isEqual(notification::vehicleMoved)) {
        BaseDictionary* values = orEmpty(castToBaseDictionary(info));
        const bool isReplay = values->boolForKey(vehicleKey::isReplay),
                   isSimulated = values->boolForKey(vehicleKey::isSimulated);
        const BaseGeoPoint position =
            isReplay ? BaseGeoPoint{}
                     : BaseGeoPoint::fromDictionaryKeys(values, vehicleKey::longitude, vehicleKey::latitude);
        const bool isOtherAircraft = position.isValid() && std::exchange(isSimulated_, isSimulated) != isSimulated;
        if (isOtherAircraft) {
            position_ = {};
            isChosen_ = mustLeaveZone_ = false;
        }
        aircraftDidMove(position);
    } else if (name->isEqual(notification::legSelected)) {
        selectionDidChange();
    } else if (name->isEqual(notification::routeChanged)) {
        buildSwitchZone();
    } else {
        zoomBand_ = widestZoomBand;
        route_ = manager->getCurrentRoute();
        pickedLeg_ = -1;
        isChosen_ = mustLeaveZone_ = false;
        buildSwitchZone();
        if (hasNewStart) checkDeparturePoint();
        if (name->isEqual(notification::routeEditModeChanged)) position_ = {};  // the aircraft has flown on meanwhile
    }
    if (isReversed && route_ && route_->getLegCount() > 0) selectLegForPosition();
}

// The selected leg

int32_t RouteAutoLegSelector::legForPosition(const BaseGeoPoint& position, Route* route) {
    if (!position.isValid() || !route) return -1;
    if (route->isDirect()) return 1;
    const std::span<const BaseGeoPoint> points = route->getWaypointsPolygon()->points();
    if (points.empty()) return -1;
    const auto distanceTo = [&](const BaseGeoPoint& point) { return ellipsoidDistance(position, point); };
    const auto nearest = std::ranges::min_element(points, {}, distanceTo), next = nearest + 1;
    const bool isPassed = next != points.end() && ellipsoidDistance(*nearest, *next) >= distanceTo(*next);
    return static_cast<int32_t>((isPassed ? next : nearest) - points.begin());
}

void RouteAutoLegSelector::selectLegForPosition() {
    if (!route_ || !isEnabled_ || !position_.isValid()) return;
    const int32_t leg = legForPosition(position_, route_);
    if (!fitsAsWell(route_->getSelectedLeg(), leg, route_, position_)) pick(leg);
}

void RouteAutoLegSelector::pick(int32_t leg) {
    pickedLeg_ = leg;
    isChosen_ = mustLeaveZone_ = false;
    route_->setSelectedLeg(leg, true);
    buildSwitchZone();
}

void RouteAutoLegSelector::selectionDidChange() {
    buildSwitchZone();
    if (!route_ || route_->getSelectedLeg() == pickedLeg_) return;
    pickedLeg_ = -1;
    isChosen_ = position_.isValid();
    mustLeaveZone_ = isInSwitchZone();
}

void RouteAutoLegSelector::aircraftDidMove(const BaseGeoPoint& position) {
    if (!isEnabled_) return;
    const bool wasLost = !std::exchange(position_, position).isValid();
    if (!route_ || !position.isValid()) return;
    if (wasLost && !isChosen_) selectLegForPosition();
    if (!isInSwitchZone())
        mustLeaveZone_ = false;
    else if (!mustLeaveZone_ && route_->getSelectedLeg() >= 0)
        pick(route_->getSelectedLeg() + 1);
    requestAutoZoom();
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
    const double miles =
        GeoCalculus::distanceBetween(route_->getWaypointsPolygon()->lastPoint(), position_) / metresPerNauticalMile;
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
    if (!route_ || route_->getLegCount() == 0 || !position_.isValid()) return;
    const double distance = ellipsoidDistance(route_->getWaypointsPolygon()->pointAt(0), position_);
    if (!(distance > 3 * metresPerNauticalMile)) return discardUserMessage(id);
    BaseString* detail = formatWithLocalizedFormat("kDeparturePointFar%U", localizedText("kDeparturePointFar%U"_S),
                                                   Metres(distance), "kDistance"_S);
    postUserMessage(id, localizedText("kDepartureFar"_S), detail, 10);
    BaseTimer::startTimer(
        secondsShown, this, [] { discardUserMessage(id); }, 0, BaseTimer::OnMainThread | BaseTimer::OneShot);
}
