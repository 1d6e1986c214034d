#pragma once

#include "canvas/gl/CKVTex2D.h"
#include "core/text/BaseString.h"

class BaseColor;
class BaseImage;
class VETexture;

/// A picture for the layers that knows where its pixels come from: it is decoded when it is first drawn, and again
/// after a lost context. The canvas draws the texture itself, the engine a premultiplied copy.
///
/// Pictures of one source are one object, which lives as long as the process. Belongs to the thread that draws.
class OGLTexture final : public Object<"OGLTexture">, public CKVTex2D {
public:
    /// An empty one, to be drawn into.
    static OGLTexture* texture();
    /// "RESOURCE", a tab and a name; perhaps another tab and a tint as a decimal 0xAABBGGRR. Null, with an error in the
    /// log, where there is no such picture.
    static OGLTexture* textureFromGenericPath(BaseString* description);
    static OGLTexture* textureFromResource(BaseString* name);
    /// The picture's shape in one colour.
    static OGLTexture* tintedTextureFromResource(BaseString* name, BaseColor* tint);
    ~OGLTexture() override;

    /// Makes it ready for both ways of drawing.
    void load();
    /// Null where the picture can't be decoded.
    VETexture* vectorEngineTexture();

    BaseString* source() const { return source_; }
    // Of the picture, in pixels.
    int32_t getWidth() const { return imageWidth_; }
    int32_t getHeight() const { return imageHeight_; }
    /// Draws just that many pixels from the lower left corner, about their centre.
    void showArea(float width, float height);

    void receiveMessage(BaseString* name, BaseKeyPathStorageObject* info, BaseObject* sender) override;

private:
    OGLTexture(BaseString* source, int32_t width, int32_t height);
    /// Four channels, not premultiplied, the lowest row first; null on failure.
    BaseImage* decode() const;
    /// Changes the image, which can't be used for anything else afterwards.
    void makeEngineCopy(BaseImage* image);

    const Retained<BaseString> source_;
    const int32_t imageWidth_, imageHeight_;
    Retained<VETexture> engineCopy_;
    uint32_t contextOfEngineCopy_ = 0;  ///< in which it was made, or found impossible
};
