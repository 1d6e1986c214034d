#include "canvas/shapes/CKVBand2D.h"

#include <GL/glew.h>

#include <utility>

void CKVBand2D::setOffsets(float high, float low) {
    high_ = isMirrored_ ? -low : high;
    low_ = isMirrored_ ? -high : low;
}

void CKVBand2D::setMirrored(bool isMirrored) {
    if (std::exchange(isMirrored_, isMirrored) != isMirrored) high_ = -std::exchange(low_, -high_);
}

// Triangles

std::optional<CKVBand2D::Offsets> CKVBand2D::partOnSide(bool isLeft) const {
    if (isLeft && high_ > 0) return Offsets{high_, std::max(low_, 0.0f)};
    if (!isLeft && low_ < 0) return Offsets{std::min(high_, 0.0f), low_};
    return {};
}

void CKVBand2D::emitArcStrip(CanvasStrip& strip, const ScreenPoint& centre, const CanvasArc& arc,
                             Offsets distances) const {
    arc.forEachDirection(arcSegments_, [&](const ScreenPoint& direction) {
        strip.addAcross(centre, direction, distances.high, distances.low);
    });
}

CanvasStrip CKVBand2D::innerStrip(const CanvasCorner& corner) const {
    CanvasStrip strip(depth());
    if (const auto part = partOnSide(corner.shape == CanvasCorner::LeftTurn)) {
        strip.addAcross(corner.entry, corner.entryNormal, part->high, part->low);
        strip.add(corner.mitre(part->high), corner.mitre(part->low));
        strip.addAcross(corner.exit, corner.exitNormal, part->high, part->low);
    }
    return strip;
}

CanvasStrip CKVBand2D::outerStrip(const CanvasCorner& corner) const {
    CanvasStrip strip(depth());
    if (const auto part = partOnSide(corner.shape == CanvasCorner::RightTurn)) {
        const auto [high, low] = *part;
        strip.addAcross(corner.entry, corner.entryNormal, high, low);
        strip.addAcross(corner.vertex, corner.entryNormal, high, low);
        emitArcStrip(strip, corner.vertex, corner.outerArc(), {std::abs(high), std::abs(low)});
        strip.addAcross(corner.vertex, corner.exitNormal, high, low);
        strip.addAcross(corner.exit, corner.exitNormal, high, low);
    }
    return strip;
}

void CKVBand2D::drawCorner(const CanvasCorner& corner) const {
    if (corner.shape == CanvasCorner::Nothing || corner.shape == CanvasCorner::Straight)
        return drawRoundCorner(corner, 0);
    draw(innerStrip(corner));
    draw(outerStrip(corner));
}

void CKVBand2D::drawRoundCorner(const CanvasCorner& corner, float radius) const {
    if (corner.shape == CanvasCorner::Nothing) return;
    CanvasStrip strip(depth());
    strip.addAcross(corner.entry, corner.entryNormal, high_, low_);
    if (corner.shape != CanvasCorner::Straight) {
        const auto fillet = corner.fillet(radius);
        const float outwards = corner.shape == CanvasCorner::LeftTurn ? -1 : 1;
        emitArcStrip(strip, fillet.centre, fillet.arc,
                     {fillet.radius + outwards * high_, fillet.radius + outwards * low_});
    }
    strip.addAcross(corner.exit, corner.exitNormal, high_, low_);
    draw(strip);
}

// Passes

void CKVBand2D::draw(const CanvasStrip& strip) const {
    if (!renderState_ || strip.vertices().empty()) return;
    beginPass();
    strip.draw(*renderState_);
    endPass();
}

void CKVBand2D::drawCover(const CoverQuad& quad) {
    if (!renderState_) return;
    pass_ = Pass::Cover;
    beginPass();
    quad.draw(*renderState_, depth());
    endPass();
}

void CKVBand2D::beginPass() const {
    if (pass_ == Pass::StencilWrite) {
        glStencilMask(stencilBit_);
        glStencilFunc(GL_ALWAYS, stencilBit_, stencilBit_);
        glStencilOp(GL_KEEP, GL_KEEP, GL_REPLACE);
        return;
    }
    if (pass_ == Pass::Cover) selectCoveredPixels();
    beginPainting();
}

void CKVBand2D::selectCoveredPixels() const {
    constexpr uint8_t centredBandBit = 2;
    const bool isInside = partOnSide(!isMirrored_).has_value(), isOutside = partOnSide(isMirrored_).has_value();
    if (isInside && !isOutside)
        glStencilFunc(GL_EQUAL, stencilBit_ | parityBit, stencilBit_ | parityBit);
    else if (isOutside && !isInside)
        glStencilFunc(GL_EQUAL, stencilBit_, stencilBit_ | parityBit | centredBandBit);
    else
        glStencilFunc(GL_EQUAL, stencilBit_, stencilBit_);
    glStencilMask(stencilBit_);
    glStencilOp(GL_KEEP, GL_KEEP, GL_KEEP);
}

void CKVBand2D::endPass() const {
    resetStencilAndDepthTests();
    glDisable(GL_BLEND);
}
