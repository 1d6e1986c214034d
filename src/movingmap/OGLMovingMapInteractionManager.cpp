/*
 * Turns a click into at most one notification. Providers are asked kind by kind, widgets before
 * points before polygons, and the first kind with content ends the search. The answers within a
 * kind are merged into one dictionary, and for points the route waypoints already listed as
 * waypoints are dropped from it. A long press asks no provider and posts just the two locations.
 */
#include "movingmap/OGLMovingMapInteractionManager.h"

#include "core/notifications/NotificationCenter.h"
#include "geography/waypointKeys.h"

namespace {

BaseDictionary* locationsOf(const BasePointT<double>& pixel, const BaseGeoPoint& point) {
    return Dict("pixelLocation"_S, Dict("x"_S, pixel.x, "y"_S, pixel.y), "geographicLocation"_S, point.toDictionary());
}

/// A waypoint that is also on the route is reported once, as a waypoint.
void dropRepeatedRouteWaypoints(BaseDictionary* content) {
    if (!content->containsKey("waypoints"_S) || !content->containsKey("routeWaypoints"_S)) return;
    const auto idOf = [](BaseObject* entry) {
        return orEmpty(castToBaseDictionary(entry))->objectForKey(waypointKey::identifier);
    };
    // With waypoints A and B and route waypoints B and C, just C stays on the route's list. If all
    // are repeated, the list is left empty but its key remains.
    BaseArray* waypointIds = Array();
    for (auto* waypoint : *content->arrayForKey("waypoints"_S)) waypointIds->addObject(idOf(waypoint));
    BaseArray* others = Array();  // the provider's own array stays as it is
    for (auto* waypoint : *content->arrayForKey("routeWaypoints"_S))
        if (!waypointIds->containsObject(idOf(waypoint))) others->addObject(waypoint);
    content->setObjectForKey(others, "routeWaypoints"_S);
}

}  // namespace

void OGLMovingMapInteractionManager::handleClick(const BasePointT<double>& pixel, const BaseGeoPoint& point) {
    for (BaseString* kind : {widgets, points, polygons}) {
        auto* content = make<BaseDictionary>();
        for (auto* provider : contentProviders->itemsForKey<InteractiveContentProvider>(kind))
            if (!(provider->flags & InteractiveContentProvider::Skipped))
                content->addEntriesFromDictionary(orEmpty(provider->contentAt(pixel, point, kind)));
        // An empty kind gives way to the next, so a click on nothing posts nothing.
        if (content->count() == 0) continue;

        if (kind == points) dropRepeatedRouteWaypoints(content);
        BaseDictionary* data = locationsOf(pixel, point);
        data->setObjectForKey(content, "payload"_S);
        return NotificationCenter::notify(notification::mapClicked, data, this);
    }
}

void OGLMovingMapInteractionManager::longPress(const BasePointT<double>& pixel, const BaseGeoPoint& point) {
    NotificationCenter::notify(notification::mapLongPressed, locationsOf(pixel, point), this);
}
