#pragma once

#include <vector>

#include "core/geometry/BaseGeoPoint.h"
#include "datamaker/databases.h"
#include "vectordataengine/messages/Aero.h"

struct PlacedWaypoint {
    BaseGeoPoint position;
    Retained<Aero::Waypoint> attributes;
};

/// Those of the whole world, with their runways. Their weight is 2 for a large airport, 1 for a medium one, else 0.
std::vector<PlacedWaypoint> readAerodromes(const Sources& sources);

/// From end to end, those on land whose ends are both known and agree with their length.
std::vector<std::vector<BaseGeoPoint>> surveyedRunways(const PlacedWaypoint& aerodrome);
