/*
 * Turns a font file into a sorted list of glyph pictures, then measures and draws texts with them.
 * Building needs no GL: FreeType renders each accepted character into memory, and the first draw
 * of a glyph uploads it. Measuring and drawing look characters up through the same index and skip
 * unknown ones alike, so widths agree with what is drawn. The draw variants differ in their list
 * of passes, which share one alignment and one GL setup.
 */
#include "canvas/text/CKVFontTex2D.h"

#include <GL/glew.h>
#include <ft2build.h>
#include FT_FREETYPE_H

#include <algorithm>
#include <memory>
#include <string_view>
#include <utility>

#include "canvas/gl/CKVMatrixState.h"
#include "canvas/gl/CKVRenderState.h"
#include "canvas/shapes/CanvasGeometry.h"
#include "canvas/text/CanvasText.h"

namespace {

// A null text becomes an empty one, so loops over it need no check.
std::u16string_view viewOf(const char16_t* text) { return text ? text : u""; }

}  // namespace

// Building

bool CKVFontTex2D::acceptsCharacter(char16_t code, uint32_t repertoire, const char16_t* extraList) {
    const auto isIn = [&](char16_t first, char16_t last) { return code >= first && code <= last; };
    // The blank is accepted in any repertoire; the control codes below it are refused even when
    // the extra list names them.
    if (code <= u' ') return code == u' ';
    return ((repertoire & Basic) && (isIn(0x21, 0x7A) || isIn(0xA0, 0xFF))) ||
           ((repertoire & Punctuation) && isIn(0x7B, 0x7E)) ||
           ((repertoire & GreekAndCyrillic) && isIn(0x370, 0x530)) ||
           ((repertoire & ExtraList) && viewOf(extraList).find(code) != std::u16string_view::npos);
}

bool CKVFontTex2D::openFromMemory(std::span<const uint8_t> file, int32_t pixelSize, uint32_t repertoire,
                                  const char16_t* extraList, bool withOutlines) {
    reset();
    FT_Library library = nullptr;
    if (FT_Init_FreeType(&library) != 0) return false;
    // `buildGlyphs` frees the face before it returns, so the library is closed after its face. The
    // glyphs keep their own copies of the pixels.
    const std::unique_ptr<FT_LibraryRec_, decltype(&FT_Done_FreeType)> owner(library, FT_Done_FreeType);
    FT_Face face = nullptr;
    return FT_New_Memory_Face(library, file.data(), static_cast<FT_Long>(file.size()), 0, &face) == 0 &&
           buildGlyphs(face, pixelSize, repertoire, extraList, withOutlines);
}

bool CKVFontTex2D::buildGlyphs(FT_Face face, int32_t pixelSize, uint32_t repertoire, const char16_t* extraList,
                               bool withOutlines) {
    // Owned before the first check, so the face is freed on the early returns too.
    const std::unique_ptr<FT_FaceRec_, decltype(&FT_Done_Face)> owner(face, FT_Done_Face);
    reset();
    if (pixelSize < 1 || pixelSize > 255 || repertoire == 0) return false;
    if (FT_Set_Pixel_Sizes(face, static_cast<FT_UInt>(pixelSize), static_cast<FT_UInt>(pixelSize)) != 0) return false;

    uint32_t highest = repertoire & GreekAndCyrillic ? 0x530 : 0xFF;
    for (const char16_t extra : viewOf(extraList)) highest = std::max<uint32_t>(highest, extra);
    directTable_.fill(missing);
    // Ascending codes leave `glyphs_` sorted, which the binary search in `indexOf` relies on. The
    // limit on glyphs also keeps each index within the `int16_t` of the direct table. The counter
    // is wider than a character, so it can pass 0xFFFF and end the loop.
    for (uint32_t code = u' '; code <= highest && glyphs_.size() < mostGlyphs; ++code) {
        CKVGlyph glyph;
        glyph.code = static_cast<char16_t>(code);
        if (!acceptsCharacter(glyph.code, repertoire, extraList)) continue;
        // For a code the font lacks, FreeType gives index 0, the font's own sign for a missing
        // character, and that is stored as the glyph.
        if (FT_Load_Glyph(face, FT_Get_Char_Index(face, code), FT_LOAD_DEFAULT) != 0) continue;
        if (!glyph.rasterize(face->glyph, withOutlines)) continue;
        if (code < directTable_.size()) directTable_[code] = static_cast<int16_t>(glyphs_.size());
        glyphs_.push_back(std::move(glyph));
    }
    pixelSize_ = pixelSize;
    return true;
}

