#pragma once

#include "graphics/layers/OGLLayer.h"

class OGLTexture;

/// Shows one picture in its bounds, placed as its content mode says. Touches pass through it.
class OGLImageLayer : public Object<"OGLImageLayer", OGLLayer> {
public:
    /// From `Centre` on, and for unknown modes, the picture keeps its own size.
    enum ContentMode : int32_t {
        Stretch = 0,
        AspectFit = 1,
        AspectFill = 2,
        Centre = 4,
        Top,
        Bottom,
        Left,
        Right,
        TopLeft,
        TopRight,
        BottomLeft,
        BottomRight,
    };

    explicit OGLImageLayer(const LayerRect& frame);
    ~OGLImageLayer() override;

    void setTexture(OGLTexture* texture);  ///< null for none
    OGLTexture* texture() const;
    /// Where the picture lay in the bounds at the last layout.
    const LayerRect& imageRect() const { return imageRect_; }

    /// "img" takes the name of a resource.
    KeyValueSetResult setValueForKey(BaseObject* value, BaseString* key) override;

protected:
    void frameDidChange() override { layoutImage(); }
    void layoutSublayers() override { layoutImage(); }
    void drawContent(OGLDraw2D* draw) override;

private:
    void layoutImage();

    const Retained<OGLStyle> imageStyle_;  ///< holds the texture
    LayerRect imageRect_;
};
