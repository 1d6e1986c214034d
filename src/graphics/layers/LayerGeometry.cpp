/*
 * Computes how a frame follows the size of the layer around it, by applying one rule to each axis
 * separately.
 */
#include "graphics/layers/LayerGeometry.h"

#include <algorithm>

namespace {

struct Interval {
    double min, max;
};

/// One side of a frame, while its superlayer's grows by that much. The flags say what is flexible.
Interval autoresizeAxis(Interval side, double newExtent, double growth, bool lowMargin, bool size, bool highMargin) {
    const double length = side.max - side.min;
    if (!size) {
        if (!lowMargin) return side;
        // Centred, wherever it was before: 50 long in a new extent of 200 becomes 75 to 125.
        if (highMargin) return {(newExtent - length) / 2, (newExtent + length) / 2};
        return {side.min + growth, side.max + growth};
    }
    // With a growth of 30 and both margins flexible, each margin and the length take about 10.
    // With one flexible margin, it and the length take 15 each.
    const double marginShare = growth / 2 * (lowMargin && highMargin ? 0.6667 : 1);
    return {side.min + (lowMargin ? marginShare : 0), side.max + growth - (highMargin ? marginShare : 0)};
}

}  // namespace

LayerRect autoresizedFrame(const LayerRect& frame, uint32_t mask, const LayerSize& before, const LayerSize& after) {
    const Interval x = autoresizeAxis({frame.x, frame.x + frame.width}, after.width, after.width - before.width,
                                      mask & FlexibleLeftMargin, mask & FlexibleWidth, mask & FlexibleRightMargin);
    // Layers count upwards, so the bottom margin is the low one.
    const Interval y = autoresizeAxis({frame.y, frame.y + frame.height}, after.height, after.height - before.height,
                                      mask & FlexibleBottomMargin, mask & FlexibleHeight, mask & FlexibleTopMargin);
    // The lower left corner stays where it is when a size is raised to 1.
    return {x.min, y.min, std::max(x.max - x.min, 1.0), std::max(y.max - y.min, 1.0)};
}
