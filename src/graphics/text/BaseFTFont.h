#pragma once

#include <mutex>
#include <optional>
#include <unordered_map>

#include "core/text/BaseString.h"

struct FT_FaceRec_;
struct FT_GlyphRec_;

/// Held for all that touches a face, so that fonts can be shared between threads.
std::recursive_mutex& freeTypeLock();

/// A face of FreeType at one size, with the outlines of its glyphs. Equal fonts are one object while anybody holds it.
class BaseFTFont final : public Object<"BaseFTFont"> {
public:
    /// The size is in pixels. A last component that is a number above 0 names a face of the file before it. Null where
    /// FreeType can't open it.
    static BaseFTFont* fontWithPath(BaseString* path, double size);
    static BaseFTFont* fontWithResourceName(BaseString* name, double size);
    ~BaseFTFont() override;

    /// Lives as long as the font; null where it can't be loaded.
    FT_GlyphRec_* outlineGlyph(uint32_t code);

    /// From the baseline, in 64ths of a pixel, over the characters up to U+00FF.
    struct VerticalExtents {
        int32_t ascent, descent;
    };
    VerticalExtents verticalExtents();

    FT_FaceRec_* face() const { return face_; }  ///< for use under `freeTypeLock`

private:
    class Library;

    BaseFTFont(FT_FaceRec_* face, BaseString* key) : face_(face), key_(key) {}

    FT_FaceRec_* const face_;
    const Retained<BaseString> key_;
    std::optional<VerticalExtents> extents_;
    std::unordered_map<uint32_t, FT_GlyphRec_*> outlines_;  ///< owned
};
