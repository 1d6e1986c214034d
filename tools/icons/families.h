#pragma once

#include <vector>

#include "Picture.h"

/// A picture and the name of its resource. The build learns the names by reading the sources of this folder: write each
/// out in full, in quotes.
struct Icon {
    const char* name;
    Picture picture;
};

std::vector<Icon> activityIcons();  ///< what goes on in the air: drones, parachutes, fireworks
std::vector<Icon> controlIcons();   ///< buttons, list controls, states of packages
std::vector<Icon> hazardIcons();    ///< obstacles, warnings, weather
std::vector<Icon> landmarkIcons();  ///< towns, peaks and buildings that are seen from above
std::vector<Icon> linePatterns();
std::vector<Icon> trafficIcons();   ///< aircraft, and the points of a route
std::vector<Icon> waypointIcons();  ///< aerodromes, radio aids, reporting points
