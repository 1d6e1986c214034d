#pragma once

#include <span>

#include "core/values/BaseBuffer.h"
#include "vectorengine/data/VEColor.h"
#include "vectorengine/data/VEDataKind.h"

/// Bytes of render data: vertices, then indices, in one allocation with the object that describes them.
///
/// Equality and `hash` go by these bytes alone, so that two styles of one shape are equal: never use one as a key.
class VectorEnginePayload : public BaseBuffer {
protected:
    VectorEnginePayload();

    template <class Vertex>
    std::span<const Vertex> leadingVertices(uint32_t count) const {
        return {reinterpret_cast<const Vertex*>(bytes_), count};
    }
    std::span<const uint32_t> trailingIndices(std::size_t count) const {
        return {reinterpret_cast<const uint32_t*>(bytes_ + length_) - count, count};
    }
};

/// One thing to draw, as a loader's worker makes it without OpenGL and the main thread turns it into scene content.
///
/// It is built completely by one thread, setters included, and only read once others know it. Creators return an
/// autoreleased object, or null when memory ran out; they trust that indices name vertices.
class VectorEngineElementData : public Object<"VectorEngineElementData", VectorEnginePayload> {
public:
    static constexpr int32_t defaultDeclutterPriority = 0x7FFFFFFE;
    static constexpr int32_t neverDecluttered = -1;

    /// The content hash as the scene knows it.
    UniqueObjectID contentId() const { return static_cast<UniqueObjectID>(contentHash); }

    const int32_t order;
    int32_t declutterPriority = defaultDeclutterPriority;  ///< of its labels; the higher one wins
    ColorRGBA color;
    const uint8_t layer;
    const VEDataKind kind;
    const int64_t objectId;  ///< what a pick reports; `noIdentifier` where it answers no touches
    /// CRC-64 of all that decides the look. The scene keeps what it has with the same hash and skips the new element.
    uint64_t contentHash = 0;

protected:
    VectorEngineElementData(int32_t order, const ColorRGBA& color, uint8_t layer, VEDataKind kind, int64_t objectId);
};
