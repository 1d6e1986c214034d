/*
 * Decodes elevation tiles, and reads from a table's metadata what that needs. The present and the
 * former grid sizes go to the decoder, which tells by the number of stored heights which grid a
 * tile has. Heights of the present size are taken as they are, and those of a former one are
 * resampled to the present grid.
 */
#include "vectordata/sources/elevationTiles.h"

#include <algorithm>

#include "core/logging/BaseException.h"
#include "vectordata/sources/damagedTiles.h"
#include "vectordata/sources/tileFormats.h"
#include "vectordataengine/codec/ProtobufEngine.h"

namespace {

/// The nearest sample for each cell.
DynamicArray<int16_t>* resampled(std::span<const int16_t> samples, Elevation::GridSize from, Elevation::GridSize to) {
    const auto nearest = [](uint32_t cell, uint32_t cellCount, uint32_t sampleCount) {
        // The middle of the cell, (cell + 1/2) / cellCount, scaled to the samples in whole
        // numbers. Four samples for two cells give 1 and 3; two samples for four cells give 0, 0,
        // 1, 1. The result stays below `sampleCount`.
        return (2 * cell + 1) * sampleCount / (2 * cellCount);
    };
    std::vector<int16_t> cells;
    cells.reserve(to.count());
    for (uint32_t row = 0; row < to.height; ++row)
        for (uint32_t column = 0; column < to.width; ++column)
            cells.push_back(
                samples[nearest(row, to.height, from.height) * from.width + nearest(column, to.width, from.width)]);
    return make<DynamicArray<int16_t>>(cells.data(), cells.size() * sizeof(int16_t));
}

}  // namespace

BaseDictionary* onlyTableOf(BaseDictionary* metadata) {
    return metadata && metadata->count() == 1 ? cast<BaseDictionary>(metadata->allValues()->lastObject()) : nullptr;
}

Elevation::GridSize gridSizeOf(BaseDictionary* tableMetadata) {
    BaseArray* size = tableMetadata->arrayForKey("raster_size"_S);
    return {static_cast<uint32_t>(size->intAtIndex(0)), static_cast<uint32_t>(size->intAtIndex(1))};
}

std::vector<Elevation::GridSize> formerGridSizesOf(BaseDictionary* tableMetadata) {
    std::vector<Elevation::GridSize> sizes;
    // The present format comes first in this list, so its size is included; the decoder has dealt
    // with that count before it searches here.
    for (auto* format : ItemsOf<BaseDictionary>(tileFormatsOf(tableMetadata)))
        if (const Elevation::GridSize size = gridSizeOf(format); size.isValid()) sizes.push_back(size);
    return sizes;
}

int32_t commonLevelOf(BaseDictionary* tableMetadata) {
    int32_t level = tableMetadata->intForKey("max_lod"_S);
    // Levels 12 now and 10 formerly give 10. A format that names no level changes nothing.
    for (auto* format : ItemsOf<BaseDictionary>(tileFormatsOf(tableMetadata)))
        level = std::min(level, format->intForKey("max_lod"_S, level));
    return level;
}

Elevation::Tile* decodeElevationTile(BaseBuffer* blob, Elevation::GridSize size,
                                     const std::vector<Elevation::GridSize>& formerSizes) {
    if (blob->length() == 0) return nullptr;
    ensureElevationMessagesRegistered();
    auto* tile = parseProtobufMessage<Elevation::Tile>(decompressOrThrow(blob, BrotliCompression));
    if (!tile->matrice) tile->matrice = make<DynamicArray<int16_t>>();
    const auto count = tile->matrice->count();
    if (!size.isValid() || count == 0 || count == size.count()) {
        tile->undoRowFilter(size);
        return tile;
    }
    // Only the counts are compared: of two former sizes with equally many cells, the first is
    // taken.
    const auto former = std::ranges::find(formerSizes, count, &Elevation::GridSize::count);
    if (former != formerSizes.end()) {
        // The filter goes by the rows of the stored grid, so it must be undone before resampling
        // changes their length.
        tile->undoRowFilter(*former);
        tile->matrice = resampled(valuesOf(tile->matrice), *former, size);
    } else {
        // The heights would become zeros, and mountains sea.
        if (tile->max_elevation > 0) throwException("The heights don't fit the raster size"_S);
        tile->undoRowFilter(size);
    }
    return tile;
}
