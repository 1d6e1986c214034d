#pragma once

#include "core/containers/BaseArray.h"
#include "core/geometry/BasePolygonT.h"

/// The part of a route that code which keeps map data along it needs. Second base, after `BaseObject`, of a route.
///
/// Any thread may ask.
class RouteOutline {
public:
    /// The route in use, kept alive by the current pool, or null.
    static RouteOutline* inUse();
    /// The route manager calls it before it announces the change. Null for none.
    static void setInUse(BaseObject* route);

    virtual BaseString* getName() = 0;
    /// The short one names the first and the last waypoint.
    virtual BaseString* getDescription(bool isShort) = 0;
    /// When the route was first made, in seconds as text. It identifies the route, since edits and new names don't
    /// change it.
    virtual BaseString* getOriginalTimestamp() = 0;
    virtual BasePolygonT<BaseGeoPoint>* getWaypointsPolygon() = 0;
    /// Of the user's other routes with the same timestamp: copies keep it. Reads the disk.
    virtual BaseTypedArray<BaseString>* namesOfCopies() = 0;

protected:
    virtual ~RouteOutline() = default;
};