void CKVFontTex2D::releaseTextures() {
    for (CKVGlyph& glyph : glyphs_)
        for (CKVGlyph::Picture* picture : {&glyph.fill, &glyph.outline}) {
            // Names of a lost context are just forgotten: in the current one the same numbers
            // could belong to other textures.
            if (picture->texture && namesAreAlive()) glDeleteTextures(1, &picture->texture);
            picture->texture = 0;
        }
}

void CKVFontTex2D::reset() {
    releaseTextures();
    glyphs_.clear();
    pixelSize_ = 0;
}

// Measuring

int32_t CKVFontTex2D::indexOf(char16_t code) const {
    // After `reset` the direct table still holds old indices, so it counts only while there are
    // glyphs.
    if (code < directTable_.size()) return hasGlyphs() ? directTable_[code] : missing;
    const auto found = std::lower_bound(glyphs_.begin(), glyphs_.end(), code,
                                        [](const CKVGlyph& glyph, char16_t wanted) { return glyph.code < wanted; });
    return found != glyphs_.end() && found->code == code ? static_cast<int32_t>(found - glyphs_.begin()) : missing;
}

float CKVFontTex2D::getLineHeight(float scale, bool isPadded) const {
    return (static_cast<float>(pixelSize_) + (isPadded ? padding : 0)) * scale;
}

float CKVFontTex2D::measureTextWidth(const char* text, float scale, bool isPadded) const {
    // One unit more than the longest text, for the closing zero.
    char16_t codes[longestText + 1];
    std::size_t count = 0;
    while (text && *text && count < longestText) text += utf8CharToUTF16Unit(codes[count++], text);
    codes[count] = 0;
    return measureCodesWidth(codes, scale, isPadded);
}

float CKVFontTex2D::measureCodesWidth(const char16_t* text, float scale, bool isPadded) const {
    float width = 0;
    for (const char16_t code : viewOf(text).substr(0, longestText))
        if (const int32_t index = indexOf(code); index != missing)
            width += glyphs_[static_cast<std::size_t>(index)].advance;
    // Padding is added once per text, before scaling, and not to a width of 0: an advance sum of
    // 10 at scale 0.5 gives 6 padded and 5 otherwise.
    return (width != 0 && isPadded ? width + padding : width) * scale;
}

// Drawing

void CKVFontTex2D::drawFilled(CKVMatrixState& matrices, CKVRenderState& state, const Layout& layout,
                              const char16_t* text) {
    draw(matrices, state, layout, text, {{&CKVGlyph::fill, nullptr}});
}

void CKVFontTex2D::drawStroked(CKVMatrixState& matrices, CKVRenderState& state, const Layout& layout,
                               const CanvasColor& color, const char16_t* text) {
    draw(matrices, state, layout, text, {{&CKVGlyph::outline, &color}});
}

void CKVFontTex2D::drawFilledStroked(CKVMatrixState& matrices, CKVRenderState& state, const Layout& layout,
                                     const CanvasColor& outlineColor, const CanvasColor& fillColor,
                                     const char16_t* text) {
    // The outline goes first, so that the fill is drawn over it.
    draw(matrices, state, layout, text, {{&CKVGlyph::outline, &outlineColor}, {&CKVGlyph::fill, &fillColor}});
}

