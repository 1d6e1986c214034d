/*
 * Converts between WGS 84 and the metres of national grids. For a transverse Mercator grid the
 * datum is shifted first, where the survey has its own, and then projected; the way back
 * unprojects before it shifts with the same parameters inverted. The Swiss pair needs neither
 * step, as its polynomials contain both.
 */
#include "geography/coordinates/NationalGrids.h"

GridPoint geoToNationalGrid(const BaseGeoPoint& point, const NationalGrid& grid) {
    const BaseGeoPoint local =
        grid.fromWGS84 ? convertDatum(point, wgs84, grid.ellipsoid, *grid.fromWGS84, false) : point;
    return geoToTransverseMercator(local, grid.projection, grid.ellipsoid);
}

BaseGeoPoint nationalGridToGeo(const GridPoint& point, const NationalGrid& grid) {
    const BaseGeoPoint local = transverseMercatorToGeo(point, grid.projection, grid.ellipsoid);
    return grid.fromWGS84 ? convertDatum(local, grid.ellipsoid, wgs84, *grid.fromWGS84, true) : local;
}

GridPoint geoToSwissGrid(const BaseGeoPoint& point) {
    // Seconds of arc from Bern, in ten thousands.
    const double x = (point.latitude * 3600 - 169028.66) / 10000, y = (point.longitude * 3600 - 26782.5) / 10000;
    return {600072.37 + 211455.93 * y - 10938.51 * y * x - 0.36 * y * x * x - 44.54 * y * y * y,
            200147.07 + 308807.95 * x + 3745.25 * y * y + 76.63 * x * x - 194.56 * y * y * x + 119.79 * x * x * x};
}

BaseGeoPoint swissToGeo(const GridPoint& point) {
    // Thousands of kilometres from the grid's centre at 600 km east and 200 km north. There both
    // are 0 and only the constants remain: 2.6779094 · 100 / 36 gives 7.4386° east.
    const double x = (point.northing - 200000) / 1e6, y = (point.easting - 600000) / 1e6;
    const double longitude = 2.6779094 + 4.728982 * y + 0.791484 * y * x + 0.1306 * y * x * x - 0.0436 * y * y * y;
    const double latitude =
        16.9023892 + 3.238272 * x - 0.270978 * y * y - 0.002528 * x * x - 0.0447 * y * y * x - 0.0140 * x * x * x;
    constexpr double degrees = 100.0 / 36;  // from ten thousands of seconds
    return {longitude * degrees, latitude * degrees};
}
