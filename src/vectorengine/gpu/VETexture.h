#pragma once

#include "core/text/BaseString.h"
#include "vectorengine/gpu/GLName.h"

class BaseImage;

/// An image on the graphics card, filtered linearly and clamped to its edges. The engine's quads put its first row at
/// the bottom.
///
/// Made and used on the thread that draws. It may outlive its context, but then it shows nothing. The creators give
/// null, without a message, for whatever doesn't fit; rows are packed tightly, and a null name stands for a default.
class VETexture final : public Object<"VETexture"> {
public:
    /// 1 to 4 bytes a texel. Two are RGB5A1, or one half float. Null texels leave the content open.
    static VETexture* textureWithRawData(int32_t width, int32_t height, int32_t channelCount, bool isHalfFloat,
                                         const void* texels, BaseString* name = nullptr);
    static VETexture* textureWithR8(int32_t width, int32_t height, const void* texels, BaseString* name = nullptr);
    static VETexture* textureWithHalfFloat(int32_t width, int32_t height, const void* texels,
                                           BaseString* name = nullptr);
    static VETexture* textureWithRGB5A1(int32_t width, int32_t height, const void* texels, BaseString* name = nullptr);
    static VETexture* textureWithRGB(int32_t width, int32_t height, const void* texels, BaseString* name = nullptr);
    static VETexture* textureWithRGBA(int32_t width, int32_t height, const void* texels, BaseString* name = nullptr);
    /// Of 3 or 4 bytes a pixel, without padding.
    static VETexture* textureWithImage(BaseImage* image, BaseString* name = nullptr);
    /// From a PNG or JPEG file's bytes: upright and premultiplied, as the engine draws it.
    static VETexture* textureWithEncodedImage(BaseBuffer* bytes, BaseString* name = nullptr);

    /// Both sides are powers of two, from 4 on. Half a byte a texel, with alpha a whole one.
    static VETexture* textureWithETC2Data(int32_t width, int32_t height, bool hasAlpha, const void* blocks,
                                          BaseString* name = nullptr);
    /// From a KTX 1.1 file with ETC2 levels, whose bytes need not be trusted. This texture repeats.
    static VETexture* textureWithKTX(BaseBuffer* bytes, BaseString* name = nullptr);
    /// Asks the context whether it knows ETC2; until then, no KTX file is taken.
    static void probeETC2Support();

    /// "name.png" is a resource, "folder/name.png" a file. A grey image with "@D" in its name takes up to three
    /// colours, for white, grey and black: "name@D2x.png|00ff0000,00ffffff,ff000000", each with its transparency first.
    static VETexture* textureForKey(BaseString* key, bool usesCache = true);
    /// For any thread: decodes the key's image now, so that `textureForKey` has only to upload it. Null does nothing.
    static void prepareForKey(BaseString* key);
    /// From a PNG or JPEG file in Base64; a new texture each time.
    static VETexture* textureWithBase64(BaseString* text);
    static void prepareForBase64(BaseString* text);
    /// Forgets all textures and images that are kept by key, once they are more than a few style sheets need. Every
    /// edit of a sheet's colours makes new keys. Tells whether it has.
    static bool forgetKeysIfTooMany();

    const int32_t width, height;  ///< texels
    const int32_t channelCount;   ///< bytes a texel; 0 when it is compressed
    const Retained<BaseString> name;

    /// 0 once its context is gone.
    uint32_t glName() const { return texture_.get(); }
    bool isAlive() const { return glName() != 0; }

    /// For an image that was stretched to fill its texels: the size in which it looks right.
    void setDisplaySize(float displayWidth, float displayHeight);
    float displayHeight() const { return displayHeight_; }
    float aspectRatio() const { return aspectRatio_; }  ///< width by height

    void setWrap(bool repeatsS, bool repeatsT);
    /// Lets a texture of one channel read as premultiplied white, and as nothing beyond its edges.
    void readAsCoverage();
    /// For textures of 1, 3 or 4 channels. False for others, and when the rectangle doesn't lie inside.
    bool updateRegion(int32_t x, int32_t y, int32_t regionWidth, int32_t regionHeight, const void* texels);

private:
    VETexture(int32_t width, int32_t height, int32_t channelCount, BaseString* name);

    const GLTexture texture_ = GLTexture::generate();
    float displayHeight_ = 0, aspectRatio_ = 1;
};
