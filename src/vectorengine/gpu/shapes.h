#pragma once

#include "vectorengine/data/VEVector.h"

class TileCubic;
class TileOrbelk;
class VERenderObject;

// Ready-made render objects, autoreleased. Only for the thread that draws.

namespace VEGeometry {

/// For the solid list of a 2D group.
VERenderObject* rectangle2D(const VERect& rect);
inline VERenderObject* rectangle2D(float x, float y, float width, float height) {
    return rectangle2D({x, y, width, height});
}
/// For its list of line strips.
VERenderObject* rectangleOutline2D(const VERect& rect);
/// Around the origin, with a vertex every so many degrees: below 180.
VERenderObject* sphere(float radius, double step, bool pointsOnly = false);

}  // namespace VEGeometry

namespace VectorEngineUtilities {

/// The tile at sea level, waiting for a texture.
VERenderObject* createTileSurfaceObject(TileCubic* tile);
VERenderObject* createLatLonTileSurfaceObject(TileOrbelk* tile);

}  // namespace VectorEngineUtilities
