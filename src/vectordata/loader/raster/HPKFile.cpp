#include "vectordata/loader/raster/HPKFile.h"

#include "core/formats/BaseReadOnlyPackage.h"
#include "core/images/BaseImage.h"
#include "core/logging/log.h"
#include "geography/tiles/TileOrbelk.h"
#include "vectordata/loader/DecodedTileCache.h"
#include "vectordata/sources/HPKLowLodDatabase.h"
#include "vectordata/sources/mapPackages.h"
#include "vectordata/sources/tilePicture.h"
#include "vectordataengine/database/VectorDatabaseMetadata.h"

using HPKFile = AllHPKFilesLoader::HPKFile;
using mapPackages::pictureSize;

namespace {

BaseImage* decodeSouthFirst(BaseBuffer* data) { return decodeTilePicture(data, true); }

/// What the picture of a source tile, which is the tile or an ancestor, shows of the tile.
BaseImage* partOfPicture(BaseBuffer* data, TileOrbelk* source, TileOrbelk* tile) {
    if (source == tile) return decodeSouthFirst(data);
    static const auto& ancestors = *new DecodedTileCache<BaseImage>();
    BaseImage* whole = ancestors.objectForBlob(data, [=] {
        BaseImage* image = decodeSouthFirst(data);
        return image ? image->scaledImage(pictureSize, pictureSize) : nullptr;
    });
    if (!whole) return nullptr;
    const auto [x, y, width, height] = mapPackages::placeInAncestor(tile, source);
    return whole->subImage(x * pictureSize, y * pictureSize, width * pictureSize, height * pictureSize);
}

}  // namespace

HPKFile* HPKFile::open(BaseString* path) {
    BaseReadOnlyPackage* package = BaseReadOnlyPackage::packageAtPath(path);
    auto* file = package ? make<HPKFile>(path, package) : nullptr;
    return file && file->packageId && file->bounds_.isValid() ? file : nullptr;
}

void HPKFile::composeCoarseLevels() const { HPKLowLodDatabase::sharedInstance()->enqueue(package_); }

HPKFile::HPKFile(BaseString* path, BaseReadOnlyPackage* package)
    : path(path),
      name(mapPackages::nameOf(package->metadata())),
      packageId(package->metadata()->stringForKey(metadataKey::packageId)),
      package_(package),
      bounds_(mapPackages::boundingBox(package->metadata(), mapPackageKey::bounds)) {
    if (!bounds_.isValid()) bounds_ = mapPackages::cornerBounds(package->metadata());
    if (const std::vector<int32_t> levels = mapPackages::levelsOf(package->metadata()); !levels.empty()) {
        finestLevel_ = std::min(finestLevel_, levels.front());
        coarsestLevel_ = levels.back();
    }
}

HPKFile::~HPKFile() = default;

HPKFile::Source HPKFile::sourceOf(TileOrbelk* tile) const {
    TileOrbelk* source = tile;
    while (source->level < finestLevel_) source = source->parent();
    const double largest = tile->sizeInDegrees() * pictureSize;  // beyond, the tile is less than a pixel
    for (; source && source->sizeInDegrees() <= largest; source = source->parent()) {
        BaseString* name = mapPackages::pictureName(source);
        if (BaseBuffer* picture = package_->findRecord(name))
            return {source, picture, package_->findRecord(mapPackages::maskName(source))};
        if (BaseBuffer* composed = HPKLowLodDatabase::sharedInstance()->tileContent(packageId, name))
            return {source, composed, nullptr, true};
        if (source->level >= coarsestLevel_) break;
    }
    return {};
}

HPKFile::Picture HPKFile::pictureOf(TileOrbelk* tile) const {
    constexpr uint8_t anyPaint = 1, halfOpaque = 128;
    const Source source = tile->geoBounds().intersects(bounds_) ? sourceOf(tile) : Source{};
    if (!source.picture) return {};
    const ImageCreationScope scope(imageOption::Premultiplied);
    BaseImage* image = partOfPicture(source.picture, source.tile, tile);
    if (image && source.mask) image = image->copyWhereMaskOpaque(partOfPicture(source.mask, source.tile, tile));
    if (!image) logWarning("Tile %S of the map package %S is damaged", source.tile->key(), path.get());
    return {image, source.mask || source.isComposed ? halfOpaque : anyPaint,
            source.tile->level > std::max(tile->level, finestLevel_)};
}
