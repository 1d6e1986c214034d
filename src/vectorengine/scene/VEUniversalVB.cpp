/*
 * Records shapes, text, transforms and clip rectangles as one run of vertices and a list of
 * commands to be played in order. Each drawing method adds its vertices first and its command
 * second, since a command takes whatever was added after the one before. Transforms and scissor
 * rectangles go to lists of their own, with one entry for each command that sets one. The upload
 * finishes the glyph coordinates and empties the vertices, while the commands stay until the
 * reset.
 */
#include "vectorengine/scene/VEUniversalVB.h"

#include "vectorengine/gpu/glyphQuads.h"

namespace {

using Command = VEUniversalVB::Command;
using Operation = VEUniversalVB::Operation;
using Primitive = VEUniversalVB::Primitive;

constexpr VEVector2 untextured{-2, -2};

// Only separate triangles and lines can be joined; two strips in one call would be linked by extra
// primitives. A change of transform or clip is a command too, so it stands between two draws and
// keeps them apart.
bool canJoin(const Command& a, const Command& b) {
    return a.operation == Operation::Draw && b.operation == Operation::Draw && a.primitive == b.primitive &&
           (a.primitive == Primitive::Triangles || a.primitive == Primitive::Lines) && a.lineWidth == b.lineWidth &&
           a.texture.get() == b.texture.get() && a.font.get() == b.font.get();
}

/// Without a size when they have nothing in common.
VERect intersection(const VERect& a, const VERect& b) {
    // {0, 0, 10, 10} and {8, 4, 10, 10} share {8, 4, 2, 6}. A negative width or height means that
    // they lie apart.
    const float x = std::max(a.x, b.x), y = std::max(a.y, b.y);
    const float width = std::min(a.x + a.width, b.x + b.width) - x,
                height = std::min(a.y + a.height, b.y + b.height) - y;
    return width > 0 && height > 0 ? VERect{x, y, width, height} : VERect{};
}

}  // namespace

// Shapes

void VEUniversalVB::fillRect(const VERect& rect, const ColorRGBA& color, Operation operation) {
    const float left = rect.x, bottom = rect.y, right = left + rect.width, top = bottom + rect.height;
    // Two separate triangles rather than a strip, so that rectangles in a row can join into one
    // call.
    const VEVector2 corners[] = {{left, bottom}, {right, bottom}, {left, top},
                                 {left, top},    {right, bottom}, {right, top}};
    addTriangles(corners, color, operation);
}

void VEUniversalVB::addTriangles(std::span<const VEVector2> points, const ColorRGBA& color, Operation operation) {
    // Of 7 points 6 are taken. A leftover point would shift the triples of all triangles that are
    // joined after it.
    addVertices(points.first(points.size() / 3 * 3), color);
    addCommand({.operation = operation});
}

void VEUniversalVB::addTriangleStrip(std::span<const VEVector2> points, const ColorRGBA& color, Operation operation) {
    addVertices(points, color);
    addCommand({.operation = operation, .primitive = Primitive::TriangleStrip});
}

void VEUniversalVB::fillPolygon(std::span<const VEVector2> points, const ColorRGBA& color) {
    if (points.size() < 3) return;
    addVertices(points, color);
    // The fan may cover a pixel several times, and each time inverts its stencil: after 3
    // triangles it is marked, after 2 it is not. The bounding box then colours the marked pixels
    // and clears the marks, so nothing may be drawn between the two commands.
    addCommand({.operation = Operation::MarkPolygon, .primitive = Primitive::TriangleFan});

    BaseNewRectT<float> box;
    for (const VEVector2& point : points) box.extendWithPoint(point.x, point.y);
    fillRect({box.x0, box.y0, box.x1 - box.x0, box.y1 - box.y0}, color, Operation::CoverPolygon);
}

void VEUniversalVB::addLine(const VEVector2& from, const VEVector2& to, const ColorRGBA& color, float width) {
    // Written this way round, the test also turns away a width that is NaN.
    if (!(width > 0)) return;
    addVertices(std::array{from, to}, color);
    addCommand({.primitive = Primitive::Lines, .lineWidth = width});
}

void VEUniversalVB::addLineStrip(std::span<const VEVector2> points, const ColorRGBA& color, float width) {
    if (!(width > 0)) return;
    addVertices(points, color);
    addCommand({.primitive = Primitive::LineStrip, .lineWidth = width});
}

void VEUniversalVB::addTexturedStrip(std::span<const VETexturedVertex2D> vertices, VETexture* texture,
                                     const ColorRGBA& color) {
    const ColorRGBA shown = premultiplied(color);
    for (const auto& [position, texCoords] : vertices)
        vertices_.append({position, texture ? texCoords : untextured, shown});
    addCommand({.primitive = Primitive::TriangleStrip, .texture = texture});
}

void VEUniversalVB::addImage(const VERect& rect, VETexture* texture, bool flips, const ColorRGBA& color,
                             float vExtent) {
    // Unflipped, the lower edge has v = 0 and the upper one vExtent; flipping swaps them. A
    // vExtent of 0.75 shows three quarters of the texture's height.
    const auto corner = [&](bool isRight, bool isTop) {
        return VETexturedVertex2D{{rect.x + (isRight ? rect.width : 0), rect.y + (isTop ? rect.height : 0)},
                                  {isRight ? 1.0f : 0.0f, isTop != flips ? vExtent : 0}};
    };
    const VETexturedVertex2D lowerRight = corner(true, false), upperLeft = corner(false, true);
    addVertices(std::array{corner(false, false), lowerRight, upperLeft, upperLeft, lowerRight, corner(true, true)},
                color);
    addCommand({.texture = texture});
}

