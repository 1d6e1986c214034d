/*
 * Sorts waypoint types into groups and gives them names for display. The groups are nested: types
 * with runways are among those with frequencies, and these among the landing sites, so a type
 * added to the innermost joins all three.
 */
#include "aeronautics/wp/waypointTypes.h"

#include "aeronautics/wp/WaypointsDatabase.h"

using enum Waypoint_Type;

bool hasRunways(Waypoint_Type type) { return type == Airport || type == UlmField || type == GliderField; }
bool hasFrequencies(Waypoint_Type type) { return hasRunways(type) || type == Helipad || type == SeaplaneBase; }
bool isLandingSiteType(Waypoint_Type type) { return hasFrequencies(type) || type == BalloonField; }
// DME, NDB and NDB_DME are left out, as they provide no radials.
bool isRadialNavaidType(Waypoint_Type type) {
    return type == VOR || type == VOR_DME || type == Tacan || type == Vortac;
}

BaseString* waypointTypeName(Waypoint_Type type) {
    constexpr std::pair<Waypoint_Type, BaseString*> names[] = {
        {Unknown, "Unknown Type"_S},
        {Airport, "Airport"_S},
        {Fix, "Fix"_S},
        {Waypoint, "Waypoint"_S},
        {Helipad, "Helipad"_S},
        {SeaplaneBase, "Seaplane base"_S},
        {UlmField, "ULM field"_S},
        {BalloonField, "Balloon field"_S},
        {SignificantPoint, "Significant point"_S},
        {GliderField, "Glider field"_S},
        {DME, "DME"_S},
        {NDB, "NDB"_S},
        {VOR, "VOR"_S},
        {NDB_DME, "NDB DME"_S},
        {VOR_DME, "VOR DME"_S},
        {Tacan, "TACAN"_S},
        {Vortac, "VORTAC"_S},
        {HoldingLeft, "Holding left"_S},
        {HoldingRight, "Holding right"_S},
        {Obstacle, "Obstacle"_S},
        {SarStart, "SAR (Start)"_S},
        {SarIntermediate, "SAR (Intermediate)"_S},
        {SarExit, "SAR (Exit)"_S},
        {Platform, "Platform"_S},
        {MarkOnTarget, "Mark on target"_S},
        {Mountain, "Mountain"_S},
        {Locality, "Locality"_S},
    };
    // The fixed names come first, so the database is asked only about the user's own categories.
    for (const auto& [named, name] : names)
        if (named == type) return name;
    if (type < FirstCustom) return "Unknown"_S;
    // Categories count from 0: `FirstCustom` is 32, so the code 34 asks for category 2. One that
    // the user does not have is "Unknown".
    BaseString* name =
        WaypointsDatabase::shared()->customCategoryName(static_cast<int32_t>(type) - static_cast<int32_t>(FirstCustom));
    return name ? name : "Unknown"_S;
}
