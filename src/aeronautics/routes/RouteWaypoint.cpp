/*
 * Keeps a waypoint's place, elevation, planned altitudes and incoming leg in step with each other
 * and with its neighbours. The setters call `didChange`, which first hands the leaving altitude on
 * along `next_` and then marks the route as modified; a move also recomputes the legs on both
 * sides. The route links its waypoints through `setNeighbours`, which makes, replaces or drops the
 * incoming leg when the previous waypoint has changed. Altitudes given to the setters go through
 * `flyable`, which lets NaN pass, so setting NaN clears one.
 */
#include "aeronautics/routes/RouteWaypoint.h"

#include "aeronautics/routes/Route.h"
#include "aeronautics/routes/SARPatternAbstract.h"
#include "aeronautics/routes/routeGeodesy.h"
#include "aeronautics/wp/WaypointsDatabase.h"
#include "core/text/Format.h"
#include "geography/elevation/ElevationVector.h"

namespace {

// NaN fails the comparison too, so it counts as unknown.
bool isKnown(double elevation) { return elevation > highestWithoutData; }

}  // namespace

RouteWaypoint::RouteWaypoint(uint32_t number) : identifier_(number > 0 ? formatted("WP %u", number) : "WP"_S) {}

RouteWaypoint::~RouteWaypoint() = default;

bool RouteWaypoint::isEqualTyped(BaseObject* other) {
    // The cast is unchecked, so `other` must be a waypoint. Altitudes and legs don't count.
    const auto* waypoint = static_cast<RouteWaypoint*>(other);
    return objectsAreEqual(identifier_, waypoint->identifier_) && objectsAreEqual(category_, waypoint->category_) &&
           isWithinDistance(waypoint->location_, samePlaceRadius);
}

void RouteWaypoint::didChange() {
    passAltitudeOn();
    if (Route* route = route_.get()) route->markModified();
}

// The point

BaseGeoPoint RouteWaypoint::getLocation(bool exitPoint) const {
    return exitPoint && pattern_ ? pattern_->getExitPoint() : location_;
}

bool RouteWaypoint::isWithinDistance(const BaseGeoPoint& point, double metres) const {
    return GeoCalculus::distanceBetween(location_, point) < metres;
}

void RouteWaypoint::setLocation(const BaseGeoPoint& location, double elevation) {
    if (std::isnan(elevation)) elevation = terrainAt(location);
    Route* route = route_.get();
    const auto lock = route ? route->scopedLock() : Route::Lock();  // other threads read the route's outline
    const bool isElsewhere = !location.isEqual(location_);
    if (isElsewhere) {
        databaseId_ = nullptr;
        userIdentity_ = nullptr;
    }
    location_ = location;
    const double before = getElevation();
    elevation_ = isKnown(elevation) ? elevation : NAN;
    // If a move takes the ground from 200 to 500 m, an altitude of 200 m becomes 500 m and one of
    // 600 m becomes 650 m. With a new elevation at the same place, 600 m would stay.
    liftAltitudes(before, isElsewhere && getElevation() != before ? groundClearance : 0);
    didMove();
}

void RouteWaypoint::liftAltitudes(double elevationBefore, double leastClearance) {
    // NaN fails both comparisons and passes through `flyable`, so an unset altitude stays unset.
    for (double* altitude : {&plannedAltitude_, &plannedAltitudeAfter_}) {
        if (*altitude == elevationBefore)
            *altitude = getElevation();
        else if (*altitude < getElevation() + leastClearance)
            *altitude = getElevation() + groundClearance;
        else
            *altitude = flyable(*altitude);
    }
}

void RouteWaypoint::didMove() {
    // The pattern and the altitudes are brought up to date before the legs on both sides are
    // computed.
    if (pattern_) pattern_->setLocation(location_);
    didChange();
    if (incomingLeg_) incomingLeg_->computeValues();
    if (next_ && next_->incomingLeg_) next_->incomingLeg_->computeValues();
}

void RouteWaypoint::setAttachedData(BaseObject* data) {
    attachedData_ = data;
    didChange();
}

// The waypoint database

BaseDictionary* RouteWaypoint::findRecord() const {
    return identifier_ ? WaypointsDatabase::shared()->findWaypointNear(identifier_, location_, searchRadius) : nullptr;
}

bool RouteWaypoint::followUserWaypoint() {
    BaseAutoreleaseInstance pool;
    BaseDictionary* record = userIdentity_ ? WaypointsDatabase::shared()->findUserWaypoint(userIdentity_) : nullptr;
    if (record) takeRecord(record);
    return record != nullptr;
}

void RouteWaypoint::updateFromDatabase() {
    BaseAutoreleaseInstance pool;
    // Goes first because it searches by identity; the search by identifier within 250 m would miss
    // a waypoint that was renamed or moved away.
    if (followUserWaypoint()) return;
    if (BaseDictionary* record = findRecord()) return takeRecord(record);
    if (isCustom_ && databaseId_) return;  // deleted: from now on the point is the route's alone
    databaseId_ = nullptr;
    type_ = Waypoint_Type::Unknown;
    category_ = waypointTypeName(type_);
    const double terrain = terrainAt(location_);
    setLocation(location_, std::isnan(terrain) ? elevation_ : terrain);
}

