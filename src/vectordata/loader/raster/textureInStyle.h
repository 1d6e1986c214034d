#pragma once

#include <cstdint>

class BaseImage;
class VectorEngineTextureData;
namespace VEStyleFactory {
class Style;
}

/// A tile's picture with the style's "alpha", "negated" and "rgba16". The picture is changed on the way. It must be
/// premultiplied, as all that the scene blends: decode it under `ImageCreationScope(imageOption::Premultiplied)`.
VectorEngineTextureData* textureInStyle(BaseImage* picture, VEStyleFactory::Style* style, int64_t textureId);
