#pragma once

#include "vectordataengine/codec/messageDeclaration.h"

/// Tiles of terrain.
namespace Elevation {

using namespace protobuf::vocabulary;

// clang-format off

/// What was subtracted from each sample, as in PNG but in 16 bits: nothing, its left neighbour, the one above, their
/// sum halved towards 0, or the Paeth predictor. Missing neighbours count as 0.
PROTOBUF_ENUM(Elevation, Filter, None, Sub, Up, Average, Paeth);

/// How many samples the tiles of a source have.
struct GridSize {
    uint32_t width = 0, height = 0;

    bool isValid() const { return width >= 1 && width <= 4096 && height >= 1 && height <= 4096; }
    std::size_t count() const { return std::size_t{width} * height; }
};

constexpr int16_t noData = -9999;  ///< and all below it

struct Tile final : Message<Tile, "Elevation.Tile"> {
    PROTOBUF_FIELDS(
        (min_elevation,    sint32,           1)  // metres; these two stand for a tile without samples
        (max_elevation,    sint32,           2)
        (mean_elevation,   float_m,          3)
        (stddev_elevation, float_m,          4)
        (filter,           Filter,           6)
        (matrice,          Repeated<sint16>, 5)  // metres, row after row, filtered; below -9998 means no data
    );

    /// Turns the stored samples into heights, in place. Too many or too few become a grid of zeros; those of an
    /// unknown filter become `noData`. Does nothing without samples, or for a size that is not valid.
    void undoRowFilter(GridSize size);
};

struct TileOcean final : Message<TileOcean, "Elevation.TileOcean"> {
    PROTOBUF_FIELDS(
        (inOcean, bool,              1)
        (isLand,  bool,              2)
        (matrice, Repeated<fixed32>, 3)
    );
};

// clang-format on

}  // namespace Elevation

/// Makes the family known to the codec; any thread may call it, at any time.
BaseObject* ensureElevationMessagesRegistered();
