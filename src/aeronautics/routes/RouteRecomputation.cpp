// How a route brings its graph, its legs and its times up to date. Each step passes once over the waypoints.
#include "aeronautics/aeronauticSettings.h"
#include "aeronautics/routes/Navigation3DComputer.h"
#include "aeronautics/routes/Route.h"
#include "aeronautics/routes/RouteWaypointWeatherModel.h"
#include "aeronautics/routes/routeGeodesy.h"
#include "aeronautics/routes/routeNotifications.h"
#include "core/settings/ConfigurationManager.h"
#include "core/values/BaseMutableBuffer.h"

namespace {

using Waypoints = std::vector<Retained<RouteWaypoint>>;

/// The test gets each waypoint and the last one before it that was kept, or null.
template <class Test>
void removeWhere(Waypoints& waypoints, Test isUnwanted) {
    // Each waypoint is compared with the last survivor, not with its direct neighbour: of points
    // at 0, 60 and 120 m along a line, a limit of 100 m removes only the second.
    RouteWaypoint* lastKept = nullptr;
    std::erase_if(waypoints, [&](RouteWaypoint* waypoint) {
        if (!isUnwanted(waypoint, lastKept)) {
            lastKept = waypoint;
            return false;
        }
        BaseAutoreleaseInstance pool;
        // Cuts the removed waypoint off: its strong `next_` would keep later waypoints alive, and
        // its changes would still mark the route.
        waypoint->setNeighbours(nullptr, nullptr, nullptr);
        return true;
    });
}

std::vector<Retained<RouteLeg>> incomingLegsOf(const Waypoints& waypoints) {
    // Retains the legs, because the pool of each pass ends before the caller uses them.
    std::vector<Retained<RouteLeg>> legs;
    for (RouteWaypoint* waypoint : waypoints) {
        BaseAutoreleaseInstance pool;
        if (RouteLeg* leg = waypoint->getIncomingLeg()) legs.emplace_back(leg);
    }
    return legs;
}

}  // namespace

// The graph

void Route::recomputeGraph(bool lightly) {
    const auto locked = lock();
    removeRepetitions();
    updateGraph(lightly);
}

void Route::adapt(const std::function<void()>& change) {
    BaseAutoreleaseInstance pool;
    const auto locked = lock();
    runAsNoEdit([&] {
        change();
        updateGraph(false);
    });
    // The `commitGraph` in `updateGraph` returns at once while `posts_` is false, so this one
    // announces the change, after `savedPlan_` is settled.
    commitGraph();
}

void Route::runAsNoEdit(const std::function<void()>& change) {
    const bool isEdited = hasUnsavedEdit();
    {
        const Silence silence(this);
        change();
    }
    // Without an earlier unsaved edit, the changed plan now counts as the saved one; otherwise
    // `savedPlan_` stays, so that edit still shows.
    if (!isEdited) savedPlan_ = plannedText();
}

void Route::updateGraph(bool lightly) {
    BaseAutoreleaseInstance pool;
    {
        const Silence silence(this);
        linkWaypoints();
        if (!waypoints_.empty()) waypoints_.front()->updateDepartureAltitude();
        recomputeLegs(lightly);
        setSelectedLeg(selectedLeg_, false);
    }
    commitGraph();
}

void Route::removeRepetitions() {
    BaseAutoreleaseInstance pool;
    int32_t place = 0, removedUpToActive = 0;
    removeWhere(waypoints_, [&](RouteWaypoint* waypoint, RouteWaypoint* previous) {
        const bool isRepeated =
            previous && waypoint->isWithinDistance(previous->getLocation(), RouteWaypoint::samePlaceRadius);
        // `place++` stands left of `&&` so that it counts each waypoint. With A, A, B and leg 1
        // (second A to B) selected, the second A is counted and the selection becomes leg 0, A to
        // B. The first waypoint is never a repetition, so a valid index stays at 0 or above.
        if (place++ <= selectedLeg_ && isRepeated) ++removedUpToActive;
        return isRepeated;
    });
    selectedLeg_ -= removedUpToActive;  // the flight goes on to the same place
    // Equal alternates share identifier and category as well as the place, and go only when they
    // follow each other.
    removeWhere(alternates_, [destination = getLastWaypoint()](RouteWaypoint* alternate, RouteWaypoint* previous) {
        return objectsAreEqual(alternate, previous) || objectsAreEqual(alternate, destination);
    });
}

void Route::linkWaypoints() {
    for (RouteWaypoint* end : {getFirstWaypoint(), getLastWaypoint()})
        if (end) end->setSARPattern(nullptr);
    // Runs from front to back, since a new leg may continue the one before it. Past either end the
    // index must give null, by which `setNeighbours` knows the first waypoint.
    for (int32_t i = 0; i < getWaypointCount(); ++i) {
        BaseAutoreleaseInstance pool;
        getWaypointAtIndex(i)->setNeighbours(getWaypointAtIndex(i - 1), getWaypointAtIndex(i + 1), this);
    }
    // Alternates all hang on the destination, so their legs start there and form no chain.
    for (RouteWaypoint* alternate : alternates_) alternate->setNeighbours(getLastWaypoint(), nullptr, this);
}

void Route::commitGraph() {
    if (!posts_) return;
    if (isTooLong()) return takeEditBack();
    markChanged(false);
    if (isModified()) lastGoodText_ = serializedBuffer();
    post(notification::routeRecomputed);
}

