#pragma once

#include "core/text/BaseString.h"

/// Columns of the tables of runways, and the keys of their records.
namespace runwayKey {
inline constexpr BaseString* surface = "sfc_ty"_S;
inline constexpr BaseString* lengthInFeet = "len_ft"_S;
inline constexpr BaseString* lengthInMetres = "len_m"_S;
}  // namespace runwayKey

/// Columns of the waypoint files, and the keys of the records that rooms hand to each other.
namespace waypointKey {
/// Such as "LSZB"; also that of a weather station.
inline constexpr BaseString* identifier = "waypoint_id"_S;
inline constexpr BaseString* name = "waypoint_name"_S;
/// A `Waypoint_Type`.
inline constexpr BaseString* type = "waypoint_type"_S;
inline constexpr BaseString* longitude = "waypoint_longitude"_S;
inline constexpr BaseString* latitude = "waypoint_latitude"_S;
/// Feet.
inline constexpr BaseString* elevation = "waypoint_elevation"_S;
inline constexpr BaseString* elevationInMetres = "waypoint_elevation_meters"_S;
/// The Morton id of the position, by which the waypoints of a tile are found.
inline constexpr BaseString* morton = "waypoint_morton"_S;
}  // namespace waypointKey
