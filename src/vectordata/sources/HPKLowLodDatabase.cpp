/*
 * Composes the coarse levels that a map package lacks, each picture from its four children, and
 * keeps them in a database. Enqueued packages are worked on in the object's own thread: the
 * fingerprint decides whether anything is to be done, then all levels are written as a draft that
 * replaces the former edition in one transaction. Meanwhile tileContent goes on serving stored
 * pictures. If the database can't be opened, no thread is started, packages are ignored and
 * lookups give null.
 */
#include "vectordata/sources/HPKLowLodDatabase.h"

#include <algorithm>
#include <memory>

#include "core/containers/BaseSet.h"
#include "core/formats/BaseReadOnlyPackage.h"
#include "core/images/BaseImage.h"
#include "core/io/StoragePaths.h"
#include "core/logging/log.h"
#include "core/notifications/NotificationCenter.h"
#include "core/objects/SharedInstanceHolder.h"
#include "core/sql/SQLWrapper.h"
#include "core/values/BaseDate.h"
#include "core/values/BaseMutableBuffer.h"
#include "geography/tiles/TileOrbelk.h"
#include "vectordata/sources/mapPackages.h"
#include "vectordata/sources/tilePicture.h"
#include "vectordataengine/database/VectorDatabaseMetadata.h"
#include "vectordataengine/styles/VectorEngineLuaStyle.h"

using mapPackages::pictureSize;

namespace {

// Has to change along with the tables or the way pictures are composed: the stored fingerprints
// tell only of the package, so old pictures would pass as current.
constexpr int32_t formatVersion = 1;
/// Stands among a package's pictures, with the fingerprint of the edition that they show.
constexpr BaseString* editionEntry = "edition"_S;

// The index isn't unique, so the database itself doesn't prevent two pictures of one name; compose
// has to delete the old rows first.
bool createTables(SQLWrapper* database) {
    return database->executeQuery(
               "CREATE TABLE \"bake\"(\"creation_time\" REAL_s, \"version\" INTEGER);\n"
               "CREATE TABLE tiles(package_unique_ID TEXT, tile_name TEXT, tile_content BLOB);\n"
               "CREATE INDEX tiles_idx ON tiles(package_unique_ID, tile_name);"_S) &&
           database->executeQuery("INSERT INTO `bake` VALUES(?,?)"_S, BaseDate::currentTime(), formatVersion);
}

bool hasOurVersion(SQLWrapper* database) {
    int32_t version = 0;
    return database->executeQuery("SELECT version FROM bake"_S, &version) && version == formatVersion;
}

BaseSet* coarsestTilesOf(BaseReadOnlyPackage* package) {
    // Must be in ascending order for the binary search below.
    const std::vector<int32_t> levels = mapPackages::levelsOf(package->metadata());
    auto* tiles = make<BaseSet>();
    int32_t coarsest = std::numeric_limits<int32_t>::min();
    for (auto* name : *package->entryNames()) {
        const BaseAutoreleaseInstance pool;
        if (!name->hasSuffix(".png"_S)) continue;
        try {
            auto* tile = make<TileOrbelk>(name);
            // A higher level number is coarser here. For tiles of levels 3, 5, 4 and 5, the set
            // holds the first, is emptied for the second, ignores the third and takes the fourth.
            if (tile->level < coarsest || !std::ranges::binary_search(levels, tile->level)) continue;
            if (tile->level > std::exchange(coarsest, tile->level)) tiles->removeAllObjects();
            tiles->addObject(tile);
        } catch (const TileConstructException&) {
            logDebug("%S in a map package is no tile", name);
        }
    }
    return tiles;
}

// Being a set, it holds a parent once though up to four children name it. Tiles without a parent
// add nothing, which in the end stops storeAllLevels.
BaseSet* parentsOf(BaseSet* tiles) {
    auto* parents = make<BaseSet>();
    for (auto* tile : *tiles)
        if (TileOrbelk* parent = cast<TileOrbelk>(tile)->parent()) parents->addObject(parent);
    return parents;
}

/// As a PNG file has it.
ImagePixel withoutPremultiplying(ImagePixel pixel) {
    // Also keeps the division below from dividing by zero.
    if (pixel.alpha == 0) return {};
    const auto channel = [=](uint8_t value) {
        // Adding half of alpha rounds to the nearest: 64 at alpha 128 gives (16320 + 64) / 128 =
        // 128. A channel above its alpha, such as 130 at 128, would give 259 and is held at 255.
        return static_cast<uint8_t>(std::min((value * 255 + pixel.alpha / 2) / pixel.alpha, 255));
    };
    return {channel(pixel.red), channel(pixel.green), channel(pixel.blue), pixel.alpha};
}

/// The four children side by side; `read` gives the bytes under a name, or null.
template <class Read>
BaseBuffer* composePicture(TileOrbelk* parent, Read read) {
    constexpr uint32_t half = pictureSize / 2;
    BaseImage* picture = BaseImage::imageWithSize(pictureSize, pictureSize, 4);
    if (!picture) return nullptr;
    // So that what is transparent doesn't darken the chart's edge a little more at each level.
    const ImageCreationScope scope(imageOption::Premultiplied);
    for (auto* child : *parent->children()) {
        BaseImage* part = decodeTilePicture(read(mapPackages::pictureName(child)));
        // Masks come only from the package. Pictures composed here are stored without one, as
        // their transparency is already in the pixels.
        BaseImage* mask = part ? decodeTilePicture(read(mapPackages::maskName(child))) : nullptr;
        if (mask) part = part->copyWhereMaskOpaque(mask);
        if (part) part = part->scaledImage(half, half);
        // A missing or unreadable child leaves its quarter of the picture unpainted; the other
        // children are still drawn.
        if (!part) continue;

        const BaseRectT<double> place = mapPackages::placeInAncestor(child, parent);
        // Places count upwards while pixel rows count downwards, so a child with y above 0 goes
        // into the upper half.
        const uint32_t left = place.x > 0 ? half : 0, top = place.y > 0 ? 0 : half;
        for (uint32_t y = 0; y < half; ++y)
            std::transform(part->pixelRow(y), part->pixelRow(y) + half, picture->pixelRow(top + y) + left,
                           withoutPremultiplying);
    }
    return BaseImage::encodePNG(picture);
}

}  // namespace

