#pragma once

#include <memory>

#include "core/objects/BaseAutoreleaseInstance.h"
#include "vectorengine/data/VEColor.h"
#include "vectorengine/data/VEVector.h"
#include "vectorengine/gpu/GLName.h"

class BaseColor;
class BaseImage;
class VEShaders;
class VETexture;

/// What a scene is drawn into. Belongs to the thread that draws.
class VERenderer : public Object<"VERenderer"> {
public:
    virtual void bindFramebuffer() = 0;
    /// A renderer without pixels is neither cleared nor drawn into.
    virtual bool hasPixels() const { return true; }

    /// Clears depth and stencil, and the colours too if one is given; everywhere if the rectangle is empty. Leaves the
    /// framebuffer bound, all write masks open and the scissor test off.
    void clear(BaseColor* color, const VERect& rect = {});

protected:
    /// What a pixel of that colour holds.
    virtual ColorRGBA pixelOf(const ColorRGBA& color) const { return color; }
};

/// The window, and with it the programs of its context. The framebuffer that is bound at the first bind counts as the
/// window's.
class VERendererDisplay final : public Object<"VERendererDisplay", VERenderer> {
public:
    /// The one of the current context, made when it is first asked for, which deletes the one of an earlier context.
    static VERendererDisplay* sharedRenderer();
    ~VERendererDisplay() override;

    void bindFramebuffer() override;
    /// Back to the window after drawing elsewhere; nothing while its framebuffer is not known.
    void rebind();
    /// The next bind learns anew which framebuffer is the window's.
    void forgetFramebuffer() { framebuffer_ = unknown; }

    VEShaders& shaders() const { return *shaders_; }

private:
    friend class VERendererTexture;
    static constexpr int32_t unknown = -1;

    VERendererDisplay();
    void learnFramebuffer();

    int32_t framebuffer_ = unknown;
    const uint32_t context_ = GLContextBound::currentContext();
    const std::unique_ptr<VEShaders> shaders_;
};

/// Draws into a texture, with depth and stencil. In a size that the graphics card can't take, it has no texture.
class VERendererTexture final : public Object<"VERendererTexture", VERenderer> {
public:
    VERendererTexture(int32_t width, int32_t height);
    ~VERendererTexture() override;

    void bindFramebuffer() override;
    bool hasPixels() const override;
    /// RGBA, premultiplied, its first row at the bottom.
    VETexture* texture() const { return texture_; }
    /// Gives the texture away and goes on with a new one, so that many pictures need only one framebuffer.
    VETexture* takeTexture();
    /// What was drawn, the top row first; null without memory for it. Afterwards the window is bound.
    BaseImage* readPixels();

private:
    ColorRGBA pixelOf(const ColorRGBA& color) const override { return premultiplied(color); }
    void attachNewTexture();

    const int32_t width_, height_;
    const GLFramebuffer framebuffer_ = GLFramebuffer::generate();
    const GLRenderbuffer depthAndStencil_ = GLRenderbuffer::generate();
    Retained<VETexture> texture_;
};
