#pragma once

#include "vectordata/loader/DecodedTileCache.h"
#include "vectordata/loader/tables/VectorDatabaseLoader.h"
#include "vectordata/sources/tileFormats.h"

class BaseImage;
class VectorEngineTextureData;

/// Loads tiles that are PNG or JPEG pictures: a "texture" for each, and a "surface" that shows it. A tile that the
/// server has not sent is cut from an ancestor's picture, or else joined from those of its children.
///
/// The type names the section of its styles. Metadata may arrive on any thread.
class RasterLoader : public VectorDatabaseLoader {
public:
    RasterLoader(VDDatabaseSourceAbstract* source, Type type);
    ~RasterLoader() override;

    bool openSource() override { return openSourceAndFollowMetadata(NotifySync); }
    void beginLoadingPass() override;
    /// Null without metadata, for a tile outside the layer, and for one that got its picture earlier in the pass.
    BaseDictionary* loadTile(TileAbstract* tile) override;

protected:
    /// What the metadata says about the source's only table. Replaced as a whole, so a worker sees one state of it.
    struct Layer final : BaseObject {
        Layer(BaseDictionary* table, BaseString* key);

        const TileRangeCheck tileRangeFilter;
        const BlobCompressions blobs;
        const Retained<BaseString> rasterLayerKey, surfaceKey;
    };

    /// Null where there is no picture for the tile.
    virtual VectorEngineTextureData* makeTexture(const Layer& layer, TileCubic* tile, Style* rasterStyle);
    virtual bool firstRowIsAtHighestV() const { return false; }

    /// The result of `decode` for the tile's blob; an empty result for a tile that is missing or empty, or where
    /// `decode` throws.
    template <class Decode>
    auto decodeTile(TileCubic* tile, Decode decode) -> decltype(decode(nullptr)) {
        BaseBuffer* blob = source->getTileData(tile);
        try {
            if (blob && blob->length() > 0) return decode(blob);
        } catch (const BaseException& damage) {
            reportDamagedTile(source, tile, damage);
        }
        return {};
    }
    /// The children to join a picture from, up to the first that is out of range.
    static std::vector<TileCubic*> childrenInRange(const Layer& layer, TileCubic* tile);
    /// The same texels for the same pair of tiles have the same id.
    static int64_t textureIdOf(TileCubic* tile, TileCubic* usedTile, std::span<const uint8_t> texels);

private:
    void takeMetadata(BaseDictionary* metadata) override;

    // These return a new image, or null, and set `tile` to the one whose picture was used.
    BaseImage* imageForTile(const Layer& layer, TileCubic*& tile);
    BaseImage* joinChildren(const Layer& layer, TileCubic*& tile);

    const Retained<BaseString> rasterKindName_;
    LockedObjectSlot<Layer> layer_;
    const DecodedTileCache<BaseImage> ancestors_;
    const Retained<BaseDictionary> loadedTiles_ = makeRetained<BaseDictionary>();  ///< in this pass
    uint32_t passNumber_ = 0;
};

/// Whether a package of 3D terrain is installed.
bool hasXn3Files();
