/*
 * Builds the vertices, and where needed the indices, of rectangles, spheres and tiles and has
 * VERenderObject make objects of them. The sphere's two helpers share one numbering: the pole at
 * +y, then ring after ring, then the pole at -y. Both must get the same ring count and size, or
 * the indices miss their vertices.
 */
#include "vectorengine/gpu/shapes.h"

#include "vectorengine/data/VectorEngineUtilities.h"
#include "vectorengine/gpu/VERenderObject.h"

namespace {

/// From pole to pole along y.
std::vector<VEVector3> sphereVertices(float radius, double step, uint32_t ringCount, uint32_t ringSize) {
    std::vector<VEVector3> vertices{{0, radius, 0}};
    for (uint32_t ring = 1; ring <= ringCount; ++ring)
        for (uint32_t i = 0; i < ringSize; ++i) {
            // The first ring lies one step from the pole. The axis of the poles turns from z to y,
            // and the minus sign keeps this a rotation instead of a mirror image.
            const VEVector3d point = BaseGeoPoint{i * step, 90 - ring * step}.toCartesian() * radius;
            vertices.push_back(toFloat({point.x, point.z, -point.y}));
        }
    vertices.push_back({0, -radius, 0});
    return vertices;
}

std::vector<uint32_t> sphereIndices(uint32_t ringCount, uint32_t ringSize) {
    const auto vertex = [&](uint32_t ring, uint32_t i) { return 1 + ring * ringSize + i % ringSize; };
    // The index after the last ring: with 5 rings of 12 it is 61.
    const uint32_t lastRing = ringCount - 1, lastPole = vertex(ringCount, 0);
    std::vector<uint32_t> indices;
    for (uint32_t i = 0; i < ringSize; ++i) indices.insert(indices.end(), {0, vertex(0, i), vertex(0, i + 1)});
    for (uint32_t ring = 0; ring < lastRing; ++ring)
        for (uint32_t i = 0; i < ringSize; ++i)
            indices.insert(indices.end(), {vertex(ring, i), vertex(ring + 1, i), vertex(ring + 1, i + 1),
                                           vertex(ring, i), vertex(ring + 1, i + 1), vertex(ring, i + 1)});
    // Neighbours are swapped compared with the first fan, so that both caps wind alike as seen
    // from outside.
    for (uint32_t i = 0; i < ringSize; ++i)
        indices.insert(indices.end(), {lastPole, vertex(lastRing, i + 1), vertex(lastRing, i)});
    return indices;
}

VERenderObject* objectOf(const VectorEngineUtilities::TileGrid& grid) {
    return VERenderObject::createPos3Tex2Indexed(grid.vertices, grid.indices);
}

}  // namespace

VERenderObject* VEGeometry::rectangle2D(const VERect& rect) {
    const float right = rect.x + rect.width, top = rect.y + rect.height;
    const VEVector2 corners[] = {{rect.x, top}, {rect.x, rect.y}, {right, top}, {right, rect.y}};
    return VERenderObject::createPos2Strip(corners);
}

VERenderObject* VEGeometry::rectangleOutline2D(const VERect& rect) {
    const float right = rect.x + rect.width, top = rect.y + rect.height;
    // The first corner comes again at the end, as a line strip doesn't close itself.
    const VEVector2 corners[] = {{rect.x, rect.y}, {right, rect.y}, {right, top}, {rect.x, top}, {rect.x, rect.y}};
    return VERenderObject::createPos2Strip(corners);
}

VERenderObject* VEGeometry::sphere(float radius, double step, bool pointsOnly) {
    // Just under 180 and 360, so that no ring falls on the pole and no meridian comes twice: a
    // step of 30 gives 5 rings of 12.
    const auto ringCount = static_cast<uint32_t>(179.9 / step), ringSize = static_cast<uint32_t>(359.9 / step) + 1;
    const std::vector<VEVector3> vertices = sphereVertices(radius, step, ringCount, ringSize);
    if (pointsOnly) return VERenderObject::createPos3Strip(vertices);
    return VERenderObject::createPos3Indexed(vertices, sphereIndices(ringCount, ringSize));
}

VERenderObject* VectorEngineUtilities::createTileSurfaceObject(TileCubic* tile) { return objectOf(tileGrid(tile)); }

VERenderObject* VectorEngineUtilities::createLatLonTileSurfaceObject(TileOrbelk* tile) {
    return objectOf(latLonTileGrid(tile));
}
