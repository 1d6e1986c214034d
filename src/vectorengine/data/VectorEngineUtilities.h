#pragma once

#include <span>
#include <vector>

#include "vectorengine/data/VEDataKind.h"
#include "vectorengine/data/VEStructList.h"

class BaseColor;
class TileCubic;
class TileOrbelk;
class VectorEngineSurfaceData;
template <class P>
class BasePolygonT;

/// Geometry on the unit sphere. What is declared here keeps no state and may be called on any thread.
namespace VectorEngineUtilities {

/// A polygon as triangles that follow the globe, and its outline as one strip, those of its holes included.
struct StyledPolyGeometry {
    VEVertexList9F vertices;        ///< those of the filling, then those of the outline
    std::vector<uint32_t> indices;  ///< likewise
    uint32_t fillIndexCount = 0;
    bool isReversed = false;  ///< the outline runs against the order of the points, so as to run counter-clockwise
    bool isSmooth = false;    ///< no corner turns by much more than a right angle
    float outlineLength = 0;
};

/// False, with the geometry left empty, for a polygon that is open, has a NaN point, has no area, crosses itself or
/// reaches around half of the globe.
/// Coarse corners begin at a turn of 26°, fine ones at 8°: icons along the outline keep clear of corners.
bool createStyledPolyGeometry(BasePolygonT<VEVector3>* polygon, StyledPolyGeometry& geometry,
                              bool coarseCorners = false);

/// Triangles that cover a tile, with texture coordinates from 0 to 1 across it.
struct TileGrid {
    std::vector<VETexturedVertex> vertices;
    std::vector<uint32_t> indices;
};

/// The height is in metres above the sea. The margin is what the texture has on each side beyond the tile, of its whole
/// width and height.
TileGrid tileGrid(TileCubic* tile, double height = 0, bool flipV = false, const VEVector2& textureMargin = {0, 0});
TileGrid latLonTileGrid(TileOrbelk* tile, double height = 0);

/// Those grids as render data; white without a colour, untextured with `noIdentifier`.
VectorEngineSurfaceData* createTileSurfaceData(TileCubic* tile, int32_t order, BaseColor* color, uint8_t layer,
                                               int64_t textureId, double height, bool flipV,
                                               const VEVector2& textureMargin = {0, 0});
VectorEngineSurfaceData* createLatLonTileSurfaceData(TileOrbelk* tile, int32_t order, BaseColor* color, uint8_t layer,
                                                     int64_t textureId, double height);

struct BoundingSphere {
    VEVector3 direction;  ///< of the middle of the vertices' box
    float radius = 0;     ///< half its diagonal
};
BoundingSphere boundingSphere(std::span<const VEStyledPolyVertex> vertices);

/// Whether the line of the ray meets the unit sphere, and the place nearer to the origin where it does.
bool raySphereIntersection(const VEVector3d& origin, const VEVector3d& direction, VEVector3d& hit);

}  // namespace VectorEngineUtilities
