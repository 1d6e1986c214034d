#pragma once

#include <span>

#include "canvas/shapes/CanvasCorner.h"

class CKVRenderState;

/// A strip of triangles at one depth, with room for the largest corner.
class CanvasStrip {
public:
    struct Vertex {
        float x, y, z;
    };

    explicit CanvasStrip(float depth) : depth_(depth) {}

    void add(const ScreenPoint& first, const ScreenPoint& second) {
        vertices_[count_++] = {first.x, first.y, depth_};
        vertices_[count_++] = {second.x, second.y, depth_};
    }
    /// Two points on the line from a point in a direction.
    void addAcross(const ScreenPoint& point, const ScreenPoint& direction, float firstDistance, float secondDistance) {
        add(movedAlong(point, direction, firstDistance), movedAlong(point, direction, secondDistance));
    }
    std::span<const Vertex> vertices() const { return {vertices_.data(), count_}; }
    void draw(CKVRenderState& renderState) const;

private:
    std::array<Vertex, 2 * CanvasArc::mostDirections + 8> vertices_;
    std::size_t count_ = 0;
    float depth_;
};

/// An upright rectangle of the screen that covers what was drawn into the stencil.
struct CoverQuad {
    float minX, maxX, minY, maxY;

    CoverQuad grownBy(float margin) const { return {minX - margin, maxX + margin, minY - margin, maxY + margin}; }
    void draw(CKVRenderState& renderState, float depth) const;
};

/// Leaves the stencil test so that it passes nothing, and the depth test as the draw context has it.
void resetStencilAndDepthTests();

/// What the two renderers of a style share: how they paint, and their bit of the stencil.
class CKVRenderer2D {
public:
    static constexpr uint8_t parityBit = 1;  ///< set inside of a shape, by the rule of odd and even

    void setRenderState(CKVRenderState* renderState) { renderState_ = renderState; }
    void setEnabled(bool isEnabled) { isEnabled_ = isEnabled; }
    void setColor(const CanvasColor* color) {  ///< null keeps the one it has
        if (color) color_ = *color;
    }
    void setZOffset(float offset) { zOffset_ = offset; }
    void setDepthBase(float depth) { depthBase_ = depth; }
    void setArcSegments(int32_t segments) { arcSegments_ = segments; }
    /// Whether it also paints over what lies at its own depth.
    void setLessOrEqual(bool isLessOrEqual) { isLessOrEqual_ = isLessOrEqual; }
    void setStencilBit(uint8_t bit) { stencilBit_ = bit; }

    bool isEnabled() const { return isEnabled_; }
    float zOffset() const { return zOffset_; }

protected:
    CKVRenderer2D(uint8_t stencilBit, float zOffset) : stencilBit_(stencilBit), zOffset_(zOffset) {}

    float depth() const { return depthBase_ + zOffset_; }
    /// Sets the depth test, the colour and, where that needs it, blending.
    void beginPainting() const;

    CKVRenderState* renderState_ = nullptr;  ///< nothing is drawn without one
    int32_t arcSegments_ = 50;
    uint8_t stencilBit_;

private:
    bool isEnabled_ = false;
    bool isLessOrEqual_ = false;
    CanvasColor color_ = {};
    float zOffset_;
    float depthBase_ = 0;
};
