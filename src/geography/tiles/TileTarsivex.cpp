/*
 * Places tiles in a grid of square cells whose rows merge more and more columns towards the poles.
 * The rule for this is columnWidth, on which the rest depends: a tile is named by its first
 * column, so each function that makes tiles brings the column to a multiple of the row's width,
 * and the constructor refuses others. The row must therefore be known before the column. Points,
 * keys, parents and children all end in that constructor.
 */
#include "geography/tiles/TileTarsivex.h"

#include <algorithm>
#include <cmath>

#include "core/text/Format.h"
#include "core/text/paths.h"
#include "geography/tiles/TileKey.h"

namespace {

double cellSize(int32_t lod) { return std::ldexp(360, -lod); }
uint32_t columnCount(int32_t lod) { return 1u << lod; }
/// Rows from pole to pole; the one row of level 0 reaches beyond.
uint32_t rowCount(int32_t lod) { return std::max(columnCount(lod) / 2, 1u); }

uint32_t roundedDown(uint32_t x, uint32_t width) { return x / width * width; }

// The levels are written "V" to "Z", then "A" to "P".
constexpr int firstLetterLevels = 5;
char levelLetter(int32_t lod) {
    return static_cast<char>(lod < firstLetterLevels ? 'V' + lod : 'A' + lod - firstLetterLevels);
}
// Q to U give 21 to 25, levels that the constructor refuses.
int32_t levelOfLetter(char letter) { return letter < 'V' ? letter - 'A' + firstLetterLevels : letter - 'V'; }

}  // namespace

// Level 5 has 16 bands of widths 4, 2, 2, 1 ... and the same backwards at the other pole. Deeper
// levels split each band in two and double the width of the outermost rows at each step; only the
// first split also doubles rows 2 and 29. Level 6 thus begins 8, 4, 4, 2, 2, 2, 1. From level 3
// on, the row at a pole has eight tiles.
uint32_t TileTarsivex::columnWidth(int32_t lod, uint32_t y) {
    if (lod < 5) return lod == 4 && (y == 0 || y == 7) ? 2 : 1;
    const int finerLevels = lod - 5;
    const uint32_t band = y >> finerLevels;
    uint32_t width = band == 0 || band == 15 ? 4 : band <= 2 || band == 13 || band == 14 ? 2 : 1;
    for (int i = 1; i <= finerLevels; i++) {
        const uint32_t finerBand = y >> (finerLevels - i);
        const bool isOuter = i == 1 ? finerBand == 0 || finerBand == 2 || finerBand == 29 || finerBand == 31
                                    : finerBand == 0 || finerBand == (16u << i) - 1;
        if (isOuter) width *= 2;
    }
    return width;
}

TileTarsivex::TileTarsivex(int64_t x, int64_t y, int64_t lod)
    : x(static_cast<uint32_t>(x)), y(static_cast<uint32_t>(y)), lod(static_cast<uint8_t>(lod)) {
    // The level comes first, as columnCount shifts by it. Ranges are checked on the wide
    // parameters, not on the members, which are narrowed already.
    throwUnless(lod >= 0 && lod <= deepestLod);
    throwUnless(x >= 0 && x < columnCount(this->lod));
    throwUnless(y >= 0 && y < columnCount(this->lod));
    // In row 0 of level 4, where tiles are two columns wide, x 2 passes and x 3 throws.
    throwUnless(this->x % columnWidth(this->lod, this->y) == 0);
}

TileTarsivex::TileTarsivex(const BaseGeoPoint& point, int32_t lod) : TileTarsivex(fieldsOfPoint(point, lod)) {}
TileTarsivex::TileTarsivex(BaseString* key) : TileTarsivex(fieldsOfKey(key)) {}

TileTarsivex::Fields TileTarsivex::fieldsOfKey(BaseString* key) {
    throwUnless(key != nullptr);
    TileKeyReader reader(paths::lastComponent(key->view()));
    Fields fields{};
    fields.lod = levelOfLetter(reader.letter());
    reader.underscore();
    fields.y = reader.integer(16);
    reader.underscore();
    fields.x = reader.integer(16);
    return fields;
}

TileTarsivex::Fields TileTarsivex::fieldsOfPoint(const BaseGeoPoint& point, int32_t lod) {
    throwUnless(point.isValid());
    throwUnless(lod >= 0 && lod <= deepestLod);
    // The north pole belongs to the last row; rounding can put a longitude just west of 180 behind the last column.
    const auto row = std::min(static_cast<uint32_t>((point.latitude + 90) / cellSize(lod)), rowCount(lod) - 1);
    const double eastOfFirst = degreesFrom(-180, point.longitude) + 180;
    const auto column = std::min(static_cast<uint32_t>(eastOfFirst / cellSize(lod)), columnCount(lod) - 1);
    // At level 5, 40 E and 89 N fall into column 19 of row 15; tiles there are four columns wide,
    // so the tile starts at column 16.
    return {roundedDown(column, columnWidth(lod, row)), row, lod};
}

