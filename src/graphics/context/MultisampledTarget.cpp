/*
 * Draws a frame into renderbuffers of its own and then copies it to the window. `begin` rebuilds
 * the buffers when the size changes and binds them, and `end` resolves the samples into
 * framebuffer 0. When the buffers can't be made, `framebuffer_` stays 0, so the same pair of calls
 * draws into the window directly.
 */
#include "graphics/context/MultisampledTarget.h"

#include <GL/glew.h>

#include <algorithm>

#include "canvas/gl/CKVGLFbo.h"

bool MultisampledTarget::create(int32_t width, int32_t height, int32_t samples) {
    release();
    GLint mostSamples = 0;
    glGetIntegerv(GL_MAX_SAMPLES, &mostSamples);
    samples = std::min(samples, mostSamples);
    width_ = width;
    height_ = height;
    // One sample is no multisampling: a request for 1 becomes 0, which makes plain renderbuffers.
    if (samples < 2) samples = 0;

    namesWereMade();
    glGenFramebuffers(1, &framebuffer_);
    glBindFramebuffer(GL_FRAMEBUFFER, framebuffer_);
    const auto attach = [&](uint32_t& buffer, GLenum format, GLenum attachment) {
        glGenRenderbuffers(1, &buffer);
        glBindRenderbuffer(GL_RENDERBUFFER, buffer);
        glRenderbufferStorageMultisample(GL_RENDERBUFFER, samples, format, width, height);
        glFramebufferRenderbuffer(GL_FRAMEBUFFER, attachment, GL_RENDERBUFFER, buffer);
    };
    attach(color_, GL_RGBA8, GL_COLOR_ATTACHMENT0);
    attach(depthStencil_, GL_DEPTH24_STENCIL8, GL_DEPTH_STENCIL_ATTACHMENT);
    glBindRenderbuffer(GL_RENDERBUFFER, 0);
    return CKVGLFbo::isComplete();
}

void MultisampledTarget::begin(int32_t width, int32_t height, int32_t samples) {
    // Only the size is compared; another sample count takes effect at the next change of size.
    const bool isNewSize = width != width_ || height != height_;
    if (isNewSize && !create(width, height, samples)) {
        release();
        width_ = width;  // so that the next frame of this size doesn't try again
        height_ = height;
    }
    glBindFramebuffer(GL_FRAMEBUFFER, framebuffer_);
}

void MultisampledTarget::end(int32_t x, int32_t y) {
    // Without a target the frame is in the window already, and the clear below would wipe it.
    if (!framebuffer_) return;
    glBindFramebuffer(GL_READ_FRAMEBUFFER, framebuffer_);
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, 0);
    glDisable(GL_SCISSOR_TEST);  // it would cut the copy as well
    glClearColor(0, 0, 0, 1);
    glClear(GL_COLOR_BUFFER_BIT);
    // Both rectangles have the same size, which OpenGL demands when it resolves a multisampled
    // framebuffer.
    glBlitFramebuffer(0, 0, width_, height_, x, y, x + width_, y + height_, GL_COLOR_BUFFER_BIT, GL_NEAREST);
    glBindFramebuffer(GL_FRAMEBUFFER, 0);
}

void MultisampledTarget::release() {
    // Names whose context is gone are just forgotten: in another context the same numbers could
    // belong to other objects.
    if (framebuffer_ && namesAreAlive()) {
        glBindFramebuffer(GL_FRAMEBUFFER, 0);
        glDeleteFramebuffers(1, &framebuffer_);
        glDeleteRenderbuffers(1, &color_);
        glDeleteRenderbuffers(1, &depthStencil_);
    }
    framebuffer_ = color_ = depthStencil_ = 0;
    width_ = height_ = 0;
}
