/*
 * Reads one map package and cuts from it the picture for a tile. sourceOf() climbs from the tile
 * through its ancestors to the first level with a picture, either the package's own or one
 * composed in the low-level database, and pictureFrom() decodes it, crops it to the tile and
 * applies the mask. pictureOf() starts at the finest level, while pictureBelow() goes on above the
 * level of an earlier picture, so repeated calls move towards coarser ones and end with an empty
 * picture.
 */
#include "vectordata/loader/raster/HPKFile.h"

#include <algorithm>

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
    // Many tiles lie under one ancestor, so its decoded picture is cached by its blob. It is
    // scaled to `pictureSize` first because the fractions from placeInAncestor() are turned into
    // pixels of that size: 0.5 becomes the middle.
    BaseImage* whole = ancestors.objectForBlob(data, [=] {
        BaseImage* image = decodeSouthFirst(data);
        return image ? image->scaledImage(pictureSize, pictureSize) : nullptr;
    });
    if (!whole) return nullptr;
    const auto [x, y, width, height] = mapPackages::placeInAncestor(tile, source);
    return whole->subImage(x * pictureSize, y * pictureSize, width * pictureSize, height * pictureSize);
}

/// Without its border, which may reach a pixel or two beyond that of a finer picture.
BaseImage* withoutRim(BaseImage* image, uint8_t coveringAlpha) {
    constexpr int64_t rim = 4;  // most pictures were enlarged to twice their size
    const int64_t lastColumn = image->width() - 1, lastRow = image->height() - 1;
    // Probes four points diagonally around a pixel. If paint begins at column 10, columns 10 to 13
    // are cleared and 14 is the first to stay. Clamping repeats the outermost pixels, so paint
    // that runs to the image's edge isn't trimmed there and adjoining tiles still meet.
    const auto isCovering = [=](int64_t x, int64_t y) {
        const ImagePixel* row = image->pixelRow(static_cast<uint32_t>(std::clamp<int64_t>(y, 0, lastRow)));
        return row[std::clamp<int64_t>(x, 0, lastColumn)].alpha >= coveringAlpha;
    };
    auto* result = static_cast<BaseImage*>(image->copy(ShareValues));
    for (int64_t y = 0; result && y <= lastRow; ++y)
        for (int64_t x = 0; x <= lastColumn; ++x) {
            const bool isInside = isCovering(x - rim, y - rim) && isCovering(x + rim, y - rim) &&
                                  isCovering(x - rim, y + rim) && isCovering(x + rim, y + rim);
            if (!isInside) result->pixelRow(static_cast<uint32_t>(y))[x] = {};
        }
    return result;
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
    // Relies on the finest level coming first and the coarsest last. Without levels the initial
    // 8192 stays, and sourceOf() climbs to that level or runs out of parents before it looks for a
    // record.
    if (const std::vector<int32_t> levels = mapPackages::levelsOf(package->metadata()); !levels.empty()) {
        finestLevel_ = std::min(finestLevel_, levels.front());
        coarsestLevel_ = levels.back();
    }
}

HPKFile::~HPKFile() = default;

HPKFile::Source HPKFile::sourceOf(TileOrbelk* tile, int32_t finestWanted) const {
    TileOrbelk* source = tile;
    while (source && source->level < finestWanted) source = source->parent();
    const double largest = tile->sizeInDegrees() * pictureSize;  // beyond, the tile is less than a pixel
    // For levels 3 to 7, a tile of level 1 is looked up at 3 and then up to 7. A tile of level 9
    // is looked up only at 9, where a composed picture may exist, since the break comes after the
    // lookup. The package's own picture goes before a composed one.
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
    if (!tile->geoBounds().intersects(bounds_)) return {};
    return pictureFrom(sourceOf(tile, finestLevel_), tile);
}

HPKFile::Picture HPKFile::pictureBelow(const Picture& picture, TileOrbelk* tile) const {
    if (picture.level >= coarsestLevel_) return {};
    Picture coarser = pictureFrom(sourceOf(tile, picture.level + 1), tile);
    // Only the coarser pictures are trimmed: they fill gaps, and their wider border would show
    // around the finer one.
    if (coarser.image) coarser.image = withoutRim(coarser.image, coarser.coveringAlpha);
    return coarser;
}

HPKFile::Picture HPKFile::pictureFrom(const Source& source, TileOrbelk* tile) const {
    constexpr uint8_t anyPaint = 1, halfOpaque = 128;
    if (!source.picture) return {};
    // Must be in place before anything is decoded, as the pictures are to be premultiplied.
    const ImageCreationScope scope(imageOption::Premultiplied);
    BaseImage* image = partOfPicture(source.picture, source.tile, tile);
    if (image && source.mask) image = image->copyWhereMaskOpaque(partOfPicture(source.mask, source.tile, tile));
    if (!image) logWarning("Tile %S of the map package %S is damaged", source.tile->key(), path.get());
    return {image, source.mask || source.isComposed ? halfOpaque : anyPaint,
            source.tile->level > std::max(tile->level, finestLevel_), source.tile->level};
}
