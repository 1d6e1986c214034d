/*
 * Keeps the editions of each numbered layer and answers requests for them. A client reads the
 * metadata with the newest tag, sends that tag with the tiles it wants, and gets addresses that
 * name the edition by its index. These addresses stay valid because editions are only appended,
 * never removed or reordered. The answer works on a copy of the edition list, so the mutex isn't
 * held while tiles are read.
 */
#include "server/TileService.h"

#include <algorithm>

#include "core/containers/BaseDictionary.h"
#include "core/formats/BaseMD5.h"
#include "core/formats/JSONParser.h"
#include "core/io/StoragePaths.h"
#include "core/text/Format.h"
#include "core/values/BaseNumber.h"
#include "server/jsonResponse.h"

namespace {

using Request = HttpServer::Request;
using Response = HttpServer::Response;
using Editions = std::vector<std::shared_ptr<const TileLayer>>;

// publishWorld derives layer 8 from the file of layer 0.
constexpr uint32_t baseMap = 0, baseMapMacroTiles = 8;
/// Tells a client to load the metadata again.
constexpr int unknownTag = 13;

BaseDictionary* describeLayer(const TileLayer& layer) {
    auto* rows = make<BaseArray>();
    // The order within a row is table, key, value. The value is JSON already and goes out as a
    // string.
    for (const auto& row : layer.metadata) rows->addObject(Array(row.tables, row.key, row.value));
    return Dict("short_name"_S, layer.name, "active_tag_name"_S, layer.tag, "table_name"_S, "tiles"_S, "metadata"_S,
                rows);
}

/// `address` lacks the edition and the tile.
BaseDictionary* describeTiles(const Editions& editions, BaseDictionary* query, BaseString* address) {
    const std::string_view tag = query->stringForKey("tag"_S, ""_S)->view();
    // If several editions share a tag, the oldest is taken.
    const auto edition = std::find_if(editions.begin(), editions.end(), [=](auto& layer) { return layer->tag == tag; });
    if (edition == editions.end()) return Dict("error"_S, unknownTag);

    auto* entries = make<BaseDictionary>();
    for (auto* number : query->itemsForKey<BaseNumber>("tiles"_S)) {
        const auto id = static_cast<uint32_t>(number->longLongValue());
        // A tile that the edition lacks gets no entry at all, whereas an empty one is reported as
        // empty.
        if (!(*edition)->ids.contains(id)) continue;
        const std::string bytes = (*edition)->bytesOf(id);
        // For the third edition of layer 0 and tile 71 the address ends in "/tiles/data/0/2/71".
        BaseString* url = formatted("%S/%d/%u", address, edition - editions.begin(), id);
        entries->setObjectForKey(
            bytes.empty() ? Dict("empty"_S, true)
                          : Dict("url"_S, url, "checksum"_S, BaseMD5::md5HexOfBytes(bytes.data(), bytes.size())),
            str(number->text()));
    }
    return entries;
}

// The lowest five bits of an id hold its level: 71 is 1000111 in binary, and 71 & 31 gives 7. A
// layer without tiles yields 0.
int deepestLevel(const TileLayer& layer) {
    constexpr uint32_t levelBits = 31;
    uint32_t deepest = 0;
    for (const uint32_t id : layer.ids) deepest = std::max(deepest, id & levelBits);
    return static_cast<int>(deepest);
}

}  // namespace

class TileService::Layers {
public:
    void add(uint32_t number, TileLayer layer) {
        std::lock_guard lock(mutex_);
        editions_[number].push_back(std::make_shared<const TileLayer>(std::move(layer)));
    }

    Response answer(const Request& request) {
        // Positions in the split path. "/tiles/data/0/2/71" begins with a slash, so part 0 is
        // empty, part 1 is "tiles" and the kind is part 2.
        enum { Kind = 2, Layer, Edition, Tile };
        BaseArray* path = str(request.path)->componentsSeparatedByString("/"_S);
        const std::string_view kind = path->stringAtIndex(Kind, ""_S)->view();
        BaseString* number = path->stringAtIndex(Layer);
        const Editions editions = editionsOf(path->longLongAtIndex(Layer, -1));
        // Must come before back(), which needs at least one edition.
        if (editions.empty()) return {.status = 404};

        if (kind == "layers") return jsonResponse(Dict(number, describeLayer(*editions.back())));
        if (kind == "get_tiles") {
            auto* query = cast<BaseDictionary>(JSONParser::parseJSON(str(request.body), false));
            if (!query) return {.status = 400};
            BaseString* address = formatted("%s/tiles/data/%S", request.origin(), number);
            return jsonResponse(Dict(number, describeTiles(editions, query, address)));
        }
        // A missing edition gives -1, which becomes the largest std::size_t, so the one comparison
        // with the size rejects it as well as an index that is too high. That comparison must
        // stand before the access to the edition.
        const auto edition = static_cast<std::size_t>(path->intAtIndex(Edition, -1));
        const auto id = static_cast<uint32_t>(path->longLongAtIndex(Tile));
        if (kind != "data" || edition >= editions.size() || !editions[edition]->ids.contains(id))
            return {.status = 404};
        return {.body = editions[edition]->bytesOf(id)};
    }

private:
    // The 64-bit key lets -1, which stands for a missing number, match no layer, since add() takes
    // only unsigned 32-bit numbers.
    Editions editionsOf(int64_t number) {
        std::lock_guard lock(mutex_);
        const auto found = editions_.find(number);
        return found == editions_.end() ? Editions() : found->second;
    }

    std::mutex mutex_;
    std::map<int64_t, Editions> editions_;
};

// The handler shares the layers and doesn't refer to this object, so they are still served when it
// is gone.
TileService::TileService(SampleServer& server) : layers_(std::make_shared<Layers>()) {
    server.serve("/tiles/", [layers = layers_](const Request& request) { return layers->answer(request); });
}

void TileService::publish(uint32_t number, TileLayer layer) { layers_->add(number, std::move(layer)); }

int TileService::publishWorld(const std::string& folder) {
    BaseAutoreleaseInstance pool;
    int count = 0;
    for (auto* name : ItemsOf<BaseString>(StoragePaths::listFilesWithExtension(str(folder), "vtdb"_S, {}))) {
        // Gives null for a name of another form, such as "layer_x.vtdb"; that file is then
        // skipped, like one that fromDatabase refuses.
        BaseArray* parts = BaseString::matchWholeRegex(name, R"(layer_([0-9]+)\.vtdb)"_S);
        const std::optional<TileLayer> layer =
            parts ? TileLayer::fromDatabase(folder + "/" + name->utf8()) : std::nullopt;
        if (!layer) continue;
        const auto number = static_cast<uint32_t>(parts->intAtIndex(1));
        // Publishes a copy, since the layer is still needed for its macro tiles. With a deepest
        // level of 7 those end at level 5; with 1, the max keeps them at level 0.
        publish(number, *layer);
        // The deepest macro tiles hold three levels: 21 tiles.
        if (number == baseMap) publish(baseMapMacroTiles, layer->macroLayer(std::max(0, deepestLevel(*layer) - 2)));
        // Counts the files, so the macro layer adds nothing.
        ++count;
    }
    return count;
}
