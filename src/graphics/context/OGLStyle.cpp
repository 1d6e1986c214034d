/*
 * Translates colour objects into the plain components and switches of the canvas style. Each
 * setter ends by updating the visibility when it may have changed what is drawn. Both strokes
 * share one line width, minimum size and corner shape, so the stroke set last decides these.
 */
#include "graphics/context/OGLStyle.h"

#include "core/notifications/NotificationCenter.h"
#include "graphics/context/OGLContext.h"

CanvasColor canvasColorOf(BaseColor* color) {
    CanvasColor components = {};
    if (isVisibleColor(color)) color->getComponents(components[0], components[1], components[2], components[3]);
    return components;
}

OGLStyle::OGLStyle() {
    setArcSegments(100);
    setCornerRadius(0);
}

void OGLStyle::setFillColor(BaseColor* color, float zOffset) {
    const CanvasColor components = canvasColorOf(color);
    setFill(isVisibleColor(color), &components, zOffset, false);
    updateVisibility();
}

void OGLStyle::setInnerStrokeColor(BaseColor* color, float width, float zOffset, bool hasRoundCorners,
                                   bool isLessOrEqual) {
    const CanvasColor components = canvasColorOf(color);
    // The whole width goes to one side of the edge. For a width of 6 this passes 0 and 6, where
    // the centred stroke passes 3 and 3.
    setInnerStroke(isVisibleColor(color), 0, width, &components, zOffset, isLessOrEqual);
    shapeForStroke(width, hasRoundCorners);
    updateVisibility();
}

void OGLStyle::setCenteredStrokeColor(BaseColor* color, float width, float zOffset, bool hasRoundCorners,
                                      bool isLessOrEqual) {
    const CanvasColor components = canvasColorOf(color);
    setCenteredStroke(isVisibleColor(color), width / 2, width / 2, &components, zOffset, isLessOrEqual);
    shapeForStroke(width, hasRoundCorners);
    updateVisibility();
}

void OGLStyle::shapeForStroke(float width, bool hasRoundCorners) {
    setLineWidth(width);
    setMinimumSize(width);
    setCornerRadius(width);
    setRoundCorners(hasRoundCorners);
}

void OGLStyle::roundCorners(float radius) {
    setRoundCorners(radius > 0);
    setCornerRadius(radius);
}

void OGLStyle::setTexture(OGLTexture* texture, float depthOffset) {
    // Subscribes once, with the first texture; a style without one has nothing to renew in a new
    // context.
    if (texture && !std::exchange(isSubscribed_, true))
        NotificationCenter::subscribeLambda(this, notification::contextCreated, {});
    setTextureSlot(texture, 0, depthOffset);
    // The slot already refers to the new texture when this lets go of the old one.
    texture_ = texture;
    updateVisibility();
}
