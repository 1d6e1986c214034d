/*
 * Works out the vertical profile of a route by flying its legs in order. ProfileFlight carries the
 * altitude reached and the distance covered from one leg to the next, so a leg can't be computed
 * on its own. For each leg it plans the first change of altitude, then the last one in the room
 * that is left, and fills the gap with level flight. The times of the segments, plus that of
 * climbs that gain no ground, can be written back to the legs.
 */
#include "aeronautics/routes/Navigation3DComputer.h"

#include "aeronautics/aeronauticSettings.h"
#include "aeronautics/routes/Route.h"
#include "aeronautics/routes/routeGeodesy.h"
#include "core/logging/log.h"
#include "core/settings/ConfigurationManager.h"
#include "core/values/Units.h"

namespace {

using Segment = Navigation3DRouteSegment;
using Segments = BaseTypedArray<Segment>;

constexpr double knot = metresPerNauticalMile / 3600;
// A route speed below the first, or NaN, fails the comparison in the constructor and is replaced
// by the second.
constexpr double slowestIAS = 30 * knot, assumedIAS = 100 * knot;
constexpr double verticalSpeed = 2.54;    // metres a second
constexpr double smallestChange = 15.24;  // metres

/// An aircraft that flies one leg after the other, and remembers how high it got.
class ProfileFlight {
public:
    // The route must have a waypoint, as the flight starts at the elevation of the first one.
    ProfileFlight(Route* route, BaseObject* context)
        : context_(context),
          ias_(route->getGlobalIAS() >= slowestIAS ? route->getGlobalIAS() : assumedIAS),
          altitude_(route->getFirstWaypoint()->getElevation()),
          place_{.routeLength = route->getTotalDistance(false)} {}

    struct FlownLeg {
        Segments* segments;
        double timeOnTheSpot;  ///< of climbs and descents that gain no ground against the wind
    };

    FlownLeg fly(RouteLeg* leg) {
        RouteWaypoint *origin = leg->getFromWaypoint(), *destination = leg->getToWaypoint();
        const BaseGeoPoint from = origin->getLocation(), to = destination->getLocation();
        const double length = place_.length = ellipsoidDistance(from, to), course = leg->getTrueCourse();

        const double chosen = leg->values().manualAltitude, asked = destination->getPlannedAltitude();
        const double cruise = std::isnan(chosen) ? origin->getAltitudeForLeg(true) : chosen;
        const Change first = change(leg, altitude_, cruise, length);
        // If the first change covers no ground, the leg is flown at its cruise altitude all the
        // same. So a difference under 15.24 m vanishes here without a segment. Otherwise the level
        // part is as high as the climb or descent got.
        const double level = first.distance > 0 ? first.reached : cruise;
        const Change last = change(leg, level, std::isnan(asked) ? cruise : asked, length - first.distance);

        const Segment::End start{from, altitude_, 0}, end{to, last.reached, length};
        const Segment::End levelsOff{moved(from, first.distance, course), level, first.distance};
        // Measured back from the end of the leg. A change that uses all the room starts exactly
        // where the first one stopped, so that rounding can't leave a sliver of level flight
        // between them.
        const Segment::End leavesLevel{moved(to, last.distance, course + 180), level,
                                       last.usesAllRoom ? first.distance : length - last.distance};

        auto* segments = make<Segments>();
        const ElevationVector* terrain = leg->getElevationVector();
        const auto add = [&](const Segment::End& a, const Segment::End& b, double speed) {
            if (b.distance > a.distance) segments->addObject(make<Segment>(a, b, speed, place_, *terrain, context_));
        };
        add(start, levelsOff, first.speed);
        add(levelsOff, leavesLevel, leg->getSpeedForTimes());
        add(leavesLevel, end, last.speed);

        altitude_ = last.reached;
        // Moves on only after the segments are made, as each is given the place of its own leg.
        // The leg's distance can exceed its straight length, for example with a search pattern.
        place_.routeDistance += leg->getDistance(false);
        ++place_.index;
        return {segments, first.timeOnTheSpot + last.timeOnTheSpot};
    }

private:
    struct Change {
        double reached = 0;
        double distance = 0, speed = 0;  ///< over the ground
        bool usesAllRoom = false;
        double timeOnTheSpot = 0;
    };

