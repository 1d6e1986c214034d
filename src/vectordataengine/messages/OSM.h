/*
 * Declares protobuf messages whose C++ type says what a feature is and whose fields refine it. The
 * number after a field identifies it in the encoded data, so it must stay as it is when fields are
 * renamed or reordered. Enumerators without a number count on from the one before.
 */
#pragma once

#include "vectordataengine/codec/messageDeclaration.h"

/// The attributes of base-map features from OpenStreetMap. Values are named as its tags name them.
namespace OSM {

using namespace protobuf::vocabulary;

// clang-format off

PROTOBUF_ENUM(OSM, WaterType,
    unknown, lake, cove, lagoon, pond, reflecting_pool, reservoir, canal, river, oxbow, intermittent, basin, wastewater,
    aquaculture, salt, salt_pond, salt_pool, fishpond, ditch, stream, riverbank, lock, drain, pool, farmland, moat,
    marsh);
// 8 has no name: residential is 7 and motorway_link restarts the count at 9, which makes cycleway
// 26. Without the 9, all from there on would shift down.
PROTOBUF_ENUM(OSM, HighwayType,
    unknown, motorway, trunk, primary, secondary, tertiary, unclassified, residential, motorway_link=9, trunk_link,
    primary_link, secondary_link, tertiary_link, living_street, service, pedestrian, track, bus_guideway, escape,
    raceway, road, footway, bridleway, steps, path, cycleway);
// Not interchangeable with WaterType, though names recur: river is 2 here and 8 there.
PROTOBUF_ENUM(OSM, WaterwayType, unknown, canal, river, drain, stream, ditch);
// contact_line counts to 2 and yes is set to 2, so the two are equal once decoded; a switch cannot
// have a case for both.
PROTOBUF_ENUM(OSM, Electrified, unknown, no, contact_line, yes=2, rail);
PROTOBUF_ENUM(OSM, Importance, unknown, international, national, regional);
PROTOBUF_ENUM(OSM, Usage, unknown, main, branch, industrial, military, tourism, test, scientific, freight);

// Without fields: the type of the message is all that it tells.
struct Ocean final : Message<Ocean, "OSM.Ocean"> {};

struct Land final : Message<Land, "OSM.Land"> {};

struct Coast final : Message<Coast, "OSM.Coast"> {};

struct Water final : Message<Water, "OSM.Water"> {
    PROTOBUF_FIELDS(
        (name, string,    1)
        (type, WaterType, 2)
    );
};

struct Highway final : Message<Highway, "OSM.Highway"> {
    PROTOBUF_FIELDS(
        (name, string,      1)
        (type, HighwayType, 2)
        (ref,  string,      3)
    );
};

// OpenStreetMap gives national borders admin_level 2 and smaller units higher numbers, so major
// borders have the small values.
struct Boundary final : Message<Boundary, "OSM.Boundary"> {
    PROTOBUF_FIELDS(
        (admin_level, uint32, 1)
        (name,        string, 2)
        (maritime,    bool,   3)
    );
};

// The type is field 3 here but field 2 in Water.
struct Waterway final : Message<Waterway, "OSM.Waterway"> {
    PROTOBUF_FIELDS(
        (name,  string,       1)
        (width, float_m,      2)
        (type,  WaterwayType, 3)
    );
};

struct Railway final : Message<Railway, "OSM.Railway"> {
    PROTOBUF_FIELDS(
        (gauge,           uint32,      1)
        (electrified,     Electrified, 2)
        (importance,      Importance,  3)
        (highspeed,       bool,        4)
        (usage,           Usage,       5)
        (passenger_lines, uint32,      6)
    );
};

// clang-format on

}  // namespace OSM

/// Makes the family known to the codec; any thread may call it, at any time.
BaseObject* ensureOSMMessagesRegistered();
