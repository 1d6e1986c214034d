/*
 * Writes tiles, points and areas into a new SQLite database. The constructor opens the file and
 * begins one transaction, which lasts until finish commits it; a writer destroyed before that
 * deletes its file. Adding a table of tiles, points or areas makes it the current one: its quoted
 * name and its compression are kept in members, and the rows that follow go there. A table must
 * therefore be filled before the next one is added.
 */
#include "writer/VectorDatabaseWriter.h"

#include <filesystem>

#include "core/geometry/BasePolygonT.h"
#include "core/text/Format.h"
#include "platform/files.h"
#include "vectordataengine/codec/ProtobufEngine.h"
#include "vectordataengine/database/VectorDatabaseMetadata.h"
#include "writer/TileBuilder.h"

namespace {

// SQLite treats NULLs as distinct in a unique index, so one index over both columns would let keys
// of the whole database repeat. The second index covers just those rows.
constexpr const char* metadataSchema = R"(
CREATE TABLE "metadata"("table_name" TEXT, "key" TEXT NOT NULL, "value" TEXT NOT NULL);
CREATE UNIQUE INDEX metadata_idx1 ON metadata("table_name", "key") WHERE "table_name" IS NOT NULL;
CREATE UNIQUE INDEX metadata_idx2 ON metadata("key") WHERE "table_name" IS NULL;)";
// An INTEGER PRIMARY KEY is SQLite's own row number: it is assigned when an insert leaves it out,
// and a duplicate is an error.
constexpr const char* rowColumns = R"(("id" INTEGER PRIMARY KEY, "data" BLOB))";

/// Of a face, for the coordinates of areas: less than a metre.
constexpr double areaUnit = 0x1p-24;

// Uses the overload that reports through an error code instead of throwing, since the destructor
// calls this too. A file that doesn't exist is no problem.
void removeFile(const std::string& path) {
    std::error_code ignored;
    std::filesystem::remove(platform::filePath(path), ignored);
}

TileBuilder::Path pathOnFace(const std::vector<BaseGeoPoint>& ring, uint8_t face) {
    TileBuilder::Path path;
    for (const BaseGeoPoint& position : ring) {
        const CubicGeoPointT<double> point = position.toCartesian().toCubic(face);
        // Has to come before the rounding, as llround has no defined result for NaN.
        if (std::isnan(point.u)) throwException("The area is too large for one face of the cube"_S);
        // The middle of a face, 0.5, becomes 0.5 * 2^24 = 8388608.
        path.emplace_back(std::llround(point.u / areaUnit), std::llround(point.v / areaUnit));
    }
    return path;
}

/// Around the area, not only its outline: it may bulge out over the middle of a face.
CartesianBoundingBox boxAround(const std::vector<BaseGeoPoint>& ring) {
    auto* outline = make<BasePolygonT<CartesianGeoPointT<double>>>();
    for (const BaseGeoPoint& position : ring) outline->appendPoint(position.toCartesian());
    outline->closeRing();
    CartesianBoundingBox box = outline->boundingBox();
    // The middles of the faces are where the sphere reaches furthest along each axis. For a ring
    // around a pole the outline alone would end the box below the pole, and a search there would
    // miss the area.
    for (uint8_t face = 0; face < 6; ++face) {
        const auto middle = CubicGeoPointT<double>{face, 0.5, 0.5}.toCartesian();
        if (outline->containsPoint(middle)) box.extendWithPoint(middle);
    }
    return box;
}

}  // namespace

VectorDatabaseWriter::VectorDatabaseWriter(std::string file, int64_t creationTime) : path(std::move(file)) {
    // An older file of that name goes first, so that the schema is created in an empty database.
    removeFile(path);
    BaseAutoreleaseInstance pool;
    database = SQLWrapper::openWithCreationQuery(str(path), SQLMode::ThrowErrors, str(metadataSchema));
    if (!database) throwException(formatted("%s can't be written", path.c_str()));
    // Without a transaction SQLite would commit every insert by itself, which is far slower.
    database->executeQuery("BEGIN"_S);
    // Stored as text with a unit: 1000 becomes 1000_s.
    database->executeQuery(R"(INSERT INTO "metadata" VALUES(NULL, 'creation_time', ?||'_s');)"_S, creationTime);
}

