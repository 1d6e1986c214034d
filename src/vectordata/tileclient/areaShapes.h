#pragma once

#include "core/geometry/MultiPolygonsT.h"

class CompactNumberSet;
class TileCubic;

// From the shape of an area to its tiles. Distances are metres.

using UnitVectorPolygon = BasePolygonT<CartesianGeoPointT<double>>;
using AreaShape = MultiPolygonsT<CartesianGeoPointT<double>>;

/// How far to either side of a route tiles are kept.
constexpr double routeHalfWidth = 50'000;

UnitVectorPolygon* unitVectorsOf(BasePolygonT<BaseGeoPoint>* positions);
AreaShape* corridorAlong(UnitVectorPolygon* line, double halfWidth);

// Tiles that are too deep for a set are left out.
CompactNumberSet* tileIdsOfTiles(BaseArray* tiles);
CompactNumberSet* tileIdsWithAncestors(BaseArray* tiles);
