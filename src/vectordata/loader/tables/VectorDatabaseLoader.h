#pragma once

#include <mutex>

#include "core/notifications/NotificationMessage.h"
#include "core/values/LockedObjectSlot.h"
#include "vectordata/loader/VectorLoaderAbstract.h"
#include "vectordata/loader/tables/TileRangeCheck.h"
#include "vectordata/sources/VDDatabaseSourceAbstract.h"
#include "vectordataengine/database/VectorDatabaseMetadata.h"

class TileReaders;

/// Loads the features of a vector-tile database, with a reader for each table that the source's metadata describes.
///
/// New metadata and changes of the feature filter arrive on the loader thread. They replace all readers at once: a tile
/// that is being loaded ends with those that it began with.
class VectorDatabaseLoader : public Object<"VectorDatabaseLoader", VectorLoaderAbstract> {
public:
    /// With textures, the areas of a tile are painted into an image and not drawn as meshes, unless the style sheet
    /// says otherwise.
    VectorDatabaseLoader(VDDatabaseSourceAbstract* source, Type type, bool useTextures = false);
    ~VectorDatabaseLoader() override;

    bool openSource() override { return openSourceAndFollowMetadata(NotifySubscriberThread); }
    bool activate() override { return source && source->beginUse(); }
    void deactivate() override;
    void beginLoadingPass() override;
    BaseDictionary* loadTile(TileAbstract* tile) override;
    BaseString* getSourceFilePath() override { return source ? source->getPath() : nullptr; }

    VDDatabaseSourceAbstract* getDatabaseSource() { return source; }
    /// From the next pass on.
    void setUseTextures(bool useTextures);

    /// For each table of a database its keys and values; null when they can't be read.
    static BaseDictionary* readMetadata(SQLWrapper* database) {
        return make<VectorDatabaseMetadata>(database)->valuesOfAllTables();
    }
    /// The same from rows of a metadata table: dictionaries of "rowid", "table_name", "key" and "value".
    static BaseDictionary* metadataByTable(BaseArray* tableNames, BaseArray* rows) {
        return VectorDatabaseMetadata::valuesByTable(tableNames, rows);
    }
    static TileRangeCheck makeTileRangeCheck(BaseDictionary* tableMetadata) { return TileRangeCheck(tableMetadata); }

    /// How the label of a city without inhabitants ranks in the declutter; each one that it has counts on top.
    static constexpr int32_t cityPriority = 100'000'000;

protected:
    /// Calls `takeMetadata` now if the source has some, and on the given thread whenever it announces other metadata.
    bool openSourceAndFollowMetadata(NotificationThread where);
    /// Builds the readers. Never runs twice at once, but workers may be loading meanwhile. What it throws is logged.
    virtual void takeMetadata(BaseDictionary* metadata);
    /// Of two aerodromes the larger keeps its code, and a heliport gives way to the name of a great city.
    void pointElementCreated(VectorEngineElementData* element, BaseBuffer* feature, BaseString* className) override;

    const Retained<VDDatabaseSourceAbstract> source;
    /// Appended to a tile section's class name to find its styles. Set it in the constructor.
    Retained<BaseString> styleKeySuffix = ""_S;

private:
    void updateMetadata();
    void filterChanged(NotificationMessage& message);

    std::mutex updating_;
    Retained<BaseDictionary> metadata_;
    LockedObjectSlot<TileReaders> readers_;
    bool passUsesTextures_ = false;
};
