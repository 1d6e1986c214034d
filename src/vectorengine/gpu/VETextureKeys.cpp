/*
 * Turns keys and Base64 texts into textures in two steps, so that the slow decoding can run ahead
 * on another thread. The prepare methods decode into `PreparedImages`; the texture methods take
 * the image from there, or decode it themselves if there is none, and upload it. `textureForKey`
 * also keeps the result in `TextureCache`. A prepared image is handed out once, and a null object
 * then marks its key as dealt with until `forgetKeysIfTooMany` empties both dictionaries.
 */
#include "core/containers/BaseCache.h"
#include "core/images/BaseImageColorMap.h"
#include "core/io/BaseFile.h"
#include "core/io/StoragePaths.h"
#include "core/objects/BaseNull.h"
#include "core/objects/SharedInstanceHolder.h"
#include "core/values/Base64.h"
#include "core/values/BaseMutableBuffer.h"
#include "vectorengine/gpu/VETexture.h"

namespace {

/// Premultiplied, and with the option 0x40 switched off.
constexpr uint16_t imageModeOfTextures = imageOption::Premultiplied | 0x80;

class TextureCache final : public BaseTypedDictionary<VETexture, BaseString> {};
/// The image of each key that was prepared; the null object once it is taken, and where there is none.
class PreparedImages final : public BaseDictionary {};

// Keeps parsed colour maps by their text, so that images recoloured alike can share one.
BaseImageColorMap* colorMapFor(BaseString* colors) {
    constexpr uint32_t capacity = 8;
    static auto* const cache = new BaseCache(capacity, [](BaseImmutableObject* text) {
        return BaseImageColorMap::colorMapWithString(static_cast<BaseString*>(text));
    });
    return static_cast<BaseImageColorMap*>(cache->objectForKey(colors));
}

/// With its last row first.
BaseImage* decodedForTexture(BaseBuffer* bytes, BaseString* colors) {
    if (!bytes) return nullptr;
    const ImageCreationScope scope(imageModeOfTextures);
    BaseImage* image = BaseImage::imageWithEncodedData(bytes, true);
    if (image && colors) image->recolorWithColorMap(colorMapFor(colors), 0);
    return image;
}

BaseImage* imageForKey(std::string_view key) {
    const std::size_t bar = key.find('|');
    const std::string_view source = key.substr(0, bar);
    // Looks only at the part before the bar, so a slash after it doesn't turn a resource into a
    // file.
    const bool isFile = source.find('/') != source.npos;
    const bool isRecolored = bar != key.npos && key.find("@D") != key.npos;
    BaseBuffer* bytes = isFile ? BaseFile::contentsAtPath(str(source)) : StoragePaths::bufferFromResources(str(source));
    return decodedForTexture(bytes, isRecolored ? str(key.substr(bar + 1)) : nullptr);
}

BaseImage* takePreparedImage(BaseString* key) {
    auto* prepared = sharedInstance<PreparedImages>();
    auto* image = prepared->objectForKey<BaseImage>(key);
    // The null object lets the dictionary drop the pixels but keeps the key, so `prepareImage`
    // won't decode it again.
    if (image) prepared->setObjectForKey(BaseNull::sharedInstance(), key);
    return image;
}

void prepareImage(BaseString* key, BaseImage* (*decode)(BaseString* key)) {
    auto* prepared = sharedInstance<PreparedImages>();
    if (!key || prepared->containsKey(key) || sharedInstance<TextureCache>()->containsKey(key)) return;
    // Releases the temporary objects of the decoding when this method ends, whichever thread it
    // runs on.
    const BaseAutoreleaseInstance pool;
    prepared->objectForKeyCreating(key, [=]() -> BaseObject* {
        if (BaseImage* image = decode(key)) return image;
        // A failure is remembered as well, so preparing the same key again costs nothing.
        return BaseNull::sharedInstance();
    });
}

}  // namespace

void VETexture::prepareForKey(BaseString* key) {
    prepareImage(key, [](BaseString* name) { return imageForKey(name->view()); });
}

void VETexture::prepareForBase64(BaseString* text) {
    prepareImage(text, [](BaseString* file) { return decodedForTexture(base64DecodeString(file), nullptr); });
}

bool VETexture::forgetKeysIfTooMany() {
    constexpr uint32_t enoughKeys = 400;
    auto* textures = sharedInstance<TextureCache>();
    auto* images = sharedInstance<PreparedImages>();
    // Exactly 400 is still accepted. If either count is above that, both go: keys left behind in
    // `images` would keep `prepareImage` from decoding for textures that are no longer cached.
    if (textures->count() <= enoughKeys && images->count() <= enoughKeys) return false;
    textures->removeAllObjects();
    images->removeAllObjects();
    return true;
}

VETexture* VETexture::textureWithBase64(BaseString* text) {
    BaseImage* prepared = takePreparedImage(text);
    // The prepared image serves one call; later calls with the same text decode it again.
    return prepared ? textureWithImage(prepared) : textureWithEncodedImage(base64DecodeString(text));
}

VETexture* VETexture::textureWithEncodedImage(BaseBuffer* bytes, BaseString* name) {
    return textureWithImage(decodedForTexture(bytes, nullptr), name);
}

VETexture* VETexture::textureForKey(BaseString* key, bool usesCache) {
    if (!key) return nullptr;
    auto* cache = sharedInstance<TextureCache>();
    // A cached texture whose context is gone is passed over, and the new one replaces it under the
    // same key.
    if (VETexture* known = usesCache ? cache->objectForKey(key) : nullptr; known && known->isAlive()) return known;

    BaseAutoreleaseInstance pool;
    BaseImage* prepared = usesCache ? takePreparedImage(key) : nullptr;
    VETexture* texture = textureWithImage(prepared ? prepared : imageForKey(key->view()), key);
    // Failures aren't cached, so the next call tries again.
    if (texture && usesCache) cache->setObjectForKey(texture, key);
    // Carries the texture out of the pool, which otherwise ends here with the decoded image and
    // its bytes.
    return pool.keep(texture);
}
