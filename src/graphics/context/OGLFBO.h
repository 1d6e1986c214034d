#pragma once

#include "canvas/gl/CKVGLFbo.h"
#include "graphics/context/OGLTexture.h"

/// A framebuffer whose lower left part is drawn into a new texture each time. First `create` and `setContentSize`.
class OGLFBO final : public Object<"OGLFBO">, public CKVGLFbo {
public:
    ~OGLFBO() override { endRenderToTexture(); }

    /// In pixels; the scale is pixels for a point. False, with nothing changed, where the framebuffer is too small.
    bool setContentSize(uint32_t width, uint32_t height, double scale);

    /// False, with nothing bound, where OpenGL can't draw into the texture.
    bool beginRendering();
    /// Goes on drawing into the same texture.
    bool resumeRendering() { return beginRenderToTexture(texture_); }
    /// The texture, which draws just the content.
    OGLTexture* endRendering();
    /// The content, with its lowest row first unless it is flipped; null on failure. Ends the rendering.
    BaseImage* readImage(bool flips);

private:
    Retained<OGLTexture> texture_;
    uint32_t contentWidth_ = 0, contentHeight_ = 0;
    double scale_ = 1;
};
