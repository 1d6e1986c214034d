#pragma once

#include "core/geometry/BaseGeoPoint.h"
#include "geography/coordinates/Ellipsoid.h"

/// A place as metres from the Earth's centre: x towards longitude 0, y towards 90 east, z towards the north pole.
struct EarthCentredPoint {
    double x, y, z;
};

/// The transform from one geodetic datum to another: translations in metres, the change of scale in millionths,
/// rotations in degrees.
struct HelmertParameters {
    double tx, ty, tz;
    double scale;
    double rx, ry, rz;
};

constexpr double arcSeconds(double seconds) { return seconds / 3600; }

constexpr HelmertParameters wgs84ToOSGB1936{
    -446.448, 125.157, -542.06, 20.4894, arcSeconds(-0.1502), arcSeconds(-0.2470), arcSeconds(-0.8421)};
constexpr HelmertParameters wgs84ToIreland1965{-482.53,           130.596,           -564.557,         -8.15,
                                               arcSeconds(1.042), arcSeconds(0.214), arcSeconds(0.631)};
constexpr HelmertParameters nzgd1949ToWGS84{
    59.47, -5.04, 187.44, -4.5993, arcSeconds(0.47), arcSeconds(-0.1), arcSeconds(1.024)};
constexpr HelmertParameters sweref99ToRT90{
    -414.0978567149,           -41.3381489658,          -603.0627177516, 0, arcSeconds(0.8550434314),
    arcSeconds(-2.1413465185), arcSeconds(7.0227209516)};

/// `inverse` applies the parameters negated, which leads back to within two centimetres.
EarthCentredPoint helmertTransform(const EarthCentredPoint& point, const HelmertParameters& parameters, bool inverse);

/// The same place on another ellipsoid. Heights are dropped.
BaseGeoPoint convertDatum(const BaseGeoPoint& point, const Ellipsoid& source, const Ellipsoid& target,
                          const HelmertParameters& parameters, bool inverse);
