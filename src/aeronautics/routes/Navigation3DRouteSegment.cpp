/*
 * Measures one straight part of a leg when it is created, and searches the terrain samples below
 * it for the first that reaches the altitude flown.
 */
#include "aeronautics/routes/Navigation3DRouteSegment.h"

#include "core/values/Units.h"
#include "geography/elevation/ElevationVector.h"
#include "geography/geodesy/GeoCalculus.h"

Navigation3DRouteSegment::Navigation3DRouteSegment(const End& start, const End& end, double speed, const Leg& leg,
                                                   const ElevationVector& terrain, BaseObject* context)
    : start(start), end(end), speed(speed), leg(leg), context(context) {
    GeoCalculus::inverseGeodetic(start.location, end.location, &length_, &bearing_, nullptr, GeodeticMethod::Vincenty);
    // Asked before the search, so that terrain completed meanwhile can't clear a segment that was
    // searched with gaps.
    const bool isIncomplete = terrain.isIncomplete();
    conflictDistance_ = findConflict(terrain);
    hasTerrainConflict_ = isIncomplete || !std::isnan(conflictDistance_);
}

double Navigation3DRouteSegment::altitudeAt(double fraction) const {
    return fraction >= 0 && fraction <= 1 ? std::lerp(start.altitude, end.altitude, fraction) : NAN;
}

double Navigation3DRouteSegment::findConflict(const ElevationVector& terrain) const {
    const uint32_t samples = terrain.sampleCount();
    for (uint32_t step = 0; step < samples; ++step) {
        // Samples are spaced by the leg's length but start at the segment. With 100 samples on a
        // 50 km leg, a segment from 20 km on is tested at 20, 20.5, 21 km and so forth.
        const double flown = step * leg.length / samples, inLeg = start.distance + flown;
        if (inLeg > end.distance) break;
        if (leg.routeDistance + inLeg <= metresPerNauticalMile) continue;
        if (altitudeAt(flown / length_) <= terrain.elevationAtFraction(static_cast<float>(inLeg / leg.length)))
            return leg.routeDistance + inLeg;
    }
    return NAN;
}
