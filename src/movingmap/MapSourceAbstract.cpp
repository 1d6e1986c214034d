/*
 * Opens a map file as a source and cuts tile pictures from it. `sourceFromPath` picks the kind of
 * source by the file's extension, opens it and reads bounds and levels from its metadata.
 * `tileImage` answers for a key: it checks activity and bounds, then decodes the tile's own data
 * or, where the source lacks that level, has `makeImageFromUpperLOD` cut the part out of the
 * nearest ancestor that it serves. Bounds and levels must therefore be loaded before pictures are
 * asked for.
 */
#include "movingmap/MapSourceAbstract.h"

#include <algorithm>

#include "core/images/BaseImage.h"
#include "core/io/BaseFile.h"
#include "core/logging/log.h"
#include "core/values/BaseNumber.h"
#include "geography/tiles/TileOrbelk.h"
#include "geography/tiles/TileTarsivex.h"
#include "movingmap/MapSourcePackage.h"
#include "vectordata/sources/mapPackages.h"

/// Makes the kind of source that reads the files of one extension.
class MapSourceAbstract::Constructor final : public BaseObject {
public:
    using Factory = MapSourceAbstract* (*)();

    /// Null for an extension that nobody reads.
    static Constructor* forExtension(BaseString* extension) {
        static BaseDictionary* const registry = [] {
            auto* made = new BaseDictionary();
            const Factory package = []() -> MapSourceAbstract* { return make<MapSourcePackage>(); };
            made->setObjectForKey(make<Constructor>(package), "hpk"_S);
            return made;
        }();
        // The keys are in lower case, so "HPK" finds its constructor too.
        return registry->objectForKey<Constructor>(extension->lowercaseString());
    }

    explicit Constructor(Factory factory) : construct(factory) {}

    const Factory construct;
};

namespace {

/// From 0 to 1, eastwards and northwards.
BaseRectT<double> placeInAncestor(TileAbstract* tile, TileAbstract* ancestor) {
    // Tiles of this kind have a calculation of their own; the rest is worked out from degrees.
    if (auto* square = cast<TileOrbelk>(tile)) return mapPackages::placeInAncestor(square, cast<TileOrbelk>(ancestor));
    const BaseGeoRect part = tile->geoBounds(), whole = ancestor->geoBounds();
    const double width = whole.east - whole.west, height = whole.north - whole.south;
    // For a tile from 10 to 20 degrees east and 10 to 15 north, in an ancestor from 0 to 40 east
    // and 0 to 20 north, y is 10 / 20 = 0.5, the width 10 / 40 = 0.25 and the height 5 / 20 =
    // 0.25.
    return {degreesFrom(0, part.west - whole.west) / width, (part.south - whole.south) / height,
            (part.east - part.west) / width, (part.north - part.south) / height};
}

BaseImage* partOf(BaseImage* image, const BaseRectT<double>& place) {
    // A tile without a mask comes through here as null and stays so.
    if (!image) return nullptr;
    const double width = image->width(), height = image->height();
    return image->subImage(place.x * width, place.y * height, place.width * width, place.height * height);
}

}  // namespace

MapSourceAbstract* MapSourceAbstract::sourceFromPath(BaseString* path) {
    if (!path || !BaseFile::fileExistsAtPath(path)) return nullptr;
    const Constructor* constructor = Constructor::forExtension(path->pathExtension());
    if (!constructor) return nullptr;
    MapSourceAbstract* source = constructor->construct();
    // `open` has only the object to go by, so the path is set first. The name follows once the
    // metadata is read.
    source->path_ = path;
    if (!source->open() || !source->loadMetadata()) return nullptr;
    source->name_ = source->displayName();
    logDebug("New source %S at path %S", source->name(), path);
    return source;
}

bool MapSourceAbstract::setActive(bool isActive) {
    isActive_ = isActive;
    return true;
}

bool MapSourceAbstract::isEqualTyped(BaseObject* other) {
    // Equality goes by name alone, so two editions of a map in different files are equal, and so
    // are two sources with empty names.
    return objectsAreEqual(name(), static_cast<MapSourceAbstract*>(other)->name());
}

// Metadata

BaseDictionary* MapSourceAbstract::metadata() { return Dict(mapPackageKey::name, name()); }

