// The frame of the draw context: the state of OpenGL, programs, clearing, pictures and text.

#include "canvas/CKVDraw2D.h"

#include <GL/glew.h>

#include "canvas/shapes/CanvasGeometry.h"
#include "canvas/text/CanvasText.h"

namespace {

// Compiles and links on first use. A shader that failed is tried again at each call.
bool isUsable(CKVGLShader* shader) {
    if (!shader) return false;
    if (!shader->isLinked()) {
        shader->compileShaders();
        shader->linkProgram();
    }
    return shader->isLinked();
}

// OpenGL's state is shared with whoever drew before in this context, so it is set here rather than
// assumed.
void resetPipeline() {
    glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
    glDisable(GL_BLEND);
    glEnable(GL_DEPTH_TEST);
    glDepthMask(GL_TRUE);
    resetStencilAndDepthTests();
    // The stencil value is replaced only where both the stencil and the depth test pass.
    glStencilOp(GL_KEEP, GL_KEEP, GL_REPLACE);
    glDisable(GL_STENCIL_TEST);
    glEnable(GL_CULL_FACE);
    glCullFace(GL_BACK);
    glFrontFace(GL_CCW);
    glDisable(GL_NORMALIZE);
    glEnable(GL_POINT_SMOOTH);
    glHint(GL_POINT_SMOOTH_HINT, GL_NICEST);
    glEnable(GL_LINE_SMOOTH);
    glHint(GL_LINE_SMOOTH_HINT, GL_NICEST);
    // Vertices come from our own memory.
    glBindVertexArray(0);
    glBindBuffer(GL_ARRAY_BUFFER, 0);
    // While a buffer is bound, OpenGL takes pointers as offsets into it. The element binding
    // belongs to the vertex array, so array 0 must be bound first, or the caller's array would
    // lose its indices.
    glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, 0);
}

}  // namespace

CKVDraw2D::CKVDraw2D() {
    buildUnitCircleTable();
    // `scratch_` refuses every `reserve` until it has an item size.
    scratch_.init(1024, sizeof(float));
}

// Keeps the caller's program and viewport for `endDraw`. They are already kept when this returns
// false, so `endDraw` is needed then too.
bool CKVDraw2D::beginDraw() {
    GLint program = 0, viewport[4] = {};
    glGetIntegerv(GL_CURRENT_PROGRAM, &program);
    glGetIntegerv(GL_VIEWPORT, viewport);
    // A second call before `endDraw` must not save our own program in place of the caller's.
    if (!saved_) saved_ = Saved{program, {viewport[0], viewport[1], viewport[2], viewport[3]}};

    resetPipeline();
    setPremultipliedBlending(false);
    renderState_.storeAlphaTest(0);
    renderState_.storeLightCount(0);
    renderState_.storeTextureModulate(false);
    matrices_.loadTextureIdentity(0);
    // Sends nothing by itself: the texture matrix and the render state follow below, once the
    // program is in use.
    useGenericShader(false, false);
    renderState_.disableTextureUnit(0);
    matrices_.uploadTextureMatrix(0);
    renderState_.flush();

    applyViewport();
    if (!view_.apply()) return false;
    if (style_) style_->refreshViewUnits();
    return true;
}

void CKVDraw2D::endDraw() {
    style_ = nullptr;
    path_.reset();
    isCounterclockwise_ = true;
    endDepthMask();
    if (isStencilling_) stopStencilling();
    // The caller may bind another program between frames. If this were kept, `useShader` would
    // return early and leave that one in use.
    currentShader_ = nullptr;
    matrices_.setShader(nullptr, false);
    renderState_.setShader(nullptr, false);
    if (!saved_) return;
    glUseProgram(static_cast<GLuint>(saved_->program));
    glViewport(saved_->viewport.x, saved_->viewport.y, saved_->viewport.width, saved_->viewport.height);
    saved_.reset();
}

