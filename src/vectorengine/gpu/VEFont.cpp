/*
 * Makes glyphs with FreeType when a character is first needed, packs them into the font's atlas,
 * and measures and breaks text by their advances. Workers can make glyphs ahead with
 * `rasteriseAhead`, which leaves them in the stock; `addCharacter` takes them from there, or makes
 * them itself. Only the stock has a lock. The atlas and `characters_` have none, so the methods
 * that use them must not run at the same time.
 */
#include "vectorengine/gpu/VEFont.h"

#include <ft2build.h>
#include FT_FREETYPE_H
#include FT_STROKER_H

#include <mutex>

#include "core/containers/BaseDictionary.h"
#include "core/io/CachedFileBinaryData.h"
#include "core/io/StoragePaths.h"
#include "core/logging/log.h"
#include "core/objects/SharedInstanceHolder.h"
#include "core/text/Utf8.h"
#include "core/text/unicode.h"
#include "core/values/BaseBuffer.h"

namespace {

constexpr float letterSpacing = 1.04f;
// Stands in for a glyph that could not be made or packed.
constexpr VEGlyph solidSquare{0, 0, VEGlyphAtlas::solidSquareSide, VEGlyphAtlas::solidSquareSide, 0, 0, 16.64f};

class FontCache final : public BaseTypedDictionary<VEFont, BaseString> {};

/// A glyph that has no place in an atlas yet.
struct LooseGlyph {
    VEGlyph glyph;
    std::vector<uint8_t> coverage;  ///< rows from the top
};
// Either one can be missing without the other.
struct LooseCharacter {
    std::optional<LooseGlyph> fill, outline;
};

// Copies the pixels, as FreeType reuses the slot's bitmap for the next glyph. The vertical offset
// is that of the lower edge: a top of 12 with 15 rows gives -3, three pixels below the baseline.
std::optional<LooseGlyph> copyOf(const FT_Bitmap& bitmap, int32_t left, int32_t top, float advance) {
    // The loop below takes one byte per pixel and rows from the top. An empty bitmap, such as that
    // of a space, passes and keeps its advance.
    if (bitmap.rows > 0 && (bitmap.pixel_mode != FT_PIXEL_MODE_GRAY || bitmap.pitch < 0)) return std::nullopt;
    LooseGlyph copy{{0, 0, bitmap.width, bitmap.rows, left, top - static_cast<int32_t>(bitmap.rows), advance}, {}};
    copy.coverage.reserve(std::size_t{bitmap.width} * bitmap.rows);
    for (uint32_t y = 0; y < bitmap.rows; ++y) {
        // A row can be longer in memory than the bitmap is wide, so steps go by pitch and copies
        // by width.
        const uint8_t* row = bitmap.buffer + std::ptrdiff_t{bitmap.pitch} * y;
        copy.coverage.insert(copy.coverage.end(), row, row + bitmap.width);
    }
    return copy;
}

std::optional<VEGlyph> packInto(VEGlyphAtlas& atlas, const std::optional<LooseGlyph>& loose) {
    if (!loose) return std::nullopt;
    VEGlyph glyph = loose->glyph;
    const auto place =
        atlas.add({loose->coverage.data(), glyph.width, glyph.height, static_cast<int32_t>(glyph.width)});
    if (!place) return std::nullopt;
    glyph.x = place->x;
    glyph.y = place->y;
    return glyph;
}

}  // namespace

/// The characters that workers have made ahead. Nobody waits here for another's work.
class VEFont::Stock {
public:
    /// True for the first who asks, who is then to `put` the character.
    bool claim(uint32_t codePoint) {
        const std::lock_guard lock(mutex_);
        return characters_.try_emplace(codePoint).second;
    }
    void put(uint32_t codePoint, LooseCharacter character) {
        const std::lock_guard lock(mutex_);
        characters_[codePoint] = std::move(character);
    }
    /// Nothing when it isn't ready. It can't be claimed afterwards.
    std::optional<LooseCharacter> take(uint32_t codePoint) {
        const std::lock_guard lock(mutex_);
        // The lookup adds an entry even for a character that nobody claimed. So a worker that
        // comes later doesn't make what the caller is now going to make.
        return std::exchange(characters_[codePoint], std::nullopt);
    }

private:
    std::mutex mutex_;
    // No entry: free to claim. An empty entry: claimed and not ready, or taken. A full one: ready.
    std::unordered_map<uint32_t, std::optional<LooseCharacter>> characters_;
};

