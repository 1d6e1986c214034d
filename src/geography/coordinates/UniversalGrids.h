#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "geography/coordinates/TransverseMercator.h"

/// The letters of the 8-degree bands from 80 south on; the last one reaches to 84 north.
constexpr std::string_view latitudeBands = "CDEFGHJKLMNPQRSTUVWX";

/// A place in the universal transverse Mercator grid. The letter is the latitude band, or N or S for the hemisphere.
struct UTMPosition {
    int32_t zone;
    char letter;
    GridPoint place;
};

/// A place in the polar grid. A and B lie west and east of Greenwich around the south pole, Y and Z around the north.
struct UPSPosition {
    char letter;
    GridPoint place;
};

/// Zone 1 to 60, 6 degrees wide, counted eastwards from the antimeridian.
TransverseMercatorGrid utmGridForZone(int32_t zone, bool southern);

/// With bands, the wider zones of Norway and Svalbard apply. Null beyond 84 north and 80 south.
std::optional<UTMPosition> geoToUTM(const BaseGeoPoint& position, bool withBands);

UPSPosition geoToUPS(const BaseGeoPoint& point);
BaseGeoPoint polarGridToGeo(const GridPoint& point, bool southern);