VectorDatabaseWriter::~VectorDatabaseWriter() {
    // Null means that finish has succeeded and the file is to stay. Otherwise the database is
    // closed before its file is removed.
    if (!database) return;
    database->close();
    removeFile(path);
}

void VectorDatabaseWriter::finish() {
    database->executeQuery("COMMIT"_S);
    // SQLite refuses VACUUM inside a transaction, so the commit has to come first. The pointer is
    // cleared last; if a step throws, the destructor still discards the file.
    database->executeQuery("VACUUM"_S);
    database->close();
    database = nullptr;
}

// Writes one row for each entry. A null table name describes the whole database, and null metadata
// adds nothing.
void VectorDatabaseWriter::describe(BaseString* tables, BaseDictionary* metadata) {
    BaseAutoreleaseInstance pool;
    auto* rows = make<VectorDatabaseMetadata>(database);
    for (auto [key, value] : BaseDictionaryKeyIterator(orEmpty(metadata)))
        rows->setValueForKey(cast<BaseString>(key), value, tables);
}

void VectorDatabaseWriter::createTable(BaseString* name, const char* columns) {
    table = SQLWrapper::quotedIdentifier(name);
    database->executeQuery(formatted("CREATE TABLE %S%s;", table.get(), columns));
}

// Entries of the caller's metadata replace those of the same key in the structure, which is
// changed in place. The compression is read after this merge, so the caller can choose it, and it
// holds for all blobs until the next table begins.
void VectorDatabaseWriter::beginTable(BaseString* name, BaseDictionary* structure, BaseDictionary* metadata) {
    structure->addEntriesFromDictionary(orEmpty(metadata));
    describe(name, structure);
    compression = decompressionCode(structure->stringForKey("compression"_S));
}

BaseBuffer* VectorDatabaseWriter::blobOf(ProtobufMessage* message) const {
    return compressBlob(serializeProtobufMessage(message), compression);
}

// Tiles

void VectorDatabaseWriter::addTileTable(BaseString* name, BaseDictionary* metadata) {
    createTable(name, rowColumns);
    beginTable(name, Dict("data_structure"_S, "cubic_tile"_S, "protobuf_class"_S, "VectorTile.Tile"_S), metadata);
    BaseBuffer* nothing = BaseBuffer::bufferWithBytes(nullptr, 0);
    // Must follow beginTable, which sets the compression: the entry holds what an empty tile looks
    // like once it is compressed for this table.
    describe(name, Dict("empty_tile_data"_S, compressBlob(nothing, compression)));
}

// Null content is passed on as null and not compressed, which keeps it distinct from an empty
// buffer.
void VectorDatabaseWriter::addTile(uint64_t packedId, BaseBuffer* content) {
    BaseAutoreleaseInstance pool;
    addCompressedTile(packedId, content ? compressBlob(content, compression) : nullptr);
}

// The blob must already be compressed in the way the table's metadata says. For null, coalesce
// stores the number 0 in place of a blob.
void VectorDatabaseWriter::addCompressedTile(uint64_t packedId, BaseBuffer* blob) {
    BaseAutoreleaseInstance pool;
    database->executeQuery(formatted("INSERT INTO %S VALUES(?, coalesce(?, 0))", table.get()), packedId, blob);
}

// SQLite numbers the rows from 1 in the order of the names; these are the ids to hand to a
// TileBuilder. The current table stays the same, but a second call would fail because the table
// exists.
void VectorDatabaseWriter::addClassTable(const std::vector<std::string>& classNames) {
    database->executeQuery(formatted("CREATE TABLE \"protobuf_classes\"%s;", rowColumns));
    for (const std::string& name : classNames)
        database->executeQuery("INSERT INTO protobuf_classes(data) VALUES(?)"_S, name);
    describe(nullptr, Dict("protobuf_classes"_S, "protobuf_classes"_S));
}

