/*
 * Renders a FreeType glyph into luminance and alpha texels, and later moves them into textures.
 * The fill copies the bitmap's coverage; the outline is computed from the same bitmap, with a
 * margin of one pixel. Rasterizing needs no GL context, whereas creating the textures does. The
 * texels are dropped once they are uploaded.
 */
#include "canvas/text/CKVGlyph.h"

#include <GL/glew.h>
#include <ft2build.h>
#include FT_FREETYPE_H

#include <algorithm>
#include <bit>

namespace {

/// 0 outside of the bitmap.
int32_t greyAt(const FT_Bitmap& bitmap, int32_t x, int32_t y) {
    // As unsigned numbers, negative coordinates become huge, so one comparison checks both
    // borders.
    const bool isInside = static_cast<uint32_t>(x) < bitmap.width && static_cast<uint32_t>(y) < bitmap.rows;
    return isInside ? bitmap.buffer[y * bitmap.pitch + x] : 0;
}

/// The bitmap smeared by a pixel, less the bitmap itself.
int32_t ringAt(const FT_Bitmap& bitmap, int32_t x, int32_t y) {
    // The pixel and its straight neighbours weigh 2/4, the diagonal ones 1.5/4. A lone pixel of
    // 200 gives 100 beside it, 75 at its corners and 0 on itself, where 100 - 200 is raised to 0.
    int32_t sum = 0;
    for (int32_t dy = -1; dy <= 1; ++dy)
        for (int32_t dx = -1; dx <= 1; ++dx) {
            const int32_t grey = greyAt(bitmap, x + dx, y + dy);
            sum += dx != 0 && dy != 0 ? grey + grey / 2 : 2 * grey;
        }
    return std::max(0, std::min(sum / 4, 255) - greyAt(bitmap, x, y));
}

/// A picture that reaches `margin` beyond the glyph's bitmap, in a texture with at least `spare` more rows and columns.
template <class Coverage>
CKVGlyph::Picture pictureOf(const FT_GlyphSlotRec& slot, int32_t margin, int32_t spare, Coverage coverageAt) {
    const auto sideFor = [&](int32_t size) {
        // A width of 16 with one spare column becomes 32; without a spare it stays 16.
        return static_cast<int32_t>(std::bit_ceil(static_cast<uint32_t>(size + spare)));
    };
    const auto rows = static_cast<int32_t>(slot.bitmap.rows);
    CKVGlyph::Picture picture;
    picture.width = static_cast<int32_t>(slot.bitmap.width) + 2 * margin;
    picture.height = rows + 2 * margin;
    picture.textureWidth = sideFor(picture.width);
    picture.textureHeight = sideFor(picture.height);
    picture.left = static_cast<float>(slot.bitmap_left - margin);
    picture.bottom = static_cast<float>(slot.bitmap_top - rows - margin);
    // All bytes start at 255, which leaves the luminance white; the loop then overwrites every
    // second byte with the coverage.
    picture.texels.assign(static_cast<std::size_t>(2 * picture.textureWidth * picture.textureHeight), 255);
    uint8_t* alpha = picture.texels.data() + 1;
    for (int32_t y = 0; y < picture.textureHeight; ++y)
        for (int32_t x = 0; x < picture.textureWidth; ++x)
            alpha[2 * (y * picture.textureWidth + x)] =
                static_cast<uint8_t>(coverageAt(slot.bitmap, x - margin, y - margin));
    return picture;
}

void upload(CKVGlyph::Picture& picture, GLint wrap) {
    // No texels means that they were uploaded before, or that there is no such picture.
    if (picture.texels.empty()) return;
    glGenTextures(1, &picture.texture);
    glBindTexture(GL_TEXTURE_2D, picture.texture);
    for (const GLenum filter : {GL_TEXTURE_MAG_FILTER, GL_TEXTURE_MIN_FILTER})
        glTexParameteri(GL_TEXTURE_2D, filter, GL_LINEAR);
    for (const GLenum axis : {GL_TEXTURE_WRAP_S, GL_TEXTURE_WRAP_T}) glTexParameteri(GL_TEXTURE_2D, axis, wrap);
    // A row has two bytes per texel, so a texture one texel wide would break the default alignment
    // of 4.
    glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
    glTexImage2D(GL_TEXTURE_2D, 0, GL_LUMINANCE_ALPHA, picture.textureWidth, picture.textureHeight, 0,
                 GL_LUMINANCE_ALPHA, GL_UNSIGNED_BYTE, picture.texels.data());
    // Assigning a new vector frees the memory, which `clear` would keep.
    picture.texels = std::vector<uint8_t>();
}

}  // namespace

bool CKVGlyph::rasterize(FT_GlyphSlot slot, bool withOutline) {
    if (FT_Render_Glyph(slot, FT_RENDER_MODE_NORMAL) != 0) return false;
    // An empty bitmap is accepted in any mode, so the blank keeps its advance. Others need one
    // byte per pixel, as `greyAt` reads them.
    if (slot->bitmap.rows > 0 && slot->bitmap.pixel_mode != FT_PIXEL_MODE_GRAY) return false;
    // FreeType counts in 64ths of a pixel: 640 is an advance of 10.
    advance = static_cast<float>(slot->metrics.horiAdvance) / 64;
    fill = pictureOf(*slot, 0, 1, greyAt);
    if (withOutline) outline = pictureOf(*slot, 1, 0, ringAt);
    return true;
}

void CKVGlyph::createTextures() {
    upload(fill, GL_REPEAT);  // so that its spare row and column also lie above it and to its left
    upload(outline, GL_CLAMP_TO_EDGE);
}
