/*
 * Builds an indexed line mesh as a single element. The constructor folds the counts and the width
 * into the content hash; create trims the indices to whole pairs, lets WithPayload copy the points
 * and indices, and then sets the bounds and folds in the payload.
 */
#include "vectorengine/data/VectorEngineLineListData.h"

#include "vectorengine/data/WithPayload.h"
#include "vectorengine/data/contentHash.h"

VectorEngineLineListData::VectorEngineLineListData(int32_t order, const ColorRGBA& color, uint8_t layer,
                                                   VEDataKind kind, int64_t objectId, uint32_t vertexCount,
                                                   uint32_t pairCount, float width)
    : Object(order, color, layer, kind, objectId), vertexCount(vertexCount), pairCount(pairCount), width(width) {
    fold(contentHash, vertexCount, pairCount, width);
}

VectorEngineLineListData* VectorEngineLineListData::create(int32_t order, float width, const ColorRGBA& color,
                                                           std::span<const VEVector3> vertices,
                                                           std::span<const uint32_t> indices, uint8_t layer,
                                                           VEDataKind kind, int64_t objectId) {
    // The division drops an odd last index: 7 indices give 3 pairs, and only the first 6 are
    // copied.
    const uint32_t pairs = countOf(indices) / 2;
    auto* lines = WithPayload<VectorEngineLineListData>::copyOf(vertices, indices.first(2 * pairs), order, color, layer,
                                                                kind, objectId, countOf(vertices), pairs, width);
    if (!lines) return nullptr;
    lines->bounds = VEBounds::around(vertices);
    // Counts and width alone would not tell apart two lists of the same size with different
    // points, so the copied payload goes into the hash as well.
    foldPayload(lines->contentHash, *lines);
    return lines;
}
