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
    for (auto* level : package->metadata()->itemsForKey<BaseNumber>(mapPackageKey::levels)) {
        finestLevel_ = std::min(finestLevel_, level->intValue());
        coarsestLevel_ = std::max(coarsestLevel_, level->intValue());
    }
}

HPKFile::~HPKFile() = default;

BaseImage* HPKFile::tileImage(TileOrbelk* tile, bool& isComplete) const {
    isComplete = false;
    if (!tile->geoBounds().intersects(bounds_)) return nullptr;
    TileOrbelk* source = tile;
    while (source->level < finestLevel_) source = source->parent();
    if (source->sizeInDegrees() > tile->sizeInDegrees() * pictureSize) return nullptr;  // less than a pixel

    const bool isComposed = source->level > coarsestLevel_;
    BaseString* pictureName = mapPackages::pictureName(source);
    BaseBuffer* picture = isComposed ? HPKLowLodDatabase::sharedInstance()->tileContent(packageId, pictureName)
                                     : package_->findRecord(pictureName);
    if (!picture) return nullptr;
    BaseBuffer* mask = isComposed ? nullptr : package_->findRecord(mapPackages::maskName(source));

    const ImageCreationScope scope(imageOption::Premultiplied);
    BaseImage* image = partOfPicture(picture, source, tile);
    if (image && mask) image = image->copyWhereMaskOpaque(partOfPicture(mask, source, tile));
    if (!image) logWarning("Tile %S of the map package %S is damaged", source->key(), path.get());
    isComplete = image && !isComposed && !mask;
    return image;
}
