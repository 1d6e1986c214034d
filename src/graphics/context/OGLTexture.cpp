/*
 * Makes textures from bundled images, and shares them through a cache whose key is a text that
 * describes resource and tint. The first request reads just the size; `load` decodes the pixels
 * later, and can do so again after a context was lost because the description is kept as
 * `source_`. From the same image it makes a second copy for the vector engine, tied to the context
 * it was made in. Textures from `texture()` have no source, so their content must come from
 * elsewhere, such as a framebuffer.
 */
#include "graphics/context/OGLTexture.h"

#include <GL/glew.h>

#include "core/images/BaseImage.h"
#include "core/io/StoragePaths.h"
#include "core/logging/log.h"
#include "core/notifications/NotificationCenter.h"
#include "core/values/BaseColor.h"
#include "graphics/context/OGLContext.h"
#include "vectorengine/gpu/VETexture.h"

namespace {

// Never destroyed, so no texture is released by static destructors after the things it needs.
BaseTypedDictionary<OGLTexture>& textureCache() {
    static auto& cache = *new BaseTypedDictionary<OGLTexture>();
    return cache;
}

struct Source {
    BaseString* resource = nullptr;
    BaseString* tint = nullptr;
};

// The fields are separated by tabs: "RESOURCE", "pin" and "255" give the resource "pin" with the
// tint "255". Another first field gives a source without a resource.
Source parseSource(BaseString* description) {
    auto* fields = description->componentsSeparatedByString("\t"_S);
    if (!objectsAreEqual(fields->objectAtIndex(0), "RESOURCE"_S)) return {};
    return {fields->objectAtIndex(1), fields->objectAtIndex(2)};
}

/// Transparent pixels take the colour too, so that filtering draws no dark fringe.
void recolor(BaseImage* image, ImagePixel tint) {
    for (uint32_t y = 0; y < image->height(); ++y)
        for (ImagePixel& pixel : std::span(image->pixelRow(y), image->width()))
            pixel = {tint.red, tint.green, tint.blue, pixel.alpha};
}

}  // namespace

OGLTexture::OGLTexture(BaseString* source, int32_t width, int32_t height)
    : source_(source), imageWidth_(width), imageHeight_(height) {
    NotificationCenter::subscribeLambda(this, notification::contextDestroyed, {});
}

OGLTexture::~OGLTexture() = default;

OGLTexture* OGLTexture::texture() { return new (AUTORELEASE) OGLTexture(nullptr, 0, 0); }

OGLTexture* OGLTexture::textureFromResource(BaseString* name) {
    return textureFromGenericPath(formatted("RESOURCE\t%S", orEmpty(name)));
}

// The colour is part of the description, so each tint of an image has its own entry in the cache.
OGLTexture* OGLTexture::tintedTextureFromResource(BaseString* name, BaseColor* tint) {
    if (!tint) return textureFromResource(name);
    return textureFromGenericPath(formatted("RESOURCE\t%S\t%u", orEmpty(name), tint->rgbaBytesValue()));
}

OGLTexture* OGLTexture::textureFromGenericPath(BaseString* description) {
    // The text becomes both the cache key and the texture's source, so later changes to the
    // caller's string must not reach it.
    description = orEmpty(description)->immutableCopy();
    if (OGLTexture* known = textureCache().objectForKey(description)) return known;

    BaseAutoreleaseInstance pool;
    BaseString* resource = parseSource(description).resource;
    const auto size = BaseImage::encodedSizeOfData(resource ? StoragePaths::bufferFromResources(resource) : nullptr);
    constexpr double largest = std::numeric_limits<int32_t>::max();
    // Written as a negation so that NaN, which fails every comparison, is rejected along with
    // sizes that don't fit an `int32_t`. Failures are not cached, so the next request looks again.
    if (!(size.width <= largest && size.height <= largest)) {
        logError("MISSING RESOURCE: %S", description);
        return nullptr;
    }
    auto* texture =
        new (AUTORELEASE) OGLTexture(description, static_cast<int32_t>(size.width), static_cast<int32_t>(size.height));
    texture->define(GL_RGBA, texture->imageWidth_, texture->imageHeight_);
    texture->setDrawMode(drawsInsets);
    textureCache().setObjectForKey(texture, description);
    return pool.keep(texture);
}

BaseImage* OGLTexture::decode() const {
    if (!source_) return nullptr;
    const ImageCreationScope plainPixels(imageOption::All << 1);
    const Source source = parseSource(source_);
    BaseImage* image = BaseImage::imageWithResource(source.resource, true);
    // `recolor` and the upload in `load` both count on 4 bytes for a pixel.
    if (image && image->bytesPerPixel() != 4) image = image->subImage(0, 0, image->width(), image->height());
    // Parsed as 64 bits because the tint was written unsigned: 4294967295 would not fit a signed
    // 32-bit number.
    if (image && source.tint)
        recolor(image, ImagePixel::fromValue(static_cast<uint32_t>(BaseString::longLongValue(source.tint))));
    return image;
}

void OGLTexture::load() {
    const BaseAutoreleaseInstance pool;
    BaseImage* image = decode();
    // Uploads the image with its padding; `showArea` then limits drawing to the real width and
    // height.
    if (image && setPixels(4, {image->getPixelData(), false}, static_cast<int32_t>(image->allocatedWidth()),
                           static_cast<int32_t>(image->allocatedHeight()))) {
        showArea(static_cast<float>(image->width()), static_cast<float>(image->height()));
        // The texture holds no reference to the image, so it must not go on pointing at its
        // pixels.
        if (!getTextureName()) CKVGLTex::releaseTexture();  // which forgets the pixels
    }
    // Has to follow the upload, since it premultiplies the image in place and the canvas's texture
    // is given the plain colours.
    makeEngineCopy(image);
}

void OGLTexture::showArea(float width, float height) {
    setDrawMode(drawsInsets);
    setAnchor(width / 2, height / 2);
    // Opposite insets meet in the middle: an area of 64 by 32 gets 32 at the left and right and 16
    // at the top and bottom, which leaves no part between them to stretch.
    setStretchInsets(width / 2, height / 2, width / 2, height / 2);
}

VETexture* OGLTexture::vectorEngineTexture() {
    // The pixels aren't kept after loading, so a copy for another context means decoding the
    // source again.
    if (contextOfEngineCopy_ != GLContextBound::currentContext()) {
        const BaseAutoreleaseInstance pool;
        makeEngineCopy(decode());
    }
    return engineCopy_;
}

void OGLTexture::makeEngineCopy(BaseImage* image) {
    // Notes the context before trying, so an image that can't be decoded isn't tried again at each
    // call in the same context.
    if (std::exchange(contextOfEngineCopy_, GLContextBound::currentContext()) == GLContextBound::currentContext())
        return;
    if (image) image->premultiplyAlpha();
    engineCopy_ = VETexture::textureWithImage(image, source_);
}

void OGLTexture::receiveMessage(BaseString* name, BaseKeyPathStorageObject*, BaseObject*) {
    if (objectsAreEqual(name, notification::contextDestroyed)) releaseForContextLoss();
}