/// FreeType with the font's face, open for as long as glyphs are made.
class VEFont::Rasterizer {
public:
    explicit Rasterizer(const VEFont& font) {
        // FreeType returns 0 for success, and the chain stops at the first failure. The face reads
        // the font's bytes in place, so they must outlive it.
        isOpen_ = font.pixelSize <= VEGlyphAtlas::largestSide && font.outlineWidth <= VEGlyphAtlas::largestSide &&
                  !FT_Init_FreeType(&library_) &&
                  !FT_New_Memory_Face(library_, font.bytes_->bytes(), static_cast<FT_Long>(font.bytes_->length()), 0,
                                      &face_) &&
                  !FT_Set_Pixel_Sizes(face_, 0, font.pixelSize);
        // The radius is half the width, in 64ths of a pixel: a width of 4 gives 128, which is 2
        // pixels to each side of the contour.
        if (isOpen_ && font.outlineWidth > 0 && !FT_Stroker_New(library_, &stroker_))
            FT_Stroker_Set(stroker_, static_cast<FT_Fixed>(font.outlineWidth) * 32, FT_STROKER_LINECAP_ROUND,
                           FT_STROKER_LINEJOIN_ROUND, 0);
    }
    ~Rasterizer() {
        // The stroker goes first, since it uses the library's memory.
        FT_Stroker_Done(stroker_);
        FT_Done_FreeType(library_);  // and its face
    }
    Rasterizer(const Rasterizer&) = delete;
    Rasterizer& operator=(const Rasterizer&) = delete;

    // Each of the two loads the glyph afresh: rendering the fill turns the shape in the slot into
    // a bitmap, which can't be stroked.
    LooseCharacter character(uint32_t codePoint) { return {fill(codePoint), outline(codePoint)}; }

private:
    bool load(uint32_t codePoint) {
        const FT_UInt index = isOpen_ ? FT_Get_Char_Index(face_, codePoint) : 0;
        // Index 0 means that the face lacks the character, or that it isn't open. It fails here,
        // so the font's own sign for missing characters isn't drawn.
        if (index == 0 || FT_Load_Glyph(face_, index, FT_LOAD_DEFAULT)) return false;
        // A damaged file can describe a shape whose picture would take gigabytes.
        const FT_Glyph_Metrics& size = face_->glyph->metrics;
        // Metrics are in 64ths of a pixel.
        return std::max(size.width, size.height) / 64 < static_cast<FT_Pos>(VEGlyphAtlas::largestSide);
    }

    std::optional<LooseGlyph> fill(uint32_t codePoint) {
        if (!load(codePoint) || FT_Render_Glyph(face_->glyph, FT_RENDER_MODE_NORMAL)) return std::nullopt;
        const FT_GlyphSlot slot = face_->glyph;
        // The advance is in 64ths too: 640 gives 10 pixels, and 10.4 with the letter spacing.
        return copyOf(slot->bitmap, slot->bitmap_left, slot->bitmap_top,
                      static_cast<float>(slot->advance.x) / 64 * letterSpacing);
    }

    std::optional<LooseGlyph> outline(uint32_t codePoint) {
        // Frees the glyph on every way out. Stroking and rendering put a new glyph in place of the
        // old and destroy that one, so there is just one to free.
        struct Shape {
            ~Shape() { FT_Done_Glyph(glyph); }
            FT_Glyph glyph = nullptr;
        } shape;
        if (!stroker_ || !load(codePoint) || FT_Get_Glyph(face_->glyph, &shape.glyph) ||
            FT_Glyph_Stroke(&shape.glyph, stroker_, true) ||
            FT_Glyph_To_Bitmap(&shape.glyph, FT_RENDER_MODE_NORMAL, nullptr, true))
            return std::nullopt;
        // The cast holds only because the conversion to a bitmap has succeeded.
        const auto picture = reinterpret_cast<FT_BitmapGlyph>(shape.glyph);
        return copyOf(picture->bitmap, picture->left, picture->top, 0);
    }

    FT_Library library_ = nullptr;
    FT_Face face_ = nullptr;
    FT_Stroker stroker_ = nullptr;
    bool isOpen_ = false;
};

VEFont* VEFont::createFont(BaseString* name, bool isResource, uint32_t pixelSize, uint32_t outlineWidth) {
    if (!name) {
        logError("Cannot create a font with a file name");
        return nullptr;
    }
    auto* cache = sharedInstance<FontCache>();
    // All that changes the pictures is in the key, so each size and outline width of a file has a
    // font, and an atlas, of its own.
    BaseString* key = formatted("%s_%S;%d;%d", isResource ? "res" : "abs", name, pixelSize, outlineWidth);
    if (VEFont* known = cache->objectForKey(key)) return known;

    BaseString* path = isResource ? StoragePaths::filePathFromResources(name) : name;
    BaseBuffer* bytes = path ? CachedFileBinaryData::getFileBinaryData(path) : nullptr;
    if (!bytes) {
        logError("Cannot load font from file name '%s'", name->utf8());
        return nullptr;
    }
    // Two threads that both found nothing may each get here and build a font.
    auto* font = new (AUTORELEASE) VEFont(bytes, name->immutableCopy(), isResource, pixelSize, outlineWidth);
    return static_cast<VEFont*>(cache->objectForKeyCreating(key, [=] { return font; }));  // or a faster thread's
}

// Makes no glyph yet. Code point 0 is known from the start, as the solid square.
VEFont::VEFont(BaseBuffer* bytes, BaseString* name, bool isResource, uint32_t size, uint32_t outline)
    : pixelSize(size),
      outlineWidth(outline),
      bytes_(bytes),
      name_(name),
      isResource_(isResource),
      characters_{{0, {solidSquare, solidSquare}}},
      stock_(std::make_unique<Stock>()) {}

