#pragma once

#include <array>

#include "core/geometry/BasePointT.h"

/// Red, green, blue and alpha from 0 to 1, not premultiplied.
using CanvasColor = std::array<float, 4>;

/// Pixels of the viewport.
using ScreenPoint = BasePointT<float>;

/// Colours that are nearly opaque are drawn without blending.
inline bool needsBlending(const CanvasColor& color) { return color[3] < 0.99f; }
