#include "vectordata/loader/TerrainSurfaceLoader.h"

#include <cmath>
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
    explicit Layer(BaseDictionary* table)
        : rangeCheck(table), size_(gridSizeOf(table)), formerSizes_(formerGridSizesOf(table)) {
        if (!size_.isValid()) throwException("No valid raster size"_S);
    }

    /// The cells of the data that lie under the tile. Not valid where that is less than one.
    Elevation::GridSize cellsUnder(const TileCubic* tile, const TileCubic* dataTile) const {
        const int levels = tile->lod - dataTile->lod;
        return {size_.width >> levels, size_.height >> levels};
    }

    /// The heights under the tile, and around them those of its neighbours, so that slopes and colours go on there.
    /// Null where there are none.
    VectorEngineTextureData* heightTexture(TileCubic* tile, TileCubic* dataTile, BaseBuffer* blob, int64_t id) const {
        const int levels = tile->lod - dataTile->lod;
        const auto decode = [&] { return decodeElevationTile(blob, size_, formerSizes_); };
        const Elevation::Tile* data = levels > 0 ? ancestors_.objectForBlob(blob, decode) : decode();
        if (!data) return nullptr;

        const Samples columns(size_.width, levels, tile->x - (dataTile->x << levels));
        const Samples rows(size_.height, levels, tile->y - (dataTile->y << levels));
        std::vector<uint16_t> texels;
        for (int32_t row = 0; row < rows.count; ++row)
            for (const float metres : heightsAcross(valuesOf(data->matrice), rows.placeOf(row), columns))
                texels.push_back(HalfHelper::floatToHalf(metres));
        return VectorEngineTextureData::createHalfFloat(id, columns.count, rows.count, texels.data());
    }

    static constexpr int32_t neighbourCells = 2;  ///< on each side of a texture: what a slope at its edge is made of

    const TileRangeCheck rangeCheck;

private:
    struct Columns {
        int32_t begin, end;
    };

    /// Where the cells of a texture lie in the data, along one axis. Places are counted in cells of the data, from the
    /// middle of the first one. They are whole numbers unless the tile's border runs through a cell.
    struct Samples {
        Samples(uint32_t cells, int levels, uint32_t tileIndex) {
            const double extent = std::ldexp(cells, -levels);
            const auto inside = static_cast<int32_t>(cells >> levels);
            step = extent / inside;
            first = extent * tileIndex + (step - 1) / 2 - neighbourCells * step;
            count = inside + 2 * neighbourCells;
        }
        double placeOf(int32_t index) const { return first + index * step; }

        double first, step;
        int32_t count;
    };

    /// Between two cells, or the nearer one's where one has no data.
    static float between(float a, float b, double share) {
        if (share == 0) return a;
        if (std::min(a, b) <= Elevation::noData) return share < 0.5 ? a : b;
        return static_cast<float>(std::lerp(a, b, share));
    }

    std::vector<float> heightsAcross(std::span<const int16_t> heights, double rowPlace, const Samples& samples) const {
        const auto cellBefore = [](double place) { return static_cast<int32_t>(std::floor(place)); };
        const int32_t row = cellBefore(rowPlace);
        const Columns columns{cellBefore(samples.first), cellBefore(samples.placeOf(samples.count - 1)) + 2};
        const std::vector<float> here = heightsInRow(heights, row, columns);
        const std::vector<float> next = rowPlace > row ? heightsInRow(heights, row + 1, columns) : here;
        std::vector<float> result;
        for (int32_t sample = 0; sample < samples.count; ++sample) {
            const double place = samples.placeOf(sample);
            const int32_t column = cellBefore(place), index = column - columns.begin;
            const auto heightIn = [&](const std::vector<float>& cells) {
                return between(cells[index], cells[index + 1], place - column);
            };
            result.push_back(between(heightIn(here), heightIn(next), rowPlace - row));
        }
        return result;
    }

    /// The slope goes on beyond the last two cells, unless one of them has no data.
    static float continued(float last, float before, int32_t cellsBeyond) {
        const bool isKnown = std::min(last, before) > Elevation::noData;
        return isKnown ? last + (last - before) * static_cast<float>(cellsBeyond) : last;
    }

    /// The heights in these columns of a row; beyond the data they are extrapolated.
    std::vector<float> heightsInRow(std::span<const int16_t> heights, int32_t row, const Columns& columns) const {
        const auto lastRow = static_cast<int32_t>(size_.height) - 1, lastColumn = static_cast<int32_t>(size_.width) - 1;
        std::vector<float> result;
        if (const int32_t nearest = std::clamp(row, 0, lastRow); nearest != row) {
            result = heightsInRow(heights, nearest, columns);
            const int32_t before = std::clamp(nearest + (row < 0 ? 1 : -1), 0, lastRow);
            const std::vector<float> rowBefore = heightsInRow(heights, before, columns);
            for (std::size_t i = 0; i < result.size(); ++i)
                result[i] = continued(result[i], rowBefore[i], std::abs(row - nearest));
            return result;
        }
        const auto cells = heights.subspan(static_cast<std::size_t>(row) * size_.width, size_.width);
        for (int32_t column = columns.begin; column < columns.end; ++column) {
            const int32_t nearest = std::clamp(column, 0, lastColumn);
            const int32_t before = std::clamp(nearest + (column < 0 ? 1 : -1), 0, lastColumn);
            result.push_back(continued(cells[nearest], cells[before], std::abs(column - nearest)));
        }
        return result;
    }

    const Elevation::GridSize size_;
    const std::vector<Elevation::GridSize> formerSizes_;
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

    const auto [columns, rows] = layer.cellsUnder(tile, dataTile);
    if (columns == 0 || rows == 0) return nullptr;
    constexpr float beside = Layer::neighbourCells;
    const auto inTexture = [](uint32_t cells) { return static_cast<float>(cells) + 2 * beside; };
    const VEVector2 margin{beside / inTexture(columns), beside / inTexture(rows)};
    const auto makeShown = [&](DisplayMode shown, BaseString* section) {
        return mode & shown ? makeSurface(tile, section, textureId, margin) : nullptr;
    };
    auto* relief = makeShown(kShadedRelief, "TerrainShader"_S);
    if (relief)
        relief->setTerrainParameters(distanceToCorner(tile, {1, 0}) / (1 - 2 * margin.x),
                                     distanceToCorner(tile, {0, 1}) / (1 - 2 * margin.y), false);
    auto* awareness = makeShown(kTerrainAwareness, "TerrainAwareness"_S);
    if (awareness) awareness->setTerrainAwareness();
    if (!relief && !awareness) return Dict();

    auto* texture = layer.heightTexture(tile, dataTile, blob, textureId);
    return texture ? Dict("surface"_S, Array(relief, awareness), "texture"_S, Array(texture)) : nullptr;
}

VectorEngineSurfaceData* TerrainSurfaceLoader::makeSurface(TileCubic* tile, BaseString* section, int64_t textureId,
                                                           const VEVector2& textureMargin) {
    const std::vector<Style*> styles = stylesAtLevel(section, tile->lod);
    if (styles.empty()) return nullptr;
    return VectorEngineUtilities::createTileSurfaceData(tile, surfaceOrder, nullptr, layerOf(styles.front()), textureId,
                                                        0, false, textureMargin);
}
