#pragma once

#include "canvas/shapes/CKVStyle2D.h"
#include "core/values/BaseColor.h"
#include "graphics/context/OGLTexture.h"

/// Transparent black for null.
CanvasColor canvasColorOf(BaseColor* color);
/// Whether anything would be seen of it.
inline bool isVisibleColor(BaseColor* color) { return color && !color->isClear(); }

/// A style of the canvas that takes colour objects and keeps its texture alive. A colour that is null or transparent
/// switches its part off.
class OGLStyle final : public Object<"OGLStyle">, public CKVStyle2D {
public:
    OGLStyle();

    void setFillColor(BaseColor* color, float zOffset = 0);
    // The width, in pixels, also becomes the line width, the minimum size and the radius of the corners.
    void setInnerStrokeColor(BaseColor* color, float width, float zOffset, bool hasRoundCorners, bool isLessOrEqual);
    void setCenteredStrokeColor(BaseColor* color, float width, float zOffset, bool hasRoundCorners, bool isLessOrEqual);
    /// Round corners for a radius above 0.
    void roundCorners(float radius);
    /// Into slot 0; null for none.
    void setTexture(OGLTexture* texture, float depthOffset = 0);

    OGLTexture* texture() const { return texture_; }
    /// Whether it draws anything.
    bool isVisible() const { return isVisible_; }
    /// Needed only after a change through the setters of the canvas style.
    void updateVisibility() { isVisible_ = texture_ || hasFillRenderer() || hasLineRenderer(); }

    /// Hears of new contexts, in which its texture has to be made again.
    void receiveMessage(BaseString*, BaseKeyPathStorageObject*, BaseObject*) override { resetTextureGeneration(); }

private:
    void shapeForStroke(float width, bool hasRoundCorners);

    Retained<OGLTexture> texture_;
    bool isVisible_ = false;
    bool isSubscribed_ = false;
};
