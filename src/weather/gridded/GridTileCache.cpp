/*
 * Keeps tiles and their description in an SQLite file and tracks which tiles are still to be
 * loaded. A row of the tile table is in one of two states: loaded, with a load time and data, or a
 * placeholder whose load time is null. Marking creates placeholders, `tilesToLoad` picks from the
 * marked rows, and `store` fills them and takes the marks away. Changes of several statements run
 * in one transaction, so marks, tiles and description stay consistent.
 */
#include "weather/gridded/GridTileCache.h"

#include "core/io/writableCachePath.h"
#include "core/logging/log.h"
#include "core/sql/SQLCursor.h"
#include "core/sql/inTransaction.h"
#include "core/values/BaseMutableBuffer.h"
#include "weather/gridded/GridDefinition.h"
#include "weather/gridded/Zorvet.h"

namespace {

// Must be raised when the tables or the meaning of their contents change: `fits` then turns down
// the files written before.
constexpr int32_t fileVersion = 1;

template <class... A>
std::vector<int64_t> selectIdentifiers(SQLWrapper* database, BaseString* sql, const A&... arguments) {
    // All rows are collected before returning, so the cursor is gone by the time the caller
    // changes the table.
    std::vector<int64_t> identifiers;
    int64_t identifier = 0;
    for (SQLCursor row(database, sql, arguments..., &identifier); row.hasRow; ++row) identifiers.push_back(identifier);
    return identifiers;
}

bool executeForEach(SQLWrapper* database, BaseString* sql, std::span<const int64_t> identifiers) {
    // Stops at the first failure; an empty list succeeds. The pool frees the temporaries of each
    // step, however long the list is.
    return std::ranges::all_of(identifiers, [=](int64_t identifier) {
        BaseAutoreleaseInstance pool;
        return database->executeQuery(sql, identifier);
    });
}

bool storeTile(SQLWrapper* database, const Zorvet& answer, std::size_t number, const GridDefinition& definition) {
    BaseAutoreleaseInstance pool;
    const auto headerBytes = answer.tileHeader(number);
    const Zorvet::TileHeader header(headerBytes);
    // The id is worked out from the tile's own header and not from what was asked for. Its time is
    // the answer's reference time plus the tile's offset, reduced to a step.
    const GridTileId id{header.tile, header.level, header.variable,
                        definition.timeIndex(answer.referenceTime() + header.timeOffset)};
    auto* packed = make<BaseMutableBuffer>();
    answer.copyTileData(number, packed, false);
    // Replaces a placeholder or an older copy of the same id; the 0 leaves the new row unmarked.
    return database->executeQuery("INSERT OR REPLACE INTO zorvet VALUES(?,0,?,?,?)"_S, id.packed(),
                                  answer.referenceTime(),
                                  BaseBuffer::bufferWithBytes(headerBytes.data(), headerBytes.size()), packed);
}

}  // namespace

GridTileCache::GridTileCache(BaseString* path, double tileWidth, double tileHeight)
    : tileWidth(tileWidth), tileHeight(tileHeight) {
    logDebug("Opening weather database '%S'", path);
    // The check runs while the file is being opened and reads the tile size, which the
    // initialisers have already set.
    database_ = SQLWrapper::openWithCreationQuery(
        writableCachePath(path), SQLMode::Replaceable | SQLMode::Keep16Statements,
        "CREATE TABLE info (version, tile_width, tile_height, source, levels);"
        "CREATE TABLE zorvet (id INTEGER PRIMARY KEY, needs_update DEFAULT 0, loadtime REAL_s, imgHeader, data);"_S,
        [this](SQLWrapper* database) { return fits(database); });
}

GridTileCache::~GridTileCache() = default;

bool GridTileCache::fits(SQLWrapper* database) const {
    int32_t otherRows = 0;
    // The columns are tested first, as the query needs them. A table without a description still
    // fits, because only rows that differ are counted; IS makes a null differ too.
    return database->hasColumn("info"_S, "version"_S) && database->hasColumn("zorvet"_S, "id"_S) &&
           database->executeQuery(
               "SELECT count(*) FROM info WHERE NOT (version IS ? AND tile_width IS ? AND tile_height IS ?)"_S,
               fileVersion, tileWidth, tileHeight, &otherRows) &&
           otherRows == 0;
}

GridTileCache::Description GridTileCache::description() {
    Description stored;
    database_->executeQuery("SELECT source, levels FROM info"_S, &stored.definition, &stored.levels);
    return stored;
}

bool GridTileCache::setDescription(const Description& description, bool keepsTiles) {
    // The old row goes before the new one comes, so there is never more than one description.
    return inTransaction(database_, [&] {
        return (keepsTiles || database_->executeQuery("DELETE FROM zorvet"_S)) &&
               database_->executeQuery("DELETE FROM info"_S) &&
               database_->executeQuery("INSERT INTO info VALUES(?,?,?,?,?);"_S, fileVersion, tileWidth, tileHeight,
                                       description.definition, description.levels);
    });
}

bool GridTileCache::markOnly(std::span<const int64_t> identifiers, double dropBefore) {
    // The order matters: placeholders are dropped before new ones are inserted, or the new ones
    // would go as well. A wanted tile that is already loaded keeps its data and only gets the
    // mark.
    return inTransaction(database_, [&] {
        return database_->executeQuery("DELETE FROM zorvet WHERE loadtime IS NULL OR loadtime < ?"_S, dropBefore) &&
               database_->executeQuery("UPDATE zorvet SET needs_update=0 WHERE needs_update"_S) &&
               executeForEach(
                   database_,
                   "INSERT INTO zorvet(id,needs_update) VALUES(?,1) ON CONFLICT(id) DO UPDATE SET needs_update=1"_S,
                   identifiers);
    });
}

void GridTileCache::clearMarks() { database_->executeQuery("UPDATE zorvet SET needs_update=0 WHERE needs_update"_S); }

std::vector<int64_t> GridTileCache::tilesToLoad(double loadedBefore, uint32_t limit) {
    auto missing =
        selectIdentifiers(database_, "SELECT id FROM zorvet WHERE needs_update AND loadtime IS NULL LIMIT ?"_S, limit);
    // Outdated tiles wait until nothing is missing. With 3 missing and a limit of 100, just those
    // 3 are returned.
    if (!missing.empty()) return missing;
    return selectIdentifiers(database_, "SELECT id FROM zorvet WHERE needs_update AND loadtime < ? LIMIT ?"_S,
                             loadedBefore, limit);
}

bool GridTileCache::hasTileLoadedBefore(double time) {
    // Placeholders don't count, since a null load time is not less than anything.
    return !selectIdentifiers(database_, "SELECT id FROM zorvet WHERE loadtime < ? LIMIT 1"_S, time).empty();
}

bool GridTileCache::store(std::span<const int64_t> asked, const Zorvet& answer, const GridDefinition& definition) {
    return inTransaction(database_, [&] {
        // Unmarking comes first and covers tiles that the answer lacks; otherwise they would be
        // asked for again and again.
        bool isStored = executeForEach(database_, "UPDATE zorvet SET needs_update=0 WHERE id=?"_S, asked);
        for (std::size_t i = 0; isStored && i < answer.tileCount(); ++i)
            isStored = storeTile(database_, answer, i, definition);
        return isStored;
    });
}
