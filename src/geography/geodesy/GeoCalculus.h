#pragma once

#include <cstdint>

#include "core/geometry/MultiPolygonsT.h"

/// Of the sphere, in metres; a degree of its circumference is `metresPerDegree`.
constexpr double earthRadius = 6372797.560856;

/// How distances, bearings and destinations are computed: each caller trades accuracy for speed.
enum class GeodeticMethod : uint8_t {
    GreatCircle = 0,         ///< sphere; up to 0.6 % off the ellipsoid
    Vincenty = 1,            ///< WGS84 ellipsoid; within a millimetre, but for nearly antipodal points
    FlatMidLatitude = 2,     ///< plane, longitudes scaled by the cosine of the middle latitude; for short ways
    FlatLatitudeSeries = 3,  ///< plane, degrees measured on the ellipsoid; for short ways
    Vectors = 4,             ///< sphere, without longitudes and latitudes; fastest where vectors are at hand
};

/// How a buffer ends beyond the first and the last point of its line, and turns its corners.
enum class BufferStyle : uint8_t { Square = 0, Round = 1 };

/// Distances, bearings and destinations on the Earth, and the shapes that are made from them.
///
/// Distances are metres, bearings degrees clockwise from true north in [0, 360). NaN in a point gives NaN.
/// Outputs may be null; only what is asked for is computed. Any thread may call.
class GeoCalculus {
public:
    /// The way between two points: its length and its bearings at either end.
    static void inverseGeodetic(const BaseGeoPoint& from, const BaseGeoPoint& to, double* distance,
                                double* initialBearing = nullptr, double* finalBearing = nullptr,
                                GeodeticMethod method = GeodeticMethod::GreatCircle);
    static double distanceBetween(const BaseGeoPoint& from, const BaseGeoPoint& to) {
        double distance = 0;
        inverseGeodetic(from, to, &distance);
        return distance;
    }
    static void inverseGeodeticCartesian(const CartesianGeoPointT<double>& from, const CartesianGeoPointT<double>& to,
                                         double* distance, double* initialBearing = nullptr,
                                         double* finalBearing = nullptr,
                                         GeodeticMethod method = GeodeticMethod::Vectors);

    /// Where a way ends, and its bearing there. The longitude lies in [-180, 180).
    static void directGeodetic(const BaseGeoPoint& start, double distance, double bearing, BaseGeoPoint* destination,
                               double* finalBearing = nullptr, GeodeticMethod method = GeodeticMethod::GreatCircle);
    static void directGeodeticCartesian(const CartesianGeoPointT<double>& start, double distance, double bearing,
                                        CartesianGeoPointT<double>* destination, double* finalBearing = nullptr,
                                        GeodeticMethod method = GeodeticMethod::Vectors);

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

    /// Appends the points of an arc around a centre, whose chords keep within a tolerance of it but are never longer
    /// than 60 degrees of it. Between different radii it is a spiral. From 0 to 359.999, clockwise, it is a circle.
    static void appendArc(BasePolygonT<CartesianGeoPointT<double>>* target, const CartesianGeoPointT<double>& centre,
                          double startRadius, double endRadius, double startBearing, double endBearing, bool clockwise,
                          double tolerance, GeodeticMethod method = GeodeticMethod::Vectors);
    static void appendArcGeo(BasePolygonT<BaseGeoPoint>* target, const BaseGeoPoint& centre, double startRadius,
                             double endRadius, double startBearing, double endBearing, bool clockwise, double tolerance,
                             GeodeticMethod method = GeodeticMethod::GreatCircle);

    /// An area of one ring.
    static MultiPolygonsT<CartesianGeoPointT<double>>* circleAround(const CartesianGeoPointT<double>& centre,
                                                                    double radius, double tolerance);

    /// The area within a distance of a line, to the metre. A ring is taken as the line along it. Empty for a distance
    /// that isn't above 0 and below a quarter of the Earth.
    static MultiPolygonsT<CartesianGeoPointT<double>>* offsetPolygon(BasePolygonT<CartesianGeoPointT<double>>* line,
                                                                     double distance, BufferStyle style);

    /// 0 for null and for a single point.
    static double polylineLength(BasePolygonT<BaseGeoPoint>* line, GeodeticMethod method);
};
