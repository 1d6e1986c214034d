#pragma once

#include "core/text/BaseString.h"

namespace setting {
/// A bit for each type, and bit 29 for all that lies below the altitude. Read it as 64 bits: the value needs more than
/// 31.
inline constexpr BaseString* shownAirspaceTypes = "zonesFilteredMask"_S;
/// Feet; -1 stands for any altitude, any other value below 1 for the aircraft's own altitude.
inline constexpr BaseString* airspacesUpTo = "zonesAlt"_S;
inline constexpr BaseString* builtInWaypointsShown = "kShowBuiltinWpts"_S;
/// Seconds from "notamsOnMap_fromTime" on.
inline constexpr BaseString* notamPeriod = "notamsOnMap_duration"_S;
/// Of the user's charts that overlap, those with more detail lie on top.
inline constexpr BaseString* detailedMapsFirst = "kPrioritizeDetailedMaps"_S;
/// Bytes of tiles that are kept without the user's asking.
inline constexpr BaseString* automaticCacheLimit = "auto_cached_size_limit"_S;
}  // namespace setting
