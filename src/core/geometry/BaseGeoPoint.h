#pragma once

#include <cmath>
#include <cstdint>
#include <limits>

#include "core/geometry/Angles.h"

class BaseArray;
class BaseDictionary;
class BaseString;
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

    /// Reads "longitude" and "latitude", or "lat" and "lon", or a vector "x", "y", "z", or a place "x", "y" on a cube
    /// "face", or a "mortonID": the first of them that gives a valid position.
    static BaseGeoPoint fromDictionary(BaseDictionary* dictionary);
    /// What is missing or no number becomes NaN.
    static BaseGeoPoint fromDictionaryKeys(BaseDictionary* dictionary, BaseString* longitudeKey,
                                           BaseString* latitudeKey);
    static BaseGeoPoint fromArray(BaseArray* array, uint32_t longitudeIndex, uint32_t latitudeIndex);
    /// Reads "N10.5 E20.25" or "E20.25 N10.5". Any letter but "N" and "E" stands for south or west; what the text
    /// lacks becomes NaN.
    static BaseGeoPoint fromString(BaseString* text);

    /// Null keys are "longitude" and "latitude".
    BaseDictionary* toDictionary(BaseString* longitudeKey = nullptr, BaseString* latitudeKey = nullptr) const;
    /// "N 10.50000° E 20.25000°"
    BaseString* description() const;
};
