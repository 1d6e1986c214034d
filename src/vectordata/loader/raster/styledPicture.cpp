/*
 * Applies a style to a decoded tile picture in two steps: tintInStyle changes the pixels in place,
 * and textureInStyle then makes a texture of them under the caller's id.
 */
#include "vectordata/loader/raster/styledPicture.h"

#include <algorithm>

#include "core/images/BaseImage.h"
#include "vectordataengine/styles/Style.h"
#include "vectorengine/data/VectorEngineTextureData.h"

void tintInStyle(BaseImage* picture, VEStyleFactory::Style* style) {
    BaseDictionary* keys = style->dictionary();
    // Clamped before the cast, which would turn 300 into 44 instead of 255. Without the key the
    // alpha stays full.
    picture->multiplyAlphaAndBrightness(static_cast<uint8_t>(std::clamp(keys->intForKey("alpha"_S, 255), 0, 255)), 1);
    if (keys->boolForKey("negated"_S)) picture->invertColors();
}

VectorEngineTextureData* textureInStyle(BaseImage* picture, VEStyleFactory::Style* style, int64_t textureId) {
    const auto create = style->dictionary()->boolForKey("rgba16"_S) ? VectorEngineTextureData::createRGB5A1
                                                                    : VectorEngineTextureData::createRGBA;
    return create(textureId, static_cast<int32_t>(picture->width()), static_cast<int32_t>(picture->height()),
                  picture->getPixelData());
}
