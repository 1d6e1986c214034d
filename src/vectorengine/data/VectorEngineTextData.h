#pragma once

#include "core/text/BaseString.h"
#include "vectorengine/data/VEVector.h"
#include "vectorengine/data/VectorEngineElementData.h"

/// A label that stands alone, in the element's colour. Equal texts of one style within a few kilometres have one
/// content hash, so that a name which several tiles carry is shown once.
class VectorEngineTextData final : public Object<"VectorEngineTextData", VectorEngineElementData> {
public:
    VectorEngineTextData(int32_t order, BaseString* text, BaseString* fontFile, int32_t fontSize, int32_t outlineWidth,
                         const ColorRGBA& color, const ColorRGBA& outlineColor, const VEVector3& position,
                         BaseVectorT<VETextAlignment> alignment, const VEVector2& offset, uint8_t layer,
                         VEDataKind kind, int64_t objectId);

    const Retained<BaseString> text, fontFile;
    const int32_t fontSize, outlineWidth;  ///< points
    const ColorRGBA outlineColor;          ///< transparent: no halo
    const VEVector3 position;
    const BaseVectorT<VETextAlignment> alignment;
    const VEVector2 offset;  ///< points
};
