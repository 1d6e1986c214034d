#pragma once

#include "core/text/BaseString.h"

namespace setting {
/// A bit for each `Waypoint_Type`.
inline constexpr BaseString* shownWaypointTypes = "filteredMask"_S;
/// A step; see `VDFeatureFilter::shortestWantedRunway`.
inline constexpr BaseString* shortestRunway = "runwaysFilter"_S;
inline constexpr BaseString* onlyPavedRunways = "pavedRunwayOnly"_S;
inline constexpr BaseString* advisoriesOnMap = "advisoryOnMap"_S;
/// The planned time of each leg is a whole number of minutes.
inline constexpr BaseString* roundTimesUp = "operational_flightplan.round_time_up"_S;
/// Planned climbs are flown slower than level parts, and descents faster.
inline constexpr BaseString* accountForClimbs = "operational_flightplan.account_climb_descents"_S;
}  // namespace setting
