#pragma once

#include <span>
#include <vector>

#include "graphics/layers/LayerGeometry.h"
#include "graphics/text/BaseFTFont.h"

/// Where one character of a laid-out text stands, in pixels.
struct BaseFTGlyph {
    int32_t x = 0;             ///< from the start of its line
    int32_t y = 0;             ///< from the first baseline downwards
    std::size_t position = 0;  ///< in the bytes of the text
};

/// A text laid out in a font, with kerning, in lines of a limited width. A line keeps its first character however
/// narrow it is. The layout is kept until the text, the font, the mode or the limit changes.
///
/// One thread at a time may use it.
class BaseFTString final : public Object<"BaseFTString"> {
public:
    enum WrapMode : int32_t { WordWrap, CharacterWrap, Clip };
    static constexpr uint32_t unlimited = 0xFFFFFFFF;

    BaseFTString(BaseString* text, BaseFTFont* font) : text_(orEmpty(text)), font_(font) {}

    void setText(BaseString* text);
    void setFont(BaseFTFont* font);
    void setWrapMode(WrapMode mode);

    void layout(uint32_t maxWidth);
    /// With a margin of 3 pixels.
    LayerSize sizeForWidth(uint32_t maxWidth);
    /// What is left of the rectangle when the text, laid out for its width, begins further to the right.
    LayerRect centeredRect(const LayerRect& rect) { return indented(rect, 0.5); }
    LayerRect rightAlignedRect(const LayerRect& rect) { return indented(rect, 1); }
    /// Of the last layout, or else of one without a limit. Line feeds and the blanks that lines break at have none.
    std::span<const BaseFTGlyph> glyphs();
    uint32_t characterAt(const BaseFTGlyph& glyph) const;
    int32_t ascent() const { return ascent_; }  ///< pixels, after a layout

private:
    struct Break {
        std::size_t keptGlyphs, nextPosition;
    };

    /// Returns where the next line begins, or nothing behind the last.
    std::optional<std::size_t> layoutLine(std::size_t position, int32_t y, uint32_t maxWidth);
    Break wordBreak(std::size_t firstGlyph, std::size_t overflow) const;
    LayerRect indented(const LayerRect& rect, double shareOfFreeSpace);

    Retained<BaseString> text_;
    Retained<BaseFTFont> font_;
    WrapMode wrapMode_ = WordWrap;

    std::optional<uint32_t> laidOutFor_;  ///< the limit of the valid layout
    std::vector<BaseFTGlyph> glyphs_;
    int32_t width_ = 0, height_ = 0, ascent_ = 0;
};
