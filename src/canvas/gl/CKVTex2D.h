#pragma once

#include "canvas/gl/CKVGLTex.h"

/// An image that the canvas draws at an anchor, scaled.
class CKVTex2D : public CKVGLTex {
public:
    /// Only the rectangle around the anchor is drawn that `setStretchInsets` names.
    static constexpr int32_t drawsInsets = 4;

    /// 3 or 4 bytes a pixel; false, with owned pixels freed, for anything else.
    bool setPixels(int32_t bytesPerPixel, CanvasPixels pixels, int32_t width, int32_t height);
    /// In texture pixels, y from the bottom edge.
    bool setAnchor(float x, float y);
    bool setScale(float x, float y);  ///< false unless both are above 0
    /// How far the drawn rectangle reaches from the anchor, in texture pixels; false for a negative one.
    bool setStretchInsets(float left, float below, float right, float above);
    bool setDrawMode(int32_t mode);
    /// The texture is made again when it is next needed.
    bool releaseForContextLoss() { return dropTexture(); }
    void releaseTexture() override;

    struct Placement {
        int32_t drawMode = 0;
        float anchorX = 0, anchorY = 0;
        float scaleX = 1, scaleY = 1;
        float left = 0, right = 0, below = 0, above = 0;
    };
    const Placement& placement() const { return placement_; }

private:
    Placement placement_;
};
