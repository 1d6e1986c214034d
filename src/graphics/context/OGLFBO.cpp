/*
 * Draws content into the lower left part of a framebuffer, with a new texture for each
 * `beginRendering`. The content then leaves either as that texture, through `endRendering`, or as
 * an image in memory, through `readImage`.
 */
#include "graphics/context/OGLFBO.h"

#include <GL/glew.h>

#include "core/images/BaseImage.h"

bool OGLFBO::setContentSize(uint32_t width, uint32_t height, double scale) {
    if (int64_t{width} > getWidth() || int64_t{height} > getHeight()) return false;
    contentWidth_ = width;
    contentHeight_ = height;
    scale_ = scale;
    return true;
}

bool OGLFBO::beginRendering() {
    // An unfinished pass has to end before `texture_`, which it draws into, is replaced.
    endRenderToTexture();
    texture_ = OGLTexture::texture();
    if (!texture_->define(GL_RGBA, getWidth(), getHeight())) return false;
    texture_->showArea(static_cast<float>(contentWidth_), static_cast<float>(contentHeight_));
    // At 2 pixels for a point the texture is scaled by 0.5, so 200 pixels of content cover 100
    // points.
    texture_->setScale(static_cast<float>(1 / scale_), static_cast<float>(1 / scale_));
    return resumeRendering();
}

OGLTexture* OGLFBO::endRendering() {
    resolve();
    endRenderToTexture();
    return retainAutorelease(texture_.get());
}

BaseImage* OGLFBO::readImage(bool flips) {
    const ImageCreationScope unpadded((imageOption::RowsOfPowerOfTwo | imageOption::HeightOfPowerOfTwo) << 1);
    BaseImage* image =
        BaseImage::imageWithSize(static_cast<uint32_t>(getWidth()), static_cast<uint32_t>(getHeight()), 4);
    if (!image || !resumeRendering()) return nullptr;
    readPixels(image->getPixelData());
    endRenderToTexture();
    // Cut before flipping: the content lies in the first rows, and flipping the whole framebuffer
    // would move it to the last ones.
    if (image->width() != contentWidth_ || image->height() != contentHeight_)
        image = image->subImage(0, 0, contentWidth_, contentHeight_);
    if (image && flips) image->flipVertically();
    return image;
}
