#pragma once

#include "canvas/shapes/CKVRenderer2D.h"

/// Draws the stroke between two offsets from an outline: mitred on the inside of a turn, round on its outside.
///
/// It paints corners directly, or marks them in the stencil and paints them all at once with `drawCover`.
class CKVBand2D : public CKVRenderer2D {
public:
    explicit CKVBand2D(uint8_t stencilBit) : CKVRenderer2D(stencilBit, 0) {}

    /// Towards the interior of the outline; `high` is not below `low`.
    void setOffsets(float high, float low);
    /// Mirrored, the interior lies to the right of the way.
    void setMirrored(bool isMirrored);
    /// To the left of the way.
    float highOffset() const { return high_; }
    float lowOffset() const { return low_; }
    void setWritesStencil(bool writesStencil) { pass_ = writesStencil ? Pass::StencilWrite : Pass::Direct; }

    void drawCorner(const CanvasCorner& corner) const;
    void drawRoundCorner(const CanvasCorner& corner, float radius) const;
    /// Paints what it marked. A band that lies all on one side of the outline paints only on that side of the shape.
    void drawCover(const CoverQuad& quad);

    // The triangles of a sharp turn, on its inside and on its outside; none where the band doesn't reach there.
    CanvasStrip innerStrip(const CanvasCorner& corner) const;
    CanvasStrip outerStrip(const CanvasCorner& corner) const;

private:
    enum class Pass : uint8_t { Direct, StencilWrite, Cover };
    struct Offsets {
        float high, low;
    };

    /// The part of the band on one side of the outline, if any.
    std::optional<Offsets> partOnSide(bool isLeft) const;
    void emitArcStrip(CanvasStrip& strip, const ScreenPoint& centre, const CanvasArc& arc, Offsets distances) const;
    void draw(const CanvasStrip& strip) const;
    void beginPass() const;
    void endPass() const;
    void selectCoveredPixels() const;

    float high_ = 0, low_ = 0;
    bool isMirrored_ = false;
    Pass pass_ = Pass::Direct;
};
