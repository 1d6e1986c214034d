#pragma once

#include <cstdint>

#include "core/containers/BaseDictionary.h"
#include "core/geometry/BaseGeoPoint.h"
#include "geography/waypointKeys.h"
#include "vectordataengine/messages/Aero.h"

constexpr int32_t codeOf(Aero::WaypointType type) { return static_cast<int32_t>(type); }

/// The "waypoint_type" of a record: the types of the map's features, and codes that only records have. From
/// `FirstCustom` on they are categories of the user's own.
enum class Waypoint_Type : int32_t {
    Unknown = codeOf(Aero::WaypointType::Unknown),
    Airport = codeOf(Aero::WaypointType::Airport),
    Fix = codeOf(Aero::WaypointType::Fix),
    Waypoint = codeOf(Aero::WaypointType::Waypoint),
    Helipad = codeOf(Aero::WaypointType::Helipad),
    SeaplaneBase = codeOf(Aero::WaypointType::SeaplaneBase),
    UlmField = codeOf(Aero::WaypointType::UlmField),
    BalloonField = codeOf(Aero::WaypointType::BalloonField),
    SignificantPoint = codeOf(Aero::WaypointType::SignificantPoint),
    GliderField = codeOf(Aero::WaypointType::GliderField),
    DME = codeOf(Aero::WaypointType::DME),
    NDB = codeOf(Aero::WaypointType::NDB),
    VOR = codeOf(Aero::WaypointType::VOR),
    NDB_DME = codeOf(Aero::WaypointType::NDB_DME),
    VOR_DME = codeOf(Aero::WaypointType::VOR_DME),
    Tacan = codeOf(Aero::WaypointType::Tacan),
    Vortac = codeOf(Aero::WaypointType::Vortac),
    HoldingLeft = codeOf(Aero::WaypointType::Holding_Left),
    HoldingRight = codeOf(Aero::WaypointType::Holding_Right),
    Obstacle = codeOf(Aero::WaypointType::Obstacle),
    SarStart = codeOf(Aero::WaypointType::SarStart),
    SarIntermediate = codeOf(Aero::WaypointType::SarIntermediate),
    SarExit = codeOf(Aero::WaypointType::SarExit),
    Platform = codeOf(Aero::WaypointType::OilRig),
    MarkOnTarget = 28,
    Mountain = 30,
    Locality = 31,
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
    return Waypoint_Type{record->intForKey(waypointKey::type)};
}
inline BaseGeoPoint locationOfRecord(BaseDictionary* record) {
    return BaseGeoPoint::fromDictionaryKeys(record, waypointKey::longitude, waypointKey::latitude);
}
inline bool isCustomWaypoint(BaseDictionary* record) { return record->boolForKey("custom"_S); }
