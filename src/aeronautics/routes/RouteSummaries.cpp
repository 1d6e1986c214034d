// A route as totals, as a line, in words and as a table.
#include "aeronautics/routes/Route.h"
#include "aeronautics/routes/SARPatternAbstract.h"
#include "aeronautics/routes/routeGeodesy.h"
#include "core/text/BaseLocalizationManager.h"
#include "geography/waypointKeys.h"

namespace {

/// The points of a waypoint's search pattern, but for those at the waypoint itself.
std::vector<BaseGeoPoint> patternPointsOf(RouteWaypoint* waypoint) {
    std::vector<BaseGeoPoint> points;
    if (SARPatternAbstract* pattern = waypoint->getSARPattern())
        for (const BaseGeoPoint& point : pattern->getPath()->points())
            if (!point.isEqual(waypoint->getLocation())) points.push_back(point);
    return points;
}

BaseDictionary* rowOfPatternPoint(const BaseGeoPoint& point, Waypoint_Type type) {
    BaseDictionary* row = Dict(waypointKey::type, static_cast<int32_t>(type));
    row->setPointForKeys(point, waypointKey::longitude, waypointKey::latitude);
    row->setDoubleForKey(terrainAt(point), waypointKey::elevationInMetres, unitKind::Distance);
    return row;
}

BaseString* identifierOf(RouteWaypoint* waypoint) {
    BaseString* identifier = waypoint->getIdentifier();
    return identifier ? identifier : "?"_S;
}

}  // namespace

double Route::getTotalDistance(bool throughPatterns) {
    const auto locked = lock();
    // The last leg tells the distance from the start to its own end. Without legs the index is -1,
    // which must give null.
    RouteLeg* lastLeg = getLegAtIndex(getLegCount() - 1);
    return lastLeg ? lastLeg->getDistanceUpToHere(throughPatterns) : 0;
}

void Route::getTotals(double& distance, double& time, bool throughPatternPoints, bool roundToMinutes) {
    const auto locked = lock();
    distance = time = 0;
    // Rounds up to whole minutes, so 61 s becomes 120 s. As each stretch is rounded by itself, two
    // of 61 s give 240 s, not the 180 s of their rounded sum.
    const auto rounded = [=](double seconds) { return roundToMinutes ? std::ceil(seconds / 60) * 60 : seconds; };
    for (RouteWaypoint* waypoint : waypoints_) {
        BaseAutoreleaseInstance pool;
        RouteLeg* leg = waypoint->getIncomingLeg();
        if (!leg) continue;
        if (!throughPatternPoints) {
            distance += leg->getDistance(false);
            time += leg->getEstimatedTimeEnroute(roundToMinutes);
            continue;
        }
        const double speed = leg->getSpeedForTimes();
        // A search pattern counts towards the leg that leaves its waypoint, so the points of the
        // leg's origin come first and this waypoint last.
        std::vector<BaseGeoPoint> points = patternPointsOf(leg->getFromWaypoint());
        points.push_back(waypoint->getLocation());
        BaseGeoPoint from = leg->getFromLocation();
        for (const BaseGeoPoint& to : points) {
            // `std::exchange` hands over the old start and makes this point the start of the next
            // stretch.
            const double stretch = ellipsoidDistance(std::exchange(from, to), to);
            distance += stretch;
            time += rounded(stretch / speed);
        }
        // Extra time belongs to no stretch and is rounded by itself: 30 s adds a whole minute.
        time += rounded(leg->getExtraTime());
    }
}

BasePolygonT<BaseGeoPoint>* Route::getWaypointsPolygon() {
    const auto locked = lock();
    auto* line = make<BasePolygonT<BaseGeoPoint>>(waypoints_.size());
    // One point for each waypoint, in order; the points of search patterns are left out.
    for (RouteWaypoint* waypoint : waypoints_) line->appendPoint(waypoint->getLocation());
    return line;
}

BaseString* Route::getDescription(bool isShort) {
    const auto locked = lock();
    if (waypoints_.empty()) return localizedText("kIncompleteRoute"_S);
    // For waypoints A, B and C the short text is "A-C"; the long one adds the distance and the
    // count of 2 legs.
    BaseString *first = identifierOf(waypoints_.front()), *last = identifierOf(waypoints_.back());
    if (waypoints_.size() == 1) return first;
    if (isShort) return formatted("%S-%S", first, last);
    return formatted("%S-%S, %U, %u %S", first, last, Metres(getTotalDistance(false)), "kDistance"_S,
                     static_cast<uint32_t>(getLegCount()), localizedText("kLegsLowcase"_S));
}

BaseTypedArray<BaseDictionary>* Route::waypointTable(bool withPatternPoints) {
    const auto locked = lock();
    auto* table = make<BaseTypedArray<BaseDictionary>>();
    double corridorWidth = 0, safeAltitude = 0, smo = 0;  // the destination repeats those of the last leg
    const auto addRow = [&](BaseDictionary* row) {
        row->setDoubleForKey(corridorWidth, "leg_cor_width"_S, unitKind::Distance);
        row->setDoubleForKey(safeAltitude, "leg_msa"_S, unitKind::Distance);
        row->setDoubleForKey(smo, "leg_smo"_S, unitKind::Distance);
        table->addObject(row);
    };
    for (int32_t i = 0; i < getWaypointCount(); ++i) {
        BaseAutoreleaseInstance pool;
        // The leg at index i leaves waypoint i. With three waypoints index 2 has none, so the
        // destination keeps the values of leg 1; for a route of one point they stay 0.
        if (RouteLeg* leg = getLegAtIndex(i)) {
            corridorWidth = leg->getCorridorWidth();
            safeAltitude = leg->getMinimumSafeAltitude();
            smo = leg->getLegSmo();
        }
        addRow(getWaypointAtIndex(i)->pointDictionary());
        if (!withPatternPoints) continue;
        const std::vector<BaseGeoPoint> points = patternPointsOf(getWaypointAtIndex(i));
        // These rows get the values of the leg that leaves their waypoint, since `addRow` reads
        // the same variables. The last point is told by its address, so an equal one earlier isn't
        // taken for the exit. A single point is the exit.
        for (const BaseGeoPoint& point : points)
            addRow(rowOfPatternPoint(
                point, &point == &points.back() ? Waypoint_Type::SarExit : Waypoint_Type::SarIntermediate));
    }
    return table;
}
