/*
 * Writes and reads grid references made of letters and digits, in the zones of the UTM grid and in
 * the four polar quarters. Both directions rest on the same letter tables and on polarOrigin, so a
 * change to one side must be mirrored on the other. Writing cuts metres into a square and a rest.
 * Reading strips blanks, splits the text, checks the digits and only then hands them to the polar
 * or the zone branch. The zone branch also has to find out which repetition of the row letters is
 * meant.
 */
#include "geography/coordinates/MilitaryGrid.h"

#include <algorithm>

#include "core/text/Format.h"
#include "core/text/TextScanner.h"
#include "core/text/characters.h"
#include "geography/coordinates/UniversalGridNotation.h"
#include "geography/coordinates/UniversalGrids.h"

namespace {

constexpr std::string_view letters = "ABCDEFGHJKLMNPQRSTUVWXYZ";
constexpr std::string_view polarColumns = "ABCFGHJKLPQRSTUXYZ";
constexpr int32_t squareSize = 100000;  // metres
constexpr int32_t columnsInZone = 8, rowsBeforeRepeat = 20;

/// Where the letters of a polar quarter begin.
GridPoint polarOrigin(char quarter) {
    // The western quarters span 18 columns, from 200 km to 2000 km, and so end where the eastern
    // ones begin.
    const bool eastern = quarter == 'B' || quarter == 'Z', northern = quarter == 'Y' || quarter == 'Z';
    return {eastern ? 2000000.0 : 200000.0, northern ? 1300000.0 : 800000.0};
}

// Cuts each coordinate to the wanted digits: an easting of 448251.6 with 3 digits gives 48251 /
// 100 = 482. The padding keeps leading zeros, without which a reader could not halve the digits.
// `digits` indexes the table and must lie within 0 to 5.
BaseString* reference(BaseString* zone, char column, char row, const GridPoint& place, int32_t digits) {
    constexpr int32_t metresPerCell[] = {100000, 10000, 1000, 100, 10, 1};
    const auto cell = [&](double metres) { return static_cast<int32_t>(metres) % squareSize / metresPerCell[digits]; };
    return formatted("%S%c%c%0*d%0*d", zone, column, row, digits, cell(place.easting), digits, cell(place.northing));
}

/// The digits behind the letters: half of them for each coordinate, in metres from the corner of the square.
struct PlaceInSquare {
    double easting = 0, northing = 0;
    double inset = 0;  ///< keeps the position off the border of its cell

    // Pads each half with zeros to five digits, so "4807" becomes 48000 east and 7000 north. It
    // needs an even number of digits, ten at most, which parseMGRS checks beforehand.
    explicit PlaceInSquare(std::string_view digits) {
        const std::size_t half = digits.size() / 2;
        for (std::size_t i = 0; i < 5; ++i) {
            easting = easting * 10 + (i < half ? digits[i] - '0' : 0);
            northing = northing * 10 + (i < half ? digits[half + i] - '0' : 0);
        }
        if (half < 5) inset = 1;
    }
};

PositionReading parsePolar(char quarter, char column, char row, const PlaceInSquare& place) {
    const std::size_t columnIndex = polarColumns.find(column), rowIndex = letters.find(row);
    if (columnIndex == std::string_view::npos)
        return ReadingFault{1, formatted("second letter (%c) must be within %q", column, polarColumns)};
    if (rowIndex == std::string_view::npos) return ReadingFault{1, "third letter must be A-Z excluding I and O"_S};
    // "ZAH" without digits starts at 2000000 + 0 east and 1300000 + 7 · 100000 = 2000000 north;
    // the inset then adds a metre to each.
    const GridPoint origin = polarOrigin(quarter);
    return upsToGeo(quarter,
                    {origin.easting + static_cast<double>(columnIndex) * squareSize + place.inset + place.easting,
                     origin.northing + static_cast<double>(rowIndex) * squareSize + place.inset + place.northing});
}

/// Rows repeat every 2000 km: the band tells which of them is meant.
double northingInBand(double northing, std::size_t band) {
    // Picks the repetition that comes nearest to the middle of the band. For band index 15 the
    // middle lies about 4882 km from the equator; a northing of 1300 km is then off by 1.79
    // repeats, rounded to 2, which gives 5300 km. Southern bands count from 10000 km at the
    // equator downwards.
    constexpr double bandHeight = 8 * degreesToRadians * wgs84.b, repeat = double(rowsBeforeRepeat) * squareSize;
    const double fromEquator = (static_cast<double>(band) - 9.5) * bandHeight;
    const double middleOfBand = fromEquator < 0 ? 10000000 + fromEquator : fromEquator;
    return northing + repeat * std::round((middleOfBand - northing) / repeat);
}

PositionReading parseInZone(int64_t zone, char band, char column, char row, const PlaceInSquare& place) {
    const std::size_t bandIndex = latitudeBands.find(band), columnIndex = letters.find(column);
    const std::size_t rowIndex = letters.substr(0, rowsBeforeRepeat).find(row);
    if (bandIndex == std::string_view::npos) return ReadingFault{1, "first letter must be C-X excluding I and O"_S};
    if (columnIndex == std::string_view::npos) return ReadingFault{1, "second letter must be A-Z excluding I and O"_S};
    if (rowIndex == std::string_view::npos) return ReadingFault{1, "third letter must be A-Z excluding I and O"_S};
    // The column letters recur every three zones: A-H in zone 1, J-R in zone 2, S-Z in zone 3. A
    // reference without a zone arrives as 0 and fails here too, since −1 % 3 is −1 in C++.
    if (static_cast<int64_t>(columnIndex / columnsInZone) != (zone - 1) % 3)
        return ReadingFault{1, formatted("second letter %c inconsistent with zone %d", column, zone)};

    // In even zones the rows start at F on the equator: F has index 5, and (5 + 15) % 20 is 0.
    // This undoes the shift by 5 in formatMGRS.
    const std::size_t rowFromEquator = (rowIndex + (zone % 2 == 0 ? 15 : 0)) % rowsBeforeRepeat;
    const double easting = static_cast<double>(columnIndex % columnsInZone + 1) * squareSize;
    const double northing = static_cast<double>(rowFromEquator) * squareSize;
    return utmToGeo(zone, band,
                    {easting + 3 * place.inset + place.easting,
                     northingInBand(northing + 3 * place.inset + place.northing, bandIndex)});
}

}  // namespace

