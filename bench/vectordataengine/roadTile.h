/*
 * Builds one encoded tile of random roads and keeps it for the rest of the process, so that the
 * benchmarks read the same bytes.
 */
#pragma once

#include <random>

#include "geography/tiles/TileCubic.h"
#include "vectordataengine/messages/OSM.h"
#include "writer/TileBuilder.h"

constexpr int roadCount = 3000;

/// Roads of 2 to 60 points, each with a name and a type.
inline Retained<BaseBuffer> makeRoadTile() {
    BaseAutoreleaseInstance pool;
    ensureOSMMessagesRegistered();
    // Seeded by default, so each run gets the same roads.
    std::mt19937 random;
    const auto upTo = [&](int limit) { return static_cast<int>(random() % static_cast<unsigned>(limit)); };
    TileBuilder builder(make<TileCubic>(8, 4, 100, 100));
    for (int i = 0; i < roadCount; ++i) {
        auto* road = make<OSM::Highway>();
        road->name = str("Kantonsstrasse " + std::to_string(i));
        road->type = static_cast<OSM::HighwayType>(1 + upTo(7));
        TileBuilder::Path path = {{upTo(4096), upTo(4096)}};
        // From 1 to 59 further points, each at most 80 units from the last along either axis.
        for (int count = 1 + upTo(59); count > 0; --count)
            path.emplace_back(path.back().X + upTo(161) - 80, path.back().Y + upTo(161) - 80);
        builder.addLines(road, {path});
    }
    return builder.encoded();
}

// The static is set up once, even with several threads; detach gives up ownership, so callers must
// not release the tile.
inline BaseBuffer* roadTile() {
    static BaseBuffer* const tile = makeRoadTile().detach();
    return tile;
}
