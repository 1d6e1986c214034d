/*
 * Declares an element whose points and indices are not fields but a payload, read back as spans:
 * the points from its front, the indices from its end.
 */
#pragma once

#include "vectorengine/data/VEBounds.h"
#include "vectorengine/data/VectorEngineElementData.h"

/// Thin straight lines between pairs of points, as OpenGL draws them by itself.
class VectorEngineLineListData : public Object<"VectorEngineLineListData", VectorEngineElementData> {
public:
    /// Two indices for each line.
    static VectorEngineLineListData* create(int32_t order, float width, const ColorRGBA& color,
                                            std::span<const VEVector3> vertices, std::span<const uint32_t> indices,
                                            uint8_t layer, VEDataKind kind, int64_t objectId);

    std::span<const VEVector3> vertices() const { return leadingVertices<VEVector3>(vertexCount); }
    // Widened before the multiplication, so that it can't wrap in 32 bits; 3 pairs give 6 indices.
    std::span<const uint32_t> indices() const { return trailingIndices(std::size_t{2} * pairCount); }

    const uint32_t vertexCount, pairCount;
    const float width;  ///< points
    VEBounds bounds;

protected:
    // The counts must match the payload that create copies, since both spans take their lengths
    // from them.
    VectorEngineLineListData(int32_t order, const ColorRGBA& color, uint8_t layer, VEDataKind kind, int64_t objectId,
                             uint32_t vertexCount, uint32_t pairCount, float width);
};
