#include "vectordata/sources/elevationTiles.h"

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
    tile->undoRowFilter(size);
    return tile;
}
