#include "vectordata/tileclient/TileCache.h"

#include <sqlite3.h>

#include <algorithm>

#include "core/formats/BaseMD5.h"
#include "core/formats/JSONParser.h"
#include "core/io/BaseFile.h"
#include "core/objects/Description.h"
#include "core/sql/SQLCursor.h"
#include "core/text/Format.h"
#include "core/values/BaseBuffer.h"
#include "core/values/BaseDate.h"
#include "vectordata/tileclient/tileMessages.h"

namespace {

constexpr int32_t version = 12;
std::atomic<int64_t> totalSize = 0;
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

/// Also where there is no checksum to tell by.
bool fitsChecksum(BaseObject* data, BaseString* md5) {
    BaseString* checksum = TileCache::withoutMacroMark(md5);
    if (checksum->isEmpty()) return true;
    auto* bytes = cast<BaseBuffer>(data);
    return checksum->isEqual(bytes ? BaseMD5::md5HexOfBuffer(bytes) : BaseObject::toString(data));
}

/// As SQLite has it; codes have one digit.
int64_t lengthOf(BaseObject* data) {
    auto* bytes = cast<BaseBuffer>(data);
    return bytes ? static_cast<int64_t>(bytes->length()) : 1;
}

/// About what a row takes in the file.
int64_t costOfRow(int64_t dataLength) { return dataLength + 3 * (dataLength / 1024) + 70; }

}  // namespace

// The file and its transactions

TileCache::~TileCache() {
    release(database_);
    setSize(0);
}

bool TileCache::open() {
    SQLWrapper* database = SQLWrapper::open(path, SQLMode::Keep16Statements, createTables, hasOurVersion);
    if (!database) return false;
    BaseFile::deleteFile(draftOf(path));
    database_ = retain(database);
    takeOver(database);
    readTag(database);
    write("UPDATE areas SET expired_time=? WHERE expired_time IS NULL"_S, BaseDate::currentTime());
    return true;
}

void TileCache::takeOver(SQLWrapper* database) {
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
    database->executeQuery("PRAGMA data_version"_S, &dataVersion_);
    database->executeQuery("SELECT current_tag, tag_tiles_list FROM bake"_S, &tag, &tiles);
    const bool isSameEdition = objectsAreEqual(tag_, tag);  // else another program has begun a new one
    tag_ = tag;
    tagTiles_ = decodeTileList(tiles);
    isInTransaction_ = false;
    const auto isOutdated = [&](const auto& tile) {  // the file has its successor
        return !isSameEdition && tagTiles_->contains(static_cast<uint32_t>(tile.first));
    };
    const std::lock_guard changing(newTilesMutex_);
    std::erase_if(newTiles_, isOutdated);
    for (const auto& [id, tile] : newTiles_)
        if (tile.md5 && isSameEdition) tagTiles_->insert(static_cast<uint32_t>(id));
    hasUnsavedTiles_ = !newTiles_.empty();
    setSize(BaseFile::fileSizeAtPath(path) + newBytes_);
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
        if (!database->executeQuery("BEGIN IMMEDIATE"_S)) return false;
        followOtherPrograms();
    }
    return isInTransaction_ = true;
}

void TileCache::followOtherPrograms() {
    SQLWrapper* database = database_;
    const auto lock = database->scopedLock();
    if (isInTransaction_ || isReplaced(database)) return;
    int64_t current = dataVersion_;
    if (database->executeQuery("PRAGMA data_version"_S, &current) && current != dataVersion_) readTag(database);
}

template <class... A>
bool TileCache::write(BaseString* sql, const A&... arguments) {
    SQLWrapper* database = database_;
    const auto lock = database->scopedLock();
    if (beginTransaction(database) && database->executeQuery(sql, arguments...)) return true;
    recoverFromRollback(database);
    return false;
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
    setSize(BaseFile::fileSizeAtPath(path));
    const std::lock_guard changing(newTilesMutex_);
    newTiles_.clear();
    newBytes_ = 0;
    return true;
}

