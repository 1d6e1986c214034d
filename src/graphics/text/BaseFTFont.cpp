/*
 * Opens font files through FreeType at a size in pixels and hands out glyph outlines and vertical
 * extents, each computed at the first request and then kept. Requests for the same path and size
 * meet in a table of weak references, so the table keeps no font alive and a dying font clears its
 * own entry. One lock guards the table, the faces and their glyphs. It is recursive because a
 * caller may hold it for a whole layout while the methods here take it again.
 */
#include "graphics/text/BaseFTFont.h"

#include <ft2build.h>
#include FT_FREETYPE_H
#include FT_GLYPH_H

#include <algorithm>
#include <filesystem>

#include "core/containers/BaseDictionary.h"
#include "core/io/CachedFileBinaryData.h"
#include "core/io/StoragePaths.h"
#include "core/objects/SharedInstanceHolder.h"
#include "core/objects/WeakRefObject.h"
#include "core/text/Format.h"
#include "core/text/characters.h"
#include "core/values/BaseBuffer.h"
#include "platform/files.h"

class BaseFTFont::Library final : public Object<"BaseFTFont::Library"> {
public:
    Library() {
        // With a null handle FreeType refuses to open any face, so a failed start shows up as null
        // from fontWithPath.
        if (FT_Init_FreeType(&handle) != 0) handle = nullptr;
    }
    ~Library() override { FT_Done_FreeType(handle); }

    FT_Library handle = nullptr;
};

namespace {

BaseTypedDictionary<WeakRefObject>& ftFontCache() {
    static auto& cache = *new BaseTypedDictionary<WeakRefObject>();
    return cache;
}

BaseFTFont* cachedFont(BaseString* key) {
    WeakRefObject* reference = ftFontCache().objectForKey(key);
    return reference ? static_cast<BaseFTFont*>(reference->getObject()) : nullptr;
}

BaseString* absolutePath(BaseString* path) {
    std::error_code ignored;
    // Different spellings of one path must give one key: "a/../b.ttf" and "b.ttf" share a font.
    return str(
        platform::utf8Path(std::filesystem::absolute(platform::filePath(path->view()), ignored).lexically_normal()));
}

/// The file is read by us: FreeType can't open every path on every system.
FT_Face openFace(FT_Library library, BaseString* path, double size) {
    BaseString* last = path->lastPathComponent();
    // For "x.ttc/2" this is face 2 of "x.ttc"; for "x.ttc/0" it is 0, and the whole path is taken
    // as the file.
    const int32_t index = std::ranges::all_of(last->view(), characters::isDigit) ? BaseString::intValue(last) : 0;
    const BaseBuffer* file =
        CachedFileBinaryData::getFileBinaryData(index ? path->stringByDeletingLastPathComponent() : path);
    FT_Face face = nullptr;
    if (!file || FT_New_Memory_Face(library, file->bytes(), static_cast<FT_Long>(file->length()), index, &face) != 0)
        return nullptr;
    // At 72 dpi a point is a pixel, and FreeType counts in 64ths: 12.5 becomes 800.
    if (FT_Set_Char_Size(face, static_cast<FT_F26Dot6>(size * 64), 0, 72, 72) == 0) return face;
    FT_Done_Face(face);
    return nullptr;
}

}  // namespace

std::recursive_mutex& freeTypeLock() {
    static auto& lock = *new std::recursive_mutex();
    return lock;
}

BaseFTFont* BaseFTFont::fontWithResourceName(BaseString* name, double size) {
    return fontWithPath(StoragePaths::filePathFromResources(name), size);
}

BaseFTFont* BaseFTFont::fontWithPath(BaseString* path, double size) {
    constexpr double largestSize = 0xFFFF;
    // Written so that NaN is refused too.
    if (!path || !(size > 0 && size <= largestSize)) return nullptr;
    BaseString* key = formatted("%S:%.15g", absolutePath(path), size);
    // Held from the lookup to the insertion, or two threads could both open the same font.
    const std::lock_guard lock(freeTypeLock());
    if (BaseFTFont* known = cachedFont(key)) return known;
    FT_Face face = openFace(sharedInstance<Library>()->handle, path, size);
    if (!face) return nullptr;
    auto* font = new (AUTORELEASE) BaseFTFont(face, key);
    ftFontCache().setObjectForKey(weakReference(font), key);
    return font;
}

BaseFTFont::~BaseFTFont() {
    const BaseAutoreleaseInstance pool;
    const std::lock_guard lock(freeTypeLock());
    // Another thread may have opened the font anew meanwhile.
    if (!cachedFont(key_)) ftFontCache().removeObjectForKey(key_);
    for (const auto& [code, glyph] : outlines_) FT_Done_Glyph(glyph);
    FT_Done_Face(face_);
}

FT_Glyph BaseFTFont::outlineGlyph(uint32_t code) {
    const std::lock_guard lock(freeTypeLock());
    // The null goes in first, so a character that fails to load is remembered and not tried again.
    const auto [entry, isNew] = outlines_.try_emplace(code, nullptr);
    FT_Glyph glyph = nullptr;
    if (isNew && FT_Load_Char(face_, code, FT_LOAD_DEFAULT) == 0 && FT_Get_Glyph(face_->glyph, &glyph) == 0)
        entry->second = glyph;
    return entry->second;
}

BaseFTFont::VerticalExtents BaseFTFont::verticalExtents() {
    const std::lock_guard lock(freeTypeLock());
    if (extents_) return *extents_;
    VerticalExtents found = {-10000, 10000};
    for (FT_ULong code = 33; code <= 255; ++code) {
        if (FT_Load_Char(face_, code, FT_LOAD_DEFAULT) != 0) continue;
        const FT_Glyph_Metrics& metrics = face_->glyph->metrics;
        found.ascent = std::max(found.ascent, static_cast<int32_t>(metrics.horiBearingY));
        // A glyph that rises 640 above the baseline and is 832 high reaches down to -192, three
        // pixels below it.
        found.descent = std::min(found.descent, static_cast<int32_t>(metrics.horiBearingY - metrics.height));
    }
    return extents_.emplace(found);
}
