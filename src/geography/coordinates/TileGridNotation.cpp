/*
 * Writes a position as a tile name and a pixel within that tile, and reads such a pair back, for
 * three tile grids. The two public functions choose the grid by format; any format that is neither
 * Orbelk nor Tarsivex is handled as cubic. Both directions work through fractions of the tile's
 * edge, which the pixel count per edge turns into pixels or back. Writing rounds pixels down, so
 * reading the result gives a corner of the pixel, not the point that was written.
 */
#include "geography/coordinates/TileGridNotation.h"

#include "core/text/Format.h"
#include "core/text/TextScanner.h"
#include "geography/tiles/TileCubic.h"
#include "geography/tiles/TileOrbelk.h"
#include "geography/tiles/TileTarsivex.h"

namespace {

constexpr double pixels = 512, cubicPixels = 1024;  // along the edge of a tile

BaseString* tileAndPixel(BaseString* tile, double x, double y, BaseString* separator) {
    return formatted("%S%S%.0f%S%.0f", tile, separator, std::floor(x), separator, std::floor(y));
}

BaseString* formatOrbelk(const BaseGeoPoint& point, int32_t level, BaseString* separator) {
    const double edge = TileOrbelk::edgeForLevel(level);
    // Rounding down, not towards zero, keeps the corner south-west of the point for negative
    // degrees too. With an edge of 0.5, longitude -0.2 gives west -0.5, and the offset 0.3 becomes
    // pixel 307.
    const double west = edge * std::floor(point.longitude / edge), south = edge * std::floor(point.latitude / edge);
    return tileAndPixel(formatted("%d_%.4f_%.4f", level, west, south), (point.longitude - west) / edge * pixels,
                        (point.latitude - south) / edge * pixels, separator);
}

BaseString* formatTarsivex(const BaseGeoPoint& point, int32_t lod, BaseString* separator) {
    // Checked before the tile is made, so a level out of range gives null and never reaches the
    // constructor.
    if (lod < 0 || lod > TileTarsivex::deepestLod) return nullptr;
    auto* const tile = make<TileTarsivex>(point, lod);
    const BaseGeoRect bounds = tile->geoBounds();
    // The longitude is first counted from the tile's west edge, so that x is not off by a whole
    // turn. Latitude has no such wrap.
    const double x = (degreesFrom(bounds.west, point.longitude) - bounds.west) / (bounds.east - bounds.west);
    const double y = (point.latitude - bounds.south) / (bounds.north - bounds.south);
    return tileAndPixel(tile->key(), x * pixels, y * pixels, separator);
}

BaseString* formatCubic(const BaseGeoPoint& point, int32_t lod, BaseString* separator) {
    if (lod < 0 || lod > TileCubic::deepestLod) return nullptr;
    const CubicGeoPointT<double> onFace = point.toCartesian().toCubic(anyFace);
    auto* const tile = make<TileCubic>(onFace, lod);
    // Measured with the same face point that made the tile, so both refer to one cube face.
    const BasePointT<double> inTile = tile->localPointForCubicPoint(onFace);
    return tileAndPixel(tile->key(), inTile.x * cubicPixels, inTile.y * cubicPixels, separator);
}

PositionReading parseOrbelk(std::string_view tile, double x, double y) {
    TextScanner scanner(tile);
    const auto level = scanner.integer();
    // Each part is read only if the one before it was, so testing south below covers all three and
    // makes it valid to dereference level there.
    const auto west = level && scanner.skip("_") ? scanner.number() : std::nullopt;
    const auto south = west && scanner.skip("_") ? scanner.number() : std::nullopt;
    if (!south || !std::in_range<int32_t>(*level))
        return ReadingFault{1, "Orbelk tile file look like `-2_140.9801_-74.6942`"_S};
    // The level was checked to fit 32 bits, so this cast keeps its value.
    const double degreesPerPixel = TileOrbelk::edgeForLevel(static_cast<int32_t>(*level)) / pixels;
    return BaseGeoPoint{*west + x * degreesPerPixel, *south + y * degreesPerPixel};
}

PositionReading parseTarsivex(std::string_view tile, double x, double y) {
    const BaseGeoRect bounds = make<TileTarsivex>(str(tile))->geoBounds();
    return BaseGeoPoint{bounds.west + (bounds.east - bounds.west) * x / pixels,
                        bounds.south + (bounds.north - bounds.south) * y / pixels};
}

PositionReading parseCubic(std::string_view tile, double x, double y) {
    // Undoes formatCubic: the pixel becomes a fraction of the edge, then a point in space, then
    // degrees.
    return make<TileCubic>(str(tile))->cartesianPointForLocalPoint({x / cubicPixels, y / cubicPixels}).toGeoPoint();
}

}  // namespace

BaseString* formatTileGrid(CoordinatesFormat format, const BaseGeoPoint& point, const TileLevels& levels,
                           BaseString* separator) {
    if (format == CoordinatesFormat::OrbelkGrid) return formatOrbelk(point, levels.orbelk, separator);
    if (format == CoordinatesFormat::TarsivexGrid) return formatTarsivex(point, levels.tarsivex, separator);
    return formatCubic(point, levels.cubic, separator);
}

PositionReading parseTileGrid(CoordinatesFormat format, std::string_view tile, double x, double y) {
    if (format == CoordinatesFormat::OrbelkGrid) return parseOrbelk(tile, x, y);
    if (format == CoordinatesFormat::TarsivexGrid) return parseTarsivex(tile, x, y);
    return parseCubic(tile, x, y);
}
