#pragma once

#include <cmath>
#include <limits>

#include "core/geometry/Angles.h"

template <class T>
struct CartesianGeoPointT;

/// A position on the Earth in degrees, east and north positive. NaN in both means that there is none.
struct BaseGeoPoint {
    double longitude = std::numeric_limits<double>::quiet_NaN();
    double latitude = std::numeric_limits<double>::quiet_NaN();

    /// Any finite longitude and a latitude within ±90.
    bool isValid() const { return std::abs(longitude * 0 + latitude) <= 90; }

    /// Compares longitudes modulo 360; a position with NaN equals none.
    bool isEqual(const BaseGeoPoint& other) const {
        return latitude == other.latitude && degreesFrom(0, longitude) == degreesFrom(0, other.longitude);
    }

    CartesianGeoPointT<double> toCartesian() const;
};
