/*
 * Starts elements with an empty payload and begins their content hash, which derived classes fold
 * further into.
 */
#include "vectorengine/data/VectorEngineElementData.h"

#include "vectorengine/data/contentHash.h"

namespace {

// Gives empty payloads an address that is aligned and not null.
alignas(8) uint8_t noPayload = 0;

}  // namespace

VectorEnginePayload::VectorEnginePayload() : BaseBuffer(&noPayload, 0) {}

VectorEngineElementData::VectorEngineElementData(int32_t order, const ColorRGBA& color, uint8_t layer, VEDataKind kind,
                                                 int64_t objectId)
    : order(order), color(color), layer(layer), kind(kind), objectId(objectId) {
    fold(contentHash, order, color, kind, objectId);
}
