#pragma once

#include "canvas/CKVEnvLObj.h"

/// Smooth edges in a window whose own pixels have one sample: the frame is drawn beside the window and copied there.
///
/// Belongs to the thread that draws. Where OpenGL has no more samples either, frames go straight into the window.
class MultisampledTarget final : public CKVEnvLObj {
public:
    ~MultisampledTarget() override { release(); }

    /// Binds the target for a frame of that size, in pixels.
    void begin(int32_t width, int32_t height, int32_t samples);
    /// Copies the frame into the window, clears what it leaves free there, and binds the window.
    void end();
    void release();

private:
    bool create(int32_t width, int32_t height, int32_t samples);

    uint32_t framebuffer_ = 0, color_ = 0, depthStencil_ = 0;
    int32_t width_ = 0, height_ = 0;
};
