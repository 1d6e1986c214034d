#pragma once

#include <optional>

#include "vectorengine/data/VEColor.h"
#include "vectorengine/gpu/glyphQuads.h"
#include "vectorengine/scene/VEElementBatch.h"

/// What the texts of one batch share.
struct VETextLook {
    Retained<VEFont> font{};
    ColorRGBA color = opaqueWhite;
    std::optional<ColorRGBA> outlineColor{};  ///< counts only in a font with an outline

    bool hasOutline() const { return outlineColor && font->outlineWidth > 0; }
    friend bool operator==(const VETextLook& a, const VETextLook& b) {
        return a.font.get() == b.font.get() && a.color == b.color && a.outlineColor == b.outlineColor;
    }
};

/// An element that shows a text.
class VEText : public Object<"VEText", VEElement> {
public:
    VEText(BaseString* content, float textScale, UniqueObjectID id, const VEPickInfo& pickInfo)
        : Object(id, pickInfo), text(orEmpty(content)->immutableCopy()), scale(textScale) {}

    const Retained<BaseString> text;
    const float scale;  ///< of the font's pixels
};

/// The texts of one font in one colour. With an outline each character has two quads, the outline's first: the programs
/// choose the colour by a quad's number.
class VETextBatch : public Object<"VETextBatch", VEElementBatch> {
public:
    using Look = VETextLook;

    const Look look;

protected:
    VETextBatch(VEDynamicVB::Type type, const Look& sharedLook) : Object(type), look(sharedLook) {}

    /// Calls `append(corner)` for each vertex of a line of text, with its position in pixels and its texture
    /// coordinates. The glyphs must be in the atlas already.
    template <class Append>
    void layOutLine(std::string_view line, VEVector2 pen, float scale, Append append) const;
};

template <class Append>
void VETextBatch::layOutLine(std::string_view line, VEVector2 pen, float scale, Append append) const {
    VEFont& font = *look.font;
    const float uPerTexel = 1 / static_cast<float>(font.atlas().width());
    const float vPerTexel = 1 / static_cast<float>(font.atlas().height());
    forEachGlyphQuad(font, line, pen, scale, look.hasOutline(), [&](const VEGlyph& glyph, VEVector2 at, bool) {
        for (const auto& [position, texels] : glyphCorners(glyph, at, scale))
            append(VETexturedVertex2D{position, {texels.x * uPerTexel, texels.y * vPerTexel}});
    });
}
