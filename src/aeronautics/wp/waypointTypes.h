#pragma once

#include <cstdint>

#include "core/containers/BaseDictionary.h"
#include "core/geometry/BaseGeoPoint.h"

/// The "waypoint_type" of a record. From `FirstCustom` on, the codes are categories of the user's own.
enum class Waypoint_Type : int32_t {
    Unknown = 0,
    Airport,
    Fix,
    Waypoint,
    Helipad,
    SeaplaneBase,
    UlmField,
    BalloonField,
    SignificantPoint,
    GliderField,
    DME,
    NDB,
    VOR,
    NDB_DME,
    VOR_DME,
    Tacan,
    Vortac,
    HoldingLeft = 20,
    HoldingRight,
    Obstacle,
    SarStart = 24,
    SarIntermediate,
    SarExit,
    Platform,
    MarkOnTarget,
    Mountain = 30,
    Locality,
    FirstCustom,
};

bool isLandingSiteType(Waypoint_Type type);
bool hasFrequencies(Waypoint_Type type);
bool hasRunways(Waypoint_Type type);
bool isRadialNavaidType(Waypoint_Type type);
/// "Unknown" for a code without a name.
BaseString* waypointTypeName(Waypoint_Type type);

// A waypoint record is a dictionary under the column names of the waypoint files: "id", "waypoint_id", "waypoint_name",
// "waypoint_type", "waypoint_longitude", "waypoint_latitude", "waypoint_elevation" in feet, and more.

inline Waypoint_Type typeOfRecord(BaseDictionary* record) {
    return Waypoint_Type{record->intForKey("waypoint_type"_S)};
}
inline BaseGeoPoint locationOfRecord(BaseDictionary* record) {
    return BaseGeoPoint::fromDictionaryKeys(record, "waypoint_longitude"_S, "waypoint_latitude"_S);
}
inline bool isCustomWaypoint(BaseDictionary* record) { return record->boolForKey("custom"_S); }
