/*
 * Stores tiles and their checksums in an SQLite file, with the list of those valid under the
 * current tag, and rebuilds that file when it is damaged. New tiles wait in newTiles_ until commit
 * writes them and the list as one transaction; other changes go through write, which begins a
 * transaction when there is none. After a rollback or a change by another program, readTag brings
 * tag, valid tiles and size back in line with the file. Caches of one file share its connection,
 * where a serial number tells which may write.
 */
#include "vectordata/tileclient/TileCache.h"

#include <sqlite3.h>

#include <algorithm>

#include "core/formats/BaseMD5.h"
#include "core/formats/JSONParser.h"
#include "core/io/BaseFile.h"
#include "core/io/LowDiskSpaceMonitor.h"
#include "core/objects/Description.h"
#include "core/sql/SQLCursor.h"
#include "core/text/Format.h"
#include "core/values/BaseBuffer.h"
#include "core/values/BaseDate.h"
#include "vectordata/tileclient/tileMessages.h"

namespace {

/// Another one would delete every chart that users keep for offline use.
constexpr int32_t version = 12;
std::atomic<int64_t> totalSize = 0, totalNewBytes = 0;
/// Among the stored values of a connection: the serial number of the cache that may write.
constexpr BaseString* writerKey = "tileCacheWriter"_S;

// The vacuum mode can be chosen only before the first write.
constexpr BaseString* schema = R"(
    PRAGMA auto_vacuum = INCREMENTAL;
    CREATE TABLE "bake"("version" INTEGER, "metadata" TEXT, "current_tag" TEXT, "tag_tiles_list" BLOB);
    CREATE TABLE "tiles"("id" INTEGER PRIMARY KEY, "md5" TEXT, "data" BLOB);
    CREATE TABLE "areas"("id" INTEGER PRIMARY KEY, "name" TEXT, "checksum" TEXT, "creation_time" REAL_s,
                         "expired_time" REAL_s, "tag" TEXT, "tiles_list" BLOB);
    CREATE INDEX "areas_name" ON "areas"("name");)"_S;

// The single row of bake is made here because later changes to it are plain updates: without the
// row they would succeed and change nothing.
bool createTables(SQLWrapper* database) {
    return database->executeQuery(schema) &&
           database->executeQuery("INSERT INTO `bake` VALUES(?,?,?,?)"_S, version, nullptr, nullptr, nullptr);
}

bool hasOurVersion(SQLWrapper* database) {
    int32_t found = 0;
    return database->executeQuery("SELECT version FROM bake"_S, &found) && found == version;
}

bool hasTransaction(SQLWrapper* database) {
    return database->connection() && !sqlite3_get_autocommit(database->connection());
}

/// Where the content of a damaged file is gathered.
BaseString* draftOf(BaseString* path) { return formatted("%S-new", path); }

/// Without a journal: nobody needs a part of it.
Retained<SQLWrapper> openDraft(BaseString* path) {
    BaseAutoreleaseInstance pool;
    const Retained draft =
        SQLWrapper::open(path, SQLMode::Unshared | SQLMode::Replaceable, createTables, hasOurVersion);
    if (draft) draft->executeQuery("PRAGMA journal_mode=OFF"_S);
    return draft;
}

BaseString* textOf(BaseDictionary* metadata) {
    using namespace describe;
    return metadata ? BaseObject::toString(metadata, JSON | Compact | SortKeys | Relaxed | Base64Binary) : nullptr;
}

}  // namespace

// The file and its transactions

TileCache::TileCache(BaseString* path) : path(path), file_(path), size_(totalSize), newBytes_(totalNewBytes) {}

TileCache::~TileCache() { release(database_); }

bool TileCache::open(BaseString* substitute) {
    if (substitute) file_ = substitute;
    SQLWrapper* database = SQLWrapper::open(file_, SQLMode::Keep16Statements, createTables, hasOurVersion);
    if (!database) return false;
    BaseFile::deleteFile(draftOf(file_));
    // The order matters: write reads database_ and refuses unless takeOver has stored this cache's
    // serial number, and readTag sets the tag and the list before the first change.
    database_ = retain(database);
    takeOver(database);
    readTag(database);
    // Areas left open by an earlier run become outdated, so extendArea starts fresh rows for them.
    // This leaves a transaction open until the next commit.
    write("UPDATE areas SET expired_time=? WHERE expired_time IS NULL"_S, BaseDate::currentTime());
    return true;
}

void TileCache::takeOver(SQLWrapper* database) {
    // Under the lock no statement of the other cache can slip in before the rollback. If cache 2
    // had the file and cache 3 opens it, the stored value becomes 3, and isReplaced is then true
    // for cache 2.
    const auto lock = database->scopedLock();
    BaseObject::storedValues(database)->setObjectForKey(serialNumber_, writerKey);
    // Only the other cache knows which tiles are valid after its changes.
    if (hasTransaction(database)) database->executeQuery("ROLLBACK"_S);
}

bool TileCache::isReplaced(SQLWrapper* database) const {
    return BaseObject::storedValues(database)->longLongForKey(writerKey) != serialNumber_;
}

