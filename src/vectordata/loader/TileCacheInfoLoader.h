#pragma once

#include "vectordata/loader/VectorLoaderAbstract.h"

/// A diagnostic overlay: outlines each tile and writes into it what the caches of the tile server know about it.
/// While it is active it has itself loaded again and again, so that the numbers stay current.
class TileCacheInfoLoader final : public Object<"TileCacheInfoLoader", VectorLoaderAbstract> {
public:
    TileCacheInfoLoader() : Object(kTileCacheInfo) {}

    bool activate() override;
    void deactivate() override;
    BaseDictionary* loadTile(TileAbstract* tile) override;
};
