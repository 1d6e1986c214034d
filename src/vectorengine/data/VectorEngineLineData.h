#pragma once

#include "vectorengine/data/VEBounds.h"
#include "vectorengine/data/VEStroke.h"
#include "vectorengine/data/VEVertices.h"
#include "vectorengine/data/VectorEngineElementData.h"

/// Polylines of one style as bands of triangles, which keep their width on the screen at any zoom.
///
/// The creators take the points of all polylines in a row, and how many of them each has. Points that repeat the one
/// before or are not finite are passed over, and so is a polyline of which less than two are left.
class VectorEngineLineData : public Object<"VectorEngineLineData", VectorEngineElementData> {
public:
    /// Three for each triangle when `isIndexed`, else the number of vertices in each strip.
    std::span<const uint32_t> indices() const { return trailingIndices(indexCount); }

    uint32_t vertexCount = 0, indexCount = 0;
    bool isIndexed = false;
    VEBounds bounds;
    VEStroke line, border;

protected:
    VectorEngineLineData(int32_t order, uint8_t layer, VEDataKind kind, int64_t objectId)
        : Object(order, colorFromTransparencyARGB(0), layer, kind, objectId) {}
};

/// Lines of one colour, perhaps with a border on both sides, perhaps cut into a checkerboard.
class VectorEngineSimpleLineData : public Object<"VectorEngineSimpleLineData", VectorEngineLineData> {
public:
    static VectorEngineSimpleLineData* create(int32_t order, std::span<const VEVector3> points,
                                              std::span<const uint32_t> lineLengths, uint8_t layer, VEDataKind kind,
                                              int64_t objectId, bool indexed = false);

    void setLine(float width, const ColorRGBA& lineColor);
    void setBorder(float width, const ColorRGBA& borderColor);
    void setChecker(float cellSize);

    std::span<const VEExpandedVertex> vertices() const { return leadingVertices<VEExpandedVertex>(vertexCount); }

    bool hasChecker = false;
    float checkerSize = 0;  ///< points

protected:
    using Object::Object;
};

/// Lines with patterns, or with a border on one side.
class VectorEngineStyledLineData : public Object<"VectorEngineStyledLineData", VectorEngineLineData> {
public:
    struct Point {
        VEVector3 position;
        float u = 0;  ///< length of the polyline up to here
    };

    static VectorEngineStyledLineData* create(int32_t order, std::span<const Point> points,
                                              std::span<const uint32_t> lineLengths, uint8_t layer, VEDataKind kind,
                                              int64_t objectId, bool indexed = false);

    void setLine(float width, const ColorRGBA& lineColor, BaseString* textureKey, bool is3D);
    void setBorder(float width, const ColorRGBA& borderColor, BaseString* textureKey, bool is3D, bool onBothSides);

    std::span<const VEStyledLineVertex> vertices() const { return leadingVertices<VEStyledLineVertex>(vertexCount); }

    bool borderIsOnBothSides = false;

protected:
    using Object::Object;
};