void VEUniversalVB::addText(VEVector2 pen, std::string_view text, VEFont& font, float scale, const ColorRGBA& color,
                            const std::optional<ColorRGBA>& outlineColor) {
    // This can enlarge the atlas, also for later texts in the same frame. That is why the quads
    // keep their coordinates in texels until the upload.
    font.prepareGlyphs(text);
    forEachGlyphQuad(font, text, pen, scale, outlineColor && font.outlineWidth > 0,
                     [&](const VEGlyph& glyph, VEVector2 at, bool isOutline) {
                         addGlyphQuad(glyph, at, isOutline ? *outlineColor : color, scale);
                     });
    addCommand({.font = &font});
}

void VEUniversalVB::addGlyphQuad(const VEGlyph& glyph, const VEVector2& pen, const ColorRGBA& color, float scale) {
    addVertices(glyphCorners(glyph, pen, scale), color);
}

void VEUniversalVB::addVertices(std::span<const VEVector2> points, const ColorRGBA& color) {
    const ColorRGBA shown = premultiplied(color);
    for (const VEVector2& point : points) vertices_.append({point, untextured, shown});
}

void VEUniversalVB::addVertices(std::span<const VETexturedVertex2D> vertices, const ColorRGBA& color) {
    const ColorRGBA shown = premultiplied(color);
    for (const VETexturedVertex2D& vertex : vertices) vertices_.append({vertex.position, vertex.texCoords, shown});
}

void VEUniversalVB::addCommand(Command command) {
    // With 10 vertices in the list and 4 of them in earlier commands, this one gets 6, and the
    // mark moves on to 10.
    command.vertexCount = static_cast<int32_t>(vertices_.size() - std::exchange(verticesInCommands_, vertices_.size()));
    if (!commands_.empty() && canJoin(commands_.back(), command))
        commands_.back().vertexCount += command.vertexCount;
    else
        commands_.push_back(std::move(command));
}

// Transforms and clipping

void VEUniversalVB::pushTransform(const VEMatrix4& matrix, bool isLayered) {
    // The stack holds finished products, so a pop only has to drop the top to get the outer
    // transform back.
    transformStack_.push_back(VEMatrix4::multiplyAffine(currentTransform(), matrix));
    // Counts the outermost layered transform and every one inside it, plain or not, so that pops
    // need not know the kind. Pushing plain, layered, plain gives 0, 1, 2; popping them gives 1,
    // 0, 0.
    if (isLayered || layeredDepth_ > 0) ++layeredDepth_;
    addTransformCommand();
}

void VEUniversalVB::popTransform() {
    if (transformStack_.empty()) return;
    transformStack_.pop_back();
    if (layeredDepth_ > 0) --layeredDepth_;
    addTransformCommand();
}

void VEUniversalVB::reapplyTransform() { addTransformCommand(); }

void VEUniversalVB::addTransformCommand() {
    // A copy for each command, as the stack will have changed by the time the commands are played.
    transforms_.push_back(currentTransform());
    addCommand({.operation = Operation::SetTransform});
}

void VEUniversalVB::pushClipRect(const VERect& rect) {
    // A scissor rectangle cannot turn, so here the clip is drawn into the stencil as geometry
    // under the current transform. Its colour does not matter, because the player masks it out.
    if (layeredDepth_ > 0) return fillRect(rect, opaqueWhite, Operation::EnterStencilClip);

    // Without a parent, a rectangle reaching 1048576 pixels each way stands in for no clipping.
    constexpr float reach = 1 << 20;
    const VERect parent = scissorStack_.empty() ? VERect{-reach, -reach, 2 * reach, 2 * reach} : scissorStack_.back();
    // Only the shift is applied to the rectangle, so clipping fits the content only if the
    // unlayered transforms do nothing but move it.
    const VEVector3 shift = currentTransform().column(3);
    scissorStack_.push_back(intersection({rect.x + shift.x, rect.y + shift.y, rect.width, rect.height}, parent));
    addScissorCommand();
}

void VEUniversalVB::popClipRect(const VERect& rect) {
    // Drawing the same rectangle again lowers the stencil, so both the rectangle and the transform
    // must be those of the push.
    if (layeredDepth_ > 0) return fillRect(rect, opaqueWhite, Operation::LeaveStencilClip);
    if (scissorStack_.empty()) return;
    scissorStack_.pop_back();
    addScissorCommand();
}

void VEUniversalVB::addScissorCommand() {
    if (scissorStack_.empty()) return addCommand({.operation = Operation::EndScissor});
    scissors_.push_back(scissorStack_.back());
    addCommand({.operation = Operation::SetScissor});
}

// The end of a frame

void VEUniversalVB::upload() {
    // Runs through the vertices in step with the commands. It may happen only once between resets,
    // as the commands keep their counts after the vertices are gone.
    Vertex* next = vertices_.begin();
    for (const Command& command : commands_) {
        const std::span vertices(next, static_cast<std::size_t>(command.vertexCount));
        next += command.vertexCount;
        if (!command.font) continue;
        // No text can follow now, so the atlas has its final size: texel 128 in a width of 512
        // becomes 0.25.
        const VEGlyphAtlas& atlas = command.font->atlas();
        for (Vertex& vertex : vertices) {
            vertex.texCoords.x /= static_cast<float>(atlas.width());
            vertex.texCoords.y /= static_cast<float>(atlas.height());
        }
    }
    if (!vertices_.empty()) setVertices(std::as_bytes(std::span(vertices_)));
    vertices_.clear();
    verticesInCommands_ = 0;
}

void VEUniversalVB::reset() {
    vertices_.clear();
    verticesInCommands_ = 0;
    commands_.clear();
    transforms_.clear();
    // Pushes that were never popped end here and do not reach the next frame.
    transformStack_.clear();
    scissors_.clear();
    scissorStack_.clear();
    layeredDepth_ = 0;
}
