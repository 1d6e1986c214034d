/*
 * Holds what sources share: weakly held listeners, the tile search function and the blob for empty
 * tiles.
 */
#include "vectordata/sources/VDDatabaseSourceAbstract.h"

#include "core/values/BaseBuffer.h"
#include "vectordataengine/database/tileSearch.h"

void VDDatabaseSourceAbstract::addListener(BaseObject* listener) { listeners->addObject(weakReference(listener)); }

bool VDDatabaseSourceAbstract::registerSQLFct_SearchTileInRTree(BaseString* functionName) {
    SQLWrapper* database = getDatabase();
    return database && registerTileSearch(database, functionName);
}

// The metadata may hold the blob as bytes or as text, whose bytes are taken unchanged. Without
// either the result is an empty buffer, not null, which would mean a missing tile.
BaseBuffer* VDDatabaseSourceAbstract::emptyTileDataOf(BaseDictionary* tableMetadata) {
    BaseObject* value = orEmpty(tableMetadata)->objectForKey("empty_tile_data"_S);
    if (auto* bytes = cast<BaseBuffer>(value)) return bytes;
    auto* text = cast<BaseString>(value);
    const std::string_view bytes = text ? text->view() : "";
    return BaseBuffer::bufferWithBytes(bytes.data(), bytes.size());
}