// Null for an invalid point. Where geoToUTM yields nothing, the point is written in the polar grid
// instead.
BaseString* formatMGRS(const BaseGeoPoint& point, int32_t digits) {
    if (!point.isValid()) return nullptr;
    if (const auto utm = geoToUTM(point, true)) {
        const int32_t squareEast = static_cast<int32_t>(utm->place.easting) / squareSize;
        const int32_t squareNorth = static_cast<int32_t>(utm->place.northing) / squareSize;
        const int32_t zonesBefore = utm->zone - 1;
        // For zone 32 at 448251 east and 5411932 north, the column is 31 % 3 · 8 + 4 − 1 = 11,
        // which is M, and the row (54 + 5) % 20 = 19, which is V.
        return reference(formatted("%d%c", utm->zone, utm->letter),
                         letters[zonesBefore % 3 * columnsInZone + squareEast - 1],
                         letters[(squareNorth + 5 * (zonesBefore % 2)) % rowsBeforeRepeat], utm->place, digits);
    }
    const GridPoint place = geoToUPS(point).place;
    // An easting of exactly 2000000 must count as eastern: from the western origin it would give
    // column 18, one past the end of the letters.
    const bool northern = point.latitude > 0, eastern = place.easting >= 2000000;
    const char quarter = northern ? (eastern ? 'Z' : 'Y') : (eastern ? 'B' : 'A');
    const GridPoint origin = polarOrigin(quarter);
    return reference(formatted("%c", quarter),
                     polarColumns[static_cast<std::size_t>(place.easting - origin.easting) / squareSize],
                     letters[static_cast<std::size_t>(place.northing - origin.northing) / squareSize], place, digits);
}

// Blanks go first, so that groups such as "32U MV 48 11" run together. Zone 0 stands for a text
// that doesn't start with a digit.
PositionReading parseMGRS(std::string_view text) {
    std::string reference(text);
    std::erase_if(reference, characters::isBlank);
    TextScanner scanner(reference);
    const bool hasZone = !reference.empty() && characters::isDigit(reference.front());
    const int64_t zone = hasZone ? *scanner.integer() : 0;
    const char first = scanner.character(), second = scanner.character(), third = scanner.character();
    const std::string_view digits = scanner.rest();
    if (!third || !std::ranges::all_of(digits, characters::isDigit))
        return ReadingFault{1, "valid form has 1-2 digits followed by 3 letters and an even number of digits"_S};
    // These two checks must come before PlaceInSquare, which halves the digits and reads no more
    // than five of each half.
    if (digits.size() % 2 != 0)
        return ReadingFault{1, formatted("the number of trailing digits (%d) is odd", digits.size())};
    if (digits.size() > 10)
        return ReadingFault{1, formatted("too many trailing digits, maximum 10, found %d", digits.size())};

    const bool polar = zone == 0 && (first == 'A' || first == 'B' || first == 'Y' || first == 'Z');
    PositionReading reading = polar ? parsePolar(first, second, third, PlaceInSquare(digits))
                                    : parseInZone(zone, first, second, third, PlaceInSquare(digits));
    // The whole reference is a single field, whichever field the grid conversion may have blamed.
    if (!reading.succeeded()) reading.fault.field = 1;
    return reading;
}
