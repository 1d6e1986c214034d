#include "canvas/shapes/CKVRenderer2D.h"

#include <GL/glew.h>

#include "canvas/gl/CKVRenderState.h"

void CanvasStrip::draw(CKVRenderState& renderState) const {
    if (count_ == 0) return;
    renderState.setPosition3DArray(sizeof(Vertex), vertices_.data());
    glDrawArrays(GL_TRIANGLE_STRIP, 0, static_cast<GLsizei>(count_));
    renderState.disablePositionArrays();
}

void CoverQuad::draw(CKVRenderState& renderState, float depth) const {
    CanvasStrip strip(depth);
    strip.add({minX, maxY}, {minX, minY});
    strip.add({maxX, maxY}, {maxX, minY});
    strip.draw(renderState);
}

void resetStencilAndDepthTests() {
    glDepthFunc(GL_LEQUAL);
    glStencilMask(~0u);
    glStencilFunc(GL_NEVER, ~0, ~0u);
}

void CKVRenderer2D::beginPainting() const {
    glDepthFunc(isLessOrEqual_ ? GL_LEQUAL : GL_LESS);
    renderState_->setBlendedColor(color_);
}
