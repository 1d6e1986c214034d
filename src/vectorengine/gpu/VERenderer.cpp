/*
 * Clears and binds what is drawn into: the window's framebuffer or a texture with its own depth
 * and stencil. The window's framebuffer isn't made here but asked of OpenGL once, while it is
 * bound, and remembered. Hence a texture renderer has the shared display learn it before binding
 * its own, and can return to it after reading pixels.
 */
#include "vectorengine/gpu/VERenderer.h"

#include <GL/glew.h>

#include "core/images/BaseImage.h"
#include "vectorengine/debug/VEConsole.h"
#include "vectorengine/gpu/VEShaders.h"
#include "vectorengine/gpu/VETexture.h"

void VERenderer::clear(BaseColor* color, const VERect& rect) {
    if (!hasPixels()) return;
    bindFramebuffer();
    // The sum is finite only if no part is infinite or NaN. An empty or unbounded rectangle clears
    // everything.
    if (rect.width > 0 && rect.height > 0 && std::isfinite(rect.x + rect.y + rect.width + rect.height)) {
        glEnable(GL_SCISSOR_TEST);
        glScissor(static_cast<GLint>(rect.x), static_cast<GLint>(rect.y), static_cast<GLsizei>(rect.width),
                  static_cast<GLsizei>(rect.height));
    } else {
        glDisable(GL_SCISSOR_TEST);
    }
    if (color) {
        const ColorRGBA pixel = pixelOf(componentsOf(color));
        glClearColor(pixel.r, pixel.g, pixel.b, pixel.a);
    }
    // glClear obeys the write masks as well as the scissor, so masks left over from drawing would
    // keep old values in place.
    glColorMask(GL_TRUE, GL_TRUE, GL_TRUE, GL_TRUE);
    glDepthMask(GL_TRUE);
    glStencilMask(0xFF);
    glClearDepth(1);
    glClearStencil(0);
    glClear(GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT | (color ? GL_COLOR_BUFFER_BIT : 0));
    glDisable(GL_SCISSOR_TEST);
}

// The window

VERendererDisplay* VERendererDisplay::sharedRenderer() {
    // The holder is never destroyed, so no OpenGL names are deleted at exit, when the context may
    // be gone.
    static auto& shared = *new Retained<VERendererDisplay>;
    if (!shared || shared->context_ != GLContextBound::currentContext()) {
        // Letting go of the old renderer first keeps its destructor, which destroys the shared
        // console, from running after the new one is built.
        shared = nullptr;
        shared = Retained<VERendererDisplay>::adopt(new VERendererDisplay);
    }
    return shared;
}

VERendererDisplay::VERendererDisplay() : shaders_(std::make_unique<VEShaders>()) {
    if (context_) VETexture::probeETC2Support();
}

VERendererDisplay::~VERendererDisplay() { VEConsole::destroyShared(); }

void VERendererDisplay::learnFramebuffer() {
    if (framebuffer_ == unknown) glGetIntegerv(GL_DRAW_FRAMEBUFFER_BINDING, &framebuffer_);
}

void VERendererDisplay::bindFramebuffer() {
    learnFramebuffer();
    rebind();
}

void VERendererDisplay::rebind() {
    // Until the framebuffer has been learned there is nothing to return to, and the binding stays
    // as it is.
    if (framebuffer_ != unknown) glBindFramebuffer(GL_FRAMEBUFFER, static_cast<GLuint>(framebuffer_));
}

// A texture

VERendererTexture::VERendererTexture(int32_t width, int32_t height) : width_(width), height_(height) {
    glBindRenderbuffer(GL_RENDERBUFFER, depthAndStencil_.get());  // which makes it, so that it can be attached
    attachNewTexture();
    if (texture_) glRenderbufferStorage(GL_RENDERBUFFER, GL_DEPTH24_STENCIL8, width, height);
    glBindRenderbuffer(GL_RENDERBUFFER, 0);
}

VERendererTexture::~VERendererTexture() = default;

bool VERendererTexture::hasPixels() const { return texture_ && framebuffer_; }

// Swaps only the colour texture; framebuffer, depth and stencil are kept. The earlier draw binding
// is restored, so this may run while something else is being drawn into.
void VERendererTexture::attachNewTexture() {
    texture_ = VETexture::textureWithRGBA(width_, height_, nullptr);
    if (!hasPixels()) return;
    GLint boundBefore = 0;
    glGetIntegerv(GL_DRAW_FRAMEBUFFER_BINDING, &boundBefore);
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, framebuffer_.get());
    glFramebufferTexture2D(GL_DRAW_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, texture_->glName(), 0);
    glFramebufferRenderbuffer(GL_DRAW_FRAMEBUFFER, GL_DEPTH_STENCIL_ATTACHMENT, GL_RENDERBUFFER,
                              depthAndStencil_.get());
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, static_cast<GLuint>(boundBefore));
}

void VERendererTexture::bindFramebuffer() {
    VERendererDisplay::sharedRenderer()->learnFramebuffer();  // else it would take this one for the window's
    glBindFramebuffer(GL_FRAMEBUFFER, framebuffer_.get());
}

VETexture* VERendererTexture::takeTexture() {
    // Must come before attachNewTexture(), which drops this renderer's own hold on the texture.
    // The caller gets it autoreleased, and later drawing goes into the new one.
    VETexture* drawn = retainAutorelease(texture_.get());
    attachNewTexture();
    return drawn;
}

BaseImage* VERendererTexture::readPixels() {
    auto* image = make<BaseImage>(imageOption::Premultiplied);
    if (!hasPixels() || !image->allocatePixels(static_cast<uint32_t>(width_), static_cast<uint32_t>(height_), 4))
        return nullptr;
    bindFramebuffer();
    glPixelStorei(GL_PACK_ALIGNMENT, 4);
    glReadPixels(0, 0, width_, height_, GL_RGBA, GL_UNSIGNED_BYTE, image->getPixelData());
    // Leaves the window bound, whatever was bound before the call.
    VERendererDisplay::sharedRenderer()->rebind();
    // OpenGL delivers the bottom row first, while the image starts at the top.
    image->flipVertically();
    return image;
}
