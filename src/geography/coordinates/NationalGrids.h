#pragma once

#include "geography/coordinates/DatumShift.h"
#include "geography/coordinates/TransverseMercator.h"

/// A country's map grid: a transverse Mercator grid on the ellipsoid that its survey rests on.
struct NationalGrid {
    TransverseMercatorGrid projection;
    Ellipsoid ellipsoid;
    const HelmertParameters* fromWGS84;  ///< null where the survey uses WGS 84 itself
};

constexpr NationalGrid irishGrid{{{-8, 53.5}, 200000, 250000, 1.000035}, airyModified1849, &wgs84ToIreland1965};
constexpr NationalGrid britishGrid{{{-2, 49}, 400000, -100000, 0.9996012717}, airy1830, &wgs84ToOSGB1936};
constexpr NationalGrid newZealand2000{{{173, 0}, 1600000, 10000000, 0.9996}, wgs84, nullptr};
constexpr NationalGrid swedishRT90{{{15.808278, 0}, 1500000, 0, 1}, bessel1841, &sweref99ToRT90};
constexpr NationalGrid sweref99TM{{{15, 0}, 500000, 0, 0.9996}, wgs84, nullptr};

GridPoint geoToNationalGrid(const BaseGeoPoint& point, const NationalGrid& grid);
BaseGeoPoint nationalGridToGeo(const GridPoint& point, const NationalGrid& grid);

/// The New Zealand Map Grid of 1949, whose conformal projection is a complex polynomial.
GridPoint geoToNZMG(const BaseGeoPoint& point);
BaseGeoPoint newZealand1949ToGeo(const GridPoint& point);

/// The Swiss grid CH1903 by its survey's approximation, good to a metre.
GridPoint geoToSwissGrid(const BaseGeoPoint& point);
BaseGeoPoint swissToGeo(const GridPoint& point);
