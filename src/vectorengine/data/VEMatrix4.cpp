/*
 * Builds and combines transforms. The rotations, ortho2D, multiplyAffine and rigidInverse go
 * through fromAxes, which fixes the bottom row at (0, 0, 0, 1); perspective and multiply fill all
 * sixteen values. The templates are instantiated at the end for float and double alone, so another
 * element type needs its own line there.
 */
#include "vectorengine/data/VEMatrix4.h"

template <class T>
VEMatrix4T<T> VEMatrix4T<T>::rotationZ(T degrees) {
    const double angle = degrees * degreesToRadians;
    const T cosine = static_cast<T>(std::cos(angle)), sine = static_cast<T>(std::sin(angle));
    return fromAxes({cosine, sine, 0}, {-sine, cosine, 0}, {0, 0, 1}, {0, 0, 0});
}

template <class T>
VEMatrix4T<T> VEMatrix4T<T>::rotationAboutAxis(const Vector& pivot, const Vector& axis, T degrees) {
    const auto turned = [unit = axis.normalized(), degrees](const Vector& v) {
        return v.rotatedAroundAxis(unit, degrees);
    };
    // The origin keeps the pivot in place: 90 degrees about z at (1, 0, 0) turn it to (0, 1, 0),
    // and the origin (1, -1, 0) brings it back.
    return fromAxes(turned({1, 0, 0}), turned({0, 1, 0}), turned({0, 0, 1}), pivot - turned(pivot));
}

template <class T>
VEMatrix4T<T> VEMatrix4T<T>::ortho2D(T x, T y, T width, T height) {
    return fromAxes({2 / width, 0, 0}, {0, 2 / height, 0}, {0, 0, 1}, {-1 - 2 * x / width, -1 - 2 * y / height, 0});
}

template <class T>
VEMatrix4T<T> VEMatrix4T<T>::perspective(T nearDistance, T farDistance, T width, T height) {
    const T depth = farDistance - nearDistance;
    // The -1 makes w equal to -z. With distances 1 and 3, z = -1 ends at depth -1 and z = -3 at 3
    // / 3 = 1.
    return {{{nearDistance / (width / 2), 0, 0, 0},
             {0, nearDistance / (height / 2), 0, 0},
             {0, 0, (-farDistance - nearDistance) / depth, -1},
             {0, 0, -2 * farDistance * nearDistance / depth, 0}}};
}

template <class T>
VEMatrix4T<T> VEMatrix4T<T>::multiply(const VEMatrix4T& a, const VEMatrix4T& b) {
    VEMatrix4T product;
    for (int c = 0; c < 4; ++c)
        for (int r = 0; r < 4; ++r)
            product.m[c][r] =
                a.m[0][r] * b.m[c][0] + a.m[1][r] * b.m[c][1] + a.m[2][r] * b.m[c][2] + a.m[3][r] * b.m[c][3];
    return product;
}

template <class T>
VEMatrix4T<T> VEMatrix4T<T>::multiplyAffine(const VEMatrix4T& a, const VEMatrix4T& b) {
    // Axes must not pick up a's translation, the origin must.
    return fromAxes(a.transformDirection(b.column(0)), a.transformDirection(b.column(1)),
                    a.transformDirection(b.column(2)), a.transformPoint(b.column(3)));
}

template <class T>
VEMatrix4T<T> VEMatrix4T<T>::rigidInverse() const {
    // The transpose undoes a rotation, but a scale of 2 would stay 2.
    const VEMatrix4T back = fromRows(column(0), column(1), column(2));
    return fromAxes(back.column(0), back.column(1), back.column(2), back.transformDirection(column(3)) * -1);
}

template struct VEMatrix4T<float>;
template struct VEMatrix4T<double>;
