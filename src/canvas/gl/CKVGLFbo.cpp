/*
 * Lends a texture to a framebuffer for the time of drawing and reads its pixels back. The
 * framebuffer and its depth and stencil storage are made once for a fixed size, while the texture
 * is attached at the beginning of a rendering and detached at its end. The binding and the
 * viewport found at the beginning are kept until then. Names whose context is gone are forgotten
 * without a call to OpenGL.
 */
#include "canvas/gl/CKVGLFbo.h"

#include <GL/glew.h>

#include <utility>

#include "canvas/gl/CKVGLTex.h"

namespace {

uint32_t boundFramebuffer(GLenum which = GL_FRAMEBUFFER_BINDING) {
    GLint name = 0;
    glGetIntegerv(which, &name);
    return static_cast<uint32_t>(name);
}

}  // namespace

uint32_t CKVGLFbo::create(int32_t width, int32_t height) {
    release();
    // Asked after `release`, which may unbind the old framebuffer. Asked earlier, it could yield a
    // name that has been deleted by the time it is bound again.
    const uint32_t before = boundFramebuffer();
    glGenFramebuffers(1, &framebuffer_);
    if (!framebuffer_) return 0;
    namesWereMade();
    glBindFramebuffer(GL_FRAMEBUFFER, framebuffer_);
    glGenRenderbuffers(1, &depthStencil_);
    if (depthStencil_) {
        glBindRenderbuffer(GL_RENDERBUFFER, depthStencil_);
        glRenderbufferStorage(GL_RENDERBUFFER, GL_DEPTH24_STENCIL8, width, height);
        // One renderbuffer with a packed format serves as both depth and stencil.
        glFramebufferRenderbuffer(GL_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, GL_RENDERBUFFER, depthStencil_);
        glFramebufferRenderbuffer(GL_FRAMEBUFFER, GL_STENCIL_ATTACHMENT, GL_RENDERBUFFER, depthStencil_);
        glBindRenderbuffer(GL_RENDERBUFFER, 0);
    }
    glBindFramebuffer(GL_FRAMEBUFFER, before);
    if (!depthStencil_) {
        release();
        return 0;
    }
    width_ = width;
    height_ = height;
    return framebuffer_;
}

bool CKVGLFbo::release() {
    if (!framebuffer_) return false;
    if (namesAreAlive()) {
        // A rendering under way is ended while the framebuffer still exists, so that the earlier
        // binding and viewport return.
        endRenderToTexture();
        if (boundFramebuffer() == framebuffer_) glBindFramebuffer(GL_FRAMEBUFFER, 0);
        glDeleteRenderbuffers(1, &depthStencil_);
        glDeleteFramebuffers(1, &framebuffer_);
    }
    framebuffer_ = depthStencil_ = 0;
    width_ = height_ = 0;
    texture_ = nullptr;
    isRendering_ = false;
    return true;
}

bool CKVGLFbo::isComplete() { return glCheckFramebufferStatus(GL_FRAMEBUFFER) == GL_FRAMEBUFFER_COMPLETE; }

bool CKVGLFbo::beginRenderToTexture(CKVGLTex* texture) {
    // Ending the previous rendering first makes `before_` hold the outer target, not this
    // framebuffer.
    endRenderToTexture();
    if (!namesAreAlive() || !texture || !texture->getTextureName()) return false;
    if (texture->getWidth() != width_ || texture->getHeight() != height_ || texture->getFormat() != GL_RGBA)
        return false;

    before_.framebuffer = boundFramebuffer();
    glGetIntegerv(GL_VIEWPORT, before_.viewport);
    // Set before the check for completeness, because `endRenderToTexture` does nothing without it
    // and has to undo the binding if the check fails.
    isRendering_ = true;
    texture_ = texture;
    glBindFramebuffer(GL_FRAMEBUFFER, framebuffer_);
    glViewport(0, 0, width_, height_);
    glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, texture->getTextureName(), 0);
    if (isComplete()) return true;
    endRenderToTexture();
    return false;
}

bool CKVGLFbo::endRenderToTexture() {
    texture_ = nullptr;
    // The flag is cleared even if the names are dead, and a second call changes nothing.
    if (!std::exchange(isRendering_, false) || !namesAreAlive()) return true;
    // Detaching works on the bound framebuffer, and another may have been bound meanwhile.
    glBindFramebuffer(GL_FRAMEBUFFER, framebuffer_);
    glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, 0, 0);
    glBindFramebuffer(GL_FRAMEBUFFER, before_.framebuffer);
    glViewport(before_.viewport[0], before_.viewport[1], before_.viewport[2], before_.viewport[3]);
    return true;
}

// The texture is known only during a rendering, so this is false before and after it.
bool CKVGLFbo::resolve() const { return texture_ && texture_->currentTextureName(); }

bool CKVGLFbo::readPixels(void* pixels) {
    if (!framebuffer_ || !namesAreAlive()) return false;
    glFlush();
    // Binding `GL_FRAMEBUFFER` replaces the targets for drawing and for reading, which may differ,
    // so both are noted and put back.
    const uint32_t drawn = boundFramebuffer(GL_DRAW_FRAMEBUFFER_BINDING),
                   read = boundFramebuffer(GL_READ_FRAMEBUFFER_BINDING);
    glBindFramebuffer(GL_FRAMEBUFFER, framebuffer_);
    // Rows of RGBA bytes are multiples of 4 and get no padding: 3 pixels take 12 bytes. The buffer
    // needs width times height times 4 bytes.
    glPixelStorei(GL_PACK_ALIGNMENT, 4);
    if (pixels) glReadPixels(0, 0, width_, height_, GL_RGBA, GL_UNSIGNED_BYTE, pixels);
    glBindFramebuffer(GL_READ_FRAMEBUFFER, read);
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, drawn);
    return true;
}
