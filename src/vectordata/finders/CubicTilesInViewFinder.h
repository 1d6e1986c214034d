#pragma once

#include "vectordata/finders/AbstractTilesInViewFinder.h"

/// Finds the `TileCubic`s in view.
class CubicTilesInViewFinder final : public Object<"CubicTilesInViewFinder", AbstractTilesInViewFinder> {
public:
    /// The resolution is the number of texels along a tile's edge.
    explicit CubicTilesInViewFinder(uint32_t tileResolution) : Object(tileResolution) {}

    double distanceForLevel(double level) const override;
    BaseSet* findTiles(const CameraState& state) const override;
};
