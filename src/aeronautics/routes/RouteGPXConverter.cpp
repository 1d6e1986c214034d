/*
 * Turns the routes of a GPX document into `Route` objects. `loadRoutes` reads the file and passes
 * its dictionary to `loadMultipleRoutesFromModel`, which builds one route after another: points
 * are cleaned and translated into waypoint dictionaries, added to a new route, matched with the
 * waypoint database and, for landing sites, moved to the position known there. `loadIntoRoute`
 * copies the first of these routes into an existing one. A first route with an unreadable position
 * fails the whole import.
 */
#include "aeronautics/routes/RouteGPXConverter.h"

#include "aeronautics/routes/Route.h"
#include "aeronautics/wp/WaypointsDatabase.h"
#include "core/logging/log.h"
#include "core/values/Units.h"
#include "geography/GPXDocument.h"
#include "geography/waypointKeys.h"

namespace {

/// The lowest code of that name; that of a plain waypoint for null and for any other text.
int32_t typeNamed(BaseString* name) {
    // Custom types are not tried, so their names give a plain waypoint too.
    for (int32_t code = 0; name && code < static_cast<int32_t>(Waypoint_Type::FirstCustom); ++code)
        if (name->isEqual(waypointTypeName(Waypoint_Type{code}))) return code;
    return static_cast<int32_t>(Waypoint_Type::Waypoint);
}

/// Programs that lay out their files put blanks and line breaks around each text.
BaseDictionary* withoutOuterBlanks(BaseDictionary* texts) {
    // Builds a new dictionary and leaves the given one as it was. Nested dictionaries are treated
    // the same way; values of other types pass unchanged.
    auto* result = make<BaseDictionary>();
    for (const auto& [key, value] : *texts) {
        BaseString* text = castToBaseString(value);
        BaseDictionary* inner = castToBaseDictionary(value);
        BaseString* trimmed = text ? text->trim() : nullptr;
        // Leaving out a blank text lets the defaults work later: a name of only spaces becomes
        // "WP", as if it were missing.
        if (trimmed && trimmed->isEmpty()) continue;
        result->setObjectForKey(trimmed ? trimmed : inner ? withoutOuterBlanks(inner) : value, key);
    }
    return result;
}

/// NaN where it is not known. Many programs then write a height that no ground has, such as -9999, -32768 or 1e25.
double elevationIn(BaseDictionary* point, BaseString* key) {
    const double metres = point->doubleForKey(key, NAN, unitKind::Distance);
    // NaN fails both comparisons and stays NaN. A height of -9999 becomes NaN as well, and so do
    // the limits themselves.
    return metres > -500 && metres < 9000 ? metres : NAN;
}

/// Other programs put an aerodrome at its official reference point, which may lie far from the place that is known
/// here.
void leadToKnownField(RouteWaypoint* waypoint) {
    constexpr double longestWay = 3000;  // metres
    // Waypoints whose type is known by now keep their place.
    if (waypoint->getType() != Waypoint_Type::Unknown) return;
    for (BaseDictionary* field : *WaypointsDatabase::shared()->getWaypointsAround(
             waypoint->getLocation(), longestWay, WaypointsDatabase::AllSources, WaypointsDatabase::LandingSites)) {
        // Nearness alone isn't enough, as several fields may lie within 3 km. With the same
        // identifier, a field 2 km away is taken, but one 4 km away is not even looked at.
        if (!waypoint->getIdentifier()->isEqual(field->stringForKey(waypointKey::identifier))) continue;
        // Moves the waypoint first, so that it already stands at the field's recorded position
        // when it is updated.
        waypoint->setLocation(locationOfRecord(field), NAN);
        return waypoint->updateFromDatabase();
    }
}

/// Null, with a line in the log, for a position that can't be read.
BaseArray* pointsOf(BaseDictionary* route) {
    auto* points = make<BaseArray>();
    for (auto* item : route->itemsForKey<BaseDictionary>("waypoints"_S)) {
        BaseAutoreleaseInstance pool;
        BaseDictionary* point = RouteGPXConverter::pointFromGPX(item);
        // Looks at the item as it was read. A point with neither coordinate is let through, but as
        // soon as one is given, the position has to be valid.
        const bool hasPosition = item->containsKey("lat"_S) || item->containsKey("lon"_S);
        if (hasPosition && !locationOfRecord(point).isValid()) {
            logError("The position of %S can't be read: %@", point->stringForKey(waypointKey::identifier), item);
            // Gives up the whole route, since leaving out a single point would quietly change the
            // way it takes.
            return nullptr;
        }
        // `pointFromGPX` sets a type only where the file names one, so the default is added here.
        if (!point->containsKey(waypointKey::type)) point->setObjectForKey(typeNamed(nullptr), waypointKey::type);
        points->addObject(point);
    }
    return points;
}

Route* routeFromGPX(BaseDictionary* content, BaseString* speed) {
    logDebug("Found content (%s) %@", "BaseDictionary", content);
    BaseArray* points = pointsOf(content);
    if (!points) return nullptr;
    auto* route = make<Route>();
    route->setName(orEmpty(content->stringForKey("name"_S))->trim());
    route->addWaypointDictionaries(points);
    // The database comes before `leadToKnownField`, which deals only with the waypoints whose type
    // is still unknown after this.
    route->refreshFromDatabase();
    for (int32_t i = 0; i < route->getWaypointCount(); ++i) leadToKnownField(route->getWaypointAtIndex(i));
    if (speed) route->setGlobalIASFromText(speed->trim(), false);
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
    // The speed belongs to the document, so each of its routes gets the same one.
    BaseString* speed =
        stringValueOfObject(document->valueForKeyPath("metadata.extensions.extensions.userDefinedSpeed"_S));
    auto* routes = make<BaseTypedArray<Route>>();
    for (auto* content : document->itemsForKey<BaseDictionary>("routes"_S)) {
        BaseAutoreleaseInstance pool;
        Route* route = routeFromGPX(content, speed);
        if (!route && routes->count() == 0) return nullptr;  // the next must not pass for the first
        routes->addObject(route);
    }
    // An empty list is never returned, which allows `loadIntoRoute` to take the element at index 0
    // unchecked.
    return routes->count() > 0 ? routes : nullptr;
}

// Adds to the waypoints that the route has. `Route::_loadInternal` removes those beforehand, and
// refreshes from the database and recomputes the graph afterwards.
bool RouteGPXConverter::loadIntoRoute(Route* route) {
    BaseAutoreleaseInstance pool;
    BaseTypedArray<Route>* routes = loadRoutes();
    if (!routes) return false;
    Route* first = routes->objectAtIndex(0);
    // The waypoints are handed over as dictionaries, so the route builds its own and shares none
    // with the temporary one.
    route->addWaypointDictionaries(first->waypointTable(false));
    route->setName(first->getName());
    route->setGlobalIAS(first->getGlobalIAS());
    return true;
}

BaseDictionary* RouteGPXConverter::pointFromGPX(BaseDictionary* point) {
    // Must come first: the defaults and the `containsKey` test below count on blank texts being
    // gone.
    point = withoutOuterBlanks(point);
    BaseDictionary* extensions = point->dictionaryForKey("extensions"_S);
    BaseObject* runway = extensions->objectForKey("main_runway_orientation"_S);
    // The runway's direction is entered under two keys with the same value.
    BaseDictionary* result =
        Dict(waypointKey::identifier, point->stringForKey("name"_S, "WP"_S), waypointKey::name,
             point->objectForKey("desc"_S), waypointKey::latitude, point->objectForKey("lat"_S), waypointKey::longitude,
             point->objectForKey("lon"_S), "main_runway_orientation"_S, runway, "runwayAngle"_S, runway);
    if (BaseString* type = point->stringForKey("type"_S)) result->setObjectForKey(typeNamed(type), waypointKey::type);

    // `geoidheight` is used only if `ele` is missing or blank. An `ele` that is out of range gives
    // NaN and doesn't fall back to it.
    const double elevation = elevationIn(point, point->containsKey("ele"_S) ? "ele"_S : "geoidheight"_S);
    result->setDoubleForKey(elevation, waypointKey::elevationInMetres, unitKind::Distance);
    // The same height in feet: 300 m gives about 984. NaN stays NaN.
    result->setDoubleForKey(elevation / metresPerFoot, waypointKey::elevation);

    for (BaseString* key : {"remark"_S, "icao_region"_S}) result->setObjectForKey(extensions->objectForKey(key), key);
    // Planned altitudes don't pass through `elevationIn`, so its limits for the ground don't apply
    // to them.
    for (BaseString* key : {"planned_altitude"_S, "planned_altitude_after"_S})
        result->setDoubleForKey(extensions->doubleForKey(key, NAN, unitKind::Distance), key, unitKind::Distance);
    return result;
}
