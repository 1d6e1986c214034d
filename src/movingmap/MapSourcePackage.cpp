/*
 * Serves map tiles from a single package. `open` creates the package and answers whether it has
 * metadata; names, ids and tile pictures are then read through it, so `open` must come before the
 * other calls.
 */
#include "movingmap/MapSourcePackage.h"

#include "core/formats/BasePackage.h"
#include "core/values/BaseMutableBuffer.h"
#include "geography/tiles/TileAbstract.h"
#include "vectordata/sources/mapPackages.h"
#include "vectordataengine/database/VectorDatabaseMetadata.h"

MapSourcePackage::MapSourcePackage() : Object(false) {}

MapSourcePackage::~MapSourcePackage() = default;

bool MapSourcePackage::open() {
    package_ = makeRetained<BasePackage>(path(), false, false, BasePackage::DatabaseAndBinary, false);
    return package_->metadata();
}

void MapSourcePackage::close() { package_->close(); }

BaseDictionary* MapSourcePackage::metadata() { return package_->metadata(); }

BaseString* MapSourcePackage::displayName() { return mapPackages::nameOf(metadata()); }

BaseString* MapSourcePackage::uniqueId() { return metadata()->stringForKey(metadataKey::packageId); }

// The tile spells its own path inside the package, from the folder spread and the extension.
BaseBuffer* MapSourcePackage::tileData(TileAbstract* tile, BaseString* extension) {
    return package_->contentsOfFile(tile->path(tarsivexDirs(), extension), true);
}
