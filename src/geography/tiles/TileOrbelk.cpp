/*
 * Finds the square of a longitude and latitude grid that holds a position, and the squares around,
 * above and below it. Each constructor ends in snappedCorner, which moves the position to the
 * south-west corner of its square; two positions in one square thus give equal tiles with equal
 * hashes. Parents and children are made by snapping a corner again at another level. Levels above
 * 128 count from another origin, so the functions that snap or list squares treat them apart.
 */
#include "geography/tiles/TileOrbelk.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "core/text/Format.h"
#include "core/text/paths.h"
#include "core/values/Bits.h"
#include "geography/tiles/TileKey.h"

namespace {

/// Where the squares above level 128 are counted from.
constexpr double largeTilesWest = -176, largeTilesSouth = -96;

/// The lowest latitude of a corner: squares of 4 degrees and more don't meet the pole.
double southernLimit(int32_t level) { return level < 64 ? -90 : level == 64 ? -92 : -96; }

// Around the change from halving to doubling the levels run −1, 0, 1, 2, 4; finerLevel goes the
// same way back.
int32_t coarserLevel(int32_t level) { return level < 1 ? level + 1 : level * 2; }
int32_t finerLevel(int32_t level) { return level < 2 ? level - 1 : level / 2; }

/// West edges of the columns that cover an area, none of them twice.
std::vector<double> smallColumns(const BaseGeoRect& area, double edge) {
    std::vector<double> columns;
    const double first = std::floor(area.west / edge) * edge;
    // The first condition ends the list after one turn, however wide the area is. Longitudes may
    // run past 180, as the tile constructor wraps them: from 170 to 190 with an edge of 8 the
    // columns are 168, 176 and 184, the last of which becomes −176.
    for (double i = 0; i * edge < 360 && first + i * edge < area.east; i++) columns.push_back(first + i * edge);
    return columns;
}

/// The same for squares that don't divide the circle: behind the last one, at 184 E, they begin anew.
std::vector<double> largeColumns(const BaseGeoRect& area, double edge) {
    std::vector<double> columns;
    const int count = static_cast<int>(std::ceil(360 / edge));
    const double inFirstTurn = degreesFrom(0, area.west - largeTilesWest);
    const int first = static_cast<int>(inFirstTurn / edge);
    double ahead = first * edge - inFirstTurn;  // of the area's west edge
    for (int i = 0; i < count && ahead < area.east - area.west; i++) {
        const double west = (first + i) % count * edge;
        columns.push_back(west + largeTilesWest);
        // The last column counts only as far as the circle goes. With an edge of 16, an area from
        // 170 to 190 starts at column 21, 10 degrees before its west edge; the columns are 160,
        // 176 and, only 8 degrees on, −176.
        ahead += std::min(edge, 360 - west);
    }
    return columns;
}

}  // namespace

double TileOrbelk::edgeForLevel(int32_t level) {
    constexpr double smallest = 0.0625;
    // The lower bound keeps the subtraction from overflowing. At such depths the edge becomes 0,
    // and snappedCorner then refuses the result as not finite.
    return level >= 1 ? level * smallest : std::ldexp(smallest, std::max(level, -2000) - 1);
}

BaseGeoPoint TileOrbelk::snappedCorner(const BaseGeoPoint& point, int32_t level) {
    throwUnless(level <= wholeWorld);
    throwUnless(level <= 1 || isPowerOfTwo(static_cast<uint32_t>(level)));
    // The limit lies beyond the pole for large squares because parent and children pass corners,
    // not just real positions, through here.
    throwUnless(point.latitude >= southernLimit(level));
    // Up to level 32 a square would begin right at the north pole and lie wholly beyond it.
    throwUnless(point.latitude < 90);

    const double edge = edgeForLevel(level);
    const auto snapped = [edge](double degrees) { return std::floor(degrees / edge) * edge; };
    BaseGeoPoint corner;
    if (level > 128) {
        corner.longitude = snapped(degreesFrom(0, point.longitude - largeTilesWest)) + largeTilesWest;
        corner.latitude = snapped(point.latitude - largeTilesSouth) + largeTilesSouth;
    } else {
        // Wrapping comes after snapping: at level 128 longitude −180 snaps to −184, which is the
        // column at 176.
        corner.longitude = degreesFrom(-180, snapped(point.longitude));
        corner.latitude = snapped(point.latitude);
    }
    throwUnless(std::isfinite(corner.longitude + corner.latitude));
    return {corner.longitude + 0.0, corner.latitude + 0.0};  // a negative zero would hash apart from its equal
}

TileOrbelk::TileOrbelk(const BaseGeoPoint& point, int32_t level) : corner(snappedCorner(point, level)), level(level) {}
TileOrbelk::TileOrbelk(BaseString* key) : TileOrbelk(fieldsOfKey(key)) {}

TileOrbelk::Fields TileOrbelk::fieldsOfKey(BaseString* key) {
    throwUnless(key != nullptr);
    TileKeyReader reader(paths::lastComponent(key->view()));
    const int64_t level = reader.integer();
    // Checked before narrowing, which could turn a huge number into a valid level.
    throwUnless(std::in_range<int32_t>(level));
    reader.underscore();
    const double west = reader.real();
    reader.underscore();
    const double south = reader.real();
    // Keys have four decimals, so that a corner may have been rounded out of its tile.
    constexpr double lostByRounding = 0.0001;
    // At level 0 the corner 0.03125 is written as 0.0312, which alone would snap to 0; 0.0313
    // snaps back to 0.03125.
    return {{west + lostByRounding, south + lostByRounding}, static_cast<int32_t>(level)};
}

