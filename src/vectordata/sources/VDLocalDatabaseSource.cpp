/*
 * Opens a database file read-only, picks the table to serve and prepares one query, which then
 * reads each tile by its packed id. `open` must succeed first: it sets all that the reading
 * methods use, and they change none of it.
 */
#include "vectordata/sources/VDLocalDatabaseSource.h"

#include "core/io/StoragePaths.h"
#include "core/sql/SQLCursor.h"
#include "core/text/Format.h"
#include "core/values/BaseMutableBuffer.h"
#include "core/values/BaseNumber.h"
#include "geography/tiles/TileAbstract.h"
#include "vectordataengine/database/VectorDatabaseMetadata.h"

namespace {

// Takes the first table whose metadata names one of the two structures; null leaves the source
// without a tile query.
BaseString* firstTableOfTilesOrAreas(BaseDictionary* metadata) {
    for (auto* name : *metadata->allKeysAsStrings()) {
        const auto structure = metadata->dictionaryForKey(name)->stringForKey(metadataKey::structure, ""_S)->view();
        if (structure == "cubic_tile" || structure == "rtree_areas") return name;
    }
    return nullptr;
}

}  // namespace

VDLocalDatabaseSource* VDLocalDatabaseSource::ofResource(BaseString* name) {
    auto* source = make<VDLocalDatabaseSource>(nullptr);
    source->resource_ = name;
    return source;
}

bool VDLocalDatabaseSource::open() {
    if (database_) return true;
    BaseAutoreleaseInstance pool;
    if (resource_) path_ = StoragePaths::filePathFromResources(resource_);
    SQLWrapper* database =
        path_ ? SQLWrapper::open(path_, SQLMode::ReadOnly | SQLMode::Unchanging | SQLMode::Keep16Statements) : nullptr;
    metadata_ = make<VectorDatabaseMetadata>(database)->valuesOfAllTables();
    if (!metadata_) return false;

    // Set only once the metadata is read, so that a failed `open` can be tried again.
    database_ = database;
    if (!tableName_) tableName_ = firstTableOfTilesOrAreas(metadata_);
    if (tableName_) prepareReading();
    return true;
}

void VDLocalDatabaseSource::prepareReading() {
    auto* table = metadata_->objectForKey<BaseDictionary>(tableName_);
    // From here on the metadata lists the served table alone.
    metadata_ = Dict(tableName_.get(), table);
    emptyTileData_ = emptyTileDataOf(table);
    dataStatement_ = formatted("SELECT `data` FROM %S WHERE `id`=?", SQLWrapper::quotedIdentifier(tableName_));
    // Yields 1 when `id` is not part of the primary key. Several rows may then share an id, each
    // with a piece of the tile.
    database_->executeQuery("select not pk from pragma_table_info(?) where name=?"_S, tableName_, "id"_S,
                            &storesTilesInPieces_);
}

BaseBuffer* VDLocalDatabaseSource::getTileData(TileAbstract* tile) { return readTileData(tile->packedId()); }

BaseBuffer* VDLocalDatabaseSource::readTileData(uint64_t id) {
    if (!dataStatement_) return nullptr;
    auto* joined = storesTilesInPieces_ ? make<BaseMutableBuffer>() : nullptr;
    BaseObject* value = nullptr;
    for (SQLCursor row(database_, dataStatement_, id, &value); row.hasRow; ++row) {
        // A stored number 0 instead of a blob marks a tile known to be empty.
        if (auto* number = cast<BaseNumber>(value); number && !number->boolValue()) return emptyTileData_;
        if (!joined) return row.keep(cast<BaseBuffer>(value));
        // Pieces are joined in the order in which the rows come: 300 and 200 bytes make one blob
        // of 500.
        joined->appendBuffer(cast<BaseBuffer>(value));
    }
    // No row, or pieces without bytes, count as a missing tile.
    return joined && joined->length() > 0 ? joined : nullptr;
}
