/*
 * Holds an icon with its labels and builds up the content hash step by step. The constructor folds
 * in the icon, and each setter stores its values and folds them onto the hash so far, so the same
 * calls in another order or number end in another hash.
 */
#include "vectorengine/data/VectorEnginePointData.h"

#include "core/text/unicode.h"
#include "vectorengine/data/contentHash.h"

namespace {

void foldLabel(uint64_t& hash, const VectorEnginePointData::Label& label) {
    fold(hash, label.text, label.size, label.offset, label.alignment, label.color, label.outlineColor);
}

}  // namespace

VectorEnginePointData::VectorEnginePointData(int32_t order, const VEVector3& position, const VEVector2& iconOffset,
                                             BaseString* iconKey, float iconSize, double rotation, bool isOriented,
                                             uint8_t layer, VEDataKind kind, int64_t objectId)
    : Object(order, opaqueWhite, layer, kind, objectId),
      position(position),
      iconOffset(iconOffset),
      iconKey(iconKey),
      iconSize(iconSize),
      rotation(rotation),
      isOriented(isOriented) {
    // Only the hash gets the rounded position; the member keeps the exact one.
    foldRoundedPosition(contentHash, position, 5);
    fold(contentHash, this->iconKey, iconSize, rotation, isOriented, iconOffset);
}

void VectorEnginePointData::setLabelFont(BaseString* fontFile, uint8_t layerOfLabels) {
    labelFont = fontFile;
    labelLayer = layerOfLabels;
    fold(contentHash, labelFont, labelLayer);
}

void VectorEnginePointData::setLabel(BaseString* text, float size, const VEVector2& offset,
                                     BaseVectorT<VETextAlignment> alignment, const ColorRGBA& textColor,
                                     const ColorRGBA& outlineColor) {
    // The hash is taken from the stored label, and so from the composed text rather than from the
    // one passed in.
    label = {unicode::composed(text), size, offset, alignment, textColor, outlineColor};
    foldLabel(contentHash, label);
}

void VectorEnginePointData::setSecondLabel(BaseString* text, float size, const VEVector2& offset,
                                           BaseVectorT<VETextAlignment> alignment, const ColorRGBA& textColor,
                                           const ColorRGBA& outlineColor) {
    secondLabel = {unicode::composed(text), size, offset, alignment, textColor, outlineColor};
    foldLabel(contentHash, secondLabel);
    // Starts from the content hash, which by now covers icon, font and labels, so that equal
    // second labels at different points don't get the same name.
    fold(secondLabelHash, contentHash);
    foldLabel(secondLabelHash, secondLabel);
}
