#pragma once

#include <string>

/// Where the data maker finds its sources.
struct Sources {
    std::string project;  ///< the folder resources/data
    std::string naturalEarth = "/usr/share/magics/10m/ne_10m_";
    std::string relief = "/usr/share/ferret-vis/data/etopo5.cdf";
    std::string picture = "/usr/share/marble/data/maps/earth/bluemarble/bluemarble.jpg";
};

// Each of these writes one database, or throws and leaves none.

// Those that travel inside the library

void writeWaypoints(const Sources& sources, const std::string& path);
void writeAirspaces(const Sources& sources, const std::string& path);
void writeOffRouteAltitudes(const Sources& sources, const std::string& path);
void writeBorders(const Sources& sources, const std::string& path);

// The layers of the sample server

void writeBaseMap(const Sources& sources, const std::string& path);
void writeTowns(const Sources& sources, const std::string& path);
void writeTerrain(const Sources& sources, const std::string& path);
/// Takes its shores from the base map, which must lie in the same folder as "layer_0.vtdb".
void writeSatellitePicture(const Sources& sources, const std::string& path);
