#pragma once

#include <algorithm>
#include <cstdint>

#include "core/geometry/BaseGeoPoint.h"

template <class T>
struct CubicGeoPointT;

/// A position as a unit vector: +x points to longitude 0 on the equator, +y to 90 east, +z to the north pole.
template <class T>
struct CartesianGeoPointT {
    T x = std::numeric_limits<T>::quiet_NaN();
    T y = std::numeric_limits<T>::quiet_NaN();
    T z = std::numeric_limits<T>::quiet_NaN();

    static CartesianGeoPointT fromGeoPoint(const BaseGeoPoint& point) {
        const T longitude = static_cast<T>(point.longitude * degreesToRadians);
        const T latitude = static_cast<T>(point.latitude * degreesToRadians);
        return {std::cos(latitude) * std::cos(longitude), std::cos(latitude) * std::sin(longitude), std::sin(latitude)};
    }

    /// The unit vector of any position that `BaseGeoPoint::fromDictionary` reads.
    static CartesianGeoPointT fromDictionary(BaseDictionary* dictionary) {
        return fromGeoPoint(BaseGeoPoint::fromDictionary(dictionary));
    }

    /// Longitude within (−180, 180]. The vector is taken as it is, but for a length that rounding lifted above 1.
    BaseGeoPoint toGeoPoint() const {
        constexpr T degrees = static_cast<T>(radiansToDegrees);
        return {std::atan2(y, x) * degrees, std::asin(std::clamp(z, T(-1), T(1))) * degrees};
    }

    /// Where the ray through this point meets a cube face; `anyFace` takes the face that it meets first.
    /// On a chosen face u and v are NaN when the point lies behind it or too close to that hemisphere's rim.
    CubicGeoPointT<T> toCubic(uint8_t face) const;

    /// Turned about a unit axis by the right-hand rule.
    CartesianGeoPointT rotatedAroundAxis(const CartesianGeoPointT& axis, double degrees) const {
        const double angle = degrees * degreesToRadians;
        const T cosine = static_cast<T>(std::cos(angle)), sine = static_cast<T>(std::sin(angle));
        return *this * cosine + axis.cross(*this) * sine + axis * (axis.dot(*this) * (1 - cosine));
    }

    T dot(const CartesianGeoPointT& b) const { return x * b.x + y * b.y + z * b.z; }
    CartesianGeoPointT cross(const CartesianGeoPointT& b) const {
        return {y * b.z - z * b.y, z * b.x - x * b.z, x * b.y - y * b.x};
    }
    T length() const { return std::sqrt(dot(*this)); }
    CartesianGeoPointT normalized() const { return *this / length(); }

    friend CartesianGeoPointT operator+(const CartesianGeoPointT& a, const CartesianGeoPointT& b) {
        return {a.x + b.x, a.y + b.y, a.z + b.z};
    }
    friend CartesianGeoPointT operator-(const CartesianGeoPointT& a, const CartesianGeoPointT& b) {
        return {a.x - b.x, a.y - b.y, a.z - b.z};
    }
    friend CartesianGeoPointT operator*(const CartesianGeoPointT& a, T factor) {
        return {a.x * factor, a.y * factor, a.z * factor};
    }
    friend CartesianGeoPointT operator/(const CartesianGeoPointT& a, T divisor) {
        return {a.x / divisor, a.y / divisor, a.z / divisor};
    }
    friend bool operator==(const CartesianGeoPointT&, const CartesianGeoPointT&) = default;
};

inline CartesianGeoPointT<double> BaseGeoPoint::toCartesian() const {
    return CartesianGeoPointT<double>::fromGeoPoint(*this);
}
