#pragma once

#include "vectorengine/data/VEVector.h"

/// A 4 x 4 matrix as OpenGL takes it: `m[column][row]`, the translation in column 3. Points are columns, so that of
/// `a * b` the matrix b acts first. The identity unless it is given values; angles are in degrees.
template <class T>
struct VEMatrix4T {
    using Vector = CartesianGeoPointT<T>;

    T m[4][4] = {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}};

    static VEMatrix4T identity() { return {}; }
    static VEMatrix4T translation(T x, T y, T z) { return fromAxes({1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {x, y, z}); }
    static VEMatrix4T scale(T x, T y, T z) { return fromAxes({x, 0, 0}, {0, y, 0}, {0, 0, z}, {0, 0, 0}); }
    static VEMatrix4T rotationZ(T degrees);
    /// By the right-hand rule; the axis may have any length.
    static VEMatrix4T rotationAboutAxis(const Vector& pivot, const Vector& axis, T degrees);
    static VEMatrix4T rotationZAboutPoint(T x, T y, T degrees) {
        return rotationAboutAxis({x, y, 0}, {0, 0, 1}, degrees);
    }
    static VEMatrix4T fromAxes(const Vector& x, const Vector& y, const Vector& z, const Vector& origin) {
        return {{{x.x, x.y, x.z, 0}, {y.x, y.y, y.z, 0}, {z.x, z.y, z.z, 0}, {origin.x, origin.y, origin.z, 1}}};
    }
    static VEMatrix4T fromRows(const Vector& a, const Vector& b, const Vector& c) {
        return fromAxes({a.x, b.x, c.x}, {a.y, b.y, c.y}, {a.z, b.z, c.z}, {0, 0, 0});
    }
    /// Takes the rectangle to -1 .. 1 and leaves z as it is.
    static VEMatrix4T ortho2D(T x, T y, T width, T height);
    /// Width and height are those of the near plane.
    static VEMatrix4T perspective(T nearDistance, T farDistance, T width, T height);

    static VEMatrix4T multiply(const VEMatrix4T& a, const VEMatrix4T& b);
    /// Takes the bottom rows of both for (0, 0, 0, 1).
    static VEMatrix4T multiplyAffine(const VEMatrix4T& a, const VEMatrix4T& b);
    friend VEMatrix4T operator*(const VEMatrix4T& a, const VEMatrix4T& b) { return multiply(a, b); }
    /// Only of a rotation with a translation.
    VEMatrix4T rigidInverse() const;

    /// Without its fourth value: an axis, or the translation.
    Vector column(int index) const { return {m[index][0], m[index][1], m[index][2]}; }
    Vector transformDirection(const Vector& v) const { return column(0) * v.x + column(1) * v.y + column(2) * v.z; }
    Vector transformPoint(const Vector& p) const { return transformDirection(p) + column(3); }
    /// The fourth value of the transformed point; after a projection, how far it lies in front of the camera.
    T wOfPoint(const Vector& p) const { return m[0][3] * p.x + m[1][3] * p.y + m[2][3] * p.z + m[3][3]; }
    Vector projectPoint(const Vector& p) const { return transformPoint(p) / wOfPoint(p); }

    /// In another precision.
    template <class U>
    VEMatrix4T<U> as() const {
        VEMatrix4T<U> result;
        for (int c = 0; c < 4; ++c)
            for (int r = 0; r < 4; ++r) result.m[c][r] = static_cast<U>(m[c][r]);
        return result;
    }
    friend bool operator==(const VEMatrix4T&, const VEMatrix4T&) = default;
};

using VEMatrix4 = VEMatrix4T<float>;
/// For the camera: floats tell places on the globe apart by half a metre, which is half a pixel from close by.
using VEMatrix4d = VEMatrix4T<double>;

extern template struct VEMatrix4T<float>;
extern template struct VEMatrix4T<double>;
