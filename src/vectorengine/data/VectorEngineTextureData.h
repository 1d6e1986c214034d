#pragma once

#include "core/values/BaseMutableBuffer.h"

/// The texels of a picture or of a map of heights, row after row without padding, for the surfaces that name its id.
///
/// Made on a loader's worker and only read afterwards. Creators copy the bytes, and return an autoreleased object or
/// null when memory ran out.
class VectorEngineTextureData final : public Object<"VectorEngineTextureData", BaseMutableBuffer> {
public:
    enum class Format : int32_t { RGB, RGBA, RGB5A1, ETC2RGB, ETC2RGBA, KTX, HalfFloat };

    static VectorEngineTextureData* create(int64_t textureId, Format format, int32_t width, int32_t height,
                                           const void* bytes, std::size_t byteCount);
    static VectorEngineTextureData* createRGBA(int64_t textureId, int32_t width, int32_t height, const void* rgba);
    /// Halves the size of RGBA texels: five bits for each colour, one for alpha.
    static VectorEngineTextureData* createRGB5A1(int64_t textureId, int32_t width, int32_t height, const void* rgba);
    static VectorEngineTextureData* createETC2(int64_t textureId, int32_t width, int32_t height, bool hasAlpha,
                                               const void* blocks);
    static VectorEngineTextureData* createHalfFloat(int64_t textureId, int32_t width, int32_t height,
                                                    const void* values);

    const int64_t textureId;
    const Format format;
    const int32_t width, height;

private:
    VectorEngineTextureData(int64_t textureId, Format format, int32_t width, int32_t height, std::size_t room)
        : Object(room), textureId(textureId), format(format), width(width), height(height) {}
};
