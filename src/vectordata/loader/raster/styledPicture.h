#pragma once

#include <cstdint>

class BaseImage;
class VectorEngineTextureData;
namespace VEStyleFactory {
class Style;
}

// What a style does to a tile's picture, which is premultiplied as all that the scene blends.

/// Applies "alpha" and "negated".
void tintInStyle(BaseImage* picture, VEStyleFactory::Style* style);
/// Of 16 bits a texel for "rgba16". Null when memory ran out.
VectorEngineTextureData* textureInStyle(BaseImage* picture, VEStyleFactory::Style* style, int64_t textureId);
