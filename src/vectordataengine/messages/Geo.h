#pragma once

#include "vectordataengine/codec/messageDeclaration.h"

/// The attributes of named places of the base map.
namespace Geo {

using namespace protobuf::vocabulary;

// clang-format off

PROTOBUF_ENUM(Geo, LocalityType,
    unknown, isolated_dwellin, hamlet, village, locality, town, neighbourhood, suburb, city, island, region, county,
    state, country, subdivision, islet);
PROTOBUF_ENUM(Geo, RouteType,
    Unknown, HELI1WAY_CMP, HELI1WAY_REQ, HELI2WAY_CMP, HELI2WAY_REQ, VFR1WAY_CMP, VFR1WAY_REQ, VFR2WAY_CMP,
    VFR2WAY_REQ);
PROTOBUF_ENUM(Geo, LandmarkType,
    Unknown, bridge, castle, cathedral, church, temple=4, factory, fort, lighthouse, mining, mine=8, quarry=8,
    monastery, nuclear_plant, power_station, power_plant=11, toll_booth, tower, mountain_pass, oil_plant,
    petroleum_refining, silo, ruins, ruin=18, seven_wonders, jungfraujoch, eiffel_tower, colisseum, brandenburg_gate,
    tank_farm, hospital, sea_port, soccer_field, stadium, track_field);

struct Locality final : Message<Locality, "Geo.Locality"> {
    PROTOBUF_FIELDS(
        (name,       string,       1)
        (population, uint32,       3)
        (type,       LocalityType, 5)
        (hidden,     bool,         6)  // a built-up area covers it: only its label is drawn
        (side,       uint32,       7)  // of its dot on which such a label stands, as the style sheet numbers them
    );
};

struct BuildupArea final : Message<BuildupArea, "Geo.BuildupArea"> {};

struct Peak final : Message<Peak, "Geo.Peak"> {
    PROTOBUF_FIELDS(
        (altitude, float_m, 1)
        (name,     string,  2)
        (major,    bool,    3)
    );
};

/// A route for visual flight.
struct Route final : Message<Route, "Geo.Route"> {
    PROTOBUF_FIELDS(
        (length,   float_m,   1)
        (name,     string,    2)
        (type,     RouteType, 3)
        (bearing,  uint32,    4)
        (note,     string,    5)
        (vertical, string,    6)
    );
};

struct Landmark final : Message<Landmark, "Geo.Landmark"> {
    PROTOBUF_FIELDS(
        (type,    LandmarkType, 1)
        (bearing, uint32,       2)
        (name,    string,       3)
    );
};

// clang-format on

}  // namespace Geo

/// Makes the family known to the codec; any thread may call it, at any time.
BaseObject* ensureGeoMessagesRegistered();
