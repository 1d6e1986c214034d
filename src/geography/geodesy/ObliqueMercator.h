#pragma once

#include "geography/geodesy/GeographicProjection.h"

/// Conformal projection of the WGS84 ellipsoid along a line through a chosen centre.
///
/// The centre lies at 0, 0. x runs along the line, where lengths are true; y is positive to the left of it.
/// Meant for the surroundings of the centre. Never changes; any thread may use it.
class ObliqueMercator : public GeographicProjection {
public:
    /// The azimuth of the line at the centre, in degrees.
    ObliqueMercator(const BaseGeoPoint& center, double azimuth);
    /// The line from the centre to a second point.
    ObliqueMercator(const BaseGeoPoint& center, const BaseGeoPoint& second);

    BasePointT<Metres> projectPoint(const BaseGeoPoint& point) const override;
    BaseGeoPoint unprojectPoint(const BasePointT<Metres>& point) const override;
    BaseGeoPoint center() const override { return centre; }

private:
    BaseGeoPoint centre;
    double A, B;                      ///< the ellipsoid is mapped to a sphere of radius A / B, wound B times round it
    double E;                         ///< scales latitudes, so that the line is true to length at the centre
    double originLongitude;           ///< degrees, where the line crosses that sphere's equator
    double sineOfSkew, cosineOfSkew;  ///< of the line's azimuth at the crossing
    double centreOffset = 0;          ///< metres along the line from the crossing to the centre
    double orientation = 1;           ///< -1 for a line that heads south: it is kept heading north
};
