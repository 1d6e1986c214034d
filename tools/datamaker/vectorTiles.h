#pragma once

#include "datamaker/Outline.h"
#include "datamaker/TileSet.h"
#include "writer/TileBuilder.h"

/// Something of the base map, before it is cut into tiles.
struct MapFeature {
    enum class Kind { Lines, Area };

    Kind kind;
    Retained<ProtobufMessage> attributes;
    std::vector<Outline> outlines = {};  ///< of an area: clockwise, its holes the other way round
    int firstLod = 0;
};

/// Adds every tile of the levels up to the deepest. Each level is simplified to what its pixels can show, and lacks the
/// rings that are too small for them. Areas get the points, on their edges and inside, that keep them on the globe.
void cutIntoTiles(const std::vector<MapFeature>& features, int deepestLod, TileSet& tiles,
                  const TileBuilder::ClassIds& classIds = {});
