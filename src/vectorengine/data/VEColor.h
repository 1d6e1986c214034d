#pragma once

#include "vectordataengine/styles/styleValues.h"

class BaseColor;

constexpr ColorRGBA opaqueWhite{1, 1, 1, 1};

/// The colour as programs take it: red, green and blue multiplied by alpha, and all four by an opacity.
constexpr ColorRGBA premultiplied(const ColorRGBA& color, float opacity = 1) {
    const float alpha = color.a * opacity;
    return {color.r * alpha, color.g * alpha, color.b * alpha, alpha};
}

/// Hides what lies below, so that nothing needs to be blended.
constexpr bool isOpaque(const ColorRGBA& color) { return color.a >= 1; }

/// The components of a colour object, or the fallback for null.
ColorRGBA componentsOf(BaseColor* color, const ColorRGBA& fallback = opaqueWhite);
