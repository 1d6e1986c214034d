#pragma once

#include <cstdint>

#include "canvas/CKVEnvLObj.h"

class CKVGLTex;

/// Draws into a texture of its own size, with depth and stencil. What was bound before is bound again afterwards.
class CKVGLFbo : public CKVEnvLObj {
public:
    ~CKVGLFbo() override { release(); }

    /// The framebuffer's name, 0 when OpenGL has none.
    uint32_t create(int32_t width, int32_t height);
    bool release();

    /// From now on everything is drawn into the texture, which must be RGBA and have the framebuffer's size. False,
    /// with nothing bound, when it doesn't fit or OpenGL can't draw into it: the caller then skips what it had to draw.
    bool beginRenderToTexture(CKVGLTex* texture);
    bool endRenderToTexture();
    /// False when there is no texture to read. There is nothing to resolve: the texture has one sample.
    bool resolve() const;
    /// All rows, the lowest first, RGBA.
    bool readPixels(void* pixels);
    /// Whether OpenGL can draw into what is bound.
    static bool isComplete();

    int32_t getWidth() const { return width_; }
    int32_t getHeight() const { return height_; }

private:
    struct Bound {
        int32_t viewport[4] = {};
        uint32_t framebuffer = 0;
    };

    uint32_t framebuffer_ = 0;
    uint32_t depthStencil_ = 0;
    int32_t width_ = 0, height_ = 0;
    CKVGLTex* texture_ = nullptr;  ///< the one that is drawn into
    Bound before_;                 ///< while `isRendering_`
    bool isRendering_ = false;
};
