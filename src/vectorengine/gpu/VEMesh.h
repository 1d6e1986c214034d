#pragma once

#include <optional>
#include <vector>

#include "core/objects/BaseAutoreleaseInstance.h"
#include "vectorengine/data/VEBounds.h"
#include "vectorengine/data/VEVertices.h"
#include "vectorengine/gpu/GLName.h"

/// Vertices and indices on the graphics card, uploaded once and never changed; render objects may share them.
/// Belongs to the thread that draws.
class VEMesh final : public Object<"VEMesh"> {
public:
    /// Fixes the type of the vertices and how they are joined.
    enum class Kind {
        Pos2Strip = 1,
        Pos2Fan,
        Pos2Indexed,
        Pos2Tex2Strip,
        Pos3Strip,
        Pos3Indexed,
        Pos3Tex2Indexed,
        ExpandedIndexed,
        ExpandedStrips,
        StyledLineIndexed,
        StyledPolyIndexed,
        StyledLineStrips,
        ColoredLineStrip,
    };

    struct Content {
        std::span<const std::byte> vertices;
        /// For the kinds of several strips: how many vertices each of them has.
        std::span<const uint32_t> indices = {};
        std::span<const VEPolygonPart> parts = {};
        /// Saves a walk through the vertices where a worker has measured them.
        std::optional<VEBounds> bounds = {};
    };

    VEMesh(Kind kind, const Content& content);

    /// False when the upload failed or the context has ended.
    bool isDrawable() const { return !hasUploadError_ && vertexArray_; }
    bool isFlat() const { return kind < Kind::Pos3Strip; }
    void bind() const;
    /// Draws all of it, as strips, as a fan or by indices, and tells how many triangles that were.
    int32_t drawTriangles() const;
    /// Indices in pairs, or else one line through all vertices.
    void drawLines() const;

    const Kind kind;
    const uint32_t elementCount;  ///< indices where there are any, else vertices
    const VEBounds bounds;        ///< NaN for the flat kinds
    const std::vector<VEPolygonPart> parts;

private:
    void upload(const Content& content);
    void findStrips(std::span<const uint32_t> lengths);

    GLVertexArray vertexArray_;
    GLBuffer vertexBuffer_, indexBuffer_;
    std::vector<int32_t> stripStarts_, stripLengths_;
    int32_t triangleCount_ = 0;
    bool hasUploadError_ = false;
};
