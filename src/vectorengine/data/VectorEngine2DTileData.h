#pragma once

#include "geography/tiles/TileAbstract.h"
#include "vectorengine/data/VEVector.h"
#include "vectorengine/data/VectorEngineElementData.h"

/// A flat mesh in the coordinates of a cube face, to be drawn into the picture of a tile.
class VectorEngine2DElementData : public Object<"VectorEngine2DElementData", VectorEnginePayload> {
public:
    std::span<const VEVector2> vertices() const { return leadingVertices<VEVector2>(vertexCount); }
    std::span<const uint32_t> indices() const {
        return trailingIndices((length_ - vertices().size_bytes()) / sizeof(uint32_t));
    }

    const int32_t order;
    const ColorRGBA color;
    const uint32_t vertexCount;

protected:
    VectorEngine2DElementData(int32_t order, const ColorRGBA& color, uint32_t vertexCount)
        : order(order), color(color), vertexCount(vertexCount) {}
};

class VectorEngine2DSurfaceData : public Object<"VectorEngine2DSurfaceData", VectorEngine2DElementData> {
public:
    /// Three indices for each triangle.
    static VectorEngine2DSurfaceData* create(int32_t order, const ColorRGBA& color, std::span<const VEVector2> vertices,
                                             std::span<const uint32_t> indices);
    /// One surface of them all, which looks as the first does. Null for an empty array.
    static VectorEngine2DSurfaceData* merge(BaseTypedArray<VectorEngine2DSurfaceData>* surfaces);

    const uint32_t triangleCount;

protected:
    VectorEngine2DSurfaceData(int32_t order, const ColorRGBA& color, uint32_t vertexCount, uint32_t triangleCount)
        : Object(order, color, vertexCount), triangleCount(triangleCount) {}
};

class VectorEngine2DLineListData : public Object<"VectorEngine2DLineListData", VectorEngine2DElementData> {
public:
    /// Two indices for each segment.
    static VectorEngine2DLineListData* create(int32_t order, float width, const ColorRGBA& color,
                                              std::span<const VEVector2> vertices, std::span<const uint32_t> indices);

    const uint32_t segmentCount;
    const float width;

protected:
    VectorEngine2DLineListData(int32_t order, const ColorRGBA& color, uint32_t vertexCount, uint32_t segmentCount,
                               float width)
        : Object(order, color, vertexCount), segmentCount(segmentCount), width(width) {}
};

/// The flat content of one tile, which the main thread draws into a picture and lays on the globe. The element's colour
/// is the picture's background.
class VectorEngine2DTileData final : public Object<"VectorEngine2DTileData", VectorEngineElementData> {
public:
    using Surfaces = BaseTypedArray<VectorEngine2DSurfaceData>;
    using LineLists = BaseTypedArray<VectorEngine2DLineListData>;

    /// Keeps copies of the arrays; null is an empty one.
    VectorEngine2DTileData(const VERect& tileRect, TileAbstract* tile, Surfaces* surfaces, LineLists* lineLists,
                           const ColorRGBA& clearColor, uint8_t layer);

    const VERect tileRect;  ///< in the coordinates of the meshes
    const Retained<TileAbstract> tile;
    const Retained<Surfaces> surfaces;
    const Retained<LineLists> lineLists;
};
