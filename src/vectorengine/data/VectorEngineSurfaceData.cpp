/*
 * Makes triangle surfaces from plain positions or from textured vertices. Both forms of create
 * lead to createFrom, which copies the mesh, sets the bounds and folds the payload into the hash
 * that the constructor began. The terrain setters come after that and fold their values onto the
 * same hash. merge gathers the untextured surfaces of an array into one new surface.
 */
#include "vectorengine/data/VectorEngineSurfaceData.h"

#include "vectorengine/data/WithPayload.h"
#include "vectorengine/data/contentHash.h"

VectorEngineSurfaceData::VectorEngineSurfaceData(int32_t order, const ColorRGBA& color, uint8_t layer, VEDataKind kind,
                                                 int64_t objectId, uint32_t vertexCount, uint32_t triangleCount,
                                                 int64_t textureId)
    : Object(order, color, layer, kind, objectId),
      vertexCount(vertexCount),
      triangleCount(triangleCount),
      textureId(textureId) {
    fold(contentHash, vertexCount, triangleCount, textureId);
}

// Vertex and textureId must agree, because isTextured() later tells from the id alone as which
// vertex type the payload is read.
template <class Vertex>
VectorEngineSurfaceData* VectorEngineSurfaceData::createFrom(int32_t order, const ColorRGBA& color,
                                                             std::span<const Vertex> vertices,
                                                             std::span<const uint32_t> indices, uint8_t layer,
                                                             VEDataKind kind, int64_t objectId, int64_t textureId) {
    // Rounds down to whole triangles: 8 indices give 2 triangles, and the last 2 indices are
    // dropped.
    const uint32_t triangles = countOf(indices) / 3;
    auto* surface =
        WithPayload<VectorEngineSurfaceData>::copyOf(vertices, indices.first(3 * triangles), order, color, layer, kind,
                                                     objectId, countOf(vertices), triangles, textureId);
    if (!surface) return nullptr;
    surface->bounds = VEBounds::around(vertices);
    foldPayload(surface->contentHash, *surface);
    return surface;
}

VectorEngineSurfaceData* VectorEngineSurfaceData::create(int32_t order, const ColorRGBA& color,
                                                         std::span<const VEVector3> vertices,
                                                         std::span<const uint32_t> indices, uint8_t layer,
                                                         VEDataKind kind, int64_t objectId) {
    return createFrom(order, color, vertices, indices, layer, kind, objectId, noIdentifier);
}

VectorEngineSurfaceData* VectorEngineSurfaceData::create(int32_t order, const ColorRGBA& color,
                                                         std::span<const VETexturedVertex> vertices,
                                                         std::span<const uint32_t> indices, uint8_t layer,
                                                         VEDataKind kind, int64_t objectId, int64_t textureId) {
    if (textureId != noIdentifier) return createFrom(order, color, vertices, indices, layer, kind, objectId, textureId);
    // Without a texture the payload will be read as bare positions, so it has to be stored as
    // such. The vertices keep their order, and the indices therefore still fit.
    std::vector<VEVector3> positions(vertices.size());
    std::ranges::transform(vertices, positions.begin(), &VETexturedVertex::position);
    return create(order, color, positions, indices, layer, kind, objectId);
}

VectorEngineSurfaceData* VectorEngineSurfaceData::merge(BaseTypedArray<VectorEngineSurfaceData>* surfaces) {
    // Relies on objectAtIndex giving null for an empty array, so that a null and an empty array
    // both end in the return below.
    const VectorEngineSurfaceData* first = surfaces ? surfaces->objectAtIndex(0) : nullptr;
    if (!first) return nullptr;
    JoinedMesh<VEVector3> mesh;
    // Textured surfaces are passed over. The first may be one of them and still lends its order,
    // colour, layer, kind and id.
    for (const VectorEngineSurfaceData* surface : *surfaces)
        if (!surface->isTextured()) mesh.append(surface->vertices(), surface->indices());
    return create(first->order, first->color, mesh.vertices, mesh.indices, first->layer, first->kind, first->objectId);
}

void VectorEngineSurfaceData::setTerrainParameters(float width, float height, bool isLight) {
    tileWidth = width;
    tileHeight = height;
    isLightHeightMap = isLight;
    isTerrain = true;
    // Takes in isAwareness as it stands by now, so the hash also depends on whether
    // setTerrainAwareness was called before.
    fold(contentHash, tileWidth, tileHeight, isTerrain, isAwareness, isLightHeightMap);
}

void VectorEngineSurfaceData::setTerrainAwareness() {
    isAwareness = true;
    // Both flags are folded, so that awareness on top of terrain and awareness alone give
    // different input to the hash.
    fold(contentHash, isTerrain, isAwareness);
}
