#pragma once

#include <functional>

#include "core/containers/BaseDictionary.h"
#include "core/objects/WeakRefObject.h"
#include "core/text/BaseString.h"

namespace notification {
/// New tiles: an array of their ids under "id", and the loader that shows them under "source".
inline constexpr BaseString* tilesArrived = "kMsgVectorTileUpdated"_S;
/// All that the loader under "source" has made is out of date.
inline constexpr BaseString* loaderUpdated = "kMsgVectorLoaderUpdated"_S;
/// The source has new metadata, and perhaps other tables. The sender is the source.
inline constexpr BaseString* metadataArrived = "kMsgVectorMetadataDownloaded"_S;
}  // namespace notification

class BaseBuffer;
class SQLWrapper;
class TileAbstract;

/// Where a loader gets its tiles from: a file, the cache of the tile server, the NOTAM database.
///
/// The loader keeps its source, opens it, and begins and ends its use on the loader thread. All that reads may be
/// called from any thread, by several at once.
class VDDatabaseSourceAbstract : public BaseObject {
public:
    /// A tile server has no deeper tiles: their identifiers would be longer than 32 bits.
    static constexpr int32_t deepestServedLevel = 12;

    virtual bool open() = 0;
    /// A loader of the source becomes active; false when it must not.
    virtual bool beginUse() { return true; }
    virtual void endUse() {}

    /// The tile's blob as it is stored, still compressed. Null for a tile that the source doesn't have, which makes
    /// readers turn to its ancestors; a tile that is known to hold nothing has a blob as well.
    virtual BaseBuffer* getTileData(TileAbstract* tile) = 0;
    /// A text that changes when the tile's data does.
    virtual BaseString* getTileChecksum(TileAbstract* tile) = 0;
    /// Runs work that reads tiles; false, with nothing done, where it would have to wait for a writer.
    virtual bool tryReading(const std::function<void()>& work) {
        work();
        return true;
    }
    /// A reader could make nothing of the tile's blob.
    virtual void tileIsDamaged(TileAbstract*) {}
    /// For each table's name its keys and values; null while they are unknown.
    virtual BaseDictionary* getMetadata() = 0;
    virtual BaseString* getPath() = 0;
    /// Whether what is missing may still arrive.
    virtual bool isTileServerSource() = 0;
    /// The same of one tile that the source doesn't have.
    virtual bool mayArrive(TileAbstract*) { return isTileServerSource(); }
    /// The listener, which is not kept alive, is named as "source" in the messages about new tiles and metadata.
    virtual void addListener(BaseObject* listener);
    /// Null for a source that has no database to query: its tiles can only be read one by one.
    virtual SQLWrapper* getDatabase() = 0;

    /// Keeps a writer off the database. Use a `ReadLock`: a hold that is left behind ends the process.
    virtual void lockForReading() {}
    virtual void unlockForReading() {}

    class ReadLock {
    public:
        explicit ReadLock(VDDatabaseSourceAbstract* source) : source_(source) { source->lockForReading(); }
        ~ReadLock() { source_->unlockForReading(); }
        ReadLock(const ReadLock&) = delete;
        ReadLock& operator=(const ReadLock&) = delete;

    private:
        VDDatabaseSourceAbstract* const source_;
    };

    /// Lets queries of the source's database search its area tables by tile, with a function of that name.
    bool registerSQLFct_SearchTileInRTree(BaseString* functionName);

protected:
    /// The blob that stands for a table's empty tiles, from its metadata; one without bytes when the table names none.
    static BaseBuffer* emptyTileDataOf(BaseDictionary* tableMetadata);

    const Retained<BaseTypedArray<WeakRefObject>> listeners = makeRetained<BaseTypedArray<WeakRefObject>>();
};
