#pragma once

#include "vectordata/loader/VectorLoaderAbstract.h"

/// Draws the graticule, as dense as the styles of the section "MeridiansAndParallels" want it at each level.
class MeridiansAndParallelsLoader final : public Object<"MeridiansAndParallelsLoader", VectorLoaderAbstract> {
public:
    MeridiansAndParallelsLoader() : Object(kNone) {}

    BaseDictionary* loadTile(TileAbstract* tile) override;
};
