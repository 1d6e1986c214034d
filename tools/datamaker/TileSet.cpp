/*
 * Collects compressed tiles from several threads and writes them as one table, sorted by id so
 * that the timing of the threads leaves no trace.
 */
#include "datamaker/TileSet.h"

#include "core/text/Format.h"

void TileSet::add(TileCubic* tile, BaseBuffer* content) {
    // Before the lock is taken, so that threads can compress side by side.
    BaseBuffer* blob = content ? compressBlob(content, BrotliCompression) : nullptr;
    std::lock_guard lock(mutex);
    blobs[tile->packedId()] = blob;
    deepestLod = std::max(deepestLod, tile->getLod());
}

void TileSet::writeTo(VectorDatabaseWriter& database, BaseDictionary* metadata) const {
    // No lock is taken here: every add must have finished.
    BaseDictionary* all = Dict("compression"_S, "brotli"_S, "min_lod"_S, 0, "max_lod"_S, deepestLod);
    all->addEntriesFromDictionary(orEmpty(metadata));
    database.addTileTable("tiles"_S, all);
    for (const auto& [id, blob] : blobs) database.addCompressedTile(id, blob);
}

BaseDictionary* identityOf(const char* identifier, const char* name) {
    return Dict("package_unique_id"_S, formatted("com.orbelk.vendramix.%s", identifier), "human_readable_name"_S,
                str(name));
}

std::vector<Retained<TileCubic>> tilesOfLevel(int lod) {
    // There are 6 * 4^lod of them, so 96 at level 2.
    std::vector<Retained<TileCubic>> tiles;
    for (int face = 0; face < 6; ++face)
        for (int y = 0; y < 1 << lod; ++y)
            for (int x = 0; x < 1 << lod; ++x) tiles.push_back(makeRetained<TileCubic>(lod, face, x, y));
    return tiles;
}