void CKVDraw2D::setViewport(const Viewport& viewport, bool isFullTarget) {
    viewport_ = viewport;
    isFullTarget_ = isFullTarget;
    // Outside a frame the viewport is only remembered, and `beginDraw` applies it.
    if (saved_) applyViewport();
}

void CKVDraw2D::applyViewport() const {
    // OpenGL rejects a negative size with an error and would keep the old viewport.
    glViewport(viewport_.x, viewport_.y, std::max(viewport_.width, 0), std::max(viewport_.height, 0));
}

bool CKVDraw2D::setupView(const CKVView2D::Settings& settings) {
    // Takes the size from the current viewport, so `setViewport` must come first. After a failure
    // the style is left as it was.
    if (!view_.setup(viewport_.width, viewport_.height, settings)) return false;
    setStyle(style_);
    return true;
}

void CKVDraw2D::setStyle(CKVStyle2D* style) {
    style_ = style;
    if (!style) return;
    // A new style takes over the orientation and blending of the context, which may have been set
    // while there was no style.
    style->bindView(&view_);
    style->setOrientation(isCounterclockwise_);
    style->setImageBlending(blendsImages_);
}

void CKVDraw2D::setPolygonOrientation(bool isCounterclockwise) {
    isCounterclockwise_ = isCounterclockwise;
    if (style_) style_->setOrientation(isCounterclockwise);
}

void CKVDraw2D::setImageBlending(bool blends) {
    blendsImages_ = blends;
    if (style_) style_->setImageBlending(blends);
}

void CKVDraw2D::setPremultipliedBlending(bool isPremultiplied) {
    // Premultiplied colours already contain their alpha, so they are not multiplied again: at
    // alpha 0.5, a plain 1.0 and a premultiplied 0.5 both add 0.5. With destination alpha,
    // coverage builds up, 0.5 over 0.5 giving 0.75; otherwise the source alpha replaces what was
    // there.
    glBlendFuncSeparate(isPremultiplied ? GL_ONE : GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA,
                        usesDestinationAlpha ? GL_ONE_MINUS_DST_ALPHA : GL_ONE,
                        usesDestinationAlpha ? GL_ONE : GL_ZERO);
}

// Programs

bool CKVDraw2D::hasProgram() { return isUsable(genericShader_); }

void CKVDraw2D::useShader(CKVGLShader* shader, bool uploadsMatrices, bool uploadsState) {
    // When the shader is already current, nothing is uploaded, whatever the two flags say.
    if (shader == currentShader_) return;
    currentShader_ = shader;
    // Must come before the uploads, since OpenGL writes uniforms to the program in use.
    shader->useProgram(false);
    matrices_.setShader(shader, uploadsMatrices);
    renderState_.setShader(shader, uploadsState);
}

void CKVDraw2D::useGenericShader(bool uploadsMatrices, bool uploadsState) {
    if (hasProgram()) useShader(genericShader_, uploadsMatrices, uploadsState);
}

void CKVDraw2D::useTextureShader(bool uploadsMatrices, bool uploadsState) {
    // Without a working texture shader, the generic one takes its place.
    if (isUsable(textureShader_))
        useShader(textureShader_, uploadsMatrices, uploadsState);
    else
        useGenericShader(uploadsMatrices, uploadsState);
}

// Clearing

void CKVDraw2D::clear(uint32_t buffers) const {
    // `glClear` ignores the viewport but obeys the scissor box, which therefore protects the rest
    // of a shared target.
    if (!isFullTarget_) {
        glEnable(GL_SCISSOR_TEST);
        glScissor(viewport_.x, viewport_.y, viewport_.width, viewport_.height);
    }
    glClearDepth(1);
    glClearStencil(0);
    glClear(buffers);
    glDisable(GL_SCISSOR_TEST);
}

void CKVDraw2D::clearWithColor(const CanvasColor& color) {
    glClearColor(color[0], color[1], color[2], color[3]);
    clear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT);
}

