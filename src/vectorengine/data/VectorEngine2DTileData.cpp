/*
 * Packs flat meshes into single objects and gathers them into the content of a tile. The create
 * methods copy vertices and indices into one payload and record the counts by which the spans are
 * found again; merge joins several surfaces and goes through create as well. The tile's
 * constructor then folds its meshes into the content hash, so they have to be complete before it
 * runs.
 */
#include "vectorengine/data/VectorEngine2DTileData.h"

#include "vectorengine/data/WithPayload.h"
#include "vectorengine/data/contentHash.h"

namespace {

// The new array shares its elements with the old one. Later additions to the caller's array
// therefore don't reach the tile, whose hash is taken only once.
template <class Array>
Array* shallowCopy(Array* array) {
    auto* copy = make<Array>();
    if (array) copy->addObjectsFromArray(array);
    return copy;
}

}  // namespace

VectorEngine2DSurfaceData* VectorEngine2DSurfaceData::create(int32_t order, const ColorRGBA& color,
                                                             std::span<const VEVector2> vertices,
                                                             std::span<const uint32_t> indices) {
    // Drops an incomplete last triangle: 8 indices make 2 triangles, and 6 indices are kept. This
    // matters because indices() returns whatever follows the vertices in the payload.
    const uint32_t triangles = countOf(indices) / 3;
    return WithPayload<VectorEngine2DSurfaceData>::copyOf(vertices, indices.first(3 * triangles), order, color,
                                                          countOf(vertices), triangles);
}

VectorEngine2DSurfaceData* VectorEngine2DSurfaceData::merge(BaseTypedArray<VectorEngine2DSurfaceData>* surfaces) {
    const VectorEngine2DSurfaceData* first = surfaces ? surfaces->objectAtIndex(0) : nullptr;
    if (!first) return nullptr;
    JoinedMesh<VEVector2> mesh;
    for (const VectorEngine2DSurfaceData* surface : *surfaces) mesh.append(surface->vertices(), surface->indices());
    return create(first->order, first->color, mesh.vertices, mesh.indices);
}

VectorEngine2DLineListData* VectorEngine2DLineListData::create(int32_t order, float width, const ColorRGBA& color,
                                                               std::span<const VEVector2> vertices,
                                                               std::span<const uint32_t> indices) {
    // As for triangles, but in twos: 5 indices make 2 segments and keep 4.
    const uint32_t segments = countOf(indices) / 2;
    return WithPayload<VectorEngine2DLineListData>::copyOf(vertices, indices.first(2 * segments), order, color,
                                                           countOf(vertices), segments, width);
}

VectorEngine2DTileData::VectorEngine2DTileData(const VERect& tileRect, TileAbstract* tile, Surfaces* surfaces,
                                               LineLists* lineLists, const ColorRGBA& clearColor, uint8_t layer)
    : Object(0, clearColor, layer, VEDataKind::kNone, noIdentifier),
      tileRect(tileRect),
      tile(tile),
      surfaces(shallowCopy(surfaces)),
      lineLists(shallowCopy(lineLists)) {
    // The background colour is already in the hash from the base constructor. The tile must not be
    // null here.
    fold(contentHash, tileRect, tile->packedId());
    // The parameter of the same name hides the member and may be null, hence `this->`.
    for (const VectorEngine2DSurfaceData* surface : *this->surfaces) {
        foldPayload(contentHash, *surface);
        // The payload's bytes show neither style nor where vertices end, so these are folded
        // separately.
        fold(contentHash, surface->order, surface->color, surface->vertexCount, surface->triangleCount);
    }
    for (const VectorEngine2DLineListData* lines : *this->lineLists) {
        foldPayload(contentHash, *lines);
        fold(contentHash, lines->order, lines->color, lines->vertexCount, lines->segmentCount, lines->width);
    }
}
