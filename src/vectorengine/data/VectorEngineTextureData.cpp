/*
 * The named creators derive from width and height how many bytes their format needs, and `create`
 * reserves that room and copies the source in. Only the RGB5A1 path converts first, into a
 * temporary list that has to live no longer than the copy. The source must hold as many bytes as
 * size and format imply.
 */
#include "vectorengine/data/VectorEngineTextureData.h"

#include <vector>

namespace {

// Widened before the product, since 65536 × 65536 texels would overflow 32 bits.
std::size_t texelCount(int32_t width, int32_t height) {
    return static_cast<std::size_t>(width) * static_cast<std::size_t>(height);
}

}  // namespace

VectorEngineTextureData* VectorEngineTextureData::create(int64_t textureId, Format format, int32_t width,
                                                         int32_t height, const void* bytes, std::size_t byteCount) {
    auto* texture = new (AUTORELEASE) VectorEngineTextureData(textureId, format, width, height, byteCount);
    // After a failed copy the object is simply left to the autorelease pool.
    return texture->appendBytes(bytes, byteCount) ? texture : nullptr;
}

VectorEngineTextureData* VectorEngineTextureData::createRGBA(int64_t textureId, int32_t width, int32_t height,
                                                             const void* rgba) {
    return create(textureId, Format::RGBA, width, height, rgba, 4 * texelCount(width, height));
}

VectorEngineTextureData* VectorEngineTextureData::createRGB5A1(int64_t textureId, int32_t width, int32_t height,
                                                               const void* rgba) {
    std::vector<uint16_t> texels(texelCount(width, height));
    const auto* next = static_cast<const uint8_t*>(rgba);
    for (uint16_t& texel : texels) {
        // Orange (255, 128, 0, 255) gives 31 << 11 | 16 << 6 | 0 | 1, which is 0xFC01. Alpha keeps
        // only its top bit, so 127 turns transparent and 128 opaque.
        texel = static_cast<uint16_t>((next[0] >> 3) << 11 | (next[1] >> 3) << 6 | (next[2] >> 3) << 1 | next[3] >> 7);
        next += 4;
    }
    return create(textureId, Format::RGB5A1, width, height, texels.data(), 2 * texels.size());
}

VectorEngineTextureData* VectorEngineTextureData::createETC2(int64_t textureId, int32_t width, int32_t height,
                                                             bool hasAlpha, const void* blocks) {
    // ETC2 packs 4 × 4 texels into 16 bytes with alpha and 8 without: 256 × 256 texels take 65536
    // or 32768 bytes.
    return create(textureId, hasAlpha ? Format::ETC2RGBA : Format::ETC2RGB, width, height, blocks,
                  texelCount(width, height) / (hasAlpha ? 1 : 2));
}

VectorEngineTextureData* VectorEngineTextureData::createHalfFloat(int64_t textureId, int32_t width, int32_t height,
                                                                  const void* values) {
    return create(textureId, Format::HalfFloat, width, height, values, 2 * texelCount(width, height));
}
