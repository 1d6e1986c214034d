#pragma once

#include "core/containers/BaseArray.h"

class TileCubic;

/// The tiles of all levels up to that one which the rings touch, ordered by level, face, row and column. The rings are
/// polygons of unit vectors.
BaseTypedArray<TileCubic>* tilesCoveringPolygons(BaseArray* polygons, int32_t maxLevel);
