/*
 * Turns a source's picture tiles into a texture and a surface each. Metadata must have arrived
 * before loadTile gives anything, and beginLoadingPass clears the record of finished tiles so that
 * they can load again. For a tile, makeTexture has the picture found, tinted and hashed, and the
 * surface then refers to it by the texture's id. The search tries the tile itself and, for tile
 * servers only, its ancestors and then its children; the tile that served goes into the hash.
 */
#include "vectordata/loader/raster/RasterLoader.h"

#include <algorithm>

#include "core/images/BaseImage.h"
#include "core/io/dataFolders.h"
#include "core/text/Format.h"
#include "vectordata/loader/raster/styledPicture.h"
#include "vectordata/sources/elevationTiles.h"
#include "vectordata/sources/tilePicture.h"
#include "vectordataengine/database/VectorDatabaseMetadata.h"
#include "vectorengine/data/VectorEngineSurfaceData.h"
#include "vectorengine/data/VectorEngineTextureData.h"
#include "vectorengine/data/VectorEngineUtilities.h"
#include "vectorengine/data/contentHash.h"

namespace {

/// Of all raster loaders. It is part of the textures' key, so those of a pass never displace those on the screen.
std::atomic<uint32_t> rasterPassCounter = 0;

BaseString* rasterKindNameOf(VEDataKind type) {
    switch (type) {
        case VEDataKind::kCurrentWeather:
            return "CurrentWeather"_S;
        case VEDataKind::kSatelliteImages:
            return "SatelliteImages"_S;
        case VEDataKind::kTestLayer:
            return "TestLayer"_S;
        default:
            return "UnknownRaster"_S;
    }
}

/// With its first row where v is lowest.
BaseImage* decodePicture(BaseBuffer* blob) {
    BaseImage* image = decodeTilePicture(blob);
    if (!image) throwException("Blob is no picture"_S);
    return image;
}

/// Null where less than a pixel lies under the tile.
BaseImage* partUnder(TileCubic* tile, TileCubic* ancestor, BaseImage* picture) {
    // Each level halves the part. With 256 pixels and two levels it is 64 wide; tile x 13 under
    // ancestor x 3 is column 13 - 12 = 1, so the cut begins at pixel 64.
    const int levels = tile->lod - ancestor->lod;
    const double width = std::ldexp(picture->width(), -levels), height = std::ldexp(picture->height(), -levels);
    return picture->subImage(width * (tile->x - (ancestor->x << levels)), height * (tile->y - (ancestor->y << levels)),
                             width, height);
}

void drawQuarter(BaseImage* mosaic, TileCubic* child, BaseImage* quarter) {
    // The child's parity picks the quarter: x 7 and y 4 with quarters of 128 pixels give left 128
    // and top 0. The mosaic must hold two quarters each way.
    const uint32_t left = child->x % 2 * quarter->width(), top = child->y % 2 * quarter->height();
    for (uint32_t row = 0; row < quarter->height(); ++row)
        std::copy_n(quarter->pixelRow(row), quarter->width(), mosaic->pixelRow(top + row) + left);
}

}  // namespace

bool hasXn3Files() {
    return orEmpty(StoragePaths::listFilesWithExtensions(packages3DFolderPath(), Array("xn3"_S), {}))->count() > 0;
}

RasterLoader::Layer::Layer(BaseDictionary* table, BaseString* key)
    : tileRangeFilter(table), blobs(table), rasterLayerKey(key), surfaceKey(formatted("%S.surface", key)) {}

RasterLoader::RasterLoader(VDDatabaseSourceAbstract* source, Type type)
    : VectorDatabaseLoader(source, type), rasterKindName_(rasterKindNameOf(type)) {}

RasterLoader::~RasterLoader() = default;

void RasterLoader::takeMetadata(BaseDictionary* metadata) {
    BaseDictionary* table = onlyTableOf(metadata);
    // The former layer stays in use then.
    if (!table) return;
    BaseString* package = table->stringForKey(metadataKey::packageId, source->getPath());
    // Package "p" with satellite images gives the layer key "p.SatelliteImages" and the surface
    // key "p.SatelliteImages.surface".
    layer_.set(make<Layer>(table, formatted("%S.%S", package, rasterKindName_)));
}

void RasterLoader::beginLoadingPass() {
    loadedTiles_->removeAllObjects();
    VectorLoaderAbstract::beginLoadingPass();
    passNumber_ = rasterPassCounter++;
}

