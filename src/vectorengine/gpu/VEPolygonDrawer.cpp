#include "vectorengine/gpu/VEPolygonDrawer.h"

#include <GL/glew.h>

#include "vectorengine/gpu/VEStyledPolysIDHash.h"
#include "vectorengine/gpu/VETexture.h"

namespace {

using Program = VEShaders::StyledPolygon;

constexpr GLuint numberBits = 0x1F, valueBits = 0xE0, allBits = 0xFF;

bool isClipped(const VERenderObject& object) { return object.innerOutlineOffset != 0; }

GLint shiftedStencilValue(const VERenderObject& object) { return (object.stencilValue & 7) << 5; }

/// An empty polygon with smooth corners can do without its filling: its inner outline stays inside by itself, and the
/// stencil value keeps it from overlapping.
bool needsFilling(const VERenderObject& object, const VEPolygonPart& part) {
    if (object.color.a > 0) return true;
    return isClipped(object) && !(part.flags & VEPolygonPart::Smooth && shiftedStencilValue(object) != 0);
}

/// A polygon that both the old and the new data have doesn't fade: the new object takes it over at once.
float visibilityOfPart(const VERenderObject& object, uint32_t index) {
    if (object.visibilityDirection == 0) return object.visibility;
    const int64_t identifier = orEmpty(object.partIdentifiers)->longLongAtIndex(index);
    if (!VEStyledPolysIDHash::handOverSet()->contains(identifier)) return object.visibility;
    return object.visibilityDirection > 0 ? 1 : 0;
}

bool isClockwise(const VEPolygonPart& part) { return part.flags & VEPolygonPart::Clockwise; }

/// About two thirds of the view's diagonal or less, in powers of two: icons keep their places while the map zooms.
float iconSpacing(const VEFrameView& view) {
    constexpr double widest = 0.02;
    const double diagonal = std::hypot(view.viewportSize.x, view.viewportSize.y) * view.pixelSize;
    const double timesTooWide = std::floor(widest / (diagonal * 0.66));
    return static_cast<float>(timesTooWide > 0 ? widest / std::exp2(std::floor(std::log2(timesTooWide)) + 1) : widest);
}

}  // namespace

struct VEPolygonDrawer::VisiblePart {
    const VEPolygonPart* part = nullptr;
    uint32_t firstFillIndex = 0, firstOutlineIndex = 0;
    bool hasOutline = false;
    float alpha = 0;
};

/// Lists that all drawers use in turn, so that a frame allocates nothing.
struct VEPolygonDrawer::Scratch {
    static Scratch& shared() {
        static auto& scratch = *new Scratch;
        return scratch;
    }

    std::vector<VisiblePart> visibleParts;
    std::vector<GLsizei> counts;  ///< of the ranges of indices that are gathered for one call
    std::vector<const void*> offsets;
};

VEPolygonDrawer::VEPolygonDrawer(Program& program, const VEFrameView& view, const VEViewVolume& volume,
                                 VEFrameCounters& counters)
    : program_(program), view_(view), volume_(volume), counters_(counters), scratch_(Scratch::shared()) {}

void VEPolygonDrawer::draw(const VERenderObject& object, float groupAlpha, float margin) {
    if (!findVisibleParts(object, groupAlpha, margin) || scratch_.visibleParts.empty()) return;
    counters_.styledPolygonParts += static_cast<int32_t>(scratch_.visibleParts.size());

    object.mesh->bind();
    program_.setProjectionPlane(object.projectionPlane);
    program_.fsuOutlineIcons.set(false);
    if (isClipped(object)) takeNextStencilNumber();
    stencilTest_.set(isClipped(object));

    drawFillings(object);
    if (object.innerOutlineWidth > 0) drawInnerOutlines(object);
    if (object.width > 0) drawOutlines(object);
    if (object.iconSize > 0 && object.iconTexture) drawIcons(object);
}

// What is drawn

