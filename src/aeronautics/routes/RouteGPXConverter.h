#pragma once

#include "core/containers/BaseDictionary.h"

class Route;

/// Makes routes of those in a GPX file, or in a scene file ("vskscene"), which is read the same way. Points that the
/// waypoint database knows take its data.
///
/// Made for one import, on any thread.
class RouteGPXConverter final : public Object<"RouteGPXConverter"> {
public:
    explicit RouteGPXConverter(BaseString* path) : path_(path) {}

    // Null where there is no route, or where the first has a position that can't be read.
    BaseTypedArray<Route>* loadRoutes();
    static BaseTypedArray<Route>* loadMultipleRoutesFromModel(BaseDictionary* document);
    /// Gives it the waypoints, the name and the speed of the file's first route. False where there is none.
    bool loadIntoRoute(Route* route);

    /// The point dictionary for a point of a `GPXDocument`.
    static BaseDictionary* pointFromGPX(BaseDictionary* point);

private:
    const Retained<BaseString> path_;
};
