#pragma once

#include <initializer_list>
#include <span>

#include "canvas/CKVEnvLObj.h"
#include "canvas/canvasValues.h"
#include "canvas/text/CKVGlyph.h"

struct FT_FaceRec_;
class CKVMatrixState;
class CKVRenderState;

/// Which point of a text lies at its position.
enum class CanvasAlignment : uint8_t { Right = 0, Left = 1, Centre = 2 };

/// A TrueType font at one size as a small texture for each character of a repertoire. Other characters are skipped, and
/// so is all behind the first 1023 of a text.
///
/// Any thread may build it. Textures are made when they are first drawn and only once: after a lost context the font
/// has to be opened again.
class CKVFontTex2D : public CKVEnvLObj {
public:
    /// Any of the first five brings the blank, U+0021 .. U+007A and U+00A0 .. U+00FF.
    enum Repertoire : uint32_t {
        Punctuation = 0x01,  ///< also U+007B .. U+007E
        Digits = 0x02,
        Capitals = 0x04,
        SmallLetters = 0x08,
        Latin1 = 0x10,
        ExtraList = 0x40,
        GreekAndCyrillic = 0x100,
        Basic = 0x1F,
    };

    /// How a text stands to the origin of the model-view.
    struct Layout {
        CanvasAlignment alignment = CanvasAlignment::Left;
        bool snapsToPixels = false;
        ScreenPoint remainder = {0, 0};  ///< from the origin to the nearest whole pixel
        float scale = 1;
    };

    ~CKVFontTex2D() override { releaseTextures(); }

    /// The size is from 1 to 255; the extra list ends with a zero and may be null. False leaves the font empty.
    bool openFromMemory(std::span<const uint8_t> file, int32_t pixelSize, uint32_t repertoire,
                        const char16_t* extraList, bool withOutlines);
    /// Takes the face over.
    bool buildGlyphs(FT_FaceRec_* face, int32_t pixelSize, uint32_t repertoire, const char16_t* extraList,
                     bool withOutlines);
    static bool acceptsCharacter(char16_t code, uint32_t repertoire, const char16_t* extraList);
    void releaseTextures();
    void reset();
    bool hasGlyphs() const { return !glyphs_.empty(); }

    // Padding is the room for an outline. Texts end with a zero and may be null.
    float getLineHeight(float scale, bool isPadded) const;
    float measureTextWidth(const char* text, float scale, bool isPadded) const;
    float measureCodesWidth(const char16_t* text, float scale, bool isPadded) const;

    // These change the model-view, which the caller restores.
    /// In the render state's colour.
    void drawFilled(CKVMatrixState& matrices, CKVRenderState& state, const Layout& layout, const char16_t* text);
    /// Nothing in a font without outlines.
    void drawStroked(CKVMatrixState& matrices, CKVRenderState& state, const Layout& layout, const CanvasColor& color,
                     const char16_t* text);
    void drawFilledStroked(CKVMatrixState& matrices, CKVRenderState& state, const Layout& layout,
                           const CanvasColor& outlineColor, const CanvasColor& fillColor, const char16_t* text);

private:
    static constexpr std::size_t longestText = 1023, mostGlyphs = 1760;
    static constexpr float padding = 2;
    static constexpr int16_t missing = -1;

    struct Pass {
        CKVGlyph::Picture CKVGlyph::*picture;
        const CanvasColor* color;  ///< null for the current one
    };

    int32_t indexOf(char16_t code) const;
    void align(CKVMatrixState& matrices, const Layout& layout, const char16_t* text, bool isPadded) const;
    void draw(CKVMatrixState& matrices, CKVRenderState& state, const Layout& layout, const char16_t* text,
              std::initializer_list<Pass> passes);
    void drawPass(CKVRenderState& state, const char16_t* text, const Pass& pass);

    int32_t pixelSize_ = 0;
    std::vector<CKVGlyph> glyphs_;               ///< by code
    std::array<int16_t, 256> directTable_ = {};  ///< indices of the first codes, while there are glyphs
};
