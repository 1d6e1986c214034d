#pragma once

#include "vectorengine/data/VEMatrix4.h"
#include "vectorengine/data/VEStructList.h"
#include "vectorengine/gpu/VEDynamicVB.h"
#include "vectorengine/gpu/VEFont.h"
#include "vectorengine/gpu/VETexture.h"

struct VEFrameCounters;

/// Collects the 2D drawing of one frame, in pixels, and draws it in order with as few calls as it can. Colours come
/// in as they are, not premultiplied.
///
/// Its scene owns it. Between `reset`s it only grows, and it keeps its memory.
class VEUniversalVB final : public Object<"VEUniversalVB", VEDynamicVB> {
public:
    /// The stencil holds at each pixel within how many turned clip rectangles it lies; the level is their number.
    enum class Operation {
        Draw,
        SetTransform,
        SetScissor,
        EndScissor,
        EnterStencilClip,  ///< raises the stencil where it is at the level, then the level
        LeaveStencilClip,
        MarkPolygon,     ///< inverts the stencil, so that it ends up inverted inside a polygon of any shape
        CoverPolygon,    ///< draws there, and puts the stencil back
        FillAndMark,     ///< draws, and inverts the stencil
        DrawInsideMark,  ///< draws only there, and puts the stencil back
        RemoveRestOfMark,
    };
    enum class Primitive { Lines, LineStrip, Triangles, TriangleStrip, TriangleFan };

    /// Takes the vertices that follow those of the command before it.
    struct Command {
        Operation operation = Operation::Draw;
        Primitive primitive = Primitive::Triangles;
        int32_t vertexCount = 0;
        float lineWidth = 0;
        Retained<VETexture> texture{};
        Retained<VEFont> font{};
    };

    VEUniversalVB() : Object(Type::Colored2D) {}

    void fillRect(const VERect& rect, const ColorRGBA& color, Operation operation = Operation::Draw);
    /// Three points each.
    void addTriangles(std::span<const VEVector2> points, const ColorRGBA& color, Operation operation = Operation::Draw);
    void addTriangleStrip(std::span<const VEVector2> points, const ColorRGBA& color,
                          Operation operation = Operation::Draw);
    /// Of any shape: what an odd number of edges surrounds is filled.
    void fillPolygon(std::span<const VEVector2> points, const ColorRGBA& color);
    /// Lines without a width are left out.
    void addLine(const VEVector2& from, const VEVector2& to, const ColorRGBA& color, float width);
    void addLineStrip(std::span<const VEVector2> points, const ColorRGBA& color, float width);
    /// Plain without a texture.
    void addTexturedStrip(std::span<const VETexturedVertex2D> vertices, VETexture* texture, const ColorRGBA& color);
    void addImage(const VERect& rect, VETexture* texture, bool flips, const ColorRGBA& color, float vExtent);
    /// One line; with an outline when the font has one and its colour is given.
    void addText(VEVector2 pen, std::string_view text, VEFont& font, float scale, const ColorRGBA& color,
                 const std::optional<ColorRGBA>& outlineColor);

    /// Within the current transform. Under a layered one, and all within it, clip rectangles turn with the content.
    void pushTransform(const VEMatrix4& matrix, bool isLayered);
    void popTransform();
    void reapplyTransform();
    void pushClipRect(const VERect& rect);
    /// The rectangle is the one that was pushed.
    void popClipRect(const VERect& rect);

    std::span<const Command> commands() const { return commands_; }
    /// Moves the vertices to the graphics card, once all are there.
    void upload();
    /// What was uploaded, over a cleared stencil. Leaves the stencil and scissor tests off.
    void draw(const VERect& viewport, VEFrameCounters& counters) const;
    void reset();

private:
    class Player;

    struct Vertex {
        VEVector2 position;
        VEVector2 texCoords;  ///< of glyphs in texels until the upload, as their atlas may still grow
        ColorRGBA color;      ///< premultiplied
    };
    using UniversalVertexList = VEStructList<Vertex>;

    void addVertices(std::span<const VEVector2> points, const ColorRGBA& color);
    void addVertices(std::span<const VETexturedVertex2D> vertices, const ColorRGBA& color);
    void addGlyphQuad(const VEGlyph& glyph, const VEVector2& pen, const ColorRGBA& color, float scale);
    /// For the vertices that were added since the last command; joins that one where it can.
    void addCommand(Command command);
    VEMatrix4 currentTransform() const { return transformStack_.empty() ? VEMatrix4() : transformStack_.back(); }
    void addTransformCommand();
    void addScissorCommand();

    UniversalVertexList vertices_{32};
    std::size_t verticesInCommands_ = 0;
    std::vector<Command> commands_;
    std::vector<VEMatrix4> transforms_, transformStack_;  ///< the first: one for each command that sets one
    std::vector<VERect> scissors_, scissorStack_;         ///< likewise
    int32_t layeredDepth_ = 0;
};