int64_t TileCache::nextSerialNumber() {
    static std::atomic<int64_t> count = 0;
    return ++count;
}

void TileCache::readTag(SQLWrapper* database) {
    BaseString* tag = nullptr;
    BaseBuffer* tiles = nullptr;
    isInTransaction_ = false;
    // Read before the tag, so that a change made between the two queries shows as a new version at
    // the next look.
    database->executeQuery("PRAGMA data_version"_S, &dataVersion_);
    if (!database->executeQuery("SELECT current_tag, tag_tiles_list FROM bake"_S, &tag, &tiles)) {
        dataVersion_ = 0;  // what is known still holds, and the next look reads anew
        return;
    }
    const bool isSameEdition = objectsAreEqual(tag_, tag);  // else another program has begun a new one
    tag_ = tag;
    tagTiles_ = decodeTileList(tiles);
    const auto isOutdated = [&](const auto& tile) {  // the file has its successor
        // Keys are signed, and the cast undoes that: -1 becomes 0xFFFFFFFF again, the number under
        // which the set knows the tile list.
        return !isSameEdition && tagTiles_->contains(static_cast<uint32_t>(tile.first));
    };
    const std::lock_guard changing(newTilesMutex_);
    std::erase_if(newTiles_, isOutdated);
    for (auto& [id, tile] : newTiles_) {
        // A tile that was fetched under the former tag stays to be written, but no longer counts
        // as valid. The valid ones must go into the set again, because the list from the file
        // doesn't know them yet.
        tile.isValid = tile.isValid && isSameEdition;
        if (tile.isValid) tagTiles_->insert(static_cast<uint32_t>(id));
    }
    hasUnsavedTiles_ = !newTiles_.empty();
    size_.set(BaseFile::fileSizeAtPath(file_) + newBytes_);
}

bool TileCache::recoverFromRollback(SQLWrapper* database) {
    if (!isInTransaction_ || hasTransaction(database)) return false;
    readTag(database);
    return true;
}

bool TileCache::beginTransaction(SQLWrapper* database) {
    if (isReplaced(database)) return false;
    recoverFromRollback(database);
    if (!hasTransaction(database)) {
        const sqlite3* connection = database->connection();
        if (!database->canBeWritten()) return false;
        if (database->connection() != connection) dataVersion_ = 0;  // each connection counts its own
        // On a full disk even a deletion lacks the room for a journal of what it replaces.
        const bool hasRoom =
            LowDiskSpaceMonitor::instance()->availableForImportantData() > LowDiskSpaceMonitor::reserve;
        // The journal mode can't be changed inside a transaction, so it is chosen before BEGIN.
        // With the journal in memory, a crash in the middle of writing can leave the file damaged,
        // hence only where space is short.
        database->executeQuery(hasRoom ? "PRAGMA journal_mode=DELETE"_S : "PRAGMA journal_mode=MEMORY"_S);
        if (!database->executeQuery("BEGIN IMMEDIATE"_S)) return false;
        // Looks again now that nobody else can write. isInTransaction_ must still be false here,
        // or this would return at once; readTag clears the flag too, so it is set only afterwards.
        followOtherPrograms();
    }
    return isInTransaction_ = true;
}

void TileCache::followOtherPrograms() {
    SQLWrapper* database = database_;
    const auto lock = database->scopedLock();
    if (isInTransaction_ || isReplaced(database)) return;
    // SQLite changes this number for a connection when another connection commits, not for its own
    // commits, so the cache's own writes cause no new reading.
    int64_t current = dataVersion_;
    if (database->executeQuery("PRAGMA data_version"_S, &current) && current != dataVersion_) readTag(database);
}

bool TileCache::commit() {
    BaseAutoreleaseInstance pool;
    SQLWrapper* database = database_;
    const auto lock = database->scopedLock();
    if (recoverFromRollback(database)) return false;
    if (!isInTransaction_ && !hasUnsavedTiles_) return true;
    if (!beginTransaction(database) || !writeNewTiles()) return false;
    if (hasUnsavedTiles_ && !write("UPDATE bake SET tag_tiles_list=?"_S, encodeTileList(*tagTiles_))) return false;
    if (!write("COMMIT"_S)) return false;
    isInTransaction_ = hasUnsavedTiles_ = false;
    freedPages_ = 0;
    size_.set(BaseFile::fileSizeAtPath(file_));
    // Emptied only after COMMIT: readers look here first and then in the file, so they find a tile
    // in one of the two. After a failure above, the tiles are still here for the next attempt.
    const std::lock_guard changing(newTilesMutex_);
    newTiles_.clear();
    newBytes_.set(0);
    return true;
}

bool TileCache::writeNewTiles() {
    // Another program may have got the tile with a macro tile meanwhile.
    constexpr BaseString* sql = R"(
        INSERT INTO tiles VALUES(?,?,?) ON CONFLICT(id) DO UPDATE SET data=excluded.data, md5=
        CASE WHEN md5 GLOB '_*' AND excluded.md5 NOT GLOB '_*' THEN '_' ELSE '' END || excluded.md5)"_S;
    // Stops at the first failure. A stored checksum "_ab" followed by "cd" becomes "_cd", so the
    // tile keeps its macro mark, while a new "_" is taken as it is. GLOB reads the underscore
    // literally, unlike LIKE.
    return std::ranges::all_of(newTiles_, [=, this](const auto& entry) {
        return write(sql, entry.first, entry.second.md5, entry.second.data);
    });
}

