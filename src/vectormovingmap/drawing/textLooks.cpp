/*
 * Derives fonts, colours and outlines for labels, and uses the same rules to rasterise glyphs
 * ahead of drawing. Both ways go through wholePixels and lookOf, so the prepared font is the one
 * asked for later, as long as the scale is the same. A change to the rounding therefore has to
 * stay in these shared functions.
 */
#include "vectormovingmap/drawing/textLooks.h"

#include "core/values/BaseScreen.h"
#include "vectorengine/data/VectorEngineTextData.h"
#include "vectorengine/gpu/VEFont.h"
#include "vectorengine/scene/VEText.h"

namespace {

/// Of a font or an outline; what makes no sense gives 0.
uint32_t wholePixels(float size) { return size >= 1 && size < 0x10000 ? static_cast<uint32_t>(size) : 0; }

/// A transparent outline is none.
VETextLook textLook(BaseString* fontFile, uint32_t fontSize, uint32_t outlineWidth, const ColorRGBA& color,
                    const ColorRGBA& outlineColor) {
    // Without an outline the font is requested with outline width 0, whatever the element says, so
    // such texts share one font for a size.
    const bool hasOutline = outlineColor.a > 0;
    VEFont* font =
        VEFont::resourceFont(fontFile ? fontFile : "OpenSans-Bold.ttf"_S, fontSize, hasOutline ? outlineWidth : 0);
    return {font, color, hasOutline ? std::optional(outlineColor) : std::nullopt};
}

void rasterise(BaseString* text, VEFont* font) {
    if (text && font) font->rasteriseAhead(text->view());
}

}  // namespace

VETextLook lookOf(const VectorEnginePointData& point, const VectorEnginePointData::Label& label, float scale) {
    // Fractions are cut off: a size of 13 at scale 1.5 is 19.5 and becomes 19. The halo is a share
    // of this whole size, so 0.1 gives 1.9 and thus an outline of 1.
    const uint32_t fontSize = wholePixels(label.size * scale);
    const uint32_t outlineWidth = wholePixels(label.haloPerSize * static_cast<float>(fontSize));
    return textLook(point.labelFont, fontSize, outlineWidth, label.color, label.outlineColor);
}

VETextLook lookOf(const VectorEngineTextData& text, float scale) {
    // Here font and outline are both in points and are scaled separately: 11 at scale 1.5 becomes
    // 16, and an outline of 1 stays 1.
    const auto pixels = [=](int32_t points) { return wholePixels(static_cast<float>(points) * scale); };
    return textLook(text.fontFile, pixels(text.fontSize), pixels(text.outlineWidth), text.color, text.outlineColor);
}

// Whoever makes the tab's texture needs this size too, or the glyphs prepared below belong to
// another font.
uint32_t fontSizeOf(const VectorEngineStyledPolygonData::OutlineLabel& label, float scale) {
    return wholePixels(static_cast<float>(label.fontSize) * scale);
}

void prepareGlyphsFor(BaseArray* elements) {
    // Glyphs fit only the pixel size they were made for, so this has to equal the scale used for
    // drawing.
    const auto scale = static_cast<float>(BaseScreen::sharedInstance()->getScale());
    for (BaseObject* element : *orEmpty(elements)) {
        // One pool for each element, so that temporary objects do not pile up over a long list.
        const BaseAutoreleaseInstance pool;
        if (const auto* point = cast<VectorEnginePointData>(element)) {
            for (const auto* label : {&point->label, &point->secondLabel})
                if (BaseString::getLength(label->text))
                    rasterise(label->text, lookOf(*point, *label, scale).font.get());
        } else if (const auto* text = cast<VectorEngineTextData>(element)) {
            rasterise(text->text, lookOf(*text, scale).font.get());
        } else if (const auto* areas = cast<VectorEngineStyledPolygonData>(element)) {
            // A tab's text has no outline, so its font is requested without one.
            if (const auto& label = areas->outlineLabel)
                rasterise(label->text, VEFont::resourceFont(label->fontFile, fontSizeOf(*label, scale)));
        } else {
            return;  // a layer has elements of one kind
        }
    }
}
