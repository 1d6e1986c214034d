/*
 * Stores a label with its style and builds a content hash from its text, style and rounded
 * position, so that equal labels at slightly different places can share one.
 */
#include "vectorengine/data/VectorEngineTextData.h"

#include "core/text/unicode.h"
#include "vectorengine/data/contentHash.h"

VectorEngineTextData::VectorEngineTextData(int32_t order, BaseString* text, BaseString* fontFile, int32_t fontSize,
                                           int32_t outlineWidth, const ColorRGBA& color, const ColorRGBA& outlineColor,
                                           const VEVector3& position, BaseVectorT<VETextAlignment> alignment,
                                           const VEVector2& offset, uint8_t layer, VEDataKind kind, int64_t objectId)
    : Object(order, color, layer, kind, objectId),
      text(unicode::composed(text)),
      fontFile(fontFile),
      fontSize(fontSize),
      outlineWidth(outlineWidth),
      outlineColor(outlineColor),
      position(position),
      alignment(alignment),
      offset(offset) {
    // With this-> the hash takes the composed text that is stored, not the parameter of the same
    // name.
    fold(contentHash, this->text, this->fontFile, fontSize, outlineWidth, outlineColor);
    // Rounded for the hash only; the member keeps the exact position.
    foldRoundedPosition(contentHash, position, 3);
    fold(contentHash, alignment, offset);
}
