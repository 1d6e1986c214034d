#include "canvas/shapes/CKVFill2D.h"

#include <GL/glew.h>

void CKVFill2D::beginStencil() {
    pass_ = Pass::StencilWrite;
    fanCentre_.reset();
}

void CKVFill2D::setFanCentre(const ScreenPoint& centre) {
    if (!fanCentre_) fanCentre_ = centre;
}

void CKVFill2D::emitArcFan(CanvasStrip& strip, const CanvasCorner::Fillet& fillet) const {
    fillet.arc.forEachDirection(arcSegments_, [&](const ScreenPoint& direction) {
        strip.add(*fanCentre_, movedAlong(fillet.centre, direction, fillet.radius));
    });
}

void CKVFill2D::drawFan(const CanvasCorner& corner, std::optional<float> radius) {
    if (pass_ != Pass::StencilWrite || !renderState_ || corner.shape == CanvasCorner::Nothing) return;
    setFanCentre(corner.hasIncomingHalf ? corner.entry : corner.exit);
    CanvasStrip strip(depth());
    strip.add(*fanCentre_, corner.entry);
    if (corner.shape != CanvasCorner::Straight) {
        if (radius)
            emitArcFan(strip, corner.fillet(*radius));
        else
            strip.add(*fanCentre_, corner.vertex);
    }
    strip.add(*fanCentre_, corner.exit);
    beginPass();
    strip.draw(*renderState_);
    endPass();
}

void CKVFill2D::drawCover(const CoverQuad& quad) {
    if (pass_ != Pass::StencilWrite || !renderState_) return;
    pass_ = Pass::Cover;
    beginPass();
    quad.draw(*renderState_, depth());
    endPass();
}

void CKVFill2D::beginPass() const {
    if (pass_ == Pass::StencilWrite) {
        glStencilMask(stencilBit_);
        glStencilFunc(GL_ALWAYS, stencilBit_, stencilBit_);
        glStencilOp(GL_KEEP, GL_INVERT, GL_INVERT);
        glDisable(GL_CULL_FACE);
        return;
    }
    glStencilMask(0xFF);
    glStencilFunc(GL_EQUAL, stencilBit_, stencilBit_);
    // Also where the test fails: the next shape would paint what a band has left outside of this one.
    glStencilOp(GL_ZERO, GL_ZERO, GL_ZERO);
    if (isEnabled()) return beginPainting();
    glColorMask(GL_FALSE, GL_FALSE, GL_FALSE, GL_FALSE);
    glDepthMask(GL_FALSE);
}

void CKVFill2D::endPass() const {
    resetStencilAndDepthTests();
    if (pass_ == Pass::StencilWrite) return glEnable(GL_CULL_FACE);
    glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
    glDepthMask(GL_TRUE);
    glDisable(GL_BLEND);
}
