/*
 * Creates textures from raw texels, images, ETC2 blocks and KTX files, and changes them
 * afterwards. The creators for uncompressed texels end in `textureWithRawData`, which checks the
 * arguments, constructs the object and uploads; the two compressed paths do the same for
 * themselves and store a channel count of 0. The constructor only sets name, display size and
 * sampling, so each creator has to supply the storage. Changes to a texture happen inside a
 * `BoundTexture` scope, which ends with no texture bound and the unpack alignment back at 4.
 */
#include "vectorengine/gpu/VETexture.h"

#include <GL/glew.h>

#include "core/images/BaseImage.h"
#include "core/values/BaseBuffer.h"
#include "core/values/Bits.h"
#include "vectorengine/gpu/KTXFile.h"

namespace {

bool supportsETC2 = false;

struct PixelFormat {
    GLint internalFormat;
    GLenum format, type;
};

// The flag matters only for two bytes a texel: `textureWithR8` passes true and still gets `GL_R8`.
// Callers must rule out counts outside 1 to 4, which would end in the two-byte formats.
PixelFormat pixelFormatOf(int32_t channelCount, bool isHalfFloat) {
    if (channelCount == 1) return {GL_R8, GL_RED, GL_UNSIGNED_BYTE};
    if (channelCount == 3) return {GL_RGB8, GL_RGB, GL_UNSIGNED_BYTE};
    if (channelCount == 4) return {GL_RGBA8, GL_RGBA, GL_UNSIGNED_BYTE};
    if (isHalfFloat) return {GL_R16F, GL_RED, GL_HALF_FLOAT};
    return {GL_RGB5_A1, GL_RGBA, GL_UNSIGNED_SHORT_5_5_5_1};
}

/// Without a context nothing fits.
bool fitsOnCard(int64_t width, int64_t height) {
    // Stays 0 without a context, so no positive side can pass the test below.
    GLint largestSide = 0;
    if (GLContextBound::currentContext() != 0) glGetIntegerv(GL_MAX_TEXTURE_SIZE, &largestSide);
    // The sides come in as 64 bits, so that a size read from a file is compared before it is
    // narrowed to `int32_t`.
    return width > 0 && height > 0 && width <= largestSide && height <= largestSide;
}

BaseString* orDefault(BaseString* name, BaseString* fallback) { return name ? name : fallback; }

GLenum etc2Format(bool hasAlpha) { return hasAlpha ? GL_COMPRESSED_RGBA8_ETC2_EAC : GL_COMPRESSED_RGB8_ETC2; }

void setWrapOfBoundTexture(bool repeatsS, bool repeatsT) {
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, repeatsS ? GL_REPEAT : GL_CLAMP_TO_EDGE);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_T, repeatsT ? GL_REPEAT : GL_CLAMP_TO_EDGE);
}

/// Binds a texture for a scope in which it is changed.
class BoundTexture {
public:
    explicit BoundTexture(const VETexture& texture) {
        glBindTexture(GL_TEXTURE_2D, texture.glName());
        // GL's default of 4 expects each row to start at a multiple of four bytes. An RGB row of 5
        // texels has 15 bytes, and GL would look for the next one at 16.
        glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
    }
    // Restores fixed defaults, not the earlier state, so scopes must not nest: an inner one would
    // leave the outer without its texture. Code that already holds a scope therefore calls
    // `setWrapOfBoundTexture` and not `setWrap`.
    ~BoundTexture() {
        glPixelStorei(GL_UNPACK_ALIGNMENT, 4);
        glBindTexture(GL_TEXTURE_2D, 0);
    }
    // A copy's destructor would unbind the texture while the first scope still needs it.
    BoundTexture(const BoundTexture&) = delete;
    BoundTexture& operator=(const BoundTexture&) = delete;
};

}  // namespace

// The name must not be null here; the creators see to that with `orDefault`. The immutable copy
// keeps later changes to the caller's string out.
VETexture::VETexture(int32_t texelsAcross, int32_t texelsUp, int32_t channels, BaseString* givenName)
    : width(texelsAcross), height(texelsUp), channelCount(channels), name(givenName->immutableCopy()) {
    setDisplaySize(static_cast<float>(width), static_cast<float>(height));
    const BoundTexture bound(*this);
    // GL's default minifying filter reads mipmaps, and a texture with only one level would be
    // incomplete and sample as black.
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, GL_LINEAR);
    setWrapOfBoundTexture(false, false);
}

