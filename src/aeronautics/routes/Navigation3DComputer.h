#pragma once

#include "aeronautics/routes/Navigation3DRouteSegment.h"
#include "core/containers/BaseArray.h"

class Route;

/// Cuts each leg of a route into up to three segments: the climb or descent to its altitude, level flight, and the
/// climb or descent to the altitude at its end, both at 500 ft a minute. What a short leg leaves undone, the next does.
///
/// Any thread may call.
class Navigation3DComputer {
public:
    /// The user's choice. Climbs are then flown slower and descents faster, and the legs' times are those of their
    /// segments.
    static bool accountsForClimbsAndDescents();

    /// Null for null. With `setETEs`, each leg's manual time en route is set to the time of its segments.
    static BaseTypedArray<Navigation3DRouteSegment>* generateSegmentsFromRoute(Route* route, BaseObject* context,
                                                                               bool setETEs);
};
