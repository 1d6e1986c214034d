#pragma once

#include <cstdint>

#include "core/geometry/BasePointT.h"
#include "core/geometry/BaseRects.h"

// Layers count in pixels of the root view, from the lower left corner upwards.
using LayerPoint = BasePointT<double>;
using LayerRect = BaseRectT<double>;

struct LayerSize {
    double width = 0, height = 0;
    friend bool operator==(const LayerSize&, const LayerSize&) = default;
};

/// What may change when the superlayer changes its size.
enum Autoresizing : uint32_t {
    FlexibleLeftMargin = 0x1,
    FlexibleWidth = 0x2,
    FlexibleRightMargin = 0x4,
    FlexibleTopMargin = 0x8,
    FlexibleHeight = 0x10,
    FlexibleBottomMargin = 0x20,
    FlexibleSize = FlexibleWidth | FlexibleHeight,
};

/// Where a frame goes when the layer around it grows or shrinks; at least 1 wide and high.
LayerRect autoresizedFrame(const LayerRect& frame, uint32_t mask, const LayerSize& before, const LayerSize& after);

/// Has a position, and a width and a height above 0.
inline bool hasArea(const LayerRect& rect) {
    const double position = rect.x + rect.y;
    return rect.width > 0 && rect.height > 0 && position == position;
}

/// The edges count as inside.
inline bool rectContains(const LayerRect& rect, const LayerPoint& point) {
    return point.x >= rect.x && point.x <= rect.x + rect.width && point.y >= rect.y && point.y <= rect.y + rect.height;
}

inline LayerPoint centreOf(const LayerRect& rect) { return {rect.x + rect.width / 2, rect.y + rect.height / 2}; }
inline LayerSize sizeOf(const LayerRect& rect) { return {rect.width, rect.height}; }

inline BaseRectT<float> toFloat(const LayerRect& rect) {
    return {static_cast<float>(rect.x), static_cast<float>(rect.y), static_cast<float>(rect.width),
            static_cast<float>(rect.height)};
}