// Stands here because `Stock` is complete only in this file.
VEFont::~VEFont() = default;

// A miss may open FreeType for a single character, so longer texts go through `prepareGlyphs`
// first, which opens it once at most.
const VEFont::Character& VEFont::character(uint32_t codePoint) {
    const auto known = characters_.find(codePoint);
    if (known != characters_.end()) return known->second;
    std::optional<Rasterizer> rasterizer;
    return addCharacter(codePoint, rasterizer);
}

/// Opens the rasterizer if no worker has made the character.
const VEFont::Character& VEFont::addCharacter(uint32_t codePoint, std::optional<Rasterizer>& rasterizer) {
    if (unicode::isInvisible(codePoint)) return characters_[codePoint] = {};
    std::optional<LooseCharacter> loose = stock_->take(codePoint);
    if (!loose && !rasterizer) rasterizer.emplace(*this);
    if (!loose) loose = rasterizer->character(codePoint);
    // A missing fill becomes the square, and a missing outline becomes the fill. The result is
    // stored either way, so a character that the font lacks is tried only once.
    const VEGlyph fill = packInto(atlas_, loose->fill).value_or(solidSquare);
    const VEGlyph outline = outlineWidth > 0 ? packInto(atlas_, loose->outline).value_or(fill) : solidSquare;
    return characters_[codePoint] = {fill, outline};
}

void VEFont::prepareGlyphs(std::string_view text) {
    std::optional<Rasterizer> rasterizer;
    for (std::size_t position = 0; position < text.size();) {
        // `decode` moves `position` on to the next character.
        const uint32_t codePoint = utf8::decode(text, position).codePoint;
        if (!characters_.contains(codePoint)) addCharacter(codePoint, rasterizer);
    }
}

// Touches only the stock and what is fixed since the constructor, not the atlas. It opens a
// FreeType library of its own, since threads can't share one without a lock.
void VEFont::rasteriseAhead(std::string_view text) {
    std::optional<Rasterizer> rasterizer;
    for (std::size_t position = 0; position < text.size();) {
        const uint32_t codePoint = utf8::decode(text, position).codePoint;
        if (!stock_->claim(codePoint)) continue;
        if (!rasterizer) rasterizer.emplace(*this);
        // The character is made outside the stock's lock, so others don't wait for it.
        stock_->put(codePoint, rasterizer->character(codePoint));
    }
}

// Measures the text as one line; the height is that of the font, whatever the characters. Advances
// of 10.4 and 5.2 at scale 2 give a width of 31.2.
VEFont::Size VEFont::textSize(std::string_view text, float scale) {
    prepareGlyphs(text);
    float width = 0;
    for (std::size_t position = 0; position < text.size();)
        width += glyph(utf8::decode(text, position).codePoint).advance;
    return {width * scale, static_cast<float>(pixelSize) * scale};
}

// Centres the text and returns where its baseline starts. In a rect at y = 0 of height 60, a text
// of height 40 gets 10 + 0.15 * 40 = 16.
VEVector2 VEFont::textOriginInRect(std::string_view text, const VERect& rect, float scale) {
    constexpr float shareBelowBaseline = 0.15f;
    const Size size = textSize(text, scale);
    return {rect.x + (rect.width - size.width) / 2,
            rect.y + (rect.height - size.height) / 2 + shareBelowBaseline * size.height};
}

// Writes the byte offsets at which new lines start and returns their count. It stops when `breaks`
// is full and leaves the rest of the text unread.
std::size_t VEFont::lineBreaks(std::string_view text, Wrapping wrapping, std::span<uint32_t> breaks, float maxWidth,
                               float scale) {
    if (wrapping == NoBreaks) return 0;
    prepareGlyphs(text);
    std::size_t count = 0, lineStart = 0, wordStart = 0;
    float width = 0;
    for (std::size_t position = 0; position < text.size() && count < breaks.size();) {
        const std::size_t characterStart = position;
        const uint32_t codePoint = utf8::decode(text, position).codePoint;
        const bool isLineFeed = codePoint == '\n';
        if (!isLineFeed) {
            // The offset after the space, so the space stays at the end of its line.
            if (wrapping == WordWrap && codePoint == ' ') wordStart = position;
            width += scale * glyph(codePoint).advance;
            // A line keeps at least one character, however narrow `maxWidth` is; else the loop
            // would return to the same place for ever. `FirstBreakOnly` may break at once, as it
            // leaves the loop below.
            const bool mayBreak = characterStart > lineStart || wrapping == FirstBreakOnly;
            if (!(width > maxWidth && mayBreak)) continue;
            // Goes back to the word's start, and its characters are measured again on the next
            // line. With advances of 10 and a limit of 50, "ab cde" exceeds it at "e" and breaks
            // at 3. A word that fills the line alone is cut: "abcdef" breaks at 5.
            position = wordStart > lineStart ? wordStart : characterStart;
        }
        breaks[count++] = static_cast<uint32_t>(position);
        // Line feeds before the first break by width are still recorded.
        if (!isLineFeed && wrapping == FirstBreakOnly) break;
        lineStart = position;
        width = 0;
    }
    return count;
}
