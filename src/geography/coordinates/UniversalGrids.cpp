/*
 * Projects positions to UTM zones and to the two polar grids, and reads the polar grids back. For
 * UTM the zone is settled first, because its meridian defines the grid that
 * geoToTransverseMercator is given. The polar functions are inverses that share the pole's place
 * and polarScale.
 */
#include "geography/coordinates/UniversalGrids.h"

#include <algorithm>
#include <numbers>

namespace {

// Just south of the equator northings approach 10000000. The cap keeps them at seven digits when
// rounded to metres: 9999999.9 becomes 9999999.
constexpr double highestNorthing = 9999999;

constexpr GridPoint pole{2000000, 2000000};
constexpr double e = 0.081819190842622;
/// Metres from the pole per tangent of half the polar distance: 2a / √(1 − e²) · ((1 − e) / (1 + e))^(e/2), and the
/// grid's scale at the pole.
constexpr double polarScale = 12713600.098850505 * 0.994;

int32_t zoneOfNorwayAndSvalbard(int32_t zone, char band, double longitude) {
    if (band == 'V' && zone == 31 && longitude >= 3) return 32;
    // Band X has no zones 32, 34 and 36; their neighbours share the width. Longitude 8 goes from
    // 32 to 31, and 10 from 32 to 33.
    if (band == 'X' && zone >= 31 && zone <= 37)
        return longitude < 9 ? 31 : longitude < 21 ? 33 : longitude < 33 ? 35 : 37;
    return zone;
}

}  // namespace

TransverseMercatorGrid utmGridForZone(int32_t zone, bool southern) {
    // Zones are 6 degrees wide, with the meridian in the middle: zone 1 has -177, zone 31 has 3.
    return {.origin = {6.0 * zone - 183, 0},
            .falseEasting = 500000,
            .falseNorthing = southern ? 10000000.0 : 0,
            .scaleFactor = 0.9996};
}

std::optional<UTMPosition> geoToUTM(const BaseGeoPoint& position, bool withBands) {
    if (!position.isValid() || position.latitude < -80 || position.latitude > 84) return std::nullopt;
    // Without this, longitudes from 180 up would give zone 61 or more.
    const BaseGeoPoint point{degreesFrom(-180, position.longitude), position.latitude};
    int32_t zone = static_cast<int32_t>(std::floor(point.longitude / 6)) + 31;
    char letter = point.latitude >= 0 ? 'N' : 'S';
    if (withBands) {
        const auto band = static_cast<std::size_t>((point.latitude + 80) / 8);
        // Bands are 8 degrees high from 80 south, but the last reaches to 84 north: latitude 83
        // gives index 20, which is held to the last letter.
        letter = latitudeBands[std::min(band, latitudeBands.size() - 1)];
        zone = zoneOfNorwayAndSvalbard(zone, letter, point.longitude);
    }
    // The hemisphere comes from the latitude, since with bands the letter no longer states it.
    GridPoint place = geoToTransverseMercator(point, utmGridForZone(zone, point.latitude < 0), wgs84);
    place.northing = std::min(place.northing, highestNorthing);
    return UTMPosition{zone, letter, place};
}

UPSPosition geoToUPS(const BaseGeoPoint& point) {
    // The equator counts as southern, longitude 0 as eastern.
    const bool northern = point.latitude > 0, eastern = point.longitude >= 0;
    const double latitude = std::abs(point.latitude) * degreesToRadians, longitude = point.longitude * degreesToRadians;
    const double sine = std::sin(latitude);
    const double distance =
        polarScale * std::tan(std::numbers::pi / 4 - latitude / 2) * std::pow((1 + e * sine) / (1 - e * sine), e / 2);
    // Longitude 0 points down from the pole in the northern grid and up in the southern, hence the
    // sign change below.
    const double towardsGreenwich = distance * std::cos(longitude);
    return {northern ? (eastern ? 'Z' : 'Y') : (eastern ? 'B' : 'A'),
            {pole.easting + distance * std::sin(longitude),
             pole.northing + (northern ? -towardsGreenwich : towardsGreenwich)}};
}

BaseGeoPoint polarGridToGeo(const GridPoint& point, bool southern) {
    const double east = point.easting - pole.easting, north = point.northing - pole.northing;
    // At the pole every longitude fits, and 0 is chosen; atan2 would give 180 for the northern
    // one.
    if (east == 0 && north == 0) return {0, southern ? -90.0 : 90.0};
    // Chi is the conformal latitude, which follows directly from the distance. The sine series
    // then leads to the geographic latitude without iteration.
    const double chi = std::numbers::pi / 2 - 2 * std::atan(std::hypot(east, north) / polarScale);
    const double latitude = (chi + 0.003356551468879704 * std::sin(2 * chi) + 6.571872710795402e-6 * std::sin(4 * chi) +
                             1.7645643387020514e-8 * std::sin(6 * chi) + 5.3284784447523605e-11 * std::sin(8 * chi)) *
                            radiansToDegrees;
    // The latitude was worked out as if northern, so the south only needs its sign changed.
    return {std::atan2(east, southern ? north : -north) * radiansToDegrees, southern ? -latitude : latitude};
}
