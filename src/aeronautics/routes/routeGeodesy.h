#pragma once

#include "geography/elevation/ElevationProfile.h"
#include "geography/elevation/ElevationSampler.h"
#include "geography/geodesy/GeoCalculus.h"

// Plans measure on the ellipsoid and steer by the great circle. Metres, and degrees from true north.

inline double ellipsoidDistance(const BaseGeoPoint& from, const BaseGeoPoint& to) {
    double distance = 0;
    GeoCalculus::inverseGeodetic(from, to, &distance, nullptr, nullptr, GeodeticMethod::Vincenty);
    return distance;
}

inline double initialCourse(const BaseGeoPoint& from, const BaseGeoPoint& to) {
    double course = 0;
    GeoCalculus::inverseGeodetic(from, to, nullptr, &course);
    return course;
}

inline BaseGeoPoint moved(const BaseGeoPoint& start, double distance, double bearing,
                          GeodeticMethod method = GeodeticMethod::Vincenty) {
    BaseGeoPoint end;
    GeoCalculus::directGeodetic(start, distance, degreesFrom(0, bearing), &end, nullptr, method);
    return end;
}

/// The height of the ground; NaN where it isn't known.
inline double terrainAt(const BaseGeoPoint& location) {
    const double elevation = ElevationSampler::sharedSampler()->elevationAtPoint(location);
    return elevation > highestWithoutData ? elevation : NAN;
}