// Points

void VectorDatabaseWriter::addPointTable(BaseString* name, LiteralString messageClass, BaseDictionary* metadata) {
    createTable(name, rowColumns);
    beginTable(name, Dict("data_structure"_S, "morton"_S, "protobuf_class"_S, str(messageClass.text)), metadata);
}

void VectorDatabaseWriter::addPoint(const BaseGeoPoint& position, ProtobufMessage* attributes) {
    BaseAutoreleaseInstance pool;
    // The id comes from the place on the cube, and the loop moves on to the next free number: two
    // points that both give 500 are stored as 500 and 501.
    uint64_t id = position.toCartesian().toCubic(anyFace).mortonID();
    while (!takenPlaces.insert(id).second) ++id;
    database->executeQuery(formatted("INSERT INTO %S VALUES(?, ?)", table.get()), id, blobOf(attributes));
}

// Areas

void VectorDatabaseWriter::addAreaTable(BaseString* name, LiteralString attributeClass, BaseDictionary* metadata) {
    ensureVectorTileMessagesRegistered();
    // Set here because createTable, which does it for the other kinds, makes ordinary tables only.
    table = SQLWrapper::quotedIdentifier(name);
    // The levels form a fourth dimension of the tree, so one search can narrow by place and level
    // together. The plus sign marks a column that is stored along with the row but not indexed.
    database->executeQuery(formatted(R"(CREATE VIRTUAL TABLE %S USING rtree("id", "minX", "maxX", "minY", "maxY", )"
                                     R"("minZ", "maxZ", "minLOD", "maxLOD", +"data" BLOB);)",
                                     table.get()));
    beginTable(name,
               Dict("data_structure"_S, "rtree_areas"_S, "protobuf_class"_S, "VectorTile.Feature"_S,
                    "feature_protobuf_classes"_S, Array(str(attributeClass.text))),
               metadata);
    // By hand, since a description would round the scale.
    database->executeQuery("INSERT INTO metadata VALUES(?, 'feature_affine', ?)"_S, name,
                           formatted("[{x_offset:0,y_offset:0,x_scale:%.17g,y_scale:%.17g}]", areaUnit, areaUnit));
}

void VectorDatabaseWriter::addArea(const std::vector<std::vector<BaseGeoPoint>>& rings, ProtobufMessage* attributes,
                                   int minLod, int maxLod) {
    BaseAutoreleaseInstance pool;
    const CartesianBoundingBox box = boxAround(rings.at(0));
    // The sum of the corners points the same way as the centre of the box, so it needn't be halved
    // to find the face.
    const uint8_t face = (box.min + box.max).toCubic(anyFace).face;
    TileBuilder::Paths paths;
    // All rings are projected onto that one face, even where they cross its edge, so that they
    // share one system of coordinates.
    for (const auto& ring : rings) paths.push_back(pathOnFace(ring, face));

    auto* feature = make<VectorTile::Feature>();
    feature->face = face;
    feature->shapeType = VectorTile::ShapeType::Polygons;
    feature->polyline = TileBuilder::polyLineOf(paths);
    // The attributes are only encoded here; blobOf compresses them together with the whole
    // feature.
    feature->attributes = serializeProtobufMessage(attributes);
    // The NULL lets SQLite assign the id. The values must keep the order of the columns, with the
    // minimum and maximum of each dimension side by side.
    database->executeQuery(formatted("INSERT INTO %S VALUES(NULL, ?, ?, ?, ?, ?, ?, ?, ?, ?)", table.get()), box.min.x,
                           box.max.x, box.min.y, box.max.y, box.min.z, box.max.z, minLod, maxLod, blobOf(feature));
}
