/*
 * Turns positions into the written numbers of national grids and back. Formatting picks the grid
 * by format, projects the point and prints metres, either in full or as the letters of a square
 * and the rest. Parsing goes through one function per grid, which checks the ranges of the numbers
 * before it converts them. With a zone, the square is first added back, and the full coordinates
 * then pass through the reader without zones, which checks them again. GridPoint holds easting and
 * northing by name, so the Swedish numbers, written the other way round, are swapped on the way in
 * and out.
 */
#include "geography/coordinates/NationalGridNotation.h"

#include "core/text/Format.h"
#include "geography/coordinates/NationalGrids.h"

namespace {

constexpr int32_t squareSize = 100000;  // metres

constexpr std::string_view irishSquares = "VWXYZQRSTULMNOPFGHJKABCDE";  // rows of 5 from the south-west
constexpr int32_t irishColumns = 5;

/// The letters of the 7 × 13 squares of Great Britain, two each, row by row from the south-west. The first names a
/// block of 500 km, the second a square in it; both run through the alphabet without I from the north-west of 5 × 5.
constexpr int32_t britishColumns = 7, britishRows = 13;
// Builds the table at compile time. Rows count from the south but the alphabet runs from the
// north, hence 4 − row. The first square gives letterAt(2, 1), index 17 or S, and letterAt(0, 0),
// index 20 or V: "SV".
constexpr auto britishSquareLetters = [] {
    const auto letterAt = [](int32_t column, int32_t row) {
        return "ABCDEFGHJKLMNOPQRSTUVWXYZ"[(4 - row) * 5 + column];
    };
    std::array<char, 2 * britishColumns * britishRows> letters{};
    for (int32_t row = 0, i = 0; row < britishRows; ++row)
        for (int32_t column = 0; column < britishColumns; ++column) {
            // The grid starts two blocks east and one block north of the south-west corner of the
            // 5 × 5 blocks. Column 5 in row 1 thus moves on to the next block and becomes "TQ".
            letters[i++] = letterAt(2 + column / 5, 1 + row / 5);
            letters[i++] = letterAt(column % 5, row % 5);
        }
    return letters;
}();
// Two characters for each square, so square n starts at 2n. The view carries its length because
// the array has no terminating null.
constexpr std::string_view britishSquares(britishSquareLetters.data(), britishSquareLetters.size());

/// A place rounded to metres, as its square and the rest.
struct PlaceInSquare {
    int32_t column, row;
    int32_t easting, northing;

    // Rounds before it splits, so that 199999.7 becomes square 2 with rest 0, not square 1 with a
    // rest of six digits. Adding 0.5 and cutting rounds properly only for coordinates that aren't
    // negative.
    explicit PlaceInSquare(const GridPoint& place) {
        const auto east = static_cast<int32_t>(place.easting + 0.5), north = static_cast<int32_t>(place.northing + 0.5);
        column = east / squareSize;
        row = north / squareSize;
        easting = east % squareSize;
        northing = north % squareSize;
    }
};

// The inverse of the split, with squares counted row by row from the south-west. Index 12 in 7
// columns is column 5, row 1, which adds 500 km east and 100 km north.
GridPoint fromSquare(std::size_t index, int32_t columns, const GridPoint& place) {
    const auto square = static_cast<int32_t>(index);
    return {place.easting + square % columns * squareSize, place.northing + square / columns * squareSize};
}

// 315904 east and 234671 north lie in column 3, row 2: index 13, the letter O, followed by 15904
// and 34671. The place must fall in the 5 × 5 squares, as the index isn't checked.
BaseString* formatIrishZone(const GridPoint& place, BaseString* separator) {
    const PlaceInSquare in(place);
    return formatted("%c%S%05d%S%05d", irishSquares[static_cast<std::size_t>(in.row * irishColumns + in.column)],
                     separator, in.easting, separator, in.northing);
}

// As for Ireland, but with two letters cut from the table. The place must fall in the 7 × 13
// squares.
BaseString* formatBritishZone(const GridPoint& place, BaseString* separator) {
    const PlaceInSquare in(place);
    const auto square = static_cast<std::size_t>(in.row * britishColumns + in.column);
    return formatted("%s%S%05d%S%05d", britishSquares.substr(2 * square, 2), separator, in.easting, separator,
                     in.northing);
}

GridPoint swapped(const GridPoint& place) { return {place.northing, place.easting}; }

// The two numbers tell checkFieldRanges in which field the easting and the northing were written,
// so that a fault points at the right one.
PositionReading readGrid(const GridPoint& place, CoordinatesFormat format, const NationalGrid& grid) {
    if (const auto fault = checkFieldRanges(place, format, 1, 2)) return fault;
    return nationalGridToGeo(place, grid);
}

/// The Swedish grids write the northing first.
PositionReading readSwedishGrid(const GridPoint& place, CoordinatesFormat format, const NationalGrid& grid) {
    // Here `place` already has easting and northing in their proper members; only the field
    // numbers follow the written order.
    if (const auto fault = checkFieldRanges(place, format, 2, 1)) return fault;
    return nationalGridToGeo(place, grid);
}

}  // namespace