bool VEPolygonDrawer::findVisibleParts(const VERenderObject& object, float groupAlpha, float margin) {
    const VEMesh& mesh = *object.mesh;
    uint64_t fillIndex = 0, outlineIndex = 0;
    for (const VEPolygonPart& part : mesh.parts) outlineIndex += part.fillIndexCount;
    if (outlineIndex > mesh.elementCount) return false;

    scratch_.visibleParts.clear();
    for (uint32_t i = 0; i < mesh.parts.size(); ++i) {
        const VEPolygonPart& part = mesh.parts[i];
        const float alpha = mayBeSeen(part, margin) ? groupAlpha * object.opacity * visibilityOfPart(object, i) : 0;
        if (alpha > 0)
            scratch_.visibleParts.push_back({&part, static_cast<uint32_t>(fillIndex),
                                             static_cast<uint32_t>(outlineIndex),
                                             outlineIndex + part.outlineIndexCount <= mesh.elementCount, alpha});
        fillIndex += part.fillIndexCount;
        outlineIndex += part.outlineIndexCount;
    }
    return true;
}

bool VEPolygonDrawer::mayBeSeen(const VEPolygonPart& part, float margin) const {
    if (part.outlineLength < view_.minPatternPixels * view_.pixelSize) return false;
    // The radius is measured from the middle of the box, which lies up to its square below the centre.
    return volume_.mayShow({part.centre, part.radius * (1 + part.radius), 1}, margin);
}

// The stencil

void VEPolygonDrawer::takeNextStencilNumber() {
    const bool isFirst = stencilNumber_ == 0;
    if (isFirst) glStencilOp(GL_KEEP, GL_KEEP, GL_REPLACE);
    stencilNumber_ = stencilNumber_ % static_cast<int32_t>(numberBits) + 1;
    if (stencilNumber_ > 1) return;
    glStencilMask(isFirst ? allBits : numberBits);
    glClear(GL_STENCIL_BUFFER_BIT);
    glStencilMask(allBits);
}

// The passes

void VEPolygonDrawer::drawFillings(const VERenderObject& object) {
    const VETexture* texture = object.texture;
    setTexture(texture, Program::FlatFilling);
    if (texture)
        program_.vsuInvCartPatternSize.set({1 / (static_cast<float>(texture->width) * view_.pixelSize),
                                            1 / (static_cast<float>(texture->height) * view_.pixelSize)});
    if (isClipped(object)) {
        const GLint value = shiftedStencilValue(object);
        glStencilMask(numberBits);
        glStencilFunc(value != 0 ? GL_NOTEQUAL : GL_ALWAYS, value + stencilNumber_, valueBits);
    }
    drawParts(Piece::Filling, object.color, [&](const VEPolygonPart& part) { return needsFilling(object, part); });
    if (isClipped(object)) glStencilMask(allBits);
}

void VEPolygonDrawer::drawInnerOutlines(const VERenderObject& object) {
    setBand(object.innerOutlineWidth, object.innerOutlineTexture,
            object.mode & VERenderObject::InnerOutlineTextureAlong);
    for (const bool isFilled : {true, false}) {
        if (isClipped(object) && isFilled)
            glStencilFunc(GL_LESS, shiftedStencilValue(object) + stencilNumber_ - 1, numberBits);
        else if (isClipped(object))
            glStencilFunc(GL_NOTEQUAL, shiftedStencilValue(object), valueBits);
        for (const bool clockwise : {true, false}) {
            program_.vsuExpOff.set((clockwise ? -1 : 1) * object.innerOutlineOffset * view_.pixelSize);
            drawParts(Piece::Outline, object.innerOutlineColor, [&](const VEPolygonPart& part) {
                return needsFilling(object, part) == isFilled && isClockwise(part) == clockwise;
            });
        }
    }
}

