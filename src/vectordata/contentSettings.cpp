/*
 * Gives the settings that choose the map's content their defaults, in one static table.
 */
#include "vectordata/contentSettings.h"

#include "core/settings/defaultSettings.h"
#include "core/values/Units.h"

static constexpr double day = 86400;  // seconds

// Bit 29 of the airspace mask is set, so by default airspaces far below the 15000 feet are kept
// too.
static const DefaultSettings defaults{
    {setting::shownAirspaceTypes, 0xB2BF001E},
    {setting::airspacesUpTo, 15000, unitKind::Scalar, metresPerFoot},
    {"disableAirspacesOnMap"_S, false},
    {setting::builtInWaypointsShown, true},
    {setting::notamPeriod, day, unitKind::Time},
    {setting::detailedMapsFirst, true},
    {.keyPath = setting::automaticCacheLimit, .value = 10'000'000'000, .lowest = 0},
};
