#pragma once

#include "datamaker/Outline.h"
#include "datamaker/TileSet.h"
#include "writer/TileBuilder.h"

/// Something of the base map, before it is cut into tiles.
struct MapFeature {
    enum class Kind {
        Lines,
        Area,       ///< inside the rings
        AreaAround  ///< everywhere but inside the rings: the sea around all land
    };

    Kind kind;
    Retained<ProtobufMessage> attributes;
    std::vector<Outline> outlines = {};  ///< holes run the other way round than the rings around them
    int firstLod = 0;
};

/// Adds every tile of the levels up to the deepest. Each level is simplified to what its pixels can show, and lacks the
/// rings that are too small for them. Areas get the points, on their edges and inside, that keep them on the globe.
void cutIntoTiles(const std::vector<MapFeature>& features, int deepestLod, TileSet& tiles,
                  const TileBuilder::ClassIds& classIds = {});