TileTarsivex* TileTarsivex::parent() {
    if (lod == 0) return nullptr;
    // Halving alone may end inside a wider tile: x 2, y 1 of level 5 gives column 1, but the
    // parent in row 0 of level 4 starts at column 0.
    return make<TileTarsivex>(roundedDown(x / 2, columnWidth(lod - 1, y / 2)), y / 2, lod - 1);
}

BaseTypedArray<TileTarsivex>* TileTarsivex::children() {
    if (lod == deepestLod) return nullptr;
    auto* tiles = make<BaseTypedArray<TileTarsivex>>(4);
    const uint32_t endColumn = 2 * (x + columnWidth(lod, y));
    // Level 1 has a single row, so level 0 has two children. Below that there are four, or three
    // where one of the two finer rows has tiles of double width.
    const uint32_t endRow = lod == 0 ? 1 : 2 * y + 2;
    for (uint32_t row = 2 * y; row < endRow; row++)
        for (uint32_t column = 2 * x; column < endColumn; column += columnWidth(lod + 1, row))
            tiles->addObject(make<TileTarsivex>(column, row, lod + 1));
    return tiles;
}

BaseString* TileTarsivex::path(int32_t folderCount, BaseString* suffix) {
    BaseString* folder = tileFolder(folderCount, lod * 6359u + y * 2903u + x * 1453u);
    const int digits = tileKeyDigits(lod);
    return formatted("%S%c_%0*X_%0*X%S", folder, levelLetter(lod), digits, y, digits, x, suffix ? suffix : ""_S);
}

BaseGeoRect TileTarsivex::geoBounds() {
    // The cell of level 0 is 360 degrees high and would reach far beyond the north pole.
    if (lod == 0) return {0, -90, 360, 90};
    const double size = cellSize(lod), west = x * size - 180, south = y * size - 90;
    BaseGeoRect bounds{west, south, west + columnWidth(lod, y) * size, south + size};
    bounds.normalizeLongitudes();
    return bounds;
}

BaseTypedArray<TileTarsivex>* TileTarsivex::tilesInArea(BaseGeoRect area, int32_t lod) {
    if (!area.isValid()) return nullptr;
    throwUnless(lod >= 0 && lod <= deepestLod);
    // West must not lie below −180, or its column would be negative and could not be cast to an
    // unsigned number.
    area.west = area.isWholeWorld() ? 0 : degreesFrom(-180, area.west);
    area.normalizeLongitudes();

    const double size = cellSize(lod);
    const auto cell = [size](double degrees, double round(double)) {
        return static_cast<uint32_t>(round(degrees / size));
    };
    const uint32_t firstColumn = cell(area.west + 180, std::floor), endColumn = cell(area.east + 180, std::ceil);
    const uint32_t firstRow = cell(area.south + 90, std::floor), endRow = cell(area.north + 90, std::ceil);
    auto* tiles = make<BaseTypedArray<TileTarsivex>>();
    for (uint32_t row = firstRow; row < endRow; row++) {
        const uint32_t width = columnWidth(lod, row), first = roundedDown(firstColumn, width);
        // Rounding down can bring the end round to the first tile again. At level 5 in row 0,
        // columns 1 to 34 become 0 to 34; without the limit of 32, column 32 would wrap to 0 and
        // give that tile twice.
        const uint32_t end = std::min(endColumn, first + columnCount(lod));
        for (uint32_t column = first; column < end; column += width)
            tiles->addObject(makeRetained<TileTarsivex>(column % columnCount(lod), row, lod).get());
    }
    return tiles;
}

// Five bits of level, then as many bits of x as the level says, then y: level 5, x 17, y 11 gives
// 11813.
uint64_t TileTarsivex::packedId() { return lod | uint64_t{x} << 5 | uint64_t{y} << (lod + 5); }

bool TileTarsivex::isEqualTyped(BaseObject* other) {
    auto* tile = static_cast<TileTarsivex*>(other);
    // The width needs no comparing, as it follows from level and row.
    return lod == tile->lod && x == tile->x && y == tile->y;
}

uint32_t TileTarsivex::computeHash() { return hashOfFields(x, y, lod); }