bool TileCache::writeNewTiles() {
    // Another program may have got the tile with a macro tile meanwhile.
    constexpr BaseString* sql = R"(
        INSERT INTO tiles VALUES(?,?,?) ON CONFLICT(id) DO UPDATE SET data=excluded.data, md5=
        CASE WHEN md5 GLOB '_*' AND excluded.md5 NOT GLOB '_*' THEN '_' ELSE '' END || excluded.md5)"_S;
    return std::ranges::all_of(newTiles_, [=, this](const auto& entry) {
        return write(sql, entry.first, entry.second.md5, entry.second.data);
    });
}

void TileCache::setSize(int64_t bytes) { totalSize += bytes - size_.exchange(bytes); }

int64_t TileCache::sizeOfAllCaches() { return totalSize; }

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
    recoverFromRollback(database);
    return false;
}

// Tiles

TileCache::Row TileCache::NewTile::row() const {
    Row row;
    row.length = lengthOf(data);
    row.md5 = BaseObject::retainAutorelease(md5.get());
    if (auto* code = cast<BaseNumber>(data.get())) row.code = code->intValue();
    return row;
}

std::optional<TileCache::NewTile> TileCache::newTile(int64_t id) const {
    const std::lock_guard reading(newTilesMutex_);
    const auto found = newTiles_.find(id);
    return found == newTiles_.end() ? std::nullopt : std::optional(found->second);
}

SQLWrapper* TileCache::readable() const {
    SQLWrapper* draft = draft_.get();
    return draft ? draft : database_.load();
}

std::optional<TileCache::Row> TileCache::row(int64_t id) {
    if (const auto tile = newTile(id)) return tile->row();
    SQLWrapper* database = readable();
    constexpr BaseString* sql =
        "SELECT length(data), md5, CASE typeof(data) WHEN 'integer' THEN data END FROM tiles WHERE id=?"_S;
    Row found;
    BaseNumber* code = nullptr;
    if (!database || !database->executeQuery(sql, id, &found.length, &found.md5, &code)) return std::nullopt;
    if (code) found.code = code->intValue();
    return found;
}

BaseObject* TileCache::data(int64_t id) {
    if (const auto tile = newTile(id)) return BaseObject::retainAutorelease(tile->data.get());
    SQLWrapper* database = readable();
    BaseObject* found = nullptr;
    return database && database->executeQuery("SELECT data FROM tiles WHERE id=?"_S, id, &found) ? found : nullptr;
}

bool TileCache::tryReading(const std::function<void()>& work) const {
    if (const SQLWrapper* database = readable()) return database->tryUnderLock(work);
    work();
    return true;
}

TileCache::CheckedData TileCache::checkedData(int64_t id) {
    if (const auto tile = newTile(id)) return {.data = BaseObject::retainAutorelease(tile->data.get())};
    SQLWrapper* database = readable();
    if (!database) return {};
    BaseString* md5 = nullptr;
    BaseObject* found = nullptr;
    const uint32_t damageBefore = database->damageCount();
    if (!database->executeQuery("SELECT md5, data FROM tiles WHERE id=?"_S, id, &md5, &found))
        return {.isDamaged = database->damageCount() != damageBefore};
    return fitsChecksum(found, md5) ? CheckedData{.data = found} : CheckedData{.isDamaged = true};
}

CompactNumberSet* TileCache::storedTiles() {
    // A walk through the table ends at the first damaged page.
    std::vector<uint32_t> ids = tagTiles_->numbers();
    int64_t id = 0;
    for (BaseString* walk : {"SELECT id FROM tiles ORDER BY id"_S, "SELECT id FROM tiles ORDER BY id DESC"_S})
        for (SQLCursor tile(database_, walk, &id); tile.hasRow; ++tile) ids.push_back(static_cast<uint32_t>(id));
    return make<CompactNumberSet>(std::move(ids));
}

