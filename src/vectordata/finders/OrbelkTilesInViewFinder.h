#pragma once

#include "vectordata/finders/AbstractTilesInViewFinder.h"

/// Finds the `TileOrbelk`s in view.
class OrbelkTilesInViewFinder final : public Object<"OrbelkTilesInViewFinder", AbstractTilesInViewFinder> {
public:
    /// The resolution is the number of texels along a tile's edge.
    explicit OrbelkTilesInViewFinder(uint32_t tileResolution) : Object(tileResolution) {}

    /// The level counts how often the whole world was halved.
    double distanceForLevel(double level) const override;
    BaseSet* findTiles(const CameraState& state) const override;

private:
    double texelsPerRightAngle() const;
};
