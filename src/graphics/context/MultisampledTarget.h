#pragma once

#include "canvas/CKVEnvLObj.h"

/// An offscreen framebuffer in which a frame is drawn before it is copied to the window: for smooth edges in a window
/// whose own pixels have one sample, and for a view that fills only a part of its window.
///
/// Belongs to the thread that draws. Where OpenGL can't make it, frames go straight into the window.
class MultisampledTarget final : public CKVEnvLObj {
public:
    ~MultisampledTarget() override { release(); }

    /// Binds the target for a frame of that size, in pixels.
    void begin(int32_t width, int32_t height, int32_t samples);
    /// Copies the frame to that place, from the window's lower left corner. Makes the rest black, and binds the window.
    void end(int32_t x, int32_t y);
    void release();

private:
    bool create(int32_t width, int32_t height, int32_t samples);

    uint32_t framebuffer_ = 0, color_ = 0, depthStencil_ = 0;
    int32_t width_ = 0, height_ = 0;
};
