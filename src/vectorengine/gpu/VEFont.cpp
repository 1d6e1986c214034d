#include "vectorengine/gpu/VEFont.h"

#include <ft2build.h>
#include FT_FREETYPE_H
#include FT_STROKER_H

#include "core/containers/BaseDictionary.h"
#include "core/io/CachedFileBinaryData.h"
#include "core/io/StoragePaths.h"
#include "core/logging/log.h"
#include "core/objects/SharedInstanceHolder.h"
#include "core/text/Utf8.h"
#include "core/values/BaseBuffer.h"

namespace {

constexpr float letterSpacing = 1.04f;
constexpr VEGlyph solidSquare{0, 0, VEGlyphAtlas::solidSquareSide, VEGlyphAtlas::solidSquareSide, 0, 0, 16.64f};

class FontCache final : public BaseTypedDictionary<VEFont, BaseString> {};

}  // namespace

/// FreeType with the font's face, open for as long as glyphs are made.
class VEFont::Rasterizer {
public:
    explicit Rasterizer(VEFont& font) : font_(font) {
        isOpen_ = font.pixelSize <= VEGlyphAtlas::largestSide && font.outlineWidth <= VEGlyphAtlas::largestSide &&
                  !FT_Init_FreeType(&library_) &&
                  !FT_New_Memory_Face(library_, font.bytes_->bytes(), static_cast<FT_Long>(font.bytes_->length()), 0,
                                      &face_) &&
                  !FT_Set_Pixel_Sizes(face_, 0, font.pixelSize);
        if (isOpen_ && font.outlineWidth > 0 && !FT_Stroker_New(library_, &stroker_))
            FT_Stroker_Set(stroker_, static_cast<FT_Fixed>(font.outlineWidth) * 32, FT_STROKER_LINECAP_ROUND,
                           FT_STROKER_LINEJOIN_ROUND, 0);
    }
    ~Rasterizer() {
        FT_Stroker_Done(stroker_);
        FT_Done_FreeType(library_);  // and its face
    }
    Rasterizer(const Rasterizer&) = delete;
    Rasterizer& operator=(const Rasterizer&) = delete;

    Character character(uint32_t codePoint) {
        const VEGlyph filled = fill(codePoint).value_or(solidSquare);
        return {filled, font_.outlineWidth > 0 ? outline(codePoint).value_or(filled) : solidSquare};
    }

private:
    bool load(uint32_t codePoint) {
        const FT_UInt index = isOpen_ ? FT_Get_Char_Index(face_, codePoint) : 0;
        if (index == 0 || FT_Load_Glyph(face_, index, FT_LOAD_DEFAULT)) return false;
        // A damaged file can describe a shape whose picture would take gigabytes.
        const FT_Glyph_Metrics& size = face_->glyph->metrics;
        return std::max(size.width, size.height) / 64 < static_cast<FT_Pos>(VEGlyphAtlas::largestSide);
    }

    std::optional<VEGlyph> fill(uint32_t codePoint) {
        if (!load(codePoint) || FT_Render_Glyph(face_->glyph, FT_RENDER_MODE_NORMAL)) return std::nullopt;
        const FT_GlyphSlot slot = face_->glyph;
        return placed(slot->bitmap, slot->bitmap_left, slot->bitmap_top,
                      static_cast<float>(slot->advance.x) / 64 * letterSpacing);
    }

    std::optional<VEGlyph> outline(uint32_t codePoint) {
        FT_Glyph shape = nullptr;
        if (!stroker_ || !load(codePoint) || FT_Get_Glyph(face_->glyph, &shape)) return std::nullopt;
        std::optional<VEGlyph> result;
        if (!FT_Glyph_Stroke(&shape, stroker_, true) &&
            !FT_Glyph_To_Bitmap(&shape, FT_RENDER_MODE_NORMAL, nullptr, true)) {
            const auto picture = reinterpret_cast<FT_BitmapGlyph>(shape);
            result = placed(picture->bitmap, picture->left, picture->top, 0);
        }
        FT_Done_Glyph(shape);
        return result;
    }

    std::optional<VEGlyph> placed(const FT_Bitmap& bitmap, int32_t left, int32_t top, float advance) {
        if (bitmap.rows > 0 && (bitmap.pixel_mode != FT_PIXEL_MODE_GRAY || bitmap.pitch < 0)) return std::nullopt;
        const auto place = font_.atlas_.add({bitmap.buffer, bitmap.width, bitmap.rows, bitmap.pitch});
        if (!place) return std::nullopt;
        return VEGlyph{place->x, place->y, bitmap.width, bitmap.rows, left, top - static_cast<int32_t>(bitmap.rows),
                       advance};
    }

    VEFont& font_;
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
    BaseString* key = formatted("%s_%S;%d;%d", isResource ? "res" : "abs", name, pixelSize, outlineWidth);
    if (VEFont* known = cache->objectForKey(key)) return known;

    BaseString* path = isResource ? StoragePaths::filePathFromResources(name) : name;
    BaseBuffer* bytes = path ? CachedFileBinaryData::getFileBinaryData(path) : nullptr;
    if (!bytes) {
        logError("Cannot load font from file name '%s'", name->utf8());
        return nullptr;
    }
    auto* font = new (AUTORELEASE) VEFont(bytes, name->immutableCopy(), isResource, pixelSize, outlineWidth);
    cache->setObjectForKey(font, key);
    return font;
}

VEFont::VEFont(BaseBuffer* bytes, BaseString* name, bool isResource, uint32_t size, uint32_t outline)
    : pixelSize(size),
      outlineWidth(outline),
      bytes_(bytes),
      name_(name),
      isResource_(isResource),
      characters_{{0, {solidSquare, solidSquare}}, {'\n', {}}} {}

VEFont::~VEFont() = default;

const VEFont::Character& VEFont::character(uint32_t codePoint) {
    const auto known = characters_.find(codePoint);
    if (known != characters_.end()) return known->second;
    return characters_[codePoint] = Rasterizer(*this).character(codePoint);
}

void VEFont::prepareGlyphs(std::string_view text) {
    std::optional<Rasterizer> rasterizer;
    for (std::size_t position = 0; position < text.size();) {
        const uint32_t codePoint = utf8::decode(text, position).codePoint;
        if (characters_.contains(codePoint)) continue;
        if (!rasterizer) rasterizer.emplace(*this);
        characters_[codePoint] = rasterizer->character(codePoint);
    }
}

VEFont::Size VEFont::textSize(std::string_view text, float scale) {
    prepareGlyphs(text);
    float width = 0;
    for (std::size_t position = 0; position < text.size();)
        width += glyph(utf8::decode(text, position).codePoint).advance;
    return {width * scale, static_cast<float>(pixelSize) * scale};
}

VEVector2 VEFont::textOriginInRect(std::string_view text, const VERect& rect, float scale) {
    constexpr float shareBelowBaseline = 0.15f;
    const Size size = textSize(text, scale);
    return {rect.x + (rect.width - size.width) / 2,
            rect.y + (rect.height - size.height) / 2 + shareBelowBaseline * size.height};
}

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
            if (wrapping == WordWrap && codePoint == ' ') wordStart = position;
            width += scale * glyph(codePoint).advance;
            const bool mayBreak = characterStart > lineStart || wrapping == FirstBreakOnly;
            if (!(width > maxWidth && mayBreak)) continue;
            position = wordStart > lineStart ? wordStart : characterStart;
        }
        breaks[count++] = static_cast<uint32_t>(position);
        if (!isLineFeed && wrapping == FirstBreakOnly) break;
        lineStart = position;
        width = 0;
    }
    return count;
}