void CKVDraw2D::clearDepthStencil() { clear(GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT); }
void CKVDraw2D::clearDepthMask() { clear(GL_DEPTH_BUFFER_BIT); }

// Pictures

void CKVDraw2D::drawImageSized(double x, double y, uint32_t slot, bool isInWorldUnits, float width, float height,
                               float angle) {
    drawImage(&CKVStyle2D::drawImageSized, x, y, slot, isInWorldUnits, width, height, angle);
}

void CKVDraw2D::drawImageScaled(double x, double y, uint32_t slot, bool isInWorldUnits, float factorX, float factorY,
                                float angle) {
    drawImage(&CKVStyle2D::drawImageScaled, x, y, slot, isInWorldUnits, factorX, factorY, angle);
}

void CKVDraw2D::drawImage(ImageDrawing drawing, double x, double y, uint32_t slot, bool isInWorldUnits, float width,
                          float height, float angle) {
    if (!style_ || !style_->getTextureSlot(slot)) return;
    // Height and angle change sign together where y points down: 20 and 30 become -20 and -30, so
    // pictures look the same in both kinds of view.
    const float up = view_.isYUp() ? 1 : -1;
    useTextureShader(true, true);
    (style_->*drawing)(view_.worldToScreen(x, y), slot, isInWorldUnits ? &view_ : nullptr, width, up * height,
                       up * angle);
    // Shapes drawn next expect the generic program.
    useGenericShader(false, false);
}

// Text

CKVFontTex2D::Layout CKVDraw2D::prepareTextPlacement(const TextPlacement& placement) {
    // Leaves both matrices pushed; `drawText` must pop them after drawing.
    ScreenPoint point = view_.worldToScreen(placement.x, placement.y);
    matrices_.pushProjection();
    if (view_.isYDown()) {
        matrices_.setModeProjection();
        matrices_.mirrorY();
        // The mirrored projection keeps glyphs upright, but y must then be measured from the
        // opposite edge: in a view 600 high, 100 becomes 500.
        point.y = static_cast<float>(view_.height()) - point.y;
    }
    matrices_.pushModelview();
    matrices_.setModeModelview();
    matrices_.translate(point.x, point.y, placement.depth + placement.depthOffset);
    if (placement.rotatesWithView && view_.isRotated()) matrices_.rotateZ(view_.cosine(), view_.sine());

    // The shift to the nearest whole pixel: -0.3 for 10.3 and 0.3 for 10.7.
    const auto remainderOf = [](float value) { return static_cast<float>(roundToNearest(value)) - value; };
    return {
        placement.alignment, placement.snapsToPixels, {remainderOf(point.x), remainderOf(point.y)}, placement.scale};
}

void CKVDraw2D::drawText(CKVFontTex2D* font, const CanvasColor* stroke, const CanvasColor* fill,
                         const TextPlacement& placement, InlineTextBuffer& text) {
    if (!font || !font->hasGlyphs()) return;
    constexpr std::size_t room = 2048;
    // Changes the caller's buffer: at most 2047 bytes stay, and a zero follows. UTF-8 never needs
    // more UTF-16 units than it has bytes, so `units` has room for all.
    text.truncate(std::min(text.size(), room - 1));
    text.appendByte('\0');
    char16_t units[room];
    utf8ToUTF16(units, text.data(), room);

    const CKVFontTex2D::Layout layout = prepareTextPlacement(placement);
    if (stroke && fill) {
        font->drawFilledStroked(matrices_, renderState_, layout, *stroke, *fill, units);
    } else if (stroke) {
        font->drawStroked(matrices_, renderState_, layout, *stroke, units);
    } else {
        // `fill` may be null only when there is a `stroke`.
        renderState_.setColor(*fill);
        font->drawFilled(matrices_, renderState_, layout, units);
    }
    matrices_.popProjection();
    matrices_.popModelview();
    // The restored matrices are sent again, or later shapes would be drawn with those of the text.
    matrices_.uploadMatrices();
}
