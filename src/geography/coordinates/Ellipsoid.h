#pragma once

/// A reference ellipsoid with what its projections need of it.
struct Ellipsoid {
    constexpr Ellipsoid(double equatorRadius, double inverseFlattening)
        : a(equatorRadius),
          b((inverseFlattening - 1) * equatorRadius / inverseFlattening),
          eccentricitySquared((a * a - b * b) / (a * a)),
          secondEccentricitySquared((a * a - b * b) / (b * b)) {
        const double n = (a - b) / (a + b), n2 = n * n, n3 = n2 * n, n4 = n3 * n, n5 = n4 * n;
        arc[0] = a * (1 - n + 5 * (n2 - n3) / 4 + 81 * (n4 - n5) / 64);
        arc[1] = 3 * a / 2 * (n - n2 + 7 * (n3 - n4) / 8 + 55 * n5 / 64);
        arc[2] = 15 * a / 16 * (n2 - n3 + 3 * (n4 - n5) / 4);
        arc[3] = 35 * a / 48 * (n3 - n4 + 11 * n5 / 16);
        arc[4] = 315 * a / 512 * (n4 - n5);
    }

    double a, b;  ///< radius of the equator and half the axis, in metres
    double eccentricitySquared, secondEccentricitySquared;
    double arc[5] = {};  ///< series of the meridian's length
};

constexpr Ellipsoid wgs84{6378137, 298.257223563};
constexpr Ellipsoid airy1830{6377563.396, 299.3249646};
constexpr Ellipsoid airyModified1849{6377340.189, 299.32495785716};
constexpr Ellipsoid bessel1841{6377397.155, 299.1528153513233};
constexpr Ellipsoid international1924{6378388, 297};

/// Metres along the meridian from the equator to a latitude in radians.
double meridianArc(double latitude, const Ellipsoid& ellipsoid);
