/*
 * Renders into textures through a framebuffer object and follows texture names through the loss of
 * their context. A pass binds the target with a texture of its own size and format, reads pixels
 * while it is bound, and then puts back the framebuffer and viewport it found. Textures keep a
 * description from which a new name can be made on demand.
 */
#include <GL/glew.h>

#include <array>
#include <vector>

#include "canvas/gl/CKVGLFbo.h"
#include "canvas/gl/CKVTex2D.h"
#include "fixtures/OffscreenGL.h"

using CanvasFramebuffer = OffscreenGL;

namespace {

using Pixel = std::array<uint8_t, 4>;

GLint currentFramebuffer() {
    GLint name = 0;
    glGetIntegerv(GL_FRAMEBUFFER_BINDING, &name);
    return name;
}

}  // namespace

TEST_F(CanvasFramebuffer, DrawsIntoTheTextureAndBindsAgainWhatWasBound) {
    CKVGLFbo target;
    CKVGLTex texture;
    ASSERT_TRUE(target.create(16, 8));
    ASSERT_TRUE(texture.define(GL_RGBA, 16, 8));
    const GLint before = currentFramebuffer();
    // These numbers differ from the 16 by 8 target, so they show whether the end of the pass
    // restores the viewport.
    glViewport(1, 2, 3, 4);

    ASSERT_TRUE(target.beginRenderToTexture(&texture));
    glClearColor(1, 0, 0, 1);
    glClear(GL_COLOR_BUFFER_BIT);
    std::vector<Pixel> pixels(16 * 8);
    EXPECT_TRUE(target.readPixels(pixels.data()));
    EXPECT_TRUE(target.endRenderToTexture());

    EXPECT_EQ(pixels.front(), (Pixel{255, 0, 0, 255}));
    EXPECT_EQ(pixels.back(), (Pixel{255, 0, 0, 255}));
    GLint viewport[4];
    glGetIntegerv(GL_VIEWPORT, viewport);
    EXPECT_EQ(viewport[2], 3);
    EXPECT_EQ(currentFramebuffer(), before);

    target.release();
    EXPECT_FALSE(target.readPixels(pixels.data()));
}

TEST_F(CanvasFramebuffer, RefusesATextureThatDoesNotFitAndLeavesTheWindowBound) {
    CKVGLFbo target;
    ASSERT_TRUE(target.create(16, 8));
    CKVGLTex otherSize, otherFormat;
    ASSERT_TRUE(otherSize.define(GL_RGBA, 8, 8));
    ASSERT_TRUE(otherFormat.define(GL_RGB, 16, 8));
    const GLint before = currentFramebuffer();
    // One differs in width, one in format and one is null; each must leave the binding as it was.
    for (CKVGLTex* texture : {&otherSize, &otherFormat, static_cast<CKVGLTex*>(nullptr)}) {
        EXPECT_FALSE(target.beginRenderToTexture(texture));
        EXPECT_EQ(currentFramebuffer(), before);
    }
}

TEST_F(CanvasFramebuffer, TexturesAreMadeAgainFromTheirDescription) {
    CKVTex2D texture;
    // 3 is no power of two, and 4097 is one past 4096.
    EXPECT_FALSE(texture.define(GL_RGBA, 3, 8));
    EXPECT_FALSE(texture.define(GL_RGBA, 8, 4097));
    std::vector<uint8_t> grey(4 * 4 * 4, 128);
    ASSERT_TRUE(texture.setPixels(4, CanvasPixels(grey.data(), false), 4, 4));
    ASSERT_NE(texture.getTextureName(true), 0u);
    EXPECT_TRUE(texture.releaseForContextLoss());
    EXPECT_EQ(texture.currentTextureName(), 0u);

    // currentTextureName only tells the name, whereas getTextureName makes the texture again, with
    // its pixels, when there is none.
    glBindTexture(GL_TEXTURE_2D, texture.getTextureName());
    std::vector<uint8_t> read(grey.size());
    glGetTexImage(GL_TEXTURE_2D, 0, GL_RGBA, GL_UNSIGNED_BYTE, read.data());
    EXPECT_EQ(read, grey);
}

TEST_F(CanvasFramebuffer, NamesThatDiedWithTheirContextAreNeitherUsedNorDeleted) {
    CKVGLTex texture;
    ASSERT_TRUE(texture.define(GL_RGBA, 4, 4));
    const GLuint othersByNow = texture.getTextureName();
    // The GL context really lives on, so the old name still belongs to a texture. The object must
    // give it up without deleting it, since a new context could have handed that number to someone
    // else; hence the test deletes it itself.
    CKVEnvLObj::contextEnded();
    CKVEnvLObj::contextBegan();
    EXPECT_EQ(texture.currentTextureName(), 0u);
    EXPECT_NE(texture.getTextureName(), othersByNow);
    texture.releaseTexture();
    EXPECT_TRUE(glIsTexture(othersByNow));
    glDeleteTextures(1, &othersByNow);
}
