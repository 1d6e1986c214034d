#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "core/objects/Retained.h"

class VETexture;

/// The pictures of a font's glyphs, packed in columns into one grey image that only ever grows: a place in it, in
/// texels, stays valid. Its first corner holds a solid square.
///
/// Belongs to its font. Packing needs no OpenGL: the texture catches up when it is asked for.
class VEGlyphAtlas {
public:
    static constexpr uint32_t solidSquareSide = 15;
    static constexpr uint32_t largestSide = 2048;

    /// Rows of coverage values, from the top.
    struct Bitmap {
        const uint8_t* pixels = nullptr;
        uint32_t width = 0, height = 0;
        int32_t pitch = 0;  ///< bytes from one row to the next
    };
    struct Place {
        uint32_t x = 0, y = 0;
    };

    VEGlyphAtlas();
    ~VEGlyphAtlas();

    /// Nothing when there is no room left.
    std::optional<Place> add(const Bitmap& bitmap);

    uint32_t width() const { return width_; }
    uint32_t height() const { return height_; }
    /// With all that was added so far; every channel reads the coverage. Null without a context.
    VETexture* texture();

private:
    static constexpr uint32_t firstSide = 16;
    /// Empty texels between pictures: one for the filter, one for the pixels that a quad's edge covers in part.
    static constexpr uint32_t gap = 2;

    void growTo(uint32_t width, uint32_t height);

    uint32_t width_ = firstSide, height_ = firstSide;
    std::vector<uint8_t> texels_;
    Place pen_{0, solidSquareSide + gap};
    uint32_t columnWidth_ = solidSquareSide + gap;

    Retained<VETexture> texture_;
    uint32_t firstNewRow_ = largestSide, endOfNewRows_ = 0;  ///< what the texture lacks
};
