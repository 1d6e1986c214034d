// Hotine's oblique Mercator projection: J. P. Snyder, "Map Projections: A Working Manual", 1987, pages 66 to 75. The
// letters are his.
#include "geography/geodesy/ObliqueMercator.h"

#include <algorithm>
#include <numbers>

#include "geography/geodesy/GeoCalculus.h"

namespace {

constexpr double equatorRadius = 6378137;
constexpr double e = 0.08181919084262149, e2 = 0.006694379990141316, e4 = e2 * e2, e6 = e4 * e2, e8 = e4 * e4;

/// In radians, and off the poles by a centimetre: they have no place on the sphere that keeps angles.
double latitudeOf(const BaseGeoPoint& point) {
    constexpr double highest = 90 - 1e-7;
    return std::clamp(point.latitude, -highest, highest) * degreesToRadians;
}

/// t: the tangent of half the angle from the pole, on the sphere that keeps angles.
double conformalTangent(double latitude) {
    const double sine = std::sin(latitude);
    return std::tan(std::numbers::pi / 4 - latitude / 2) / std::pow((1 - e * sine) / (1 + e * sine), e / 2);
}

double latitudeFromConformal(double t) {
    const double chi = std::numbers::pi / 2 - 2 * std::atan(t);
    return chi + (e2 / 2 + 5 * e4 / 24 + e6 / 12 + 13 * e8 / 360) * std::sin(2 * chi) +
           (7 * e4 / 48 + 29 * e6 / 240 + 811 * e8 / 11520) * std::sin(4 * chi) +
           (7 * e6 / 120 + 81 * e8 / 1120) * std::sin(6 * chi) + 4279 * e8 / 161280 * std::sin(8 * chi);
}

double azimuthTowards(const BaseGeoPoint& from, const BaseGeoPoint& to) {
    double azimuth;
    GeoCalculus::inverseGeodetic(from, to, nullptr, &azimuth, nullptr, GeodeticMethod::Vincenty);
    return azimuth;
}

double sign(double x) { return x > 0 ? 1 : x < 0 ? -1 : 0; }

}  // namespace

ObliqueMercator::ObliqueMercator(const BaseGeoPoint& center, const BaseGeoPoint& second)
    : ObliqueMercator(center, azimuthTowards(center, second)) {}

ObliqueMercator::ObliqueMercator(const BaseGeoPoint& center, double azimuth) : centre(center) {
    azimuth = degreesFrom(-180, azimuth);
    constexpr double eastWest = 90, closestToEastWest = 1e-4;  // a line due east has no crossing with the equator
    if (std::abs(azimuth - eastWest) < closestToEastWest) azimuth = eastWest + closestToEastWest;
    if (std::abs(azimuth) > 90) {
        orientation = -1;
        azimuth += 180;
    }
    const double sineOfAzimuth = std::sin(azimuth * degreesToRadians);

    const double latitude = latitudeOf(centre);
    const double sine = std::sin(latitude), cosine = std::cos(latitude), hemisphere = sign(latitude);
    B = std::sqrt(1 + e2 * std::pow(cosine, 4) / (1 - e2));
    A = equatorRadius * B * std::sqrt(1 - e2) / (1 - e2 * sine * sine);
    const double D = B * std::sqrt(1 - e2) / (cosine * std::sqrt(1 - e2 * sine * sine));
    const double F = std::pow(D + std::sqrt(std::max(D * D, 1.0) - 1), hemisphere);
    E = F * std::pow(conformalTangent(latitude), B);

    const double skew = std::asin(std::clamp(sineOfAzimuth / D, -1.0, 1.0));
    sineOfSkew = std::sin(skew);
    cosineOfSkew = std::cos(skew);
    const double toCrossing = std::asin(std::clamp((F - 1 / F) / 2 * std::tan(skew), -1.0, 1.0)) / B;
    originLongitude = centre.longitude - toCrossing * radiansToDegrees;
    centreOffset = double(projectPoint(centre).x) * orientation;  // counted from the crossing while it is 0
}

BasePointT<Metres> ObliqueMercator::projectPoint(const BaseGeoPoint& point) const {
    // The sphere is wound round more than once: a whole turn of longitude is not the same place on it.
    const double nearCentre = degreesFrom(centre.longitude - 180, point.longitude);
    const double longitude = B * (nearCentre - originLongitude) * degreesToRadians;
    const double Q = E / std::pow(conformalTangent(latitudeOf(point)), B);
    const double S = (Q - 1 / Q) / 2, T = (Q + 1 / Q) / 2, V = std::sin(longitude);
    const double U = (S * sineOfSkew - V * cosineOfSkew) / T;
    const double along = A / B * std::atan2(S * cosineOfSkew + V * sineOfSkew, std::cos(longitude));
    const double across = A / (2 * B) * std::log((1 - U) / (1 + U));
    return {Metres((along - centreOffset) * orientation), Metres(-across * orientation)};
}

BaseGeoPoint ObliqueMercator::unprojectPoint(const BasePointT<Metres>& point) const {
    const double along = B / A * (orientation * double(point.x) + centreOffset);
    const double Q = std::exp(B / A * orientation * double(point.y));
    const double S = (Q - 1 / Q) / 2, T = (Q + 1 / Q) / 2, V = std::sin(along);
    const double U = (V * cosineOfSkew + S * sineOfSkew) / T;
    const double t = std::pow(E / std::sqrt((1 + U) / (1 - U)), 1 / B);
    const double longitude = std::atan2(S * cosineOfSkew - V * sineOfSkew, std::cos(along)) / B;
    return {originLongitude - longitude * radiansToDegrees, latitudeFromConformal(t) * radiansToDegrees};
}
