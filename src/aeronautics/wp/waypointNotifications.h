#pragma once

#include "core/text/BaseString.h"

namespace notification {
/// Other files of waypoints are open, or the rules for what is shown have changed. The sender is the database.
inline constexpr BaseString* waypointsChanged = "waypoints_list_changed"_S;
/// Whoever changes the file of the user's waypoints posts it, with "waypoint_longitude" and "waypoint_latitude" if only
/// one has changed.
inline constexpr BaseString* userWaypointsChanged = "kCustomWaypointsUpdated"_S;
/// The same for the user's airspaces, without data.
inline constexpr BaseString* userAirspacesChanged = "kCustomAirspacesUpdated"_S;
}  // namespace notification
