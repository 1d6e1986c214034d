/*
 * Lists the files in the maps folder, and interprets what a package's metadata and tiles say:
 * names of pictures and masks, levels and rectangles. Both readers of rectangles pass them through
 * `normalized`, so that callers can compare them in one form.
 */
#include "vectordata/sources/mapPackages.h"

#include <algorithm>

#include "core/io/dataFolders.h"
#include "geography/tiles/TileOrbelk.h"
#include "vectordataengine/database/VectorDatabaseMetadata.h"

namespace mapPackages {
namespace {

BaseGeoRect normalized(BaseGeoRect rect) {
    // The full circle is treated apart, since its west and east are the same meridian: -180 to 180
    // becomes 0 to 360.
    if (rect.isValid() && rect.east - rect.west >= 360) return {0, rect.south, 360, rect.north};
    rect.normalizeLongitudes();
    return rect;
}

}  // namespace

std::vector<BaseString*> filesByAge() {
    std::vector<std::pair<double, std::string_view>> files;  // the times may change while they are sorted
    for (BaseString* path : *mapsFolderFiles())
        files.emplace_back(BaseFile::modificationTimeAtPath(path), path->view());
    // Pairs compare by time and then by path, so files of the same time have a fixed order too.
    std::ranges::sort(files);
    std::vector<BaseString*> paths;
    for (const auto& [time, path] : files) paths.push_back(str(path));
    return paths;
}

bool isPackage(BaseString* path) { return path->hasSuffix(".hpk"_S, true); }

BaseString* pictureName(TileOrbelk* tile) { return tile->path(-1, ".png"_S); }
BaseString* maskName(TileOrbelk* tile) { return tile->path(-1, ".mask"_S); }

std::vector<int32_t> levelsOf(BaseDictionary* metadata) {
    // Only a missing key brings the usual levels; an empty array means none. The smaller the
    // number, the finer the level, hence the ascending order.
    if (!metadata->containsKey(mapPackageKey::levels)) return {4, 8, 16, 32, 64};
    std::vector<int32_t> levels;
    for (auto* level : metadata->itemsForKey<BaseNumber>(mapPackageKey::levels)) levels.push_back(level->intValue());
    std::ranges::sort(levels);
    return levels;
}

BaseRectT<double> placeInAncestor(TileOrbelk* tile, TileOrbelk* ancestor) {
    // A tile of 2 degrees whose corner lies 4 degrees east and 2 north of the corner of an
    // ancestor of 8 degrees gets {0.5, 0.25, 0.25, 0.25}.
    const double whole = ancestor->sizeInDegrees(), part = tile->sizeInDegrees() / whole;
    return {degreesFrom(0, tile->corner.longitude - ancestor->corner.longitude) / whole,
            (tile->corner.latitude - ancestor->corner.latitude) / whole, part, part};
}

BaseString* nameOf(BaseDictionary* metadata) {
    return metadata->stringForKey(mapPackageKey::name, metadata->stringForKey(metadataKey::packageId, ""_S));
}

BaseGeoRect cornerBounds(BaseDictionary* metadata) {
    const auto southWest = BaseGeoPoint::fromDictionaryKeys(metadata, "leftLon"_S, "bottomLat"_S);
    const auto northEast = BaseGeoPoint::fromDictionaryKeys(metadata, "rightLon"_S, "topLat"_S);
    return normalized({southWest.longitude, southWest.latitude, northEast.longitude, northEast.latitude});
}

BaseGeoRect boundingBox(BaseDictionary* metadata, BaseString* key) {
    // A side that is missing becomes NaN and makes the rectangle invalid, where 0 would pass for a
    // real meridian or the equator.
    const auto side = [box = metadata->arrayForKey(key)](uint32_t index) { return box->doubleAtIndex(index, NAN); };
    return normalized({side(0), side(1), side(2), side(3)});
}

}  // namespace mapPackages