void RouteWaypoint::computeOrientation() {
    if (!std::isnan(orientation_)) return;
    // The 0 of other types counts as known, so they aren't looked at again.
    orientation_ = isLandingSiteType(type_) ? orEmpty(findRecord())->doubleForKey("main_runway_orientation"_S) : 0;
}

// Altitudes

double RouteWaypoint::flyable(double altitude) const {
    constexpr double ceiling = 18288;
    if (altitude > ceiling) return ceiling;
    // Over ground at 500 m, 400 m becomes 650 m while 550 m stays.
    return altitude < getElevation() ? getElevation() + groundClearance : altitude;
}

void RouteWaypoint::setPlannedAltitude(double altitude) {
    plannedAltitude_ = flyable(altitude);
    didChange();
}

void RouteWaypoint::setPlannedAltitudeAfter(double altitude) {
    plannedAltitudeAfter_ = flyable(altitude);
    isAltitudeAfterProposed_ = false;
    didChange();
}

void RouteWaypoint::proposeAltitudeAfter(double altitude) {
    setPlannedAltitudeAfter(altitude);
    // Must follow the setter, which clears the flag.
    isAltitudeAfterProposed_ = true;
}

double RouteWaypoint::getAltitudeForLeg(bool leaving) const {
    // If the waypoint before is left at 900 m and only 1200 m for leaving is planned here, this
    // one is reached at 900 m and left at 1200 m.
    if (leaving && !std::isnan(plannedAltitudeAfter_)) return plannedAltitudeAfter_;
    if (!std::isnan(plannedAltitude_)) return plannedAltitude_;
    const RouteWaypoint* previous = previous_.get();
    return previous ? previous->leavingAltitude_ : getElevation();
}

void RouteWaypoint::passAltitudeOn() {
    for (RouteWaypoint* waypoint = this; waypoint; waypoint = waypoint->next_) {
        BaseAutoreleaseInstance pool;
        const double altitude = waypoint->getAltitudeForLeg(true);
        // Later waypoints depend on earlier ones only through this value, so the walk ends at the
        // first that keeps it.
        if (std::exchange(waypoint->leavingAltitude_, altitude) == altitude) return;
    }
}

bool RouteWaypoint::hasChosenAltitudeAfter() const {
    return !isAltitudeAfterProposed_ && !std::isnan(plannedAltitudeAfter_) && plannedAltitudeAfter_ != getElevation();
}

void RouteWaypoint::updateDepartureAltitude() {
    constexpr double terrainClearance = 300;
    if (previous_.get()) return;
    // Also clears the 150 m above ground that `rebuildIncomingLeg` gives a waypoint that has
    // become the first.
    setPlannedAltitude(NAN);
    if (hasChosenAltitudeAfter()) return;
    if (!next_) return proposeAltitudeAfter(elevation_);
    if (!next_->incomingLeg_) return;
    const double highest = next_->incomingLeg_->getElevationVector()->getSamples().maxCorridor;
    // A highest sample of 820 m proposes 1120 m; while it is unknown, an earlier proposal stays.
    if (isKnown(highest)) proposeAltitudeAfter(highest + terrainClearance);
}

// Pattern and time

SARPatternAbstract* RouteWaypoint::getSARPattern() const { return retainAutorelease(pattern_.get()); }

void RouteWaypoint::setSARPattern(SARPatternAbstract* pattern) {
    pattern_ = pattern;
    if (pattern) pattern->setLocation(location_);
    didChange();
}

void RouteWaypoint::setTime(double seconds) {
    time_ = seconds;
    didChange();
}

// Its place in the route

Route* RouteWaypoint::getRoute() const { return route_.get(); }

void RouteWaypoint::setNeighbours(RouteWaypoint* previous, RouteWaypoint* next, Route* route) {
    // Must be worked out before `previous_` is replaced. Without a previous waypoint, only a leg
    // that is still there calls for work.
    const bool comesFromElsewhere = previous ? previous != previous_.get() : incomingLeg_.get() != nullptr;
    previous_ = previous;
    next_ = next;
    route_ = route;
    if (previous && isAltitudeAfterProposed_) setPlannedAltitudeAfter(NAN);  // it was meant for a departure
    passAltitudeOn();
    if (comesFromElsewhere) rebuildIncomingLeg();
    if (incomingLeg_) incomingLeg_->setNextWaypoint(next);
}

void RouteWaypoint::rebuildIncomingLeg() {
    RouteLeg* outgoing = next_ ? next_->getIncomingLeg() : nullptr;
    if (RouteWaypoint* previous = previous_.get()) {
        // When X is put between A and B, X has no leg yet and B still has the one from A, so X
        // copies that. B is linked next and copies its own old leg, so both halves keep the
        // values.
        RouteLeg *model = incomingLeg_ ? getIncomingLeg() : outgoing, *before = previous->getIncomingLeg();
        incomingLeg_ = makeRetained<RouteLeg>(route_.get(), previous, this, next_.get());
        if (model && incomingLeg_->loadFromDictionary(model->saveToDictionary()))
            incomingLeg_->computeValues();
        else if (before)
            incomingLeg_->continueFrom(*before);
    } else {
        incomingLeg_ = nullptr;
        if (std::isnan(plannedAltitude_)) setPlannedAltitude(getElevation() + groundClearance);
    }
    if (outgoing) outgoing->setPreviousLeg(incomingLeg_);
}
