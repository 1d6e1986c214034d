/*
 * Loads a route from a file and makes it current; without one, the current route stays.
 */
#include "aeronautics/routes/Route.h"
#include "aeronautics/routes/RouteManager.h"
#include "functions.h"

int flyRoute(const char* gpxFile) {
    const BaseAutoreleaseInstance pool;
    Route* route = Route::routeWithFile(str(gpxFile));
    if (!route) return 0;
    RouteManager::shared()->setCurrentRoute(route, true);
    return 1;
}
