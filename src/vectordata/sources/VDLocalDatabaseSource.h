#pragma once

#include "core/sql/SQLWrapper.h"
#include "core/values/BaseBuffer.h"
#include "vectordata/sources/VDDatabaseSourceAbstract.h"

/// One table of a vector-tile database on disk, which is only read. Nothing changes after `open`.
class VDLocalDatabaseSource : public Object<"VDLocalDatabaseSource", VDDatabaseSourceAbstract> {
public:
    /// Without a name the first table of tiles or areas is served, and all tables where there is no such.
    explicit VDLocalDatabaseSource(BaseString* path, BaseString* tableName = nullptr)
        : path_(path), tableName_(tableName) {}
    /// A resource becomes a file when the source is opened.
    static VDLocalDatabaseSource* ofResource(BaseString* name);

    bool open() override;
    BaseBuffer* getTileData(TileAbstract* tile) override;
    BaseString* getTileChecksum(TileAbstract*) override { return "0"_S; }
    BaseDictionary* getMetadata() override { return metadata_; }
    BaseString* getPath() override { return path_; }
    bool isTileServerSource() override { return false; }
    SQLWrapper* getDatabase() override { return database_; }

    /// By the tile's packed identifier.
    BaseBuffer* readTileData(uint64_t id);

private:
    void prepareReading();

    Retained<BaseString> resource_;  ///< null for any other file
    Retained<BaseString> path_;
    Retained<BaseString> tableName_;
    Retained<SQLWrapper> database_;
    Retained<BaseDictionary> metadata_;
    Retained<BaseBuffer> emptyTileData_;
    Retained<BaseString> dataStatement_;  ///< null without a table
    bool storesTilesInPieces_ = false;
};