BaseGeoPoint TileOrbelk::geoPointForLocalPoint(const BasePointT<double>& point) const {
    return {corner.longitude + sizeInDegrees() * point.x, corner.latitude + sizeInDegrees() * point.y};
}

TileOrbelk* TileOrbelk::parent() {
    return level == wholeWorld ? nullptr : make<TileOrbelk>(corner, coarserLevel(level));
}

BaseTypedArray<TileOrbelk>* TileOrbelk::children() {
    const int32_t finer = finerLevel(level);
    const double edge = edgeForLevel(finer);
    auto* tiles = make<BaseTypedArray<TileOrbelk>>(4);
    for (const double south : {corner.latitude, corner.latitude + edge}) {
        // Leaves out rows wholly beyond a pole: the level 128 tile at −96 has no children there,
        // only at −92.
        if (south < southernLimit(finer) || south >= 90) continue;
        // From level 128 on, a column starting past 180 is left out, since its ground belongs to
        // the column at −176. Smaller squares may start at 180 and are wrapped.
        for (const double west : {corner.longitude, corner.longitude + edge})
            if (finer < 128 || west < 180) tiles->addObject(make<TileOrbelk>(BaseGeoPoint{west, south}, finer));
    }
    return tiles;
}

BaseString* TileOrbelk::path(int32_t folderCount, BaseString* suffix) {
    InlineTextBuffer text;
    if (folderCount < 0) text.appendByte('/');
    // The count itself isn't used beyond its sign and being 0 or not. The casts cut towards zero,
    // so −0.5 and 0.5 share folder 0.
    if (folderCount != 0)
        appendFormat(text, "%d/%d/", static_cast<int>(corner.longitude), static_cast<int>(corner.latitude));
    appendFormat(text, "%d", level);
    for (const double degrees : {corner.longitude, corner.latitude}) {
        double whole;
        const double fraction = std::modf(std::abs(degrees), &whole);
        const int decimals = static_cast<int>(std::nearbyint(fraction * 10000));  // halves to even
        // The sign is written apart because a whole part of 0 would lose it. Decimals that round
        // up to 10000 carry over: 5.99998 becomes 6.0000.
        appendFormat(text, "_%s%d.%04d", degrees < 0 ? "-" : "", static_cast<int>(whole) + decimals / 10000,
                     decimals % 10000);
    }
    text.appendString(suffix);
    return text.toString();
}

BaseGeoRect TileOrbelk::geoBounds() {
    if (level == wholeWorld) return {0, -90, 360, 90};
    const double edge = sizeInDegrees();
    return {corner.longitude, std::max(corner.latitude, -90.0), corner.longitude + edge,
            std::min(corner.latitude + edge, 90.0)};
}

BaseTypedArray<TileOrbelk>* TileOrbelk::tilesInArea(BaseGeoRect area, int32_t level) {
    area.south = std::max(area.south, -90.0);
    area.north = std::min(area.north, 90.0);
    if (!area.isValid()) return nullptr;

    const double edge = edgeForLevel(level);
    const bool countsFromZero = level <= 128;
    const double origin = countsFromZero ? 0 : largeTilesSouth;
    const double bottom = std::max(std::floor((area.south - origin) / edge) * edge + origin, southernLimit(level));
    const std::vector<double> columns = countsFromZero ? smallColumns(area, edge) : largeColumns(area, edge);
    auto* tiles = make<BaseTypedArray<TileOrbelk>>();
    for (double south = bottom; south < area.north; south += edge)
        for (const double west : columns)
            tiles->addObject(makeRetained<TileOrbelk>(BaseGeoPoint{west, south}, level).get());
    return tiles;
}

BaseArray* TileOrbelk::lodList(int32_t from, int32_t to) {
    auto* levels = make<BaseArray>();
    const bool isAscending = from < to;
    // Stops at the whole world, the last level there is. Equal ends give that one level.
    const int32_t last = isAscending ? std::min(to, wholeWorld) : to;
    for (int32_t level = from; isAscending ? level <= last : level >= last;
         level = isAscending ? coarserLevel(level) : finerLevel(level))
        levels->addObject(boxed(level));
    return levels;
}

uint64_t TileOrbelk::packedId() {
    if (level < -16) return ~uint64_t{0};
    // The codes run from 0 for the whole world to 30 for level −16, and a level has at most 2^code
    // columns, so the row can start right above them. Level 16 at 16 E, 36 N has code 9, column
    // 192 and row 126, which makes 2070537.
    const int code = level >= 1 ? 13 - std::countr_zero(static_cast<uint32_t>(level)) : 14 - level;
    const auto column = static_cast<uint64_t>(degreesFrom(0, corner.longitude - largeTilesWest) / sizeInDegrees());
    const auto row = static_cast<uint64_t>((corner.latitude - southernLimit(level)) / sizeInDegrees());
    return static_cast<uint64_t>(code) | column << 5 | row << (code + 5);
}

bool TileOrbelk::isEqualTyped(BaseObject* other) {
    auto* tile = static_cast<TileOrbelk*>(other);
    return level == tile->level && corner.isEqual(tile->corner);
}

uint32_t TileOrbelk::computeHash() { return hashOfFields(corner.longitude, corner.latitude, level); }
