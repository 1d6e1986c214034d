#pragma once

#include "canvas/shapes/CKVRenderer2D.h"

/// Fills shapes through the stencil: each corner inverts the triangles between it and one fixed point, so that the
/// interior of all outlines is left marked, however they wind. `drawCover` then paints it.
///
/// Disabled, it still marks the interior, which the bands need to know, but paints nothing.
class CKVFill2D : public CKVRenderer2D {
public:
    CKVFill2D() : CKVRenderer2D(parityBit, -0.49f) {}

    /// Corners are only drawn between these two.
    void beginStencil();
    void endStencil() { pass_ = Pass::Idle; }
    /// The first one that is named since `beginStencil` stays.
    void setFanCentre(const ScreenPoint& centre);

    void drawCorner(const CanvasCorner& corner) { drawFan(corner, {}); }
    void drawRoundCorner(const CanvasCorner& corner, float radius) { drawFan(corner, radius); }
    /// Also clears the stencil all over the quad, the bits of the bands included.
    void drawCover(const CoverQuad& quad);

private:
    enum class Pass : uint8_t { Idle, StencilWrite, Cover };

    void drawFan(const CanvasCorner& corner, std::optional<float> radius);
    void emitArcFan(CanvasStrip& strip, const CanvasCorner::Fillet& fillet) const;
    void beginPass() const;
    void endPass() const;

    Pass pass_ = Pass::Idle;
    std::optional<ScreenPoint> fanCentre_;
};