BaseDictionary* RasterLoader::loadTile(TileAbstract* anyTile) {
    auto* tile = checkedCast<TileCubic>(anyTile);
    // Read once, so that the whole call works with one layer even if new metadata replaces it
    // meanwhile.
    const Layer* layer = layer_.get();
    if (!layer || loadedTiles_->boolForKey(tile)) return nullptr;
    // A tile deeper than the layer goes is let through, because its picture may be cut from an
    // ancestor.
    if (const auto range = layer->tileRangeFilter(tile); range != kTileInRange && range != kTileAboveMaxLod)
        return nullptr;

    // A tile has one picture: of several styles the last one counts.
    const std::vector<Style*> styles = stylesAtLevel(rasterKindName_, tile->lod);
    VectorEngineTextureData* texture = styles.empty() ? nullptr : makeTexture(*layer, tile, styles.back());
    // Empty rather than null, and the tile is not marked as loaded, so a later call in the same
    // pass tries it again.
    if (!texture) return Dict();
    auto* surface = VectorEngineUtilities::createTileSurfaceData(
        tile, orderOf(styles.back()), nullptr, layerOf(styles.back()), texture->textureId,
        styles.back()->dictionary()->doubleForKey("altitude"_S), firstRowIsAtHighestV());

    loadedTiles_->setObjectForKey(1, tile);
    BaseString* textureKey = formatted("%S.%d.texture", layer->rasterLayerKey, passNumber_);
    return Dict(layer->surfaceKey, Array(surface), textureKey, Array(texture));
}

VectorEngineTextureData* RasterLoader::makeTexture(const Layer& layer, TileCubic* tile, Style* rasterStyle) {
    // Must be open before the first decoding below, including that of ancestors which go into the
    // cache.
    const ImageCreationScope asTheEngineDraws(imageOption::Premultiplied);
    TileCubic* usedTile = tile;
    BaseImage* image = imageForTile(layer, usedTile);
    if (!image) return nullptr;

    // The tint changes the pixels in place, so a cached ancestor must not come here itself, only a
    // part cut from it. It precedes the hash, so another alpha gives another id.
    tintInStyle(image, rasterStyle);
    return textureInStyle(image, rasterStyle, textureIdOf(tile, usedTile, {image->getPixelData(), image->byteSize()}));
}

BaseImage* RasterLoader::imageForTile(const Layer& layer, TileCubic*& tile) {
    BaseImage* image = decodeTile(tile, decodePicture);
    if (image || !source->isTileServerSource()) return image;

    // Several tiles are cut from one ancestor, 16 of them two levels down, so its decoded picture
    // is kept.
    const auto decodeOnce = [this](BaseBuffer* blob) {
        return ancestors_.objectForBlob(blob, [blob] { return decodePicture(blob); });
    };
    const bool hasAncestor = layer.tileRangeFilter.loadFromNearest(tile->parent(), [&](TileCubic* ancestor) {
        BaseImage* picture = decodeTile(ancestor, decodeOnce);
        // The exchange hands the wanted tile to the cut and leaves the ancestor in `tile` for the
        // caller's hash.
        if (picture) image = partUnder(std::exchange(tile, ancestor), ancestor, picture);
        return picture != nullptr;
    });
    // An ancestor with a picture ends the search even if the part under the tile is below a pixel;
    // the result is then null and the children are not tried.
    return hasAncestor ? image : joinChildren(layer, tile);
}

BaseImage* RasterLoader::joinChildren(const Layer& layer, TileCubic*& tile) {
    BaseImage* mosaic = nullptr;
    // The list is complete before the loop starts, so setting `tile` inside it does not change
    // which children are visited.
    for (TileCubic* child : childrenInRange(layer, tile)) {
        BaseImage* picture = decodeTile(child, decodePicture);
        // The first picture that decodes sets the size of the mosaic; children of another size are
        // left out.
        if (picture && !mosaic) mosaic = BaseImage::imageWithSize(picture->width(), picture->height(), 4);
        if (!picture || !mosaic || picture->width() != mosaic->width() || picture->height() != mosaic->height())
            continue;
        if (BaseImage* quarter = picture->scaledImage(picture->width() / 2, picture->height() / 2))
            drawQuarter(mosaic, child, quarter);
        // The last child that fitted stands for the mosaic in the id; without one, `tile` keeps
        // its value.
        tile = child;
    }
    return mosaic;
}

std::vector<TileCubic*> RasterLoader::childrenInRange(const Layer& layer, TileCubic* tile) {
    std::vector<TileCubic*> children;
    for (TileCubic* child : ItemsOf<TileCubic>(tile->children())) {
        if (layer.tileRangeFilter(child) != kTileInRange) break;
        children.push_back(child);
    }
    return children;
}

int64_t RasterLoader::textureIdOf(TileCubic* tile, TileCubic* usedTile, std::span<const uint8_t> texels) {
    uint64_t hash = 0;
    // Both tiles count: two tiles cut from a plain blue ancestor have equal texels and still need
    // separate ids.
    fold(hash, tile->packedId(), usedTile->packedId());
    foldBytes(hash, std::as_bytes(texels));
    return static_cast<int64_t>(hash);
}
