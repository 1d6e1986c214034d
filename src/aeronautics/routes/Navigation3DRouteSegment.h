#pragma once

#include "core/geometry/BaseGeoPoint.h"
#include "core/objects/Retained.h"

class ElevationVector;

/// A straight part of a leg: a climb, a descent or level flight. Metres, seconds and degrees. Immutable.
class Navigation3DRouteSegment final : public Object<"Navigation3DRouteSegment"> {
public:
    struct End {
        BaseGeoPoint location;
        double altitude = 0;
        double distance = 0;  ///< from the start of the leg
    };
    /// The leg that it is cut from.
    struct Leg {
        int32_t index = 0;
        double length = 0;
        double routeDistance = 0;  ///< from the start of the route to that of the leg
        double routeLength = 0;
    };

    Navigation3DRouteSegment(const End& start, const End& end, double speed, const Leg& leg,
                             const ElevationVector& terrain, BaseObject* context);

    double getLength() const { return length_; }
    double getBearing() const { return bearing_; }  ///< at its start
    double getETE() const { return length_ / speed; }
    /// From the start of the route to that of the segment.
    double getRouteDistance() const { return leg.routeDistance + start.distance; }
    /// NaN outside 0 to 1.
    double altitudeAt(double fraction) const;
    /// True also while some terrain below the leg is not known. The first mile of a route doesn't count.
    bool hasTerrainConflict() const { return hasTerrainConflict_; }
    /// From the start of the route to where the segment first meets the ground, or NaN.
    double getConflictDistance() const { return conflictDistance_; }

    const End start, end;
    const double speed;  ///< over the ground
    const Leg leg;
    const Retained<BaseObject> context;  ///< of whoever asked for the segments

private:
    double findConflict(const ElevationVector& terrain) const;

    double length_ = 0, bearing_ = 0;
    bool hasTerrainConflict_ = false;
    double conflictDistance_ = NAN;
};
