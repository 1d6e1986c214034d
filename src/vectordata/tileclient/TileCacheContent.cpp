// The tiles in the cache, and which areas needed them.
#include <algorithm>

#include "core/formats/BaseMD5.h"
#include "core/sql/SQLCursor.h"
#include "core/values/BaseBuffer.h"
#include "core/values/BaseDate.h"
#include "vectordata/tileclient/TileCache.h"
#include "vectordata/tileclient/tileMessages.h"

namespace {

/// As SQLite has it; codes have one digit.
int64_t lengthOf(BaseObject* data) {
    auto* bytes = cast<BaseBuffer>(data);
    return bytes ? static_cast<int64_t>(bytes->length()) : 1;
}

/// About what a row takes in the file.
int64_t costOfRow(int64_t dataLength) { return dataLength + 3 * (dataLength / 1024) + 70; }

}  // namespace

// Tiles

TileCache::Row TileCache::NewTile::row() const {
    Row row;
    row.length = lengthOf(data);
    // Autoreleased because Row holds a bare pointer, and the tile it comes from is a copy that is
    // gone once the caller returns.
    row.md5 = BaseObject::retainAutorelease(md5.get());
    if (auto* code = cast<BaseNumber>(data.get())) row.code = code->intValue();
    return row;
}

bool TileCache::fitsChecksum(BaseObject* data, BaseString* md5) {
    BaseString* checksum = withoutMacroMark(md5);
    // With the macro mark taken off, "_" alone leaves nothing to compare and passes. A code is
    // compared by its text, so 2 fits the checksum "2".
    if (checksum->isEmpty()) return true;
    auto* bytes = cast<BaseBuffer>(data);
    return BaseMD5::areEqual(checksum, bytes ? BaseMD5::md5HexOfBuffer(bytes) : BaseObject::toString(data));
}

std::optional<TileCache::NewTile> TileCache::newTile(int64_t id) const {
    const std::lock_guard reading(newTilesMutex_);
    const auto found = newTiles_.find(id);
    // A copy, made under the lock, since commit may empty the map while a reader on another thread
    // still uses the tile.
    return found == newTiles_.end() ? std::nullopt : std::optional(found->second);
}

SQLWrapper* TileCache::readable() const {
    SQLWrapper* draft = draft_.get();
    return draft ? draft : database_.load();
}