VETexture* VETexture::textureWithRawData(int32_t width, int32_t height, int32_t channelCount, bool isHalfFloat,
                                         const void* texels, BaseString* name) {
    // Half floats go up to two bytes a texel, so 3 or 4 with the flag is refused. `fitsOnCard`
    // also rejects sides of zero, which the aspect ratio in the constructor couldn't divide by.
    if (channelCount < 1 || channelCount > (isHalfFloat ? 2 : 4) || !fitsOnCard(width, height)) return nullptr;
    auto* texture = new (AUTORELEASE) VETexture(width, height, channelCount, orDefault(name, "defaultRaw"_S));
    const BoundTexture bound(*texture);
    const PixelFormat pixels = pixelFormatOf(channelCount, isHalfFloat);
    glTexImage2D(GL_TEXTURE_2D, 0, pixels.internalFormat, width, height, 0, pixels.format, pixels.type, texels);
    return texture;
}

VETexture* VETexture::textureWithR8(int32_t width, int32_t height, const void* texels, BaseString* name) {
    return textureWithRawData(width, height, 1, true, texels, orDefault(name, "default1chan8bit"_S));
}

VETexture* VETexture::textureWithHalfFloat(int32_t width, int32_t height, const void* texels, BaseString* name) {
    return textureWithRawData(width, height, 2, true, texels, orDefault(name, "defaultHalfFloat"_S));
}

VETexture* VETexture::textureWithRGB5A1(int32_t width, int32_t height, const void* texels, BaseString* name) {
    return textureWithRawData(width, height, 2, false, texels, orDefault(name, "defaultRGB5A1"_S));
}

VETexture* VETexture::textureWithRGB(int32_t width, int32_t height, const void* texels, BaseString* name) {
    return textureWithRawData(width, height, 3, false, texels, orDefault(name, "defaultRGB"_S));
}

VETexture* VETexture::textureWithRGBA(int32_t width, int32_t height, const void* texels, BaseString* name) {
    return textureWithRawData(width, height, 4, false, texels, orDefault(name, "defaultRGBA"_S));
}

VETexture* VETexture::textureWithImage(BaseImage* image, BaseString* name) {
    if (!image || !image->getPixelData() || image->bytesPerPixel() < 3) return nullptr;
    // The upload reads rows without gaps. An RGB image 10 pixels wide must have a stride of 30;
    // one padded to 32 is refused, as its rows would come out shifted.
    if (image->stride() != image->width() * image->bytesPerPixel()) return nullptr;
    return textureWithRawData(static_cast<int32_t>(image->width()), static_cast<int32_t>(image->height()),
                              static_cast<int32_t>(image->bytesPerPixel()), false, image->getPixelData(),
                              orDefault(name, "defaultBaseImage"_S));
}

VETexture* VETexture::textureWithETC2Data(int32_t width, int32_t height, bool hasAlpha, const void* blocks,
                                          BaseString* name) {
    // ETC2 stores blocks of 4 by 4 texels, and a power of two from 4 on always holds whole ones: 4
    // and 64 pass, 2 and 12 don't.
    const auto isWholeBlocks = [](int32_t side) { return side >= 4 && isPowerOfTwo(static_cast<uint32_t>(side)); };
    if (!blocks || !isWholeBlocks(width) || !isWholeBlocks(height) || !fitsOnCard(width, height)) return nullptr;
    auto* texture = new (AUTORELEASE) VETexture(width, height, 0, orDefault(name, "defaultETC2Raw"_S));
    const BoundTexture bound(*texture);
    // `blocks` must hold this many bytes: 64 by 64 texels take 2048, or 4096 with alpha.
    const uint64_t size = KTXFile::etc2Size(static_cast<uint32_t>(width), static_cast<uint32_t>(height), hasAlpha);
    glCompressedTexImage2D(GL_TEXTURE_2D, 0, etc2Format(hasAlpha), width, height, 0, static_cast<GLsizei>(size),
                           blocks);
    return texture;
}