int64_t TileCache::sizeOfAllCaches() { return totalSize; }
int64_t TileCache::unsavedBytesOfAllCaches() { return totalNewBytes; }

// Metadata

BaseDictionary* TileCache::readMetadata() {
    BaseString* text = nullptr;
    database_.load()->executeQuery("SELECT metadata FROM bake"_S, &text);
    return cast<BaseDictionary>(JSONParser::parseForeignJSON(text));
}

bool TileCache::saveMetadata(BaseDictionary* metadata, BaseString* tag) {
    BaseString* text = textOf(metadata);
    SQLWrapper* database = database_;
    const auto lock = database->scopedLock();
    // Must come first: the ROLLBACK below would otherwise hit the transaction of the cache that
    // now owns the connection.
    if (isReplaced(database)) return false;
    if (write("UPDATE bake SET metadata=?, current_tag=?"_S, text, tag)) {
        if (!objectsAreEqual(tag, tag_)) {
            tag_ = tag;
            tagTiles_ = makeRetained<CompactNumberSet>();
            hasUnsavedTiles_ = true;
        }
        if (commit()) return true;
    }
    if (hasTransaction(database)) database->executeQuery("ROLLBACK"_S);
    // isInTransaction_ is still set after the ROLLBACK, which makes this read the old tag and list
    // back from the file.
    recoverFromRollback(database);
    return false;
}

// Rebuilding a damaged file

bool TileCache::isDamaged() const {
    SQLWrapper* database = database_;
    database->searchForDamageIfDoubtful();
    return database->damageCount() > 0;
}

CompactNumberSet* TileCache::rebuild(const Rescue& rescue) {
    commit();
    SQLWrapper* database = database_;
    BaseString* draftPath = draftOf(file_);
    BaseFile::deleteFile(draftPath);
    Retained<SQLWrapper> draft = openDraft(draftPath);
    bool isWritten = draft && draft->executeQuery("BEGIN"_S);

    auto* rescued = make<CompactNumberSet>();
    const auto rescueTile = [&](uint32_t id) {
        BaseAutoreleaseInstance pool;
        BaseString* md5 = nullptr;
        BaseObject* data = nullptr;
        bool isThere = false;  // with a count there is always a row, and a missing tile is no failure
        // A failed query is ambiguous. If the count has risen, this tile is damaged and is
        // skipped; if not, something like a lock is in the way and the walk ends, so that readable
        // tiles are not taken for lost.
        const uint32_t damageBefore = database->damageCount();
        if (!database->executeQuery("SELECT count(*), md5, data FROM tiles WHERE id=?"_S, signedId(id), &isThere, &md5,
                                    &data))
            return database->damageCount() != damageBefore;
        if (!isThere || (rescue.checksumsFit && !fitsChecksum(data, md5))) return true;
        rescued->insert(id);
        isWritten = isWritten && draft->executeQuery("INSERT INTO tiles VALUES(?,?,?)"_S, signedId(id), md5, data);
        return rescue.shouldGoOn();
    };
    const bool isGoneThrough = std::ranges::all_of(storedTiles()->numbers(), rescueTile);
    if (isGoneThrough) tagTiles_->intersect(*rescued);
    isWritten = isWritten && isGoneThrough && describeRescuedTiles(draft, *rescued, rescue.metadata) &&
                draft->executeQuery("COMMIT"_S);
    if (isWritten) {
        draft_.set(draft);  // the copying may take a while
        const auto lock = database->scopedLock();
        if (!isReplaced(database) && database->replaceContent(draft)) readTag(database);
    }
    draft_.set(nullptr);
    draft = nullptr;  // closes it
    BaseFile::deleteFile(draftPath);
    return isGoneThrough ? rescued : nullptr;
}

bool TileCache::describeRescuedTiles(SQLWrapper* file, const CompactNumberSet& tiles, BaseDictionary* metadata) {
    // As one outdated area, so that those can leave the cache which no area comes to need again.
    std::vector<uint32_t> area = tiles.numbers();
    // Records such as the tile list, whose signed number is -1, are rescued but put into no area,
    // so that they don't leave the cache with it.
    std::erase_if(area, [](uint32_t id) { return signedId(id) < 0; });
    const double now = BaseDate::currentTime();
    return file->executeQuery("INSERT INTO `areas` VALUES(NULL,'#Rescued','',?,?,?,?)"_S, now, now, tag_.get(),
                              encodeTileList(*make<CompactNumberSet>(std::move(area)))) &&
           file->executeQuery("UPDATE bake SET metadata=?, current_tag=?, tag_tiles_list=?"_S, textOf(metadata),
                              tag_.get(), encodeTileList(*tagTiles_));
}