std::optional<TileCache::Row> TileCache::row(int64_t id) {
    // The map comes first, because the file may still hold the tile's former content under the
    // same number.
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

int64_t TileCache::sizeOf(const CompactNumberSet& tiles) {
    int64_t size = 0;
    for (const uint32_t id : tiles.numbers()) {
        BaseAutoreleaseInstance pool;
        if (const std::optional<Row> tile = row(signedId(id))) size += costOfRow(tile->length);
    }
    return size;
}

BaseObject* TileCache::data(int64_t id) {
    if (const auto tile = newTile(id)) return BaseObject::retainAutorelease(tile->data.get());
    SQLWrapper* database = readable();
    BaseObject* found = nullptr;
    return database && database->executeQuery("SELECT data FROM tiles WHERE id=?"_S, id, &found) ? found : nullptr;
}

bool TileCache::tryReading(const std::function<void()>& work) const {
    if (SQLWrapper* database = readable()) return database->tryReading(work);
    work();
    return true;
}

TileCache::CheckedData TileCache::checkedData(int64_t id) {
    if (const auto tile = newTile(id)) return {.data = BaseObject::retainAutorelease(tile->data.get())};
    SQLWrapper* database = readable();
    if (!database) return {};
    BaseString* md5 = nullptr;
    BaseObject* found = nullptr;
    // Tells a tile that is absent or locked, where the count stays, from one whose page is
    // damaged, where it rises.
    const uint32_t damageBefore = database->damageCount();
    if (!database->executeQuery("SELECT md5, data FROM tiles WHERE id=?"_S, id, &md5, &found))
        return {.isDamaged = database->damageCount() != damageBefore};
    return fitsChecksum(found, md5) ? CheckedData{.data = found} : CheckedData{.isDamaged = true};
}

CompactNumberSet* TileCache::storedTiles() {
    // A walk through the table ends at the first damaged page.
    std::vector<uint32_t> ids = tagTiles_->numbers();
    int64_t id = 0;
    // The second walk comes from the other end. If the page with tile 5 of 1 to 9 is damaged, the
    // first gives 1 to 4 and the second 9 to 6.
    for (BaseString* walk : {"SELECT id FROM tiles ORDER BY id"_S, "SELECT id FROM tiles ORDER BY id DESC"_S})
        for (SQLCursor tile(database_, walk, &id); tile.hasRow; ++tile) ids.push_back(static_cast<uint32_t>(id));
    return make<CompactNumberSet>(std::move(ids));
}

bool TileCache::readTileList() {
    const CheckedData stored = tagTiles_->contains(tileListId) ? checkedData(signedId(tileListId)) : CheckedData{};
    if (stored.isDamaged) remove(tileListId);
    VectorTile::MacroTile* list = decodeMacroTile(cast<BaseBuffer>(stored.data));
    // The list has the form of a macro tile whose tile_ids name what the server has. Without one
    // this is null and not an empty set, with which missing would intersect and then report no
    // tile at all.
    existingTiles_.set(list ? make<CompactNumberSet>(idsOf(list->tile_ids)) : nullptr);
    return list != nullptr;
}

CompactNumberSet* TileCache::missing(const CompactNumberSet& tiles) const {
    auto* missing = make<CompactNumberSet>(tiles.numbers());
    // Of 1, 2 and 3, with 2 valid and only 1 and 2 on the server, this leaves 1.
    missing->subtract(*tagTiles_);
    if (CompactNumberSet* existing = existingTiles()) missing->intersect(*existing);
    return missing;
}

bool TileCache::store(uint32_t id, BaseString* md5, BaseObject* data) {
    // Taken before the map changes, as afterwards row would return the new tile and its own size
    // would be subtracted.
    const std::optional<Row> old = row(signedId(id));
    if (isReplaced(database_)) return false;
    {
        const std::lock_guard changing(newTilesMutex_);
        newTiles_[signedId(id)] = {md5, data, md5 != nullptr};
    }
    newBytes_.set(newBytes_ + lengthOf(data));
    // A tile of 2048 bytes that replaces one of 1024 adds 2048 + 6 + 70 = 2124 and takes off 1024
    // + 3 + 70 = 1097, so the estimate grows by 1027.
    size_.set(size_ + costOfRow(lengthOf(data)) - (old ? costOfRow(old->length) : 0));
    if (md5)
        tagTiles_->insert(id);
    else
        tagTiles_->remove(id);
    hasUnsavedTiles_ = true;

    constexpr int64_t mostBytesInMemory = 16 << 20;
    // Up to 16777216 bytes wait in memory. Beyond that a failed commit makes the tile go again, so
    // that memory doesn't keep growing while the file can't be written.
    if (newBytes_ <= mostBytesInMemory || commit()) return true;
    const std::lock_guard changing(newTilesMutex_);
    newTiles_.erase(signedId(id));
    newBytes_.set(newBytes_ - lengthOf(data));
    tagTiles_->remove(id);
    return false;
}

/// What changes a row needs it in the file.
bool TileCache::isWritten(uint32_t id) { return !newTile(signedId(id)) || commit(); }

void TileCache::confirm(uint32_t id) { hasUnsavedTiles_ |= tagTiles_->insert(id); }

bool TileCache::doubtMacroContents() {
    std::vector<uint32_t> trusted = tagTiles_->numbers();
    const auto cameWithMacroTile = [this](uint32_t id) {
        BaseAutoreleaseInstance pool;
        const std::optional<Row> tile = row(signedId(id));
        // Only the bare mark counts: a tile with "_ab" has a checksum of its own and stays valid.
        return tile && objectsAreEqual(tile->md5, macroMark);
    };
    if (std::erase_if(trusted, cameWithMacroTile) == 0) return false;
    tagTiles_ = makeRetained<CompactNumberSet>(std::move(trusted));
    hasUnsavedTiles_ = true;
    commit();
    return true;
}

bool TileCache::distrust(uint32_t id, BaseString* mark) {
    // The UPDATE would not meet a tile that is still in memory, and the next commit would write
    // its checksum over the change.
    if (!isWritten(id)) return false;
    if (!write("UPDATE tiles SET md5=? WHERE id=?"_S, mark, signedId(id))) return false;
    hasUnsavedTiles_ |= tagTiles_->remove(id);
    return true;
}

bool TileCache::removeMacroMark(uint32_t id) {
    if (!isWritten(id)) return false;
    const std::optional<Row> tile = row(signedId(id));
    // "_ab" becomes "ab", and "_" becomes an empty text rather than null, so the tile still counts
    // as one that can be relied on.
    return !tile || write("UPDATE tiles SET md5=? WHERE id=?"_S, withoutMacroMark(tile->md5), signedId(id));
}

bool TileCache::remove(uint32_t id) {
    const std::optional<Row> old = row(signedId(id));
    if (!old) return true;
    // A waiting tile must reach the file first, or the next commit would bring it back after the
    // deletion.
    if (!isWritten(id)) return false;
    if (!write("DELETE FROM tiles WHERE id=?"_S, signedId(id))) return false;
    size_.set(size_ - costOfRow(old->length));
    tagTiles_->remove(id);
    hasUnsavedTiles_ = true;

    constexpr int64_t lengthWorthAVacuum = 100, pagesWorthACommit = 100;
    if (old->length > lengthWorthAVacuum) vacuum();
    // The file shrinks only at a commit, so after more than 100 freed pages one is made without
    // waiting for the caller's.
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
    // Kept from the start, since a write below may take over another tag from the file, for which
    // these tiles were not fetched.
    BaseString* edition = tag();
    if (database_.load()->executeQuery(
            "SELECT id,tiles_list FROM areas WHERE name=? AND checksum=? AND tag=? AND expired_time IS NULL"_S, name,
            checksum, edition, &id, &listed)) {
        CompactNumberSet* all = decodeTileList(listed);
        if (all->unite(*tiles)) write("UPDATE areas SET tiles_list=? WHERE id=?"_S, encodeTileList(*all), id);
        return all;
    }
    // Reached when no current row fits the name, checksum and tag. Expiring the former row first
    // keeps one current row per name.
    expireArea(name);
    write("INSERT INTO `areas` VALUES(NULL,?,?,?,NULL,?,?)"_S, name, checksum, BaseDate::currentTime(), edition,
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
    // A limit of -1 means none to SQLite.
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
    // Without the list of all rows nothing can be ruled out, so the answer is the empty set and no
    // tile looks free to go.
    if (!database->executeQuery("SELECT id FROM areas"_S, &allRows)) return tiles;

    // Adds first and subtracts afterwards: if row 1 lists 5 and 6 and row 2 lists 6, asking for
    // row 1 leaves 5.
    for (const uint32_t row : rows.numbers()) withTilesOf(row, [=](const auto& listed) { tiles->unite(listed); });
    for (BaseNumber* row : *allRows)
        if (!rows.contains(static_cast<uint32_t>(row->longLongValue())))
            withTilesOf(row->longLongValue(), [=](const auto& listed) { tiles->subtract(listed); });
    return tiles;
}

void TileCache::removeAreaRow(uint32_t row) { write("DELETE FROM areas WHERE id=?"_S, row); }
