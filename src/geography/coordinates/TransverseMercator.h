#pragma once

#include "core/geometry/BaseGeoPoint.h"
#include "geography/coordinates/Ellipsoid.h"

/// A place in a map grid, in metres; NaN when there is none.
struct GridPoint {
    double easting = std::numeric_limits<double>::quiet_NaN();
    double northing = std::numeric_limits<double>::quiet_NaN();
};

/// A map grid along a meridian.
struct TransverseMercatorGrid {
    BaseGeoPoint origin;
    double falseEasting, falseNorthing;  ///< metres, what the origin is given as
    double scaleFactor;                  ///< on the meridian of the origin
};

/// The series that map grids are defined by, as far as the fourth power of the distance from the meridian: exact on
/// it, within 0.25 m at 3 degrees from it.
GridPoint geoToTransverseMercator(const BaseGeoPoint& point, const TransverseMercatorGrid& grid,
                                  const Ellipsoid& ellipsoid);
BaseGeoPoint transverseMercatorToGeo(const GridPoint& point, const TransverseMercatorGrid& grid,
                                     const Ellipsoid& ellipsoid);