    /// As much of a climb or descent as there is room for. A small one is left out.
    Change change(RouteLeg* leg, double from, double to, double room) const {
        // The negated test also catches a NaN target, which leaves the altitude unchanged.
        if (!(std::abs(to - from) >= smallestChange && room > 0)) return {from};
        const bool climbs = to > from;
        const double factor = !variesSpeed_ ? 1 : climbs ? 0.8 : 1.2;
        // The wind and air are taken at one altitude for the whole change: two thirds up a climb,
        // so about 2000 m on the way from 0 to 3000 m, and halfway down a descent.
        const double speed = leg->getGSFromIASAtAltitude(ias_ * factor, std::lerp(from, to, climbs ? 0.667 : 0.5));
        const double time = std::abs(to - from) / verticalSpeed, needed = time * speed;
        // Without ground speed the distance needed would be 0, and the next line would lose the
        // time spent.
        if (speed == 0) return {.reached = to, .timeOnTheSpot = time};
        if (needed <= room) return {to, needed, speed};
        // Climbing 1000 m takes 394 s, which at 50 m/s needs 19.7 km. With 10 km of room the climb
        // ends at about 508 m, and the next leg goes on from there.
        return {std::lerp(from, to, room / needed), room, speed, true};
    }

    BaseObject* const context_;
    const double ias_;
    // Read once, so that one setting holds for the whole flight.
    const bool variesSpeed_ = Navigation3DComputer::accountsForClimbsAndDescents();
    double altitude_;
    Segment::Leg place_;
};

double timeOf(RouteLeg* leg, Segments* segments) {
    using MetresPerSecond = BaseUnit<double, 0, 1, -1, 0, 0>;
    using Seconds = BaseUnit<double, 0, 0, 1, 0, 0>;
    double time = 0;
    for (Segment* segment : *segments) {
        logDebug("Segment alt %s -> %s d %s, speed %s, ete %s", Metres(segment->start.altitude),
                 Metres(segment->end.altitude), Metres(segment->getLength()), MetresPerSecond(segment->speed),
                 Seconds(segment->getETE()));
        time += segment->getETE();
    }
    // The segments lead straight to the next waypoint, but a search takes its time too.
    if (leg->getFromWaypoint()->getSARPattern())
        time += (leg->getDistance(false) - ellipsoidDistance(leg->getFromLocation(), leg->getToLocation())) /
                leg->getSpeedForTimes();
    return time;
}

}  // namespace

bool Navigation3DComputer::accountsForClimbsAndDescents() {
    return ConfigurationManager::sharedInstance()->getBoolValue(setting::accountForClimbs);
}

Segments* Navigation3DComputer::generateSegmentsFromRoute(Route* route, BaseObject* context, bool setETEs) {
    if (!route) return nullptr;
    const auto lock = route->scopedLock();
    auto* all = make<Segments>();
    // Must precede ProfileFlight, which asks for the first waypoint.
    if (route->isEmpty()) return all;
    ProfileFlight flight(route, context);
    for (int32_t i = 0; i < route->getLegCount(); ++i) {
        BaseAutoreleaseInstance pool;
        // A missing leg gets one attempt at being rebuilt. If it is still missing, the segments so
        // far are returned.
        if (!route->getLegAtIndex(i)) route->recomputeGraph();
        RouteLeg* leg = route->getLegAtIndex(i);
        if (!leg) break;
        const auto [segments, timeOnTheSpot] = flight.fly(leg);
        if (setETEs) leg->setManualETE(timeOf(leg, segments) + timeOnTheSpot);
        all->addObjectsFromArray(segments);
    }
    return all;
}
