#pragma once

#include <string>
#include <vector>

#include "core/geometry/BaseGeoPoint.h"
#include "datamaker/databases.h"

struct Town {
    BaseGeoPoint position;
    std::string name;
    uint32_t population;
    int firstLod;              ///< from which on it deserves to be shown
    bool isMinor = false;      ///< only fills free room
    std::string letters = {};  ///< what the spellings of the name have in common
};

/// Those of Natural Earth, which are chosen by hand for small scales, and for closer views the others of GeoNames.
/// The most important first.
std::vector<Town> readTowns(const Sources& sources);
