#pragma once

#include <cstdint>
#include <vector>

struct FT_GlyphSlotRec_;

/// One character of a canvas font: its advance, its picture, and perhaps a ring of one pixel around that.
struct CKVGlyph {
    /// White with the coverage as alpha, in the upper left corner of a texture whose sides are powers of two.
    struct Picture {
        int32_t width = 0, height = 0;
        int32_t textureWidth = 0, textureHeight = 0;
        float left = 0, bottom = 0;   ///< from the pen on the baseline
        std::vector<uint8_t> texels;  ///< luminance and alpha, top row first; until they are uploaded
        uint32_t texture = 0;
    };

    /// From the glyph that was loaded into the slot; false where it can't be rendered.
    bool rasterize(FT_GlyphSlotRec_* slot, bool withOutline);
    /// Uploads what is not uploaded yet.
    void createTextures();

    char16_t code = 0;
    float advance = 0;  ///< pixels
    Picture fill, outline;
};
