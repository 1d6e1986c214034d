/*
 * Adds to the canvas what layers need: styles whose textures are reloaded when missing, a polygon
 * as depth mask, and rectangles sized in pixels.
 */
#include "graphics/context/OGLDraw2D.h"

#include "graphics/context/OGLContext.h"
#include "platform/process.h"

OGLDraw2D::OGLDraw2D(OGLShader* genericShader, OGLShader* textureShader)
    : ownerThread(platform::threadNumber()), genericShader_(genericShader), textureShader_(textureShader) {
    setGenericShader(genericShader);
    setTextureShader(textureShader);
}

void OGLDraw2D::setStyle(OGLStyle* style) {
    // Comes before the style is handed on, so its textures are there when the canvas takes it.
    if (style) style->visitTextures(reloadLostTexture, static_cast<uint16_t>(OGLContext::loadId()));
    CKVDraw2D::setStyle(style);
    style_ = style;
}

void OGLDraw2D::reloadLostTexture(CKVTex2D* texture) {
    auto* reloadable = dynamic_cast<OGLTexture*>(texture);
    if (reloadable && !reloadable->currentTextureName()) reloadable->load();
}

void OGLDraw2D::addDepthMaskPolygon(const BasePolygonT<LayerPoint>& polygon) {
    std::vector<WorldPoint> points;
    for (const auto& [x, y] : polygon.points()) points.push_back({static_cast<float>(x), static_cast<float>(y)});
    // The polygon is marked in the stencil buffer first, and the covering pass then writes the
    // marked area into the depth mask.
    beginDepthMask(true);
    beginStencilFill();
    stencilPolygon(points);
    coverStencilFill();
    endDepthMask();
    hasDepthMask_ = true;
}

void OGLDraw2D::clearDepthMask() {
    if (std::exchange(hasDepthMask_, false)) CKVDraw2D::clearDepthMask();
}

void OGLDraw2D::fillRect(const LayerRect& rect) {
    const auto [x, y, width, height] = toFloat(rect);
    beginStyleStencilFill();
    // The rectangle is given by its centre, and its size is divided by the scale: 100 pixels at a
    // scale of 2 are passed as 50 units.
    drawRectangle(x + width / 2, y + height / 2, width / view().scaleX(), height / view().scaleY(), true);
    endStyleStencilFill();
}
