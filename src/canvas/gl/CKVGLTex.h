#pragma once

#include <cstdint>
#include <cstdlib>
#include <memory>

#include "canvas/CKVEnvLObj.h"

struct FreeOwnedPixels {
    bool isOwned = false;
    void operator()(void* pixels) const {
        if (isOwned) std::free(pixels);
    }
};

/// Pixels that a texture reads; freed with it only when it owns them. Owned pixels come from `malloc`.
class CanvasPixels {
public:
    CanvasPixels() = default;
    CanvasPixels(void* pixels, bool isOwned) : pixels_(pixels, {isOwned}) {}
    const void* get() const { return pixels_.get(); }

private:
    std::unique_ptr<void, FreeOwnedPixels> pixels_;
};

/// A texture that is described at once and made in OpenGL when it is first used, so that the description outlives a
/// lost context. Linear, clamped to its edges, without mipmaps.
class CKVGLTex : public CKVEnvLObj {
public:
    static constexpr int32_t smallestSize = 4, largestSize = 4096;

    ~CKVGLTex() override { dropTexture(); }

    /// GL_RGB or GL_RGBA. False where a side is outside 4 .. 4096; what was there before is gone in either case.
    bool define(uint32_t format, int32_t width, int32_t height) { return defineWithPixels(format, width, height, {}); }
    bool defineWithPixels(uint32_t format, int32_t width, int32_t height, CanvasPixels pixels);
    /// Made on demand; 0 when OpenGL has none. The pixels are freed after the upload unless they are to be kept.
    uint32_t getTextureName(bool keepsPixels = false);
    uint32_t currentTextureName() const { return namesAreAlive() ? name_ : 0; }
    virtual void releaseTexture();
    /// Deletes the texture but keeps its description; false when there was none.
    bool dropTexture();

    uint32_t getFormat() const { return format_; }
    int32_t getWidth() const { return width_; }
    int32_t getHeight() const { return height_; }

private:
    uint32_t name_ = 0;
    uint32_t format_ = 0;
    int32_t width_ = 0, height_ = 0;
    CanvasPixels pixels_;
};
