#include "aeronautics/routes/RouteGPXConverter.h"

#include "aeronautics/routes/Route.h"
#include "core/logging/log.h"
#include "core/values/Units.h"
#include "geography/GPXDocument.h"
#include "geography/waypointKeys.h"

namespace {

/// The lowest code of that name; that of a plain waypoint for null and for any other text.
int32_t typeNamed(BaseString* name) {
    for (int32_t code = 0; name && code < static_cast<int32_t>(Waypoint_Type::FirstCustom); ++code)
        if (name->isEqual(waypointTypeName(Waypoint_Type{code}))) return code;
    return static_cast<int32_t>(Waypoint_Type::Waypoint);
}

Route* routeFromGPX(BaseDictionary* content, BaseString* speed) {
    logDebug("Found content (%s) %@", "BaseDictionary", content);
    auto* points = make<BaseArray>();
    for (auto* item : content->itemsForKey<BaseDictionary>("waypoints"_S)) {
        BaseAutoreleaseInstance pool;
        BaseDictionary* point = RouteGPXConverter::pointFromGPX(item);
        if (!point->containsKey(waypointKey::type)) point->setObjectForKey(typeNamed(nullptr), waypointKey::type);
        points->addObject(point);
    }
    auto* route = make<Route>();
    route->setName(content->stringForKey("name"_S));
    route->addWaypointDictionaries(points);
    route->refreshFromDatabase();
    if (speed) route->setGlobalIASFromText(speed, false);
    return route;
}

}  // namespace

BaseTypedArray<Route>* RouteGPXConverter::loadRoutes() {
    const std::string_view kind = orEmpty(path_.get())->pathExtension()->lowercaseString()->view();
    if (kind != "gpx" && kind != "vskscene") return nullptr;
    return loadMultipleRoutesFromModel(GPXDocument::dictionaryFromFile(path_));
}

BaseTypedArray<Route>* RouteGPXConverter::loadMultipleRoutesFromModel(BaseDictionary* document) {
    if (!document) return nullptr;
    BaseString* speed =
        stringValueOfObject(document->valueForKeyPath("metadata.extensions.extensions.userDefinedSpeed"_S));
    auto* routes = make<BaseTypedArray<Route>>();
    for (auto* content : document->itemsForKey<BaseDictionary>("routes"_S)) {
        BaseAutoreleaseInstance pool;
        routes->addObject(routeFromGPX(content, speed));
    }
    return routes->count() > 0 ? routes : nullptr;
}

bool RouteGPXConverter::loadIntoRoute(Route* route) {
    BaseAutoreleaseInstance pool;
    BaseTypedArray<Route>* routes = loadRoutes();
    if (!routes) return false;
    Route* first = routes->objectAtIndex(0);
    route->addWaypointDictionaries(first->waypointTable(false));
    route->setName(first->getName());
    route->setGlobalIAS(first->getGlobalIAS());
    return true;
}

BaseDictionary* RouteGPXConverter::pointFromGPX(BaseDictionary* point) {
    BaseDictionary* extensions = point->dictionaryForKey("extensions"_S);
    BaseObject* runway = extensions->objectForKey("main_runway_orientation"_S);
    BaseDictionary* result =
        Dict(waypointKey::identifier, point->stringForKey("name"_S, "WP"_S), waypointKey::name,
             point->objectForKey("desc"_S), waypointKey::latitude, point->objectForKey("lat"_S), waypointKey::longitude,
             point->objectForKey("lon"_S), "main_runway_orientation"_S, runway, "runwayAngle"_S, runway);
    if (BaseString* type = point->stringForKey("type"_S)) result->setObjectForKey(typeNamed(type), waypointKey::type);

    const double geoidHeight = point->doubleForKey("geoidheight"_S, NAN, unitKind::Distance);
    const double elevation = point->doubleForKey("ele"_S, geoidHeight, unitKind::Distance);
    result->setDoubleForKey(elevation, waypointKey::elevationInMetres, unitKind::Distance);
    result->setDoubleForKey(elevation / metresPerFoot, waypointKey::elevation);

    for (BaseString* key : {"remark"_S, "icao_region"_S}) result->setObjectForKey(extensions->objectForKey(key), key);
    for (BaseString* key : {"planned_altitude"_S, "planned_altitude_after"_S})
        result->setDoubleForKey(extensions->doubleForKey(key, NAN, unitKind::Distance), key, unitKind::Distance);
    return result;
}
