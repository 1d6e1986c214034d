#pragma once

#include "core/containers/BaseArray.h"
#include "vectorengine/data/VEBounds.h"
#include "vectorengine/data/VEVertices.h"
#include "vectorengine/data/VectorEngineElementData.h"

/// Triangles on the globe, counter-clockwise from outside: of one colour, with a picture, or with a map of heights.
class VectorEngineSurfaceData : public Object<"VectorEngineSurfaceData", VectorEngineElementData> {
public:
    /// Three indices for each triangle.
    static VectorEngineSurfaceData* create(int32_t order, const ColorRGBA& color, std::span<const VEVector3> vertices,
                                           std::span<const uint32_t> indices, uint8_t layer, VEDataKind kind,
                                           int64_t objectId);
    /// The texture is a `VectorEngineTextureData` of the same hand-over. With `noIdentifier` only positions are kept.
    static VectorEngineSurfaceData* create(int32_t order, const ColorRGBA& color,
                                           std::span<const VETexturedVertex> vertices,
                                           std::span<const uint32_t> indices, uint8_t layer, VEDataKind kind,
                                           int64_t objectId, int64_t textureId);
    /// One surface of all the untextured ones, which looks as the first does. Null for an empty array.
    static VectorEngineSurfaceData* merge(BaseTypedArray<VectorEngineSurfaceData>* surfaces);

    /// The texture holds heights, to be shown as coloured and shaded terrain. Width and height are the metres that it
    /// covers.
    void setTerrainParameters(float width, float height, bool isLight);
    /// The texture holds heights, to be coloured by how near they come to the aircraft's altitude.
    void setTerrainAwareness();

    bool isTextured() const { return textureId != noIdentifier; }
    /// Of these two the one that doesn't apply is empty.
    std::span<const VEVector3> vertices() const { return leadingVertices<VEVector3>(isTextured() ? 0 : vertexCount); }
    std::span<const VETexturedVertex> texturedVertices() const {
        return leadingVertices<VETexturedVertex>(isTextured() ? vertexCount : 0);
    }
    std::span<const uint32_t> indices() const { return trailingIndices(std::size_t{3} * triangleCount); }

    const uint32_t vertexCount, triangleCount;
    const int64_t textureId;
    VEBounds bounds;
    bool isAwareness = false, isTerrain = false;
    bool isLightHeightMap = false;  ///< tells only sea from land, and is not shaded
    float tileWidth = 0, tileHeight = 0;

protected:
    VectorEngineSurfaceData(int32_t order, const ColorRGBA& color, uint8_t layer, VEDataKind kind, int64_t objectId,
                            uint32_t vertexCount, uint32_t triangleCount, int64_t textureId);

private:
    template <class Vertex>
    static VectorEngineSurfaceData* createFrom(int32_t order, const ColorRGBA& color, std::span<const Vertex> vertices,
                                               std::span<const uint32_t> indices, uint8_t layer, VEDataKind kind,
                                               int64_t objectId, int64_t textureId);
};
