#pragma once

#include <array>

#include "vectorengine/data/VEVertices.h"
#include "vectorengine/gpu/VEFont.h"

/// The two triangles that show a glyph whose pen stands on the baseline: positions in pixels, u and v in texels.
inline std::array<VETexturedVertex2D, verticesOfQuad> glyphCorners(const VEGlyph& glyph, const VEVector2& pen,
                                                                   float scale) {
    const float width = static_cast<float>(glyph.width), height = static_cast<float>(glyph.height);
    const float left = pen.x + static_cast<float>(glyph.left) * scale, right = left + width * scale;
    const float bottom = pen.y + static_cast<float>(glyph.bottom) * scale, top = bottom + height * scale;
    const float u = static_cast<float>(glyph.x), v = static_cast<float>(glyph.y);
    const VETexturedVertex2D lowerLeft{{left, bottom}, {u, v + height}},
        lowerRight{{right, bottom}, {u + width, v + height}};
    const VETexturedVertex2D upperLeft{{left, top}, {u, v}}, upperRight{{right, top}, {u + width, v}};
    return {lowerLeft, lowerRight, upperLeft, lowerRight, upperRight, upperLeft};
}
