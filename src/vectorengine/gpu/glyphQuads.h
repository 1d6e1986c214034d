#pragma once

#include <array>

#include "core/text/Utf8.h"
#include "vectorengine/data/VEVertices.h"
#include "vectorengine/gpu/VEFont.h"

/// The two triangles that show a glyph whose pen stands on the baseline: positions in pixels, u and v in texels.
///
/// They reach half a texel beyond its picture, as far as the filter spreads it. Cut off at the edge, stems would grow
/// thick and thin while a label glides over the pixels.
inline std::array<VETexturedVertex2D, verticesOfQuad> glyphCorners(const VEGlyph& glyph, const VEVector2& pen,
                                                                   float scale) {
    constexpr float margin = 0.5f;
    const auto width = static_cast<float>(glyph.width), height = static_cast<float>(glyph.height);
    const auto corner = [&](float across, float up) {
        return VETexturedVertex2D{{pen.x + (static_cast<float>(glyph.left) + across) * scale,
                                   pen.y + (static_cast<float>(glyph.bottom) + up) * scale},
                                  {static_cast<float>(glyph.x) + across, static_cast<float>(glyph.y) + height - up}};
    };
    const VETexturedVertex2D lowerRight = corner(width + margin, -margin), upperLeft = corner(-margin, height + margin);
    return {corner(-margin, -margin),
            lowerRight,
            upperLeft,
            lowerRight,
            corner(width + margin, height + margin),
            upperLeft};
}

/// Calls `addQuad(glyph, pen, isOutline)` for each glyph of one line that has a picture, for its outline first.
template <class AddQuad>
void forEachGlyphQuad(VEFont& font, std::string_view line, VEVector2 pen, float scale, bool hasOutline,
                      AddQuad addQuad) {
    for (std::size_t position = 0; position < line.size();) {
        const VEFont::Character& character = font.character(utf8::decode(line, position).codePoint);
        if (character.fill.width > 0) {
            if (hasOutline) addQuad(character.outline, pen, true);
            addQuad(character.fill, pen, false);
        }
        pen.x += character.fill.advance * scale;
    }
}
