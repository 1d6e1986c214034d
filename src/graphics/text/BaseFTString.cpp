/*
 * Breaks a text into lines and places each loadable character that is kept, at whole pixels. The
 * layout runs line by line: a pen advances over the characters, and the first one that doesn't fit
 * decides where the line ends and at which byte the next begins. Setters merely invalidate the
 * result; measuring and reading the glyphs bring it up to date first. Positions are byte offsets
 * into the UTF-8 text, so glyphs are meaningful only together with the text they were laid out
 * from.
 */
#include "graphics/text/BaseFTString.h"

#include <ft2build.h>
#include FT_FREETYPE_H

#include <algorithm>

#include "core/text/characters.h"

namespace {

constexpr int32_t margin = 3;

// ASCII only. The bytes of longer UTF-8 sequences fail one of the two bounds, whether char is
// signed or not.
bool isPunctuation(char c) { return c > ' ' && c < 0x7F && !characters::isLetter(c) && !characters::isDigit(c); }

/// Moves along a line from glyph to glyph.
class Pen {
public:
    explicit Pen(FT_Face face) : face_(face) {}

    /// Where the character begins; nothing where it can't be loaded.
    std::optional<int32_t> place(uint32_t code) {
        const FT_UInt index = FT_Get_Char_Index(face_, code);
        // The pen stays as it was, so such a character takes no room and the next is kerned
        // against the one before it.
        if (FT_Load_Glyph(face_, index, FT_LOAD_DEFAULT) != 0) return {};
        const FT_GlyphSlotRec& slot = *face_->glyph;
        int32_t x = end;
        // Hinting has moved the edges of both glyphs.
        const FT_Pos drift = previousDelta_ - slot.lsb_delta;
        // The deltas are in 64ths, so half a pixel tips the balance: 20 from the previous glyph
        // and -15 from this one make 35, and x moves left by one.
        if (drift >= 32) --x;
        if (drift < -32) ++x;
        FT_Vector kerning;
        if (previous_ && FT_HAS_KERNING(face_) &&
            FT_Get_Kerning(face_, previous_, index, FT_KERNING_DEFAULT, &kerning) == 0)
            x += static_cast<int32_t>(kerning.x / 64);
        end = x + static_cast<int32_t>(slot.advance.x / 64);
        previous_ = index;
        previousDelta_ = slot.rsb_delta;
        return x;
    }

    int32_t end = 0;

private:
    const FT_Face face_;
    FT_UInt previous_ = 0;
    FT_Pos previousDelta_ = 0;
};

}  // namespace

void BaseFTString::setText(BaseString* text) {
    text_ = orEmpty(text);
    laidOutFor_.reset();
}

void BaseFTString::setFont(BaseFTFont* font) {
    font_ = font;
    laidOutFor_.reset();
}

void BaseFTString::setWrapMode(WrapMode mode) {
    wrapMode_ = mode;
    laidOutFor_.reset();
}

void BaseFTString::layout(uint32_t maxWidth) {
    // The new limit is stored before the work, so a layout without a font also counts as done
    // until a setter resets it.
    if (std::exchange(laidOutFor_, maxWidth) == maxWidth) return;
    glyphs_.clear();
    width_ = height_ = ascent_ = 0;
    if (!font_) return;

    const std::lock_guard lock(freeTypeLock());
    const auto [ascent, descent] = font_->verticalExtents();
    const int32_t lineHeight = (ascent - descent) / 64;
    std::optional<std::size_t> position = 0;
    for (int32_t y = 0; position; y += lineHeight) position = layoutLine(*position, y, maxWidth);
    ascent_ = ascent / 64;
    // Counts down to the last line that has a glyph: a line feed at the very end adds no height,
    // while an empty text is still one line high.
    height_ = (glyphs_.empty() ? 0 : glyphs_.back().y) + lineHeight;
}

