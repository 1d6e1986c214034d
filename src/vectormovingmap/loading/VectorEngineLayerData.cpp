/*
 * Turns the layer entries of a style into objects, and works out how opaque a layer is at a given
 * distance from the ramp in its entry.
 */
#include "vectormovingmap/loading/VectorEngineLayerData.h"

#include <algorithm>
#include <cmath>

namespace {

VEFadeMode transitionNamed(BaseString* name) {
    return static_cast<VEFadeMode>(intValueOfObject(VEFadeModeNames.numberForName(orEmpty(name))));
}

std::optional<VectorEngineLayerData::DistanceFade> fadeFromRamp(BaseArray* ramp) {
    if (!ramp) return {};
    const auto distance = [=](uint32_t i) { return static_cast<float>(ramp->doubleAtIndex(i, 0, unitKind::Distance)); };
    // The ramp reads distance, value, distance, value. A missing value becomes NaN, which
    // `opacityAt` takes as no fading.
    const auto value = [=](uint32_t i) { return static_cast<float>(ramp->doubleAtIndex(i, std::nan(""))); };
    return {{distance(0), value(1), distance(2), value(3)}};
}

}  // namespace

float VectorEngineLayerData::DistanceFade::opacityAt(double distance) const {
    if (std::isnan(firstValue + secondValue)) return 1;
    const auto [least, most] = std::minmax(firstValue, secondValue);
    // Equal distances make a hard step, and would divide by zero below.
    if (firstDistance == secondDistance) return distance < firstDistance ? firstValue : secondValue;
    const double share = (distance - firstDistance) / (secondDistance - firstDistance);
    const auto opacity = static_cast<float>(std::lerp(double{firstValue}, double{secondValue}, share));
    // The line runs on past both ends. With 0.2 at 10 and 1 at 20, distance 30 gives 1.8, cut to
    // 1, while 5 gives -0.2, which hides the layer altogether instead of holding 0.2.
    return opacity < least ? 0 : std::min(opacity, most);
}

BaseTypedArray<VectorEngineLayerData>* VectorEngineLayerData::listFromStyle(BaseArray* entries) {
    auto* layers = make<BaseTypedArray<VectorEngineLayerData>>();
    for (auto* entry : ItemsOf<BaseArray>(entries))
        layers->addObject(make<VectorEngineLayerData>(static_cast<uint8_t>(entry->intAtIndex(0)),
                                                      transitionNamed(entry->stringAtIndex(2)),
                                                      fadeFromRamp(castToBaseArray(entry->objectAtIndex(3)))));
    return layers;
}
