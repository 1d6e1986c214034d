#pragma once

#include <memory>
#include <span>
#include <string_view>
#include <unordered_map>

#include "core/text/BaseString.h"
#include "vectorengine/data/VEVector.h"
#include "vectorengine/gpu/VEGlyphAtlas.h"

/// Where a glyph's picture lies in its font's atlas, in texels, and how it stands to the pen, in pixels.
struct VEGlyph {
    uint32_t x = 0, y = 0, width = 0, height = 0;
    int32_t left = 0;    ///< from the pen to the picture's left edge
    int32_t bottom = 0;  ///< from the baseline up to the picture's lower edge
    float advance = 0;   ///< 0 for outlines: the pen goes by the fill

    friend bool operator==(const VEGlyph&, const VEGlyph&) = default;
};

/// A TrueType font at one pixel size, with an outline or without. Glyphs are rasterised when they are first asked for;
/// one that can't be made is a solid square, and what is invisible has no picture.
///
/// Equal fonts are one object, which lives as long as the process and outlives any context. Any thread may ask for
/// one and have it `rasteriseAhead`; all else is for the thread that draws. Texts are UTF-8, and may be damaged.
class VEFont final : public Object<"VEFont"> {
public:
    /// Null, with a message, when there is no such file or resource.
    static VEFont* createFont(BaseString* name, bool isResource, uint32_t pixelSize, uint32_t outlineWidth);
    static VEFont* resourceFont(BaseString* name, uint32_t pixelSize, uint32_t outlineWidth = 0) {
        return createFont(name, true, pixelSize, outlineWidth);
    }
    VEFont* fontWithOutline(uint32_t width) { return createFont(name_, isResource_, pixelSize, width); }
    ~VEFont() override;

    const uint32_t pixelSize;     ///< also the height of a line
    const uint32_t outlineWidth;  ///< pixels, half of them outside of the glyph; 0 for none

    struct Size {
        float width = 0, height = 0;
    };
    /// As one line.
    Size textSize(std::string_view text, float scale = 1);
    /// Where the pen starts so that the text stands in the middle of the rectangle.
    VEVector2 textOriginInRect(std::string_view text, const VERect& rect, float scale = 1);

    enum Wrapping : int32_t { WordWrap, CharacterWrap, FirstBreakOnly, NoBreaks };
    /// Writes the byte positions at which the lines after the first begin, as many as fit, and returns their number.
    /// A line keeps at least one character, however narrow it is.
    std::size_t lineBreaks(std::string_view text, Wrapping wrapping, std::span<uint32_t> breaks, float maxWidth,
                           float scale = 1);

    /// The pictures of one character. In a font without outline, that is the solid square.
    struct Character {
        VEGlyph fill, outline;
    };
    /// The result lives as long as the font.
    const Character& character(uint32_t codePoint);
    const VEGlyph& glyph(uint32_t codePoint) { return character(codePoint).fill; }
    const VEGlyph& outlineGlyph(uint32_t codePoint) { return character(codePoint).outline; }
    /// Makes all glyphs of a text at once, which is faster than one by one. Drawing it then can't make the atlas grow.
    void prepareGlyphs(std::string_view text);
    /// For a worker: makes the pictures of the text's new glyphs, so that the thread that draws has only to pack them.
    void rasteriseAhead(std::string_view text);

    VEGlyphAtlas& atlas() { return atlas_; }

private:
    class Rasterizer;
    class Stock;

    VEFont(BaseBuffer* bytes, BaseString* name, bool isResource, uint32_t pixelSize, uint32_t outlineWidth);
    const Character& addCharacter(uint32_t codePoint, std::optional<Rasterizer>& rasterizer);

    const Retained<BaseBuffer> bytes_;
    const Retained<BaseString> name_;
    const bool isResource_;
    VEGlyphAtlas atlas_;
    std::unordered_map<uint32_t, Character> characters_;
    const std::unique_ptr<Stock> stock_;
};
