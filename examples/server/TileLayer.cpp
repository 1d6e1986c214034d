/*
 * Builds layers of tiles from a database file, from a map in memory or from another layer. A layer
 * knows its ids from the start but fetches content only when bytesOf is called, through a function
 * that holds its own source. Macro layers group the tiles of another layer by ancestor and encode
 * a group as one message when it is asked for.
 */
#include "server/TileLayer.h"

#include <memory>

#include "core/io/BaseFile.h"
#include "core/sql/SQLCursor.h"
#include "core/sql/SQLWrapper.h"
#include "core/values/BaseDate.h"
#include "geography/tiles/TileCubic.h"
#include "vectordataengine/codec/ProtobufEngine.h"
#include "vectordataengine/messages/VectorTile.h"

namespace {

std::string encodeMacroTile(BaseArray* ids, BaseArray* contents, BaseArray* emptyIds) {
    ensureVectorTileMessagesRegistered();
    auto* fields = Dict("tile_ids"_S, ids, "tile_contents"_S, contents, "empty_tile_ids"_S, emptyIds);
    return std::string(ProtobufEngine::sharedInstance()->serializeDictionary(fields, "VectorTile.MacroTile"_S)->view());
}

std::string macroTileOf(const std::vector<uint32_t>& members, const std::function<std::string(uint32_t)>& bytesOf) {
    auto *ids = make<BaseArray>(), *contents = make<BaseArray>(), *emptyIds = make<BaseArray>();
    // Ids and contents stay parallel: of the tiles 5, 6 and 7 with 6 empty, the ids are 5 and 7
    // with two contents, and 6 goes to the empty ids.
    for (const uint32_t id : members) {
        const std::string bytes = bytesOf(id);
        (bytes.empty() ? emptyIds : ids)->addObject(boxed(id));
        if (!bytes.empty()) contents->addObject(BaseBuffer::bufferWithBytes(bytes.data(), bytes.size()));
    }
    return encodeMacroTile(ids, contents, emptyIds);
}

// A tile at or above the level is its own ancestor; from level 9 to level 7 it takes two steps.
uint32_t ancestorAtLevel(uint32_t id, int level) {
    BaseAutoreleaseInstance pool;
    auto* tile = make<TileCubic>(uint64_t{id});
    while (tile->lod > level) tile = tile->parent();
    return static_cast<uint32_t>(tile->packedId());
}

}  // namespace

std::optional<TileLayer> TileLayer::fromDatabase(const std::string& path) {
    BaseAutoreleaseInstance pool;
    const Retained<SQLWrapper> database = SQLWrapper::open(str(path), SQLMode::ReadOnly);
    if (!database || !database->hasColumn("tiles"_S, "data"_S)) return std::nullopt;

    TileLayer layer;
    layer.name = str(path)->lastPathComponent(false)->view();
    layer.tag = make<BaseFile>(str(path))->modificationDate()->stringWithFormat(BaseDate::ISO8601)->view();
    BaseString *key = nullptr, *value = nullptr, *tables = nullptr;
    // The ifnull guarantees a table name, which is why that column alone does without orEmpty
    // below.
    constexpr BaseString* rows = "SELECT key, value, ifnull(table_name, '.*') FROM metadata ORDER BY rowid"_S;
    for (SQLCursor row(database, rows, &key, &value, &tables); row.hasRow; ++row)
        layer.metadata.push_back({orEmpty(key)->utf8(), orEmpty(value)->utf8(), tables->utf8()});
    uint32_t id = 0;
    for (SQLCursor row(database, "SELECT id FROM tiles"_S, &id); row.hasRow; ++row) layer.ids.insert(id);

    // The function holds the database, so it can still read after this method has returned. It has
    // a pool of its own because server threads call it.
    layer.bytesOf = [database](uint32_t id) {
        BaseAutoreleaseInstance pool;
        BaseObject* data = nullptr;
        // A failed read throws, so that it can't pass for an empty tile, which is what an empty
        // string means.
        if (!database->executeQuery("SELECT data FROM tiles WHERE id=?"_S, id, &data))
            throwException(Dict("error"_S, "The tile can't be read"_S, "id"_S, id));
        auto* bytes = cast<BaseBuffer>(data);
        return std::string(bytes ? bytes->view() : "");
    };
    return layer;
}

TileLayer TileLayer::fromTiles(std::string tag, std::vector<MetadataRow> metadata,
                               std::map<uint32_t, std::string> tiles) {
    TileLayer layer{"sample", std::move(tag), std::move(metadata), {}, {}};
    // The ids must be taken before the map is moved into the function.
    for (const auto& [id, bytes] : tiles) layer.ids.insert(id);
    layer.bytesOf = [tiles = std::move(tiles)](uint32_t id) { return tiles.at(id); };
    return layer;
}

TileLayer TileLayer::macroLayer(int level) const {
    std::map<uint32_t, std::vector<uint32_t>> members;
    // With level 5, tiles of levels 0 to 5 go under their own ids, and those of levels 6 and 7
    // under their ancestor at level 5, even if this layer lacks that ancestor.
    for (const uint32_t id : ids) members[ancestorAtLevel(id, level)].push_back(id);

    TileLayer layer{name + " macro", tag, {{"max_lod", std::to_string(level)}}, {listId}, {}};
    for (const auto& [id, tiles] : members) layer.ids.insert(id);
    // Captures a copy of bytesOf instead of this, so the macro layer can outlive the layer it came
    // from.
    layer.bytesOf = [members = std::move(members), bytesOf = bytesOf](uint32_t id) {
        BaseAutoreleaseInstance pool;
        // The list has no entry in the members, so it must be kept away from at(), which throws
        // for an unknown key.
        if (id != listId) return macroTileOf(members.at(id), bytesOf);
        auto* all = make<BaseArray>();
        for (const auto& [macroId, tiles] : members) all->addObject(boxed(macroId));
        return encodeMacroTile(all, nullptr, nullptr);
    };
    return layer;
}