bool MapSourceAbstract::loadMetadata() {
    BaseDictionary* values = orEmpty(metadata());
    // `bounds` uses a `BoundsKind` as the index, so the order here must match that enumeration.
    bounds_ = {mapPackages::cornerBounds(values), mapPackages::boundingBox(values, "max_bounding_box"_S),
               mapPackages::boundingBox(values, mapPackageKey::bounds)};
    tarsivexDirs_ = values->intForKey("tarsivex_dirs"_S, 1);

    constexpr int32_t levelNeverServed = 128;
    // Null means that the metadata names no levels, and `lods` then supplies the usual ones. A
    // list that is there but empty stays empty, and no level counts as served.
    lods_ = values->containsKey(mapPackageKey::levels) ? Array() : nullptr;
    for (auto* level : values->itemsForKey<BaseNumber>(mapPackageKey::levels))
        if (level->intValue() != levelNeverServed) lods_->addObject(level);
    if (lods_) lods_->sortAscending();
    // Without a single valid rectangle the source is refused, as no tile could be placed in it.
    return std::any_of(bounds_.begin(), bounds_.end(), [](const BaseGeoRect& rect) { return rect.isValid(); });
}

BaseArray* MapSourceAbstract::lods() {
    if (!lods_) lods_ = Array(4, 8, 16, 32, 64);
    return lods_;
}

BaseGeoRect MapSourceAbstract::bounds(BoundsKind& kind) {
    // `kind` also returns the answer: a missing rectangle is replaced by the corner bounds, and
    // `NoBounds` says that these are missing too. The first test keeps the index within the array.
    if (kind >= NoBounds || !bounds_[kind].isValid()) kind = bounds_[CornerBounds].isValid() ? CornerBounds : NoBounds;
    return kind == NoBounds ? BaseGeoRect{} : bounds_[kind];
}

// Pictures

BaseImage* MapSourceAbstract::standardDecoder(BaseBuffer* data) { return BaseImage::imageWithEncodedData(data); }

TileAbstract* MapSourceAbstract::tileWithKey(BaseString* key) const {
    try {
        if (usesTarsivexTiles_) return make<TileTarsivex>(key);
        return make<TileOrbelk>(key);
    } catch (const TileConstructException&) {
        // A malformed key makes the tile's constructor throw; callers get null and give no
        // picture.
        return nullptr;
    }
}

bool MapSourceAbstract::hasLevelOf(TileAbstract* tile) { return lods()->containsObject(boxed(tile->getLod())); }

BaseImage* MapSourceAbstract::tileImage(BaseString* key, Decoder decoder, bool allowUpperLod, BaseImage** mask,
                                        int32_t* lod) {
    // Cleared before the first return, so the caller never sees an old mask beside a missing
    // picture.
    if (mask) *mask = nullptr;
    TileAbstract* tile = isActive_ ? tileWithKey(key) : nullptr;
    BoundsKind kind = MinimumBox;
    if (!tile || !bounds(kind).intersects(tile->geoBounds())) return nullptr;
    // Without `allowUpperLod`, the data is looked for at the tile's own level even if the source
    // doesn't list it.
    if (allowUpperLod && !hasLevelOf(tile)) return makeImageFromUpperLOD(key, decoder, mask, lod);

    BaseBuffer* picture = tileData(tile, ".png"_S);
    if (!picture) return nullptr;
    if (BaseBuffer* shape = mask ? tileData(tile, ".mask"_S) : nullptr) *mask = decoder(shape);
    // The level that the picture really comes from: for a part cut from an ancestor it is the
    // ancestor's.
    if (lod) *lod = tile->getLod();
    return decoder(picture);
}

BaseImage* MapSourceAbstract::makeImageFromUpperLOD(BaseString* key, Decoder decoder, BaseImage** mask, int32_t* lod) {
    TileAbstract* tile = tileWithKey(key);
    if (!tile) return nullptr;
    TileAbstract* ancestor = tile->parent();
    while (ancestor && !hasLevelOf(ancestor)) ancestor = ancestor->parent();
    if (!ancestor) {
        logWarning("Should compose an image from lower LOD");
        return nullptr;
    }

    // The ancestor's level is served, so this call reads its data and doesn't climb further.
    BaseImage* whole = tileImage(ancestor->key(), decoder, true, mask, lod);
    BaseRectT<double> place = placeInAncestor(tile, ancestor);
    // The place counts northwards from the south edge, while pictures of the standard decoder
    // count rows from the top. With y = 0.5 and a height of 0.25, the part starts at 1 - 0.5 -
    // 0.25 = 0.25.
    if (decoder == standardDecoder) place.y = 1 - place.y - place.height;
    // The mask came through the same decoder, so the same place fits it.
    if (mask) *mask = partOf(*mask, place);
    return partOf(whole, place);
}
