#pragma once

#include "core/text/BaseString.h"
#include "vectordataengine/styles/styleValues.h"

/// How one band along a line or an outline looks.
struct VEStroke {
    float width = 0;  ///< points
    ColorRGBA color;
    Retained<BaseString> textureKey;  ///< of a pattern, or null
    bool is3D = false;                ///< the pattern runs along the line; else it lies flat on the map

    bool isVisible() const { return width > 0 && color.a > 0; }
};
