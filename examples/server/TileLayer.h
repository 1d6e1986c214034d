#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

/// One edition of a layer of cube tiles. Several threads read it at once.
struct TileLayer {
    /// As in the table "metadata" of a vector-tile database, whose tile table is named "tiles".
    struct MetadataRow {
        std::string key, value;  ///< the value as JSON
        std::string tables = "tiles";
    };
    /// A macro layer lists its tiles under this identifier.
    static constexpr uint32_t listId = 0xFFFFFFFF;

    /// Nothing for a file that is no such database. The tag changes with the file.
    static std::optional<TileLayer> fromDatabase(const std::string& path);
    static TileLayer fromTiles(std::string tag, std::vector<MetadataRow> metadata,
                               std::map<uint32_t, std::string> tiles);
    /// A layer whose tiles down to that level each hold the same tile of this one, the deepest also all tiles below.
    TileLayer macroLayer(int level) const;

    std::string name, tag;
    std::vector<MetadataRow> metadata;
    std::set<uint32_t> ids;
    /// The content of the tile with that id; no bytes for an empty tile.
    std::function<std::string(uint32_t id)> bytesOf;
};