std::optional<std::size_t> BaseFTString::layoutLine(std::size_t position, int32_t y, uint32_t maxWidth) {
    const std::size_t firstGlyph = glyphs_.size();
    std::vector<int32_t> ends;  // of this line's glyphs
    std::optional<std::size_t> next;
    Pen pen(font_->face());
    while (!next && position < text_->length()) {
        const std::size_t here = position;
        const uint32_t code = text_->getNextUTF8Code(position);
        if (code == '\n') {
            next = position;
            break;
        }
        const auto x = pen.place(code);
        if (!x) continue;
        // Compared in 64 bits, as the unlimited width exceeds int32_t. A wrapped line must accept
        // its first glyph, or it would break at its own start and the layout would never end.
        const bool fits = pen.end <= int64_t{maxWidth} || (ends.empty() && wrapMode_ != Clip);
        if (fits) {
            glyphs_.push_back({*x, y, here});
            ends.push_back(pen.end);
        } else if (wrapMode_ == Clip) {
            // Skips to the line feed, which then ends the line in the next round, or to the end of
            // the text.
            position = std::min(text_->view().find('\n', here), text_->length());
        } else {
            const Break lineBreak = wrapMode_ == WordWrap ? wordBreak(firstGlyph, here) : Break{glyphs_.size(), here};
            // Glyphs behind the break are dropped and placed again on the next line by a new pen;
            // their ends go too, so that they don't widen this line.
            glyphs_.resize(lineBreak.keptGlyphs);
            ends.resize(lineBreak.keptGlyphs - firstGlyph);
            next = lineBreak.nextPosition;
        }
    }
    for (const int32_t end : ends) width_ = std::max(width_, end);
    return next;
}

/// At the last blank, else beside the last punctuation mark, else before the character that doesn't fit.
BaseFTString::Break BaseFTString::wordBreak(std::size_t firstGlyph, std::size_t overflow) const {
    const auto positionOf = [&](std::size_t glyph) {
        // The index behind the last glyph stands for the character that didn't fit, so that a
        // blank there can be the break as well.
        return glyph < glyphs_.size() ? glyphs_[glyph].position : overflow;
    };
    const auto byteOf = [&](std::size_t glyph) { return text_->view()[positionOf(glyph)]; };
    // In "ab cd" with no room for d, the blank is found at 2: two glyphs stay and the next line
    // begins at 3. Stopping above firstGlyph leaves at least one glyph on the line.
    for (std::size_t i = glyphs_.size(); i > firstGlyph; --i)
        if (byteOf(i) == ' ' || byteOf(i) == '\t') return {i, positionOf(i) + 1};
    // In "ab-cd" with no room for d, the break falls behind the hyphen, which stays on the line.
    for (std::size_t i = glyphs_.size(); i > firstGlyph; --i)
        if (isPunctuation(byteOf(i)) || isPunctuation(byteOf(i - 1))) return {i, positionOf(i)};
    return {glyphs_.size(), overflow};
}

LayerSize BaseFTString::sizeForWidth(uint32_t maxWidth) {
    layout(maxWidth);
    return {static_cast<double>(width_ + margin), static_cast<double>(height_ + margin)};
}

LayerRect BaseFTString::indented(const LayerRect& rect, double shareOfFreeSpace) {
    // A negative width or NaN becomes 0, since neither can be converted to an unsigned number.
    const auto limit = static_cast<uint32_t>(rect.width > 0 ? std::min<double>(rect.width, unlimited) : 0);
    // With a width of 100 and a text of 40 including the margin, half of the free 60 moves the
    // start by 30 and leaves 70.
    const double indent = (rect.width - sizeForWidth(limit).width) * shareOfFreeSpace;
    return {rect.x + indent, rect.y, rect.width - indent, rect.height};
}

std::span<const BaseFTGlyph> BaseFTString::glyphs() {
    layout(laidOutFor_.value_or(unlimited));
    return glyphs_;
}

uint32_t BaseFTString::characterAt(const BaseFTGlyph& glyph) const {
    std::size_t position = glyph.position;
    return text_->getNextUTF8Code(position);
}
