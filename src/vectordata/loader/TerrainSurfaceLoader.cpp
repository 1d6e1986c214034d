#include "vectordata/loader/TerrainSurfaceLoader.h"

#include <vector>

#include "core/formats/BaseCRC64.h"
#include "core/values/HalfFloat.h"
#include "geography/geodesy/GeoCalculus.h"
#include "vectordata/loader/DecodedTileCache.h"
#include "vectordata/sources/damagedTiles.h"
#include "vectordata/sources/elevationTiles.h"
#include "vectorengine/data/VectorEngineSurfaceData.h"
#include "vectorengine/data/VectorEngineTextureData.h"
#include "vectorengine/data/VectorEngineUtilities.h"

/// What the metadata says about the source's tiles. Replaced as a whole, so a worker sees one state of it.
class TerrainSurfaceLoader::Layer final : public BaseObject {
public:
    explicit Layer(BaseDictionary* table) : rangeCheck(table), size_(gridSizeOf(table)) {
        if (!size_.isValid()) throwException("No valid raster size"_S);
    }

    /// The part of the data's grid that lies under the tile; null where that is less than a cell.
    VectorEngineTextureData* heightTexture(TileCubic* tile, TileCubic* dataTile, BaseBuffer* blob, int64_t id) const {
        const int levels = tile->lod - dataTile->lod;
        const uint32_t width = size_.width >> levels, height = size_.height >> levels;
        if (width == 0 || height == 0) return nullptr;
        const auto decode = [&] { return decodeElevationTile(blob, size_); };
        const Elevation::Tile* data = levels > 0 ? ancestors_.objectForBlob(blob, decode) : decode();
        if (!data) return nullptr;

        const uint32_t left = width * (tile->x - (dataTile->x << levels));
        const uint32_t top = height * (tile->y - (dataTile->y << levels));
        std::vector<uint16_t> texels(std::size_t{width} * height);
        auto texel = texels.begin();
        for (uint32_t row = top; row < top + height; ++row)
            for (const int16_t metres : valuesOf(data->matrice).subspan(std::size_t{row} * size_.width + left, width))
                *texel++ = HalfHelper::floatToHalf(metres);
        return VectorEngineTextureData::createHalfFloat(id, static_cast<int32_t>(width), static_cast<int32_t>(height),
                                                        texels.data());
    }

    const TileRangeCheck rangeCheck;

private:
    const Elevation::GridSize size_;
    const DecodedTileCache<Elevation::Tile> ancestors_;
};

namespace {

constexpr int32_t surfaceOrder = 2;

/// In metres, from the tile's first corner.
float distanceToCorner(TileCubic* tile, const BasePointT<double>& corner) {
    double distance = 0;
    GeoCalculus::inverseGeodeticCartesian(tile->cartesianPointForLocalPoint({0, 0}),
                                          tile->cartesianPointForLocalPoint(corner), &distance);
    return static_cast<float>(distance);
}

}  // namespace

TerrainSurfaceLoader::TerrainSurfaceLoader(VDDatabaseSourceAbstract* source, int32_t displayMode)
    : VectorDatabaseLoader(source, kTerrain), displayMode_(displayMode) {}

TerrainSurfaceLoader::~TerrainSurfaceLoader() = default;

void TerrainSurfaceLoader::setDisplayMode(int32_t mode) {
    if (displayMode_.exchange(mode) != mode) postLoaderUpdated();
}

void TerrainSurfaceLoader::takeMetadata(BaseDictionary* metadata) {
    if (BaseDictionary* table = onlyTableOf(metadata)) layer_.set(make<Layer>(table));
}

BaseDictionary* TerrainSurfaceLoader::loadTile(TileAbstract* anyTile) {
    auto* tile = checkedCast<TileCubic>(anyTile);
    const Layer* layer = layer_.get();
    BaseDictionary* results = nullptr;
    if (!layer) return results;

    layer->rangeCheck.loadFromNearest(tile, [&](TileCubic* dataTile) {
        // The checksum first: old heights must never get the id of new ones, or the main thread keeps them.
        BaseString* checksum = source->getTileChecksum(dataTile);
        BaseBuffer* blob = source->getTileData(dataTile);
        if (!blob) return false;
        try {
            results = buildTile(*layer, tile, dataTile, blob, checksum);
        } catch (const BaseException& damage) {
            reportDamagedTile(source, dataTile, damage);
        }
        return true;
    });
    return results;
}

BaseDictionary* TerrainSurfaceLoader::buildTile(const Layer& layer, TileCubic* tile, TileCubic* dataTile,
                                                BaseBuffer* blob, BaseString* checksum) {
    const int32_t mode = displayMode_;
    uint64_t dataHash = 0;
    crc64UpdateWithValues(dataHash, checksum);
    const auto textureId = static_cast<int64_t>(tile->packedId() ^ static_cast<uint64_t>(mode) ^ dataHash);

    auto* relief = mode & kShadedRelief ? makeSurface(tile, "TerrainShader"_S, textureId) : nullptr;
    if (relief) relief->setTerrainParameters(distanceToCorner(tile, {1, 0}), distanceToCorner(tile, {0, 1}), false);
    auto* awareness = mode & kTerrainAwareness ? makeSurface(tile, "TerrainAwareness"_S, textureId) : nullptr;
    if (awareness) awareness->setTerrainAwareness();
    if (!relief && !awareness) return Dict();

    auto* texture = layer.heightTexture(tile, dataTile, blob, textureId);
    return texture ? Dict("surface"_S, Array(relief, awareness), "texture"_S, Array(texture)) : nullptr;
}

VectorEngineSurfaceData* TerrainSurfaceLoader::makeSurface(TileCubic* tile, BaseString* section, int64_t textureId) {
    const std::vector<Style*> styles = stylesAtLevel(section, tile->lod);
    if (styles.empty()) return nullptr;
    return VectorEngineUtilities::createTileSurfaceData(tile, surfaceOrder, nullptr, layerOf(styles.front()), textureId,
                                                        0, false);
}