void VEPolygonDrawer::drawOutlines(const VERenderObject& object) {
    setBand(object.width, object.outlineTexture, object.mode & VERenderObject::OutlineTextureAlong);
    program_.vsuExpOff.set(object.offset * view_.pixelSize);
    if (isClipped(object)) glStencilFunc(GL_NOTEQUAL, stencilNumber_, allBits);
    drawParts(Piece::Outline, object.outlineColor, [](const VEPolygonPart&) { return true; });
}

void VEPolygonDrawer::drawIcons(const VERenderObject& object) {
    const float halfHeight = object.iconSize / 2 * view_.pixelSize;
    stencilTest_.set(false);
    setTexture(object.iconTexture, Program::OutlineIcons);
    program_.fsuOutlineIcons.set(true);
    blending_.set(true);
    program_.vsuExpMul.set(halfHeight);
    program_.vsuExpOff.set(0);
    program_.fsuOutlineIconCartRepeat.set(iconSpacing(view_));
    program_.fsuOutlineIconCartHSize.set(halfHeight * object.iconTexture->aspectRatio());

    for (const VisiblePart& visible : scratch_.visibleParts) {
        const VEPolygonPart& part = *visible.part;
        if (part.outlineLength <= view_.minOutlineIconPixels * view_.pixelSize) continue;
        program_.fsuFlipOutlineIcon.set(!isClockwise(part));
        program_.fsuOutlineCartLength.set(part.outlineLength);
        program_.fsuMulColor.set(premultiplied(opaqueWhite, visible.alpha));
        gather(Piece::Outline, visible);
        drawGathered(Piece::Outline);
    }
}

void VEPolygonDrawer::setTexture(const VETexture* texture, Program::Mode mode) {
    isTextured_ = texture != nullptr;
    if (texture) glBindTexture(GL_TEXTURE_2D, texture->glName());
    program_.fsuTextured.set(isTextured_);
    program_.vsuShaderMode.set(texture ? mode : Program::Untextured);
}

void VEPolygonDrawer::setBand(float width, const VETexture* texture, bool textureRunsAlong) {
    setTexture(texture, textureRunsAlong ? Program::AlongOutline : Program::FlatOnOutline);
    program_.vsuExpMul.set(width / 2 * view_.pixelSize);
    if (texture) program_.setPatternSize(width * view_.pixelSize, texture->aspectRatio());
}

// Calls

template <class IsWanted>
void VEPolygonDrawer::drawParts(Piece piece, const ColorRGBA& color, IsWanted isWanted) {
    float alpha = NAN;
    for (const VisiblePart& visible : scratch_.visibleParts) {
        if (!isWanted(*visible.part)) continue;
        if (visible.alpha != alpha) {
            drawGathered(piece);
            alpha = visible.alpha;
            const ColorRGBA painted = premultiplied(color, alpha);
            blending_.set(isTextured_ || !isOpaque(painted));
            program_.fsuMulColor.set(painted);
        }
        gather(piece, visible);
    }
    drawGathered(piece);
}

void VEPolygonDrawer::gather(Piece piece, const VisiblePart& visible) {
    const bool isFilling = piece == Piece::Filling;
    const auto count = static_cast<GLsizei>(isFilling ? visible.part->fillIndexCount : visible.part->outlineIndexCount);
    if (count < 3 || !(isFilling || visible.hasOutline)) return;
    const uintptr_t first = isFilling ? visible.firstFillIndex : visible.firstOutlineIndex;
    scratch_.counts.push_back(count);
    scratch_.offsets.push_back(reinterpret_cast<const void*>(first * sizeof(uint32_t)));
    counters_.triangles3D(isTextured_) += isFilling ? count / 3 : count - 2;
}

void VEPolygonDrawer::drawGathered(Piece piece) {
    if (scratch_.counts.empty()) return;
    glMultiDrawElements(piece == Piece::Filling ? GL_TRIANGLES : GL_TRIANGLE_STRIP, scratch_.counts.data(),
                        GL_UNSIGNED_INT, scratch_.offsets.data(), static_cast<GLsizei>(scratch_.counts.size()));
    scratch_.counts.clear();
    scratch_.offsets.clear();
}
