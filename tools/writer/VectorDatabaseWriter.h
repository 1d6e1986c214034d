#pragma once

#include <set>
#include <string>
#include <vector>

#include "core/geometry/BaseGeoPoint.h"
#include "core/sql/SQLWrapper.h"
#include "vectordataengine/codec/ProtobufMessage.h"
#include "writer/compression.h"

/// Writes a new vector-tile database:
///
///     VectorDatabaseWriter database(path);
///     database.addTileTable("tiles"_S, Dict("max_lod"_S, 6, "compression"_S, "brotli"_S));
///     database.addTile(tile->packedId(), builder.encoded());
///     database.finish();
///
/// Rows go to the table that was added last, and are compressed as its metadata says. The file is complete after
/// `finish`, and without that it is deleted. Errors are thrown. The same calls give the same bytes. Belongs to one
/// thread.
class VectorDatabaseWriter {
public:
    /// Replaces the file. The time counts seconds since 1970.
    explicit VectorDatabaseWriter(std::string path, int64_t creationTime = 0);
    ~VectorDatabaseWriter();
    VectorDatabaseWriter(const VectorDatabaseWriter&) = delete;
    VectorDatabaseWriter& operator=(const VectorDatabaseWriter&) = delete;

    /// Metadata of one table, of those that a pattern names, or with null of all.
    void describe(BaseString* tables, BaseDictionary* metadata);

    /// Of "VectorTile.Tile" messages, unless the metadata names another "protobuf_class".
    void addTileTable(BaseString* name, BaseDictionary* metadata = nullptr);
    /// Null stands for an empty tile.
    void addTile(uint64_t packedId, BaseBuffer* content);
    /// For a caller that has compressed on several threads.
    void addCompressedTile(uint64_t packedId, BaseBuffer* blob);

    void addPointTable(BaseString* name, LiteralString messageClass, BaseDictionary* metadata = nullptr);
    /// A point whose place is taken, in whichever table, moves on by a centimetre: its row number names it alone.
    void addPoint(const BaseGeoPoint& position, ProtobufMessage* attributes);

    /// Of "VectorTile.Feature" messages whose attributes are of one class.
    void addAreaTable(BaseString* name, LiteralString attributeClass, BaseDictionary* metadata = nullptr);
    /// The rings keep their direction and don't repeat their first point. Throws for an area that is too large to be
    /// seen from one face of the cube.
    void addArea(const std::vector<std::vector<BaseGeoPoint>>& rings, ProtobufMessage* attributes, int minLod = 0,
                 int maxLod = 27);

    /// The names that sections give by number, from 1 on.
    void addClassTable(const std::vector<std::string>& classNames);

    /// For what the functions above don't write.
    SQLWrapper* connection() const { return database; }
    void finish();

private:
    void createTable(BaseString* name, const char* columns);
    void beginTable(BaseString* name, BaseDictionary* structure, BaseDictionary* metadata);
    BaseBuffer* blobOf(ProtobufMessage* message) const;

    const std::string path;
    Retained<SQLWrapper> database;  ///< null when finished
    Retained<BaseString> table;     ///< quoted
    std::set<uint64_t> takenPlaces;
    CompressionCode compression = NoCompression;
};
