#include "vectordata/sources/elevationTiles.h"

#include "core/logging/BaseException.h"
#include "vectordata/sources/damagedTiles.h"
#include "vectordataengine/codec/ProtobufEngine.h"

BaseDictionary* onlyTableOf(BaseDictionary* metadata) {
    return metadata && metadata->count() == 1 ? cast<BaseDictionary>(metadata->allValues()->lastObject()) : nullptr;
}

Elevation::GridSize gridSizeOf(BaseDictionary* tableMetadata) {
    BaseArray* size = tableMetadata->arrayForKey("raster_size"_S);
    return {static_cast<uint32_t>(size->intAtIndex(0)), static_cast<uint32_t>(size->intAtIndex(1))};
}

Elevation::Tile* decodeElevationTile(BaseBuffer* blob, Elevation::GridSize size) {
    if (blob->length() == 0) return nullptr;
    ensureElevationMessagesRegistered();
    auto* tile = parseProtobufMessage<Elevation::Tile>(decompressOrThrow(blob, BrotliCompression));
    if (!tile->matrice) tile->matrice = make<DynamicArray<int16_t>>();
    // As after a new edition with another grid. The heights would become zeros, and mountains sea.
    const auto count = tile->matrice->count();
    if (size.isValid() && count > 0 && count != size.count() && tile->max_elevation > 0)
        throwException("The heights don't fit the raster size"_S);
    tile->undoRowFilter(size);
    return tile;
}
