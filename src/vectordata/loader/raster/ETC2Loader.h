#pragma once

#include "vectordata/loader/raster/RasterLoader.h"

/// Blocks of 4 x 4 pixels, in rows from a tile's edge where v is highest. Lives as long as the pool.
struct ETC2TextureRecord {
    static constexpr uint32_t blockSide = 4;

    explicit operator bool() const { return blocks != nullptr; }
    std::size_t rowLength() const { return std::size_t{width / blockSide} * (hasAlpha ? 16 : 8); }  ///< bytes
    std::size_t length() const { return rowLength() * (height / blockSide); }

    const uint8_t* blocks = nullptr;
    uint32_t width = 0, height = 0;  ///< pixels
    bool hasAlpha = false;
};

/// Loads tiles that are ETC2 textures, such as those of the satellite view. They stay compressed all the way to the
/// graphics card: a missing tile is made of whole blocks of an ancestor or of its children.
class ETC2Loader final : public RasterLoader {
public:
    using RasterLoader::RasterLoader;

    /// The blocks stay in the blob. Empty when it has too few, or a side is no power of two from 4 to 2048.
    static ETC2TextureRecord readTextureHeader(BaseBuffer* blob);

private:
    VectorEngineTextureData* makeTexture(const Layer& layer, TileCubic* tile, Style* rasterStyle) override;
    bool firstRowIsAtHighestV() const override { return true; }

    // These set `tile` to the one whose texture was used.
    ETC2TextureRecord textureForTile(const Layer& layer, TileCubic*& tile);
    ETC2TextureRecord joinChildren(const Layer& layer, TileCubic*& tile);
    ETC2TextureRecord ownTexture(const Layer& layer, TileCubic* tile);

    const DecodedTileCache<BaseBuffer> ancestors_;
};