VETexture* VETexture::textureWithKTX(BaseBuffer* bytes, BaseString* name) {
    if (!supportsETC2 || !bytes) return nullptr;
    const auto file = KTXFile::read({bytes->bytes(), bytes->length()});
    // Checked before the casts below, so that narrowing the sides to `int32_t` loses nothing.
    if (!file || !fitsOnCard(file->levels[0].width, file->levels[0].height)) return nullptr;

    auto* texture = new (AUTORELEASE)
        VETexture(static_cast<int32_t>(file->levels[0].width), static_cast<int32_t>(file->levels[0].height), 0,
                  orDefault(name, "defaultETC2KTX"_S));
    const BoundTexture bound(*texture);
    GLint levelCount = 0;
    // `levelCount` serves as the index of the level being uploaded and, after the loop, as their
    // number.
    for (const KTXFile::Level& level : file->levels)
        glCompressedTexImage2D(GL_TEXTURE_2D, levelCount++, etc2Format(file->hasAlpha),
                               static_cast<GLsizei>(level.width), static_cast<GLsizei>(level.height), 0,
                               static_cast<GLsizei>(level.blocks.size()), level.blocks.data());
    // Three levels give a maximum of 2. GL's own default would demand the whole chain down to a
    // single texel.
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAX_LEVEL, levelCount - 1);  // or a short chain would be black
    // A single level keeps the constructor's `GL_LINEAR`.
    if (levelCount > 1) glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, GL_LINEAR_MIPMAP_LINEAR);
    setWrapOfBoundTexture(true, true);
    return texture;
}

void VETexture::probeETC2Support() {
    GLint major = 0, minor = 0;
    glGetIntegerv(GL_MAJOR_VERSION, &major);
    glGetIntegerv(GL_MINOR_VERSION, &minor);
    // Pairs compare the major version first: 4.2 fails, 4.3 and 5.0 pass. ETC2 became part of core
    // OpenGL in 4.3.
    supportsETC2 = std::pair(major, minor) >= std::pair(4, 3);
}

// Changes no texels. An image of 300 by 100 stretched to 256 by 128 texels is given 300 and 100
// here, and then reports a ratio of 3, not 2. The height must not be zero.
void VETexture::setDisplaySize(float displayWidth, float displayHeight) {
    displayHeight_ = displayHeight;
    aspectRatio_ = displayWidth / displayHeight;
}

void VETexture::setWrap(bool repeatsS, bool repeatsT) {
    // Binding the name 0 would change the parameters of GL's default texture instead.
    if (!isAlive()) return;
    const BoundTexture bound(*this);
    setWrapOfBoundTexture(repeatsS, repeatsT);
}

void VETexture::readAsCoverage() {
    if (!isAlive()) return;
    const BoundTexture bound(*this);
    // All four components come from red, so a coverage of 0.5 reads as (0.5, 0.5, 0.5, 0.5), which
    // is half-transparent white, premultiplied.
    const GLint sources[] = {GL_RED, GL_RED, GL_RED, GL_RED};
    glTexParameteriv(GL_TEXTURE_2D, GL_TEXTURE_SWIZZLE_RGBA, sources);
    // GL's border colour is transparent black unless it is set. A later `setWrap` would undo this
    // clamping.
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_BORDER);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_BORDER);
}

bool VETexture::updateRegion(int32_t x, int32_t y, int32_t regionWidth, int32_t regionHeight, const void* texels) {
    const auto liesIn = [](int32_t start, int32_t length, int32_t side) {
        // Written as a subtraction because `start + length` could overflow. With a side of 256 and
        // a start of 200, lengths up to 56 fit; an empty region passes too.
        return start >= 0 && length >= 0 && length <= side - start;
    };
    // Two channels can mean RGB5A1 or half float, and the object doesn't record which, so the
    // texel format would be unknown. Zero means compressed.
    if (channelCount == 0 || channelCount == 2 || !isAlive()) return false;
    if (!liesIn(x, regionWidth, width) || !liesIn(y, regionHeight, height)) return false;
    const BoundTexture bound(*this);
    const PixelFormat pixels = pixelFormatOf(channelCount, false);
    glTexSubImage2D(GL_TEXTURE_2D, 0, x, y, regionWidth, regionHeight, pixels.format, pixels.type, texels);
    return true;
}
