#pragma once

#include "core/geometry/BasePolygonT.h"

/// What those who keep map data along a route know of it. Second base, after `BaseObject`, of a route.
///
/// Any thread may ask.
class RouteOutline {
public:
    /// The route in use, kept alive by the current pool, or null.
    static RouteOutline* inUse();
    /// For whoever manages the routes, before the change is announced. Null for none.
    static void setInUse(BaseObject* route);

    virtual BaseString* getName() = 0;
    /// The short one names the first and the last waypoint.
    virtual BaseString* getDescription(bool isShort) = 0;
    /// When the route was first made, in seconds as text: what it is known by through all edits and names.
    virtual BaseString* getOriginalTimestamp() = 0;
    virtual BasePolygonT<BaseGeoPoint>* getWaypointsPolygon() = 0;

protected:
    virtual ~RouteOutline() = default;
};
