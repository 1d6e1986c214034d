#pragma once

#include "core/geometry/MultiPolygonsT.h"
#include "core/values/BaseMatrixStorage.h"

/// Writes a value into the cells of a matrix that lie inside an area, and returns how many these are.
///
/// The matrix covers the rectangle, its first row at y0. Places that an odd number of rings surrounds are inside. Rings
/// must be closed: the last point is not joined with the first.
template <class P>
uint64_t drawAsRaster(MultiPolygonsT<P>* rings, const BaseNewRectT<double>& rect, BaseMatrixStorage<uint8_t, 2>& raster,
                      uint8_t value);

/// The same for rings in a row, each followed by a point of NaN.
uint64_t drawAsRasterCommon(std::span<const BasePointT<double>> points, const BaseNewRectT<double>& rect,
                            BaseMatrixStorage<uint8_t, 2>& raster, uint8_t value);
