#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "core/containers/InlineIntArray.h"
#include "core/geometry/MultiPolygonsT.h"

/// Cuts the area that rings enclose into triangles: three point numbers each, counter-clockwise with y up.
///
/// A place belongs to the area when an odd number of rings surrounds it, whichever way round they run: a ring in
/// another is a hole, and one in a hole is land again. Rings may repeat their first point at the end or not, touch
/// themselves or each other, and share edges. A ring that names one place only, however often, is a corner that the
/// caller wants inside the area; where there are such, the triangles are as small and even as the points allow. Points
/// that are not finite are passed over.
///
/// Every edge of a ring is also an edge of a triangle, if need be of one without area. No point is ever added: where
/// edges cross, one of them is bent through an end of the other. The triangles then only come near the area: some
/// overlap, and some run clockwise.
///
/// Takes n log n steps without inner corners. The result is empty when there is no area, or none that could be told
/// from a tangle of edges.
std::vector<int32_t> triangulateRings(std::span<const int32_t> ringSizes, std::span<const BasePointT<double>> points);

/// Puts the triangles of one ring in place of what the array held. False, with nothing changed, when there are none.
bool triangulate(BasePolygonT<BasePointT<double>>* ring, InlineIntArray& triangles);

/// The triangles of an area by its rings in any order. Their numbers count the points of all rings that have at least
/// three, a repeated first point included.
template <class P>
std::vector<int32_t> triangulatePolygonsWithHoles(MultiPolygonsT<P>* rings);