BaseString* formatNationalGrid(CoordinatesFormat format, const BaseGeoPoint& point, BaseString* separator) {
    // Rounds to whole metres and pads with zeros to the widths. For the Swedish grids the place
    // comes in swapped, so `easting` holds the northing and the first width belongs to it.
    const auto numbers = [separator](const GridPoint& place, int32_t firstWidth, int32_t secondWidth) {
        return formatted("%0*.0f%S%0*.0f", firstWidth, place.easting, separator, secondWidth, place.northing);
    };
    switch (format) {
        case CoordinatesFormat::IrishGrid:
            return numbers(geoToNationalGrid(point, irishGrid), 6, 6);
        case CoordinatesFormat::IrishGridZone:
            return formatIrishZone(geoToNationalGrid(point, irishGrid), separator);
        case CoordinatesFormat::NZGD1949:
            return numbers(geoToNZMG(point), 7, 7);
        case CoordinatesFormat::NZGD2000:
            return numbers(geoToNationalGrid(point, newZealand2000), 7, 7);
        case CoordinatesFormat::CH1903:
            return numbers(geoToSwissGrid(point), 6, 6);
        case CoordinatesFormat::UKGrid:
            return numbers(geoToNationalGrid(point, britishGrid), 6, 7);
        case CoordinatesFormat::UKGridZone:
            return formatBritishZone(geoToNationalGrid(point, britishGrid), separator);
        case CoordinatesFormat::RT90:
            return numbers(swapped(geoToNationalGrid(point, swedishRT90)), 7, 7);
        case CoordinatesFormat::Sweref99TM:
            return numbers(swapped(geoToNationalGrid(point, sweref99TM)), 7, 6);
        // Listed one by one instead of under a default, so that the compiler can warn when a new
        // format is left out here. They end in null.
        case CoordinatesFormat::DegMinSec:
        case CoordinatesFormat::DegDec:
        case CoordinatesFormat::DegMinDec:
        case CoordinatesFormat::DegMin:
        case CoordinatesFormat::UTM:
        case CoordinatesFormat::UTMWithBands:
        case CoordinatesFormat::UPS:
        case CoordinatesFormat::MGRS100m:
        case CoordinatesFormat::MGRS10m:
        case CoordinatesFormat::MGRS1m:
        case CoordinatesFormat::OrbelkGrid:
        case CoordinatesFormat::TarsivexGrid:
        case CoordinatesFormat::CubicGrid:
        case CoordinatesFormat::NoFormat:
            break;
    }
    return nullptr;
}

