#pragma once

#include "vectordata/loader/tables/VectorDatabaseLoader.h"
#include "vectorengine/data/VEVector.h"

class VectorEngineSurfaceData;

/// Loads elevation tiles as terrain: for each tile a "texture" of its heights, and for each way of showing them a
/// "surface" that samples it. Any thread may change the display mode.
class TerrainSurfaceLoader final : public VectorDatabaseLoader {
public:
    /// Bits of the display mode.
    enum DisplayMode : int32_t { kShadedRelief = 1, kTerrainAwareness = 2 };

    TerrainSurfaceLoader(VDDatabaseSourceAbstract* source, int32_t displayMode);
    ~TerrainSurfaceLoader() override;

    void setDisplayMode(int32_t mode);

    bool openSource() override { return openSourceAndFollowMetadata(NotifySync); }
    /// Null while there is no metadata, and where neither the tile nor an ancestor has heights.
    BaseDictionary* loadTile(TileAbstract* tile) override;

private:
    class Layer;

    void takeMetadata(BaseDictionary* metadata) override;
    BaseDictionary* buildTile(const Layer& layer, TileCubic* tile, TileCubic* dataTile, BaseBuffer* blob,
                              BaseString* checksum);
    /// Null when the section has no style for the tile's level.
    VectorEngineSurfaceData* makeSurface(TileCubic* tile, BaseString* section, int64_t textureId,
                                         const VEVector2& textureMargin);

    std::atomic<int32_t> displayMode_;
    LockedObjectSlot<Layer> layer_;
};
