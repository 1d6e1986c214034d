#pragma once

#include "core/text/BaseString.h"
#include "vectorengine/data/VEVector.h"
#include "vectorengine/data/VectorEngineElementData.h"

/// An icon at a point, with up to two labels. The content hash names the icon and the first label.
class VectorEnginePointData final : public Object<"VectorEnginePointData", VectorEngineElementData> {
public:
    struct Label {
        static constexpr float haloPerSize = 0.28f;  ///< half of its width lies under the letters

        Retained<BaseString> text;  ///< null: no label
        float size = 0;             ///< points
        VEVector2 offset{NAN, NAN};
        BaseVectorT<VETextAlignment> alignment;
        ColorRGBA color;
        ColorRGBA outlineColor;  ///< transparent: no halo
    };

    VectorEnginePointData(int32_t order, const VEVector3& position, const VEVector2& iconOffset, BaseString* iconKey,
                          float iconSize, double rotation, bool isOriented, uint8_t layer, VEDataKind kind,
                          int64_t objectId);

    // Each at most once, in this order.
    void setLabelFont(BaseString* fontFile, uint8_t layerOfLabels);
    void setLabel(BaseString* text, float size, const VEVector2& offset, BaseVectorT<VETextAlignment> alignment,
                  const ColorRGBA& textColor, const ColorRGBA& outlineColor);
    void setSecondLabel(BaseString* text, float size, const VEVector2& offset, BaseVectorT<VETextAlignment> alignment,
                        const ColorRGBA& textColor, const ColorRGBA& outlineColor);

    const VEVector3 position;
    const VEVector2 iconOffset;          ///< points
    const Retained<BaseString> iconKey;  ///< of its texture, or null
    const float iconSize;                ///< points; NaN for the default
    const double rotation;               ///< degrees
    const bool isOriented;               ///< turns with the map
    Retained<BaseString> labelFont;      ///< null for the default
    uint8_t labelLayer = 0;              ///< 0 for the icon's own
    Label label, secondLabel;
    uint64_t secondLabelHash = 0;  ///< names the second label
};
