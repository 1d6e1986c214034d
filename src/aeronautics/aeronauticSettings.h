#pragma once

#include "core/text/BaseString.h"

namespace setting {
/// A bit for each `Waypoint_Type`.
inline constexpr BaseString* shownWaypointTypes = "filteredMask"_S;
/// A step; see `VDFeatureFilter::shortestWantedRunway`.
inline constexpr BaseString* shortestRunway = "runwaysFilter"_S;
inline constexpr BaseString* onlyPavedRunways = "pavedRunwayOnly"_S;
inline constexpr BaseString* advisoriesOnMap = "advisoryOnMap"_S;
}  // namespace setting