HPKLowLodDatabase* HPKLowLodDatabase::sharedInstance() { return ::sharedInstance<HPKLowLodDatabase>(); }

HPKLowLodDatabase::HPKLowLodDatabase()
    : HPKLowLodDatabase(StoragePaths::cacheDirectory()->stringByAppendingPathComponent("hpk_low_lods.db"_S)) {}

HPKLowLodDatabase::HPKLowLodDatabase(BaseString* path)
    : database_(SQLWrapper::open(path, SQLMode::Replaceable | SQLMode::Keep8Statements, createTables, hasOurVersion)) {
    if (database_) startThread();
}

HPKLowLodDatabase::~HPKLowLodDatabase() = default;

void HPKLowLodDatabase::enqueue(BaseReadOnlyPackage* package) {
    // The package is retained by the task, as the caller may let go of it before the thread gets
    // there.
    if (database_) runOnThread([this, package = Retained(package)] { compose(package); });
}

BaseBuffer* HPKLowLodDatabase::tileContent(BaseString* packageId, BaseString* tileName) {
    BaseBuffer* content = nullptr;
    if (database_)
        database_->executeQuery("SELECT tile_content FROM tiles WHERE package_unique_ID=? AND tile_name=?"_S, packageId,
                                tileName, &content);
    return content;
}

void HPKLowLodDatabase::compose(BaseReadOnlyPackage* package) {
    BaseString* packageId = package->metadata()->stringForKey(metadataKey::packageId);
    if (!packageId) return;
    const uint64_t fingerprint = package->fingerprint();
    auto* edition = BaseBuffer::bufferWithBytes(&fingerprint, sizeof fingerprint);
    BaseString* anyTile = nullptr;
    // Asked before the old rows are deleted, as it tells a replacement from a first edition.
    const bool hasPictures = database_->executeQuery(
        "SELECT tile_name FROM tiles WHERE package_unique_ID = ? LIMIT 1"_S, packageId, &anyTile);
    // The edition entry is committed together with the pictures, so finding the same fingerprint
    // means that the set is complete.
    if (objectsAreEqual(tileContent(packageId, editionEntry), edition) || !database_->executeQuery("BEGIN"_S)) return;

    // The connection is not locked meanwhile: a large package takes minutes, and the map reads others.
    const auto rollBack = [](SQLWrapper* database) { database->executeQuery("ROLLBACK"_S); };
    // Owns nothing: its deleter rolls back on every way out before the release, be it a failed
    // statement or an exception.
    std::unique_ptr<SQLWrapper, decltype(rollBack)> unfinished(database_.get());
    BaseString* draftId = formatted("%S, draft", packageId);  // the map goes on reading the edition before
    // The draft's id is needed despite the transaction, since tileContent reads through the same
    // connection and would see unfinished rows. The old rows must be deleted before the draft
    // takes over their id, or the new ones would go with them.
    if (!storeAllLevels(package, draftId) || !storeEntry(draftId, editionEntry, edition) ||
        !database_->executeQuery("DELETE FROM tiles WHERE package_unique_ID = ?"_S, packageId) ||
        !database_->executeQuery("UPDATE tiles SET package_unique_ID = ? WHERE package_unique_ID = ?"_S, packageId,
                                 draftId) ||
        !database_->executeQuery("COMMIT"_S))
        return;
    // After the commit there is nothing left to roll back.
    std::ignore = unfinished.release();
    if (hasPictures) ++replacementCount_;
    NotificationCenter::notify(notification::mapStyleChanged, Dict(), this);
}

bool HPKLowLodDatabase::storeEntry(BaseString* packageId, BaseString* name, BaseBuffer* content) {
    return database_->executeQuery("INSERT INTO tiles VALUES(?,?,?)"_S, packageId, name, content);
}

bool HPKLowLodDatabase::storeAllLevels(BaseReadOnlyPackage* package, BaseString* packageId) {
    bool hasStoredLevel = false;
    const auto readChild = [&](BaseString* name) {
        // The first composed level is made from the package's own pictures, every further one from
        // the level just stored under the draft's id.
        return hasStoredLevel ? tileContent(packageId, name) : package->findRecord(name);
    };
    for (BaseSet* tiles = parentsOf(coarsestTilesOf(package)); tiles->count() > 0; tiles = parentsOf(tiles)) {
        for (auto* item : *tiles) {
            const BaseAutoreleaseInstance pool;
            checkCancellation();
            auto* tile = cast<TileOrbelk>(item);
            BaseBuffer* picture = composePicture(tile, readChild);
            // One failure gives up the whole package; the caller then rolls back the levels stored
            // so far.
            if (!picture || !storeEntry(packageId, mapPackages::pictureName(tile), picture)) return false;
        }
        // Set only after a complete level, so that all its tiles draw on the same place.
        hasStoredLevel = true;
    }
    // False when the package had no tile with a parent, so no edition is recorded for it.
    return hasStoredLevel;
}
