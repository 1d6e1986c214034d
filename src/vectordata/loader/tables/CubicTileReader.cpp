/*
 * Reads vector tiles from a table and passes their decoded content to VectorTileBuilder. The class
 * names are read once, on construction, and serve all tiles. For each job the range check walks
 * from the tile towards its ancestors until a row is found, and the builder is told whether that
 * row is an ancestor's.
 */
#include "core/sql/SQLCursor.h"
#include "core/text/Format.h"
#include "vectordata/loader/tables/TableReader.h"
#include "vectordata/loader/tables/VectorTileBuilder.h"
#include "vectordata/sources/tileFormats.h"

namespace {

/// The names of the attribute classes by their numbers; none where the table's sections name theirs.
BaseDictionary* readClassNames(const TableReader::Table& table) {
    auto* names = make<BaseDictionary>();
    BaseString* classTable = table.metadata->stringForKey("protobuf_classes"_S);
    if (!classTable) return names;

    // Held until the cursor is finished, because the rows are read from the source's database step
    // by step.
    const VDDatabaseSourceAbstract::ReadLock lock(table.source);
    // SQL can't bind a table name as a parameter, so the name from the metadata is quoted into the
    // text.
    BaseString* query = formatted("SELECT `id`, `data` FROM %S", SQLWrapper::quotedIdentifier(classTable));
    int64_t id = 0;
    BaseString* name = nullptr;
    for (SQLCursor row(table.source->getDatabase(), query, &id, &name); row.hasRow; ++row)
        names->setObjectForKey(name, BaseNumber::numberWithInteger(id));
    return names;
}

/// Draws a tile from its own row, or else from that of its nearest ancestor that has one.
class CubicTileReader final : public TableReader {
public:
    explicit CubicTileReader(const Table& table)
        : TableReader(table), blobs_(table.metadata), classNames_(readClassNames(table)) {}

    void read(const TileJob& job) const override {
        rangeCheck_.loadFromNearest(job.tile, [&](TileCubic* dataTile) {
            BaseBuffer* blob = job.source->getTileData(dataTile);
            try {
                if (blob && blob->length() > 0) readCubicTile(job, blob, dataTile != job.tile);
            } catch (const BaseException& damage) {
                reportDamagedTile(job.source, dataTile, damage);
            }
            // Only a missing row sends the search on to the next ancestor. An empty or damaged
            // blob ends it, and the tile draws nothing from this table.
            return blob != nullptr;
        });
    }

private:
    void readCubicTile(const TileJob& job, BaseBuffer* blob, bool isOfAncestor) const {
        const auto decode = [&] {
            return blobs_.decode(blob, [](BaseBuffer* content) { return make<VectorTileContent>(content); });
        };
        // Several descendants may draw from one ancestor, so its content is cached and shared; a
        // tile's own content is decoded just for this job.
        VectorTileContent* content = isOfAncestor ? ancestors_.objectForBlob(blob, decode) : decode();
        VectorTileBuilder(job, resultKey_, classNames_).buildVectorTile(content, isOfAncestor);
    }

    const BlobCompressions blobs_;
    const Retained<BaseDictionary> classNames_;
    const DecodedTileCache<VectorTileContent> ancestors_;
};

}  // namespace

std::unique_ptr<TableReader> TableReader::ofCubicTiles(const Table& table) {
    return std::make_unique<CubicTileReader>(table);
}