PositionReading parseNationalGrid(CoordinatesFormat format, std::string_view zone, const GridPoint& numbers) {
    switch (format) {
        case CoordinatesFormat::IrishGrid:
            return irishGridToGeo(numbers);
        case CoordinatesFormat::IrishGridZone:
            // front() of an empty text is undefined. The blank in its place is no square's letter,
            // so it ends in the fault for the zone.
            return irishGridZoneToGeo(zone.empty() ? ' ' : zone.front(), numbers);
        case CoordinatesFormat::NZGD1949:
            return nzmgToGeo(numbers);
        case CoordinatesFormat::NZGD2000:
            return nztmToGeo(numbers);
        case CoordinatesFormat::CH1903:
            return swissGridToGeo(numbers);
        case CoordinatesFormat::UKGrid:
            return britishGridToGeo(numbers);
        case CoordinatesFormat::UKGridZone:
            return britishGridZoneToGeo(zone, numbers);
        case CoordinatesFormat::RT90:
            // The numbers arrive in written order, the northing in `easting`; swapping puts them
            // right before the grid's own function sees them.
            return rt90ToGeo(swapped(numbers));
        case CoordinatesFormat::Sweref99TM:
            return sweref99ToGeo(swapped(numbers));
        case CoordinatesFormat::DegMinSec:
        case CoordinatesFormat::DegDec:
        case CoordinatesFormat::DegMinDec:
        case CoordinatesFormat::DegMin:
        case CoordinatesFormat::UTM:
        case CoordinatesFormat::UTMWithBands:
        case CoordinatesFormat::UPS:
        case CoordinatesFormat::MGRS100m:
        case CoordinatesFormat::MGRS10m:
        case CoordinatesFormat::MGRS1m:
        case CoordinatesFormat::OrbelkGrid:
        case CoordinatesFormat::TarsivexGrid:
        case CoordinatesFormat::CubicGrid:
        case CoordinatesFormat::NoFormat:
            break;
    }
    return ReadingFault{1, "this is no national grid"_S};
}

PositionReading irishGridToGeo(const GridPoint& place) {
    return readGrid(place, CoordinatesFormat::IrishGrid, irishGrid);
}

// The letter is field 1, so the numbers are fields 2 and 3. They are checked as a place in the
// square first, since adding the square's corner would hide numbers that are too large for it.
PositionReading irishGridZoneToGeo(char zone, const GridPoint& place) {
    if (const auto fault = checkFieldRanges(place, CoordinatesFormat::IrishGridZone, 2, 3)) return fault;
    const std::size_t square = irishSquares.find(zone);
    if (square == std::string_view::npos) return ReadingFault{1, formatted("letter zone (%c) must be A-Z", zone)};
    return irishGridToGeo(fromSquare(square, irishColumns, place));
}

PositionReading britishGridToGeo(const GridPoint& place) {
    return readGrid(place, CoordinatesFormat::UKGrid, britishGrid);
}

PositionReading britishGridZoneToGeo(std::string_view zone, const GridPoint& place) {
    if (const auto fault = checkFieldRanges(place, CoordinatesFormat::UKGridZone, 2, 3)) return fault;
    // A hit at an odd position straddles two squares: "VS" is found at 1 in "SVSW", though it
    // names no square there, so the search goes on. An empty zone is caught beforehand because
    // find would report it at 0, as if it were the first square.
    std::size_t position = zone.empty() ? std::string_view::npos : britishSquares.find(zone);
    while (position != std::string_view::npos && position % 2 != 0) position = britishSquares.find(zone, position + 1);
    if (position == std::string_view::npos) return ReadingFault{1, formatted("invalid zone code '%s'", zone)};
    return britishGridToGeo(fromSquare(position / 2, britishColumns, place));
}

// This grid and the Swiss one have conversions of their own instead of a NationalGrid, so they
// check the ranges themselves and don't use readGrid.
PositionReading nzmgToGeo(const GridPoint& place) {
    if (const auto fault = checkFieldRanges(place, CoordinatesFormat::NZGD1949, 1, 2)) return fault;
    return newZealand1949ToGeo(place);
}

PositionReading nztmToGeo(const GridPoint& place) {
    return readGrid(place, CoordinatesFormat::NZGD2000, newZealand2000);
}

PositionReading swissGridToGeo(const GridPoint& place) {
    if (const auto fault = checkFieldRanges(place, CoordinatesFormat::CH1903, 1, 2)) return fault;
    return swissToGeo(place);
}

PositionReading rt90ToGeo(const GridPoint& place) {
    return readSwedishGrid(place, CoordinatesFormat::RT90, swedishRT90);
}

PositionReading sweref99ToGeo(const GridPoint& place) {
    return readSwedishGrid(place, CoordinatesFormat::Sweref99TM, sweref99TM);
}