// Moves the origin left by nothing, half or all of the text's width. The width already includes
// the scale, so the translation has to come before the scaling.
void CKVFontTex2D::align(CKVMatrixState& matrices, const Layout& layout, const char16_t* text, bool isPadded) const {
    float shift = 0;
    if (layout.alignment != CanvasAlignment::Left) shift = measureCodesWidth(text, layout.scale, isPadded);
    if (layout.alignment == CanvasAlignment::Centre) shift /= 2;
    const auto [x, y] = layout.remainder;
    // Rounding keeps the start on a whole pixel. With a shift of 10.3 and a remainder of 0.4,
    // -10.7 rounds to -11, and adding 0.4 gives -10.6, which is 11 whole pixels left of the
    // snapped origin.
    if (layout.snapsToPixels)
        matrices.translate((shift == 0 ? 0 : static_cast<float>(roundToNearest(-shift - x))) + x, y, 0);
    else
        matrices.translateX(-shift);
    matrices.scale(layout.scale, layout.scale, 1);
}

void CKVFontTex2D::draw(CKVMatrixState& matrices, CKVRenderState& state, const Layout& layout, const char16_t* text,
                        std::initializer_list<Pass> passes) {
    if (!text || !hasGlyphs()) return;
    if (!namesAreAlive()) {
        releaseTextures();  // forgets those of a lost context
        namesWereMade();
    }
    // Blending is put back as it was found, whereas face culling is on after each draw.
    const bool wasBlending = glIsEnabled(GL_BLEND);
    matrices.loadTextureIdentity(0);
    matrices.uploadTextureMatrix(0);
    state.setAlphaTest(0.05f);
    state.setLightCount(0);
    state.enableTextureUnit(0);
    state.setTextureModulate(true);
    // The vertices lie in client memory. With a buffer bound, GL would take their address as an
    // offset into it.
    glBindBuffer(GL_ARRAY_BUFFER, 0);
    glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, 0);
    state.disableNormalArray();
    state.disableColorArrays();
    glEnable(GL_BLEND);
    glDisable(GL_CULL_FACE);
    // The first pass decides the padding, so both passes of a filled and stroked text start at the
    // same place.
    align(matrices, layout, text, passes.begin()->picture == &CKVGlyph::outline);
    matrices.uploadMatrices();

    for (const Pass& pass : passes) drawPass(state, text, pass);

    state.setTextureModulate(false);
    state.disableTextureUnit(0);
    state.setAlphaTest(0);
    if (!wasBlending) glDisable(GL_BLEND);
    glEnable(GL_CULL_FACE);
}

void CKVFontTex2D::drawPass(CKVRenderState& state, const char16_t* text, const Pass& pass) {
    struct Vertex {
        float x, y, s, t;
    };
    std::array<Vertex, 4> quad = {};
    if (pass.color) state.setColor(*pass.color);
    // The arrays are set once and point into `quad`, which is refilled for each character;
    // `glDrawArrays` reads it during the call.
    state.setPosition2DArray(sizeof(Vertex), &quad[0].x);
    state.setTexCoord2DArray(sizeof(Vertex), &quad[0].s);

    float pen = 0;
    for (const char16_t code : viewOf(text).substr(0, longestText)) {
        const int32_t index = indexOf(code);
        if (index == missing) continue;
        CKVGlyph& glyph = glyphs_[static_cast<std::size_t>(index)];
        // Has to come before the texture is tested, since a glyph drawn for the first time has
        // none yet.
        glyph.createTextures();
        const CKVGlyph::Picture& picture = glyph.*pass.picture;
        // A blank passes this test: its empty bitmap still gets a fill texture of one texel, so it
        // moves the pen.
        if (!picture.texture) continue;

        const auto width = static_cast<float>(picture.width), height = static_cast<float>(picture.height);
        const float left = pen + picture.left, right = left + width, bottom = picture.bottom, top = bottom + height;
        // The picture fills just a corner of its texture: 10 pixels in a side of 16 end at 0.625.
        // The top row was stored first, so t is 0 at the top.
        const float s = width / static_cast<float>(picture.textureWidth),
                    t = height / static_cast<float>(picture.textureHeight);
        quad = {{{left, top, 0, 0}, {left, bottom, 0, t}, {right, top, s, 0}, {right, bottom, s, t}}};
        glBindTexture(GL_TEXTURE_2D, picture.texture);
        glDrawArrays(GL_TRIANGLE_STRIP, 0, 4);
        pen += glyph.advance;
    }
    state.disablePositionArrays();
    state.disableTexCoordArrays();
}
