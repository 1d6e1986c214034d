#pragma once

#include "core/text/BaseString.h"

namespace notification {
// A route tells of itself, and is the sender

/// On the main thread: the waypoints have changed, or what is computed from them.
inline constexpr BaseString* routeChanged = "route_did_change"_S;
/// Posted in place of `routeChanged` when no leg has changed.
inline constexpr BaseString* routeChangedLightly = "route_did_change_lightly"_S;
/// Legs and times are up to date. The file is written a moment later.
inline constexpr BaseString* routeRecomputed = "route_did_recompute_graph"_S;
/// An edit was undone because it made the route too long.
inline constexpr BaseString* routeReverted = "route_did_revert_to_last_saved_state"_S;
/// An empty route has got its first waypoint.
inline constexpr BaseString* routeGotFirstPoint = "route_did_add_first_point"_S;
/// A direct-to route has got a second leg, and is an ordinary route from now on.
inline constexpr BaseString* directRouteExtended = "route_direct_promoted_to_route"_S;
/// Carries the "route".
inline constexpr BaseString* routeRenamed = "route_name_did_change"_S;
/// On the main thread, with the "route": it is saved in its file.
inline constexpr BaseString* routeSaved = "route_did_save"_S;
/// On the main thread: the record of the waypoint that the leg leads to; no data if no leg is selected.
inline constexpr BaseString* legSelected = "route_selected_leg_did_change"_S;
/// The map shall show the waypoint of this record.
inline constexpr BaseString* panToWaypoint = "map_view_pan_to_waypoint"_S;

// The route manager tells what is flown

/// The "route" to fly, which is also the sender.
inline constexpr BaseString* routeTaken = "route_manager_use_route"_S;
/// No route is in use any more. Carries the "clear_route_reason".
inline constexpr BaseString* routeCleared = "route_manager_clear_route"_S;
/// Carries whether edit mode is on, under the notification's own name.
inline constexpr BaseString* routeEditModeChanged = "route_manager_edit_mode_changed"_S;

// The host tells or asks

/// The host has turned the route around.
inline constexpr BaseString* routeReversed = "route_did_reverse"_S;
/// The host switches the edit mode. Carries a number under the notification's own name: 0 for off.
inline constexpr BaseString* mapModeChanged = "kMapModeChangedMessage"_S;
/// The host wants a new route: "route_name" and the records of its "waypoints".
inline constexpr BaseString* routeRequested = "kCoordinateURLCreateRouteAction"_S;

// Others

/// Asks whether the map along the route is on disk: a subscriber that knows sets "kHaveKnownData".
inline constexpr BaseString* routeCacheQuery = "kRouteEditOffAreaStatusFetcher"_S;
/// On the main thread: the "kAutoZoomLevel" that suits the way that is left to the route's end, in pixels a metre.
inline constexpr BaseString* autoZoomRequested = "kRequestAutoZoomInNotification"_S;
/// A path that was already made is out of date. The sender is the pattern.
inline constexpr BaseString* searchPatternChanged = "kSARPatternDidUpdate"_S;
}  // namespace notification
