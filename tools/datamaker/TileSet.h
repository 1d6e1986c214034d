#pragma once

#include <map>
#include <mutex>

#include "core/values/BaseBuffer.h"
#include "geography/tiles/TileCubic.h"
#include "writer/VectorDatabaseWriter.h"

/// Of the data, in seconds since 1970. Fixed, so that the same sources give the same bytes.
constexpr int64_t editionTime = 1771200000;

/// The tiles of one layer. Any thread adds them, in any order; they are written in the order of their ids.
class TileSet {
public:
    /// Null stands for an empty tile.
    void add(TileCubic* tile, BaseBuffer* content);
    /// As the table "tiles"; its compression and deepest level are added to the metadata.
    void writeTo(VectorDatabaseWriter& database, BaseDictionary* metadata = nullptr) const;

private:
    std::mutex mutex;
    std::map<uint64_t, Retained<BaseBuffer>> blobs;
    int deepestLod = 0;
};

/// The metadata by which a database names itself.
BaseDictionary* identityOf(const char* identifier, const char* name);

/// Of all six faces.
std::vector<Retained<TileCubic>> tilesOfLevel(int lod);
