#pragma once

#include "core/geometry/CartesianGeoPointT.h"
#include "core/values/Bits.h"

/// Asks `toCubic` for the face that the point itself lies on.
constexpr uint8_t anyFace = 255;

/// A position on one face of the cube around the sphere: u and v run from 0 to 1 across the face.
/// Faces 0 to 5 lie towards +x, −x, +y, −y, +z and −z. NaN in u or v means that there is no position.
template <class T>
struct CubicGeoPointT {
    uint8_t face = 0;
    T u = std::numeric_limits<T>::quiet_NaN();
    T v = std::numeric_limits<T>::quiet_NaN();

    static constexpr uint64_t invalidMortonID = 0x6000000000000000;

    /// NaN for a face above 5.
    CartesianGeoPointT<T> toCartesian() const;

    /// The point on a grid of 2^30 × 2^30 cells per face as one number: near points have near numbers.
    uint64_t mortonID() const;
    static CubicGeoPointT fromMortonID(uint64_t id);

    friend bool operator==(const CubicGeoPointT&, const CubicGeoPointT&) = default;
};

template <class T>
CartesianGeoPointT<T> CubicGeoPointT<T>::toCartesian() const {
    const T a = 2 * u - 1, b = 2 * v - 1;
    const T length = std::sqrt(1 + a * a + b * b);
    switch (face) {
        case 0:
            return CartesianGeoPointT<T>{1, a, b} / length;
        case 1:
            return CartesianGeoPointT<T>{-1, -a, b} / length;
        case 2:
            return CartesianGeoPointT<T>{-a, 1, b} / length;
        case 3:
            return CartesianGeoPointT<T>{a, -1, b} / length;
        case 4:
            return CartesianGeoPointT<T>{-b, a, 1} / length;
        case 5:
            return CartesianGeoPointT<T>{b, a, -1} / length;
        default:
            return {};
    }
}

template <class T>
CubicGeoPointT<T> CartesianGeoPointT<T>::toCubic(uint8_t face) const {
    if (face > 5) {
        const T ax = std::abs(x), ay = std::abs(y), az = std::abs(z);
        const int axis = az > ax && az > ay ? 2 : ay > ax ? 1 : 0;
        const T component = axis == 2 ? z : axis == 1 ? y : x;
        face = static_cast<uint8_t>(2 * axis + (component < 0));
    } else {
        constexpr double closestToRim = 0.01;
        const T component = face < 2 ? x : face < 4 ? y : z;
        if ((face % 2 == 0 ? component : -component) < closestToRim) return {face};
    }
    const auto onFace = [face](double first, double second, double axis) {
        return CubicGeoPointT<T>{face, static_cast<T>(0.5 * (first / axis) + 0.5),
                                 static_cast<T>(0.5 * (second / axis) + 0.5)};
    };
    switch (face) {
        case 0:
            return onFace(y, z, x);
        case 1:
            return onFace(y, -z, x);
        case 2:
            return onFace(-x, z, y);
        case 3:
            return onFace(-x, -z, y);
        case 4:
            return onFace(y, -x, z);
        default:
            return onFace(-y, -x, z);
    }
}

template <class T>
uint64_t CubicGeoPointT<T>::mortonID() const {
    if (std::isnan(u + v) || face > 5) return invalidMortonID;
    static constexpr double highest = 0x1.FFFFFFFBFFFFFp-1;  // rounds to the last grid line, not to the one beyond
    const auto gridLine = [](double coordinate) {
        return static_cast<uint32_t>(std::floor(std::clamp(coordinate, 0.0, highest) * 0x1p30 + 0.5));
    };
    return mortonEncode(gridLine(u), gridLine(v)) | static_cast<uint64_t>(face) << 60;
}

template <class T>
CubicGeoPointT<T> CubicGeoPointT<T>::fromMortonID(uint64_t id) {
    if (id >= invalidMortonID) return {};
    const auto [column, row] = mortonDecode(id & 0x0FFFFFFFFFFFFFFF);
    return {static_cast<uint8_t>(id >> 60), static_cast<T>(column * 0x1p-30), static_cast<T>(row * 0x1p-30)};
}