bool TileCache::readTileList() {
    const CheckedData stored = tagTiles_->contains(tileListId) ? checkedData(signedId(tileListId)) : CheckedData{};
    if (stored.isDamaged) remove(tileListId);
    VectorTile::MacroTile* list = decodeMacroTile(cast<BaseBuffer>(stored.data));
    existingTiles_.set(list ? make<CompactNumberSet>(idsOf(list->tile_ids)) : nullptr);
    return list != nullptr;
}

CompactNumberSet* TileCache::missing(const CompactNumberSet& tiles) const {
    auto* missing = make<CompactNumberSet>(tiles.numbers());
    missing->subtract(*tagTiles_);
    if (CompactNumberSet* existing = existingTiles()) missing->intersect(*existing);
    return missing;
}

bool TileCache::store(uint32_t id, BaseString* md5, BaseObject* data) {
    const std::optional<Row> old = row(signedId(id));
    if (isReplaced(database_)) return false;
    {
        const std::lock_guard changing(newTilesMutex_);
        newTiles_[signedId(id)] = {md5, data};
    }
    newBytes_ += lengthOf(data);
    setSize(size_ + costOfRow(lengthOf(data)) - (old ? costOfRow(old->length) : 0));
    if (md5)
        tagTiles_->insert(id);
    else
        tagTiles_->remove(id);
    hasUnsavedTiles_ = true;

    constexpr int64_t mostBytesInMemory = 16 << 20;
    if (newBytes_ <= mostBytesInMemory || commit()) return true;
    const std::lock_guard changing(newTilesMutex_);
    newTiles_.erase(signedId(id));
    newBytes_ -= lengthOf(data);
    tagTiles_->remove(id);
    return false;
}

/// What changes a row needs it in the file.
bool TileCache::isWritten(uint32_t id) { return !newTile(signedId(id)) || commit(); }

void TileCache::confirm(uint32_t id) { hasUnsavedTiles_ |= tagTiles_->insert(id); }

bool TileCache::distrust(uint32_t id, BaseString* mark) {
    if (!isWritten(id)) return false;
    if (!write("UPDATE tiles SET md5=? WHERE id=?"_S, mark, signedId(id))) return false;
    hasUnsavedTiles_ |= tagTiles_->remove(id);
    return true;
}

bool TileCache::removeMacroMark(uint32_t id) {
    if (!isWritten(id)) return false;
    const std::optional<Row> tile = row(signedId(id));
    return !tile || write("UPDATE tiles SET md5=? WHERE id=?"_S, withoutMacroMark(tile->md5), signedId(id));
}

bool TileCache::remove(uint32_t id) {
    const std::optional<Row> old = row(signedId(id));
    if (!old) return true;
    if (!isWritten(id)) return false;
    if (!write("DELETE FROM tiles WHERE id=?"_S, signedId(id))) return false;
    setSize(size_ - costOfRow(old->length));
    tagTiles_->remove(id);
    hasUnsavedTiles_ = true;

    constexpr int64_t lengthWorthAVacuum = 100, pagesWorthACommit = 100;
    if (old->length > lengthWorthAVacuum) vacuum();
    return freedPages_ <= pagesWorthACommit || commit();
}

void TileCache::vacuum() {
    int64_t pages = 0;
    database_.load()->executeQuery("PRAGMA freelist_count"_S, &pages);
    if (pages > 0 && write("PRAGMA incremental_vacuum;"_S)) freedPages_ += pages;
}

// Areas

CompactNumberSet* TileCache::extendArea(BaseString* name, BaseString* checksum, CompactNumberSet* tiles) {
    int64_t id = 0;
    BaseBuffer* listed = nullptr;
    if (database_.load()->executeQuery(
            "SELECT id,tiles_list FROM areas WHERE name=? AND checksum=? AND tag=? AND expired_time IS NULL"_S, name,
            checksum, tag_.get(), &id, &listed)) {
        CompactNumberSet* all = decodeTileList(listed);
        if (all->unite(*tiles)) write("UPDATE areas SET tiles_list=? WHERE id=?"_S, encodeTileList(*all), id);
        return all;
    }
    expireArea(name);
    write("INSERT INTO `areas` VALUES(NULL,?,?,?,NULL,?,?)"_S, name, checksum, BaseDate::currentTime(), tag_.get(),
          encodeTileList(*tiles));
    return tiles;
}

