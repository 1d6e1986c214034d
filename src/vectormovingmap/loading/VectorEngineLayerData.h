#pragma once

#include <optional>

#include "core/containers/BaseArray.h"
#include "vectorengine/data/VEFadeMode.h"

/// One render layer as the style sheet wants it. Made on the loader thread, read on the main thread, never changed.
class VectorEngineLayerData final : public Object<"VectorEngineLayerData"> {
public:
    /// The layer's opacity at two distances of the camera, in metres.
    struct DistanceFade {
        float firstDistance = 0, firstValue = 0;
        float secondDistance = 0, secondValue = 0;

        /// On the line through both points, but never above the larger value, and 0 below the smaller.
        float opacityAt(double distance) const;
    };

    VectorEngineLayerData(uint8_t layer, VEFadeMode transition, std::optional<DistanceFade> fade = {})
        : layer(layer), transition(transition), fade(fade) {}

    /// From the style sheet's entries: [layer, lowest order, name of the transition, perhaps the fade's four values].
    static BaseTypedArray<VectorEngineLayerData>* listFromStyle(BaseArray* entries);

    const uint8_t layer;
    const VEFadeMode transition;
    const std::optional<DistanceFade> fade;
};
