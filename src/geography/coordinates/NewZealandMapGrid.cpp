// The polynomials are those that the survey publishes with the projection: Land Information New Zealand, standard
// LINZS25002. Latitudes count from 41 south in units of 100 000 seconds of arc.
#include <complex>

#include "geography/coordinates/NationalGrids.h"

namespace {

using Complex = std::complex<double>;

constexpr BaseGeoPoint origin{173, -41};
constexpr GridPoint originInGrid{2510000, 6023150};
// 3600 seconds in a degree, divided by the 100 000 of a unit.
constexpr double unitsPerDegree = 0.036;

constexpr double isometricFromLatitude[] = {0.6399175073, -0.1358797613, 0.063294409, -0.02526853, 0.0117879,
                                            -0.0055161,   0.0026906,     -0.001333,   0.00067,     -0.00034};
constexpr double latitudeFromIsometric[] = {1.5627014243, 0.5185406398, -0.03333098, -0.1052906, -0.0368594,
                                            0.007317,     0.0122,       0.00394,     -0.0013};
constexpr Complex gridFromIsometric[] = {{0.7557853228, 0},           {0.249204646, 0.003371507},
                                         {-0.001541739, 0.041058560}, {-0.10162907, 0.01727609},
                                         {-0.26623489, -0.36249218},  {-0.6870983, -1.1651967}};
constexpr Complex roughIsometricFromGrid[] = {{1.3231270439, 0},           {-0.577245789, -0.007809598},
                                              {0.508307513, -0.112208952}, {-0.15094762, 0.18200602},
                                              {1.01418179, 1.64497696},    {1.9660549, 2.5127645}};

/// The sum of coefficients[n − 1] · xⁿ, from n = 1 on.
template <class T, std::size_t N>
T polynomial(const T (&coefficients)[N], T x) {
    T sum = 0;
    // Horner's scheme from the highest power down. The factor x in each round, the last included,
    // means there is no constant term: two coefficients give (c₂ · x + c₁) · x, and x = 0 gives 0.
    for (std::size_t n = N; n > 0; --n) sum = (sum + coefficients[n - 1]) * x;
    return sum;
}

/// One step of Newton's method for the ζ whose grid point is z.
Complex refined(Complex zeta, Complex z) {
    // ζ − (f(ζ) − z) / f′(ζ) written as a single fraction, with f the polynomial of
    // gridFromIsometric. `power` holds ζ to the n − 1, and the bound 6 must match the number of
    // those coefficients.
    Complex numerator = z, denominator = 0, power = 1;
    for (int n = 1; n <= 6; ++n, power *= zeta) {
        const Complex coefficient = gridFromIsometric[n - 1];
        numerator += double(n - 1) * coefficient * power * zeta;
        denominator += double(n) * coefficient * power;
    }
    return numerator / denominator;
}

}  // namespace

GridPoint geoToNZMG(const BaseGeoPoint& point) {
    // Inverse, because the parameters lead from the 1949 datum to WGS 84.
    const BaseGeoPoint local = convertDatum(point, wgs84, international1924, nzgd1949ToWGS84, true);
    // Latitude goes into the real part and longitude, in radians, into the imaginary one. North
    // therefore comes out as z.real() and east as z.imag(), which the way back has to respect.
    const Complex zeta(polynomial(isometricFromLatitude, (local.latitude - origin.latitude) * unitsPerDegree),
                       (local.longitude - origin.longitude) * degreesToRadians);
    const Complex z = polynomial(gridFromIsometric, zeta) * international1924.a;
    return {originInGrid.easting + z.imag(), originInGrid.northing + z.real()};
}

BaseGeoPoint newZealand1949ToGeo(const GridPoint& point) {
    const Complex z =
        Complex(point.northing - originInGrid.northing, point.easting - originInGrid.easting) / international1924.a;
    // The rough polynomial only supplies a start; two Newton steps then bring ζ closer to the
    // inverse of the polynomial that geoToNZMG uses.
    const Complex zeta = refined(refined(polynomial(roughIsometricFromGrid, z), z), z);
    const BaseGeoPoint local{origin.longitude + zeta.imag() * radiansToDegrees,
                             origin.latitude + polynomial(latitudeFromIsometric, zeta.real()) / unitsPerDegree};
    return convertDatum(local, international1924, wgs84, nzgd1949ToWGS84, false);
}