CompactNumberSet* TileCache::lastTilesOfArea(BaseString* area, BaseString* checksum) {
    BaseBuffer* listed = nullptr;
    database_.load()->executeQuery(
        "SELECT tiles_list FROM areas WHERE name=? AND checksum=? ORDER BY id DESC LIMIT 1"_S, area, checksum, &listed);
    return decodeTileList(listed);
}

void TileCache::expireArea(BaseString* name) {
    write("UPDATE areas SET expired_time=? WHERE name=? AND expired_time IS NULL"_S, BaseDate::currentTime(), name);
}

CompactNumberSet* TileCache::outdatedAreaRows(bool onlyOldest) {
    auto* rows = make<CompactNumberSet>();
    constexpr BaseString* sql = "SELECT id FROM areas WHERE expired_time IS NOT NULL ORDER BY creation_time LIMIT ?"_S;
    uint32_t id = 0;
    for (SQLCursor area(database_, sql, onlyOldest ? 1 : -1, &id); area.hasRow; ++area) rows->insert(id);
    return rows;
}

CompactNumberSet* TileCache::tilesListedOnlyBy(const CompactNumberSet& rows) {
    // Row by row, so that loaders get their tiles meanwhile.
    SQLWrapper* database = database_;
    const auto withTilesOf = [=](int64_t row, auto use) {
        BaseAutoreleaseInstance pool;
        BaseBuffer* listed = nullptr;
        database->executeQuery("SELECT tiles_list FROM areas WHERE id=?"_S, row, &listed);
        use(*decodeTileList(listed));
    };
    auto* tiles = make<CompactNumberSet>();
    BaseTypedArray<BaseNumber>* allRows = nullptr;
    if (!database->executeQuery("SELECT id FROM areas"_S, &allRows)) return tiles;

    for (const uint32_t row : rows.numbers()) withTilesOf(row, [=](const auto& listed) { tiles->unite(listed); });
    for (BaseNumber* row : *allRows)
        if (!rows.contains(static_cast<uint32_t>(row->longLongValue())))
            withTilesOf(row->longLongValue(), [=](const auto& listed) { tiles->subtract(listed); });
    return tiles;
}

void TileCache::removeAreaRow(uint32_t row) { write("DELETE FROM areas WHERE id=?"_S, row); }

// Rebuilding a damaged file

CompactNumberSet* TileCache::rebuild(const Rescue& rescue) {
    commit();
    SQLWrapper* database = database_;
    BaseString* draftPath = draftOf(path);
    BaseFile::deleteFile(draftPath);
    Retained<SQLWrapper> draft = openDraft(draftPath);
    bool isWritten = draft && draft->executeQuery("BEGIN"_S);

    auto* rescued = make<CompactNumberSet>();
    const auto rescueTile = [&](uint32_t id) {
        BaseAutoreleaseInstance pool;
        BaseString* md5 = nullptr;
        BaseObject* data = nullptr;
        bool isThere = false;  // with a count there is always a row, and a missing tile is no failure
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
    std::erase_if(area, [](uint32_t id) { return signedId(id) < 0; });
    const double now = BaseDate::currentTime();
    return file->executeQuery("INSERT INTO `areas` VALUES(NULL,'#Rescued','',?,?,?,?)"_S, now, now, tag_.get(),
                              encodeTileList(*make<CompactNumberSet>(std::move(area)))) &&
           file->executeQuery("UPDATE bake SET metadata=?, current_tag=?, tag_tiles_list=?"_S, textOf(metadata),
                              tag_.get(), encodeTileList(*tagTiles_));
}
