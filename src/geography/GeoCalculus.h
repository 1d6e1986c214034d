#pragma once

#include <cstdint>

#include "core/geometry/CartesianGeoPointT.h"

/// How distances, bearings and destinations are computed: each caller trades accuracy for speed.
enum class GeodeticMethod : uint8_t {
    GreatCircle = 0,         ///< sphere; up to 0.6 % off the ellipsoid
    Vincenty = 1,            ///< WGS84 ellipsoid; within a millimetre, but for nearly antipodal points
    FlatMidLatitude = 2,     ///< plane, longitudes scaled by the cosine of the middle latitude; for short ways
    FlatLatitudeSeries = 3,  ///< plane, degrees measured on the ellipsoid; for short ways
    UnitVectors = 4,         ///< sphere, without longitudes and latitudes; fastest where vectors are at hand
};

/// Distances, bearings and destinations on the Earth.
///
/// Distances are metres, bearings degrees clockwise from true north in [0, 360). NaN in a point gives NaN.
/// Outputs may be null; only what is asked for is computed. Any thread may call.
class GeoCalculus {
public:
    /// The way between two points: its length and its bearings at either end.
    static void inverseGeodetic(const BaseGeoPoint& from, const BaseGeoPoint& to, double* distance,
                                double* initialBearing = nullptr, double* finalBearing = nullptr,
                                GeodeticMethod method = GeodeticMethod::GreatCircle);
    static void inverseGeodeticCartesian(const CartesianGeoPointT<double>& from, const CartesianGeoPointT<double>& to,
                                         double* distance, double* initialBearing = nullptr,
                                         double* finalBearing = nullptr,
                                         GeodeticMethod method = GeodeticMethod::UnitVectors);

    /// Where a way ends, and its bearing there. The longitude lies in [-180, 180).
    static void directGeodetic(const BaseGeoPoint& start, double distance, double bearing, BaseGeoPoint* destination,
                               double* finalBearing = nullptr, GeodeticMethod method = GeodeticMethod::GreatCircle);
    static void directGeodeticCartesian(const CartesianGeoPointT<double>& start, double distance, double bearing,
                                        CartesianGeoPointT<double>* destination, double* finalBearing = nullptr,
                                        GeodeticMethod method = GeodeticMethod::UnitVectors);

    /// The exact solutions on the ellipsoid. Points that are nearly opposite each other on the Earth have no stable
    /// shortest way: the answer is then an estimate, and the log has a warning.
    static void inverseGeodeticVincenty(const BaseGeoPoint& from, const BaseGeoPoint& to, double* distance,
                                        double* initialBearing, double* finalBearing);
    static void directGeodeticVincenty(const BaseGeoPoint& start, double distance, double bearing,
                                       BaseGeoPoint* destination, double* finalBearing);

    static void inverseGeodeticLatitudeSeries(const BaseGeoPoint& from, const BaseGeoPoint& to, double* distance,
                                              double* initialBearing, double* finalBearing);

    /// The direction in which the great circle with this normal runs through a point of it. NaN at a pole.
    static double bearingOnGreatCircle(const CartesianGeoPointT<double>& point,
                                       const CartesianGeoPointT<double>& normal);

    /// The signed turn between two bearings in [0, 360): negative to the right, positive to the left, -180 for a half
    /// turn.
    static double turnAngle(double fromBearing, double toBearing);
};