void Route::takeEditBack() {
    bool isReverted = false;
    {
        const Silence silence(this);
        const int32_t flownLeg = selectedLeg_;  // the flight has gone on since the last save
        isReverted = loadFromBuffer(lastGoodText_);
        setSelectedLeg(flownLeg, false);
    }
    markChanged(false);
    if (isReverted) post(notification::routeReverted);
}

// After others' changes

bool Route::findElevations(bool& hasFound) {
    std::vector<std::pair<RouteWaypoint*, double>> found;
    const bool isRead = ElevationSampler::sharedSampler()->read([&] {
        for (const Waypoints* list : {&waypoints_, &alternates_})
            for (RouteWaypoint* waypoint : *list)
                if (!waypoint->hasElevation()) found.emplace_back(waypoint, terrainAt(waypoint->getLocation()));
    });
    std::erase_if(found, [](const auto& each) { return std::isnan(each.second); });
    hasFound = !found.empty();
    if (hasFound)
        runAsNoEdit([&] {  // though it may lift what the user has typed
            // The place is the same, so the database links stay and no clearance is forced: over
            // ground found at 300 m, 400 m stays and 200 m becomes 450 m.
            for (const auto& [waypoint, elevation] : found) waypoint->setLocation(waypoint->getLocation(), elevation);
        });
    return isRead;
}

bool Route::followTerrain() {
    BaseAutoreleaseInstance pool;
    const auto locked = lock();
    RouteWaypoint* first = getFirstWaypoint();
    if (!first) return true;
    const bool wasModified = isModified();
    const double altitudeBefore = first->getAltitudeForLeg(true);
    bool hasChanged = false;
    if (!findElevations(hasChanged)) return false;
    // `updateDepartureAltitude` sets this altitude to NaN, so a number shows that `updateGraph`
    // hasn't run since it was set.
    const bool isBeingEdited = !std::isnan(first->getPlannedAltitude());  // its recomputation is still to come
    if (!isBeingEdited) first->updateDepartureAltitude();
    if (hasChanged || first->getAltitudeForLeg(true) != altitudeBefore) recomputeLegs(true);
    // New elevations and times mark the route as modified, so the flag is put back.
    setModified(wasModified);
    return true;
}

void Route::followSettings() {
    const auto locked = lock();
    const bool wasModified = isModified();
    recomputeLegs(true);
    setModified(wasModified);
}

// Legs

void Route::recomputeLegs(bool lightly) {
    BaseAutoreleaseInstance pool;
    const auto locked = lock();
    const Legs legs = incomingLegsOf(waypoints_), alternateLegs = incomingLegsOf(alternates_);
    applyRouteValuesToLegs(legs);
    applyRouteValuesToLegs(alternateLegs);
    // Each extra time was just set to 0, so a leg that is no longer the last one loses the holding
    // time.
    if (!legs.empty()) legs.back()->setExtraTime(holdingTime_);

    clearManualETEs();
    if (Navigation3DComputer::accountsForClimbsAndDescents())
        Navigation3DComputer::generateSegmentsFromRoute(this, nullptr, true);

    const double arrival = computeLegTimes(legs, dateOfFlight_);
    // With arrival at 5000 s and alternate legs of 600 and 900 s, the alternates are reached at
    // 5600 and 5900 s.
    for (const auto& leg : alternateLegs) computeLegTimes({&leg, 1}, arrival);
    markChanged(lightly);
}

void Route::applyRouteValuesToLegs(const Legs& legs) {
    RouteWaypointWeatherModel* weather = globalModels_->getWeatherModel(false);
    double direction = 0;
    const double speed = weather && windMode_ == WindMode::Global ? weather->windAtAltitude(0, direction) : 0;
    // An angle of 90 degrees at speed 10 gives about (10, 0). Outside the global mode the speed is
    // 0, so this is still air.
    const BasePointT<double> wind{std::sin(direction * degreesToRadians) * speed,
                                  std::cos(direction * degreesToRadians) * speed};
    const bool hasWindsAloft = windMode_ != WindMode::Global && weather && weather->getOnlineRetrievalTime() > 0;

    for (RouteLeg* leg : legs) {
        BaseAutoreleaseInstance pool;
        leg->setManualIAS(globalIAS_);
        leg->setManualQNH(standardQNH);
        leg->setExtraTime(0);
        // A NaN direction would make `wind` NaN too, so only the speed is used.
        if (std::isnan(direction))
            leg->setHeadWind(speed);
        else
            leg->setWindVector(hasWindsAloft ? nullptr : &wind);
        leg->computeValues();
    }
}

void Route::clearManualETEs() {
    const auto locked = lock();
    for (const Waypoints* list : {&waypoints_, &alternates_})
        for (RouteLeg* leg : incomingLegsOf(*list)) leg->setManualETE(NAN);
}

double Route::computeLegTimes(std::span<const Retained<RouteLeg>> legs, double departureTime) {
    const bool roundsUp = ConfigurationManager::sharedInstance()->getBoolValue(setting::roundTimesUp);
    double time = departureTime;
    // Departure at 1000 s with legs of 600 and 900 s gives 1000, 1600 and 2500 s. Without legs the
    // departure time comes back and no waypoint gets a time.
    for (RouteLeg* leg : legs) {
        BaseAutoreleaseInstance pool;
        if (RouteWaypoint* origin = leg->getFromWaypoint()) origin->setTime(time);
        time += leg->getEstimatedTimeEnroute(roundsUp);
        leg->getToWaypoint()->setTime(time);
    }
    return time;
}
