#pragma once

#include <mutex>

#include "server/SampleServer.h"
#include "server/TileLayer.h"

/// The tile server. For a layer N it answers
///
///     GET  /tiles/layers/N           with the metadata and the newest tag,
///     POST /tiles/get_tiles/N        with address and checksum of each tile that the query lists, under its tag,
///     GET  /tiles/data/N/EDITION/ID  with a tile.
///
/// What it serves lives as long as the server. Any thread may publish.
class TileService {
public:
    explicit TileService(SampleServer& server);

    /// The newest edition of a layer. Earlier ones stay for clients that ask for their tags.
    void publish(uint32_t number, TileLayer layer);
    /// The files "layer_N.vtdb" of a folder, and macro tiles for the base map. Returns how many there are.
    int publishWorld(const std::string& folder);

private:
    class Layers;

    const std::shared_ptr<Layers> layers_;
};
