#include "vectordata/loader/MeridiansAndParallelsLoader.h"

#include "geography/tiles/TileCubic.h"
#include "vectordata/loader/LinesInRect.h"

namespace {

constexpr double longestStep = 1;  // degrees
/// A parallel bends within the smallest tile too. With fewer steps it would jump where two tiles meet.
constexpr double fewestStepsOfParallel = 8;
/// Of a face, around each tile: the equator and some meridians run exactly along the edges of tiles.
constexpr double edgeTolerance = 0x1p-30;

/// Meridians from the tile's west up to its east, and parallels from its south up to its north, without these two:
/// there the neighbour has them.
BaseArray* gridLines(TileCubic* tile, double spacing, double highestLatitude) {
    const BaseGeoRect bounds = tile->geoBounds();
    const double south = std::max(bounds.south, -highestLatitude), north = std::min(bounds.north, highestLatitude);
    if (!(spacing > 0 && south < north)) return nullptr;

    const auto [u0, v0, u1, v1] = tile->faceRect();
    LinesInRect lines({u0 - edgeTolerance, v0 - edgeTolerance, u1 + edgeTolerance, v1 + edgeTolerance});
    const auto addLine = [&](const BaseGeoPoint& from, const BaseGeoPoint& to, double steps) {
        lines.beginLine();
        for (double step = 0; step <= steps; ++step) {
            const BaseGeoPoint position{std::lerp(from.longitude, to.longitude, step / steps),
                                        std::lerp(from.latitude, to.latitude, step / steps)};
            lines.addPoint(position.toCartesian().toCubic(tile->face));
        }
    };

    const double meridianSteps = std::ceil((north - south) / longestStep);
    for (double n = std::ceil(bounds.west / spacing); n * spacing < bounds.east; ++n)
        addLine({n * spacing, south}, {n * spacing, north}, meridianSteps);
    const double parallelSteps = std::max(fewestStepsOfParallel, std::ceil((bounds.east - bounds.west) / longestStep));
    constexpr double rounding = 1e-9;
    for (double n = std::ceil((south - rounding) / spacing);
         n * spacing <= north && n * spacing < bounds.north - rounding; ++n)
        addLine({bounds.west, n * spacing}, {bounds.east, n * spacing}, parallelSteps);
    return lines.pieces();
}

}  // namespace

BaseDictionary* MeridiansAndParallelsLoader::loadTile(TileAbstract* anyTile) {
    auto* tile = checkedCast<TileCubic>(anyTile);
    BaseString* const name = "MeridiansAndParallels"_S;
    const std::vector<Style*> styles = stylesAtLevel(name, tile->lod);
    if (styles.empty()) return Dict();

    Style* gridStyle = styles.back();  // one grid is drawn, also where the levels of two overlap
    BaseDictionary* values = gridStyle->dictionary();
    BaseArray* lines = gridLines(tile, values->doubleForKey("gridspacing"_S, 1), values->doubleForKey("maxlat"_S, 90));
    return Dict(name, convertGeometryFeatures(lines, gridStyle, tile));
}
