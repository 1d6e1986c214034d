/*
 * Writes positions as UTM or UPS references and turns a zone text with an easting and northing
 * back into a position. Both UTM spellings are read into a zone number and a letter and meet in
 * utmToGeo, while UPS goes to upsToGeo. Those two check letters and values before any projection
 * is computed, and a bad zone or letter is reported as field 1.
 */
#include "geography/coordinates/UniversalGridNotation.h"

#include "core/text/Format.h"
#include "core/text/TextScanner.h"
#include "geography/coordinates/UniversalGrids.h"

namespace {

PositionReading parseHemisphereAndZone(std::string_view text, const GridPoint& place) {
    TextScanner scanner(text);
    const char hemisphere = scanner.character();
    const auto zone = scanner.integer();
    if (!zone) return ReadingFault{1, "zone must contain N or S followed by a number 1-60"_S};
    // Any band on the right side of the equator would do. S itself must not be passed on, as
    // utmToGeo takes it for a northern band at northings from 3500000 to 4440000.
    constexpr char anyNorthernBand = 'X', anySouthernBand = 'C';
    if (hemisphere == 'N') return utmToGeo(*zone, anyNorthernBand, place);
    if (hemisphere == 'S') return utmToGeo(*zone, anySouthernBand, place);
    return ReadingFault{1, formatted("hemisphere letter (%c) must be N or S", hemisphere)};
}

PositionReading parseZoneAndBand(std::string_view text, const GridPoint& place) {
    TextScanner scanner(text);
    const auto zone = scanner.integer();
    const char band = scanner.character();
    if (!zone || !band) return ReadingFault{1, "zone must contain a number 1-60 and a letter"_S};
    return utmToGeo(*zone, band, place);
}

}  // namespace

PositionReading utmToGeo(int64_t zone, char letter, const GridPoint& place) {
    // Tested while still 64 bits wide, so that the cast to 32 bits below cannot turn a huge number
    // into a valid zone.
    if (zone < 1 || zone > 60) return ReadingFault{1, "UTM zone must be between 1 and 60"_S};
    if (latitudeBands.find(letter) == std::string_view::npos)
        return ReadingFault{1, "UTM zone must finish with a letter from C to X, exluding I and O"_S};
    if (const auto fault = checkFieldRanges(place, CoordinatesFormat::UTM, 2, 3)) return fault;
    // Band S reaches from 32 to 40 north. With a northing from elsewhere, the letter means the hemisphere.
    const bool meansHemisphere = letter == 'S' && (place.northing > 4440000 || place.northing < 3500000);
    // Bands before N lie south of the equator. Letter S with northing 6250000 is read as southern,
    // with 4000000 as band S in the north.
    const bool southern = letter < 'N' || meansHemisphere;
    const auto grid = utmGridForZone(static_cast<int32_t>(zone), southern);
    const BaseGeoPoint position = transverseMercatorToGeo(place, grid, wgs84);
    return BaseGeoPoint{degreesFrom(-180, position.longitude), position.latitude};  // zones reach over the antimeridian
}

PositionReading upsToGeo(char letter, const GridPoint& place) {
    constexpr std::string_view letters = "AYBZSN";
    if (letters.find(letter) == std::string_view::npos)
        return ReadingFault{1, formatted("letter zone '%c' must be in the set %q", letter, letters)};
    const bool western = letter == 'A' || letter == 'Y', eastern = letter == 'B' || letter == 'Z';
    constexpr double greenwich = 2000000;
    // The comparisons are strict, so an easting of exactly 2000000 suits both halves. N and S name
    // no half and skip this test.
    if ((western && place.easting > greenwich) || (eastern && place.easting < greenwich))
        return ReadingFault{1, "the letter zone does not match easting value"_S};
    // The other accepted letters, Y, Z and N, are northern.
    const bool southern = letter == 'A' || letter == 'B' || letter == 'S';
    return polarGridToGeo(place, southern);
}

BaseString* formatUniversalGrid(CoordinatesFormat format, const BaseGeoPoint& point, BaseString* separator) {
    if (format == CoordinatesFormat::UPS) {
        const UPSPosition polar = geoToUPS(point);
        // Zeros pad both numbers to seven digits, so 4321 is written 0004321.
        return formatted("%c%S%07.0f%S%07.0f", polar.letter, separator, polar.place.easting, separator,
                         polar.place.northing);
    }
    const bool withBands = format == CoordinatesFormat::UTMWithBands;
    const auto utm = geoToUTM(point, withBands);
    if (!utm) return nullptr;
    // Gives "33U" with bands and "N 33" without, the orders in which parseZoneAndBand and
    // parseHemisphereAndZone read them.
    BaseString* const zone =
        withBands ? formatted("%d%c", utm->zone, utm->letter) : formatted("%c %d", utm->letter, utm->zone);
    return formatted("%S%S%06.0f%S%07.0f", zone, separator, utm->place.easting, separator, utm->place.northing);
}

PositionReading parseUniversalGrid(CoordinatesFormat format, std::string_view zone, const GridPoint& place) {
    // An empty text has no front character to take; the space put in its place is not among the
    // UPS letters, so upsToGeo answers with a fault. Characters after the first are ignored.
    if (format == CoordinatesFormat::UPS) return upsToGeo(zone.empty() ? ' ' : zone.front(), place);
    return format == CoordinatesFormat::UTMWithBands ? parseZoneAndBand(zone, place)
                                                     : parseHemisphereAndZone(zone, place);
}
