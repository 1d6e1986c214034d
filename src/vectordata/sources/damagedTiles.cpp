/*
 * Turns a blob that won't decompress into an exception, and passes damage that a reader has caught
 * on to the log and then to the tile's source.
 */
#include "vectordata/sources/damagedTiles.h"

#include "core/logging/log.h"
#include "geography/tiles/TileAbstract.h"
#include "vectordata/sources/VDDatabaseSourceAbstract.h"

BaseBuffer* decompressOrThrow(BaseBuffer* blob, CompressionCode compression) {
    BaseBuffer* content = decompressBlob(blob, compression);
    if (!content) throwException("Blob can't be decompressed"_S);
    return content;
}

void reportDamagedTile(VDDatabaseSourceAbstract* source, TileAbstract* tile, const BaseException& damage) {
    // The exception's own "error" entry is preferred; its general description stands in without
    // one.
    logError("Damaged data in tile %S of %S: %S", tile->key(), source->getPath(),
             damage.info->stringForKey("error"_S, damage.getDescription()));
    source->tileIsDamaged(tile);
}
