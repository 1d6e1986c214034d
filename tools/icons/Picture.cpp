/*
 * Paints shapes onto a grid of colours and writes the grid as PNG. A fill asks the shape for its
 * distance at pixel centres, turns that into coverage and lays the colour over what earlier fills
 * left, so later calls hide earlier ones. The templates are built in this way from three layers:
 * black ground, halo, ink.
 */
#include "Picture.h"

#include <png.h>

#include <algorithm>
#include <cmath>

namespace {

Colour between(const Colour& a, const Colour& b, double t) {
    return {std::lerp(a.red, b.red, t), std::lerp(a.green, b.green, t), std::lerp(a.blue, b.blue, t),
            std::lerp(a.alpha, b.alpha, t)};
}

// Alpha is not multiplied into the colours, so the share of `over` is covered / alpha: on a
// transparent pixel that is 1, and no black gets into a smooth edge. The early return avoids 0 /
// 0.
Colour laidOver(const Colour& under, const Colour& over, double coverage) {
    const double covered = over.alpha * coverage, alpha = covered + under.alpha * (1 - covered);
    if (alpha <= 0) return under;
    Colour result = between(under, over, covered / alpha);
    result.alpha = alpha;
    return result;
}

}  // namespace

Picture::Picture(int width, int height, int scale)
    : columns_(width * scale),
      rows_(height * scale),
      scale_(scale),
      pixels_(static_cast<std::size_t>(columns_ * rows_)) {}

Picture& Picture::fill(const Shape& shape, const Colour& colour) { return fill(shape, colour, colour); }

Picture& Picture::fill(const Shape& shape, const Colour& top, const Colour& bottom) {
    for (int row = 0; row < rows_; ++row) {
        const Colour colour = between(top, bottom, (row + 0.5) / rows_);
        const double y = (rows_ / 2.0 - row - 0.5) / scale_;
        for (int column = 0; column < columns_;) {
            const double outside = shape.distanceTo({(column + 0.5 - columns_ / 2.0) / scale_, y}) * scale_;
            Colour& pixel = pixels_[static_cast<std::size_t>(row * columns_ + column)];
            pixel = laidOver(pixel, colour, std::clamp(0.5 - outside, 0.0, 1.0));
            // From 10 pixels outside it moves on by 9, to where the coverage is still 0. A shape
            // whose distance is too large would lose pixels here.
            column += static_cast<int>(std::clamp<double>(outside - 0.5, 1, columns_));  // nothing is nearer than that
        }
    }
    return *this;
}

bool Picture::write(const char* path) const {
    std::vector<uint8_t> bytes;
    for (const Colour& pixel : pixels_)
        for (const double part : {pixel.red, pixel.green, pixel.blue, pixel.alpha})
            bytes.push_back(static_cast<uint8_t>(std::lround(part * 255)));
    png_image image{};
    image.version = PNG_IMAGE_VERSION;
    image.width = static_cast<uint32_t>(columns_);
    image.height = static_cast<uint32_t>(rows_);
    image.format = PNG_FORMAT_RGBA;
    return png_image_write_to_file(&image, path, 0, bytes.data(), 0, nullptr);
}

Picture symbol(int size, const Shape& ink, const Shape& paper, const Colour& halo) {
    constexpr double haloWidth = 1.1;
    // Twice the picture's size, so that the ground is opaque black right into the corners.
    return Picture(size, size)
        .fill(box(2 * size, 2 * size), shade::clear)
        .fill(ink.grown(haloWidth) | paper, halo)
        .fill(ink, shade::ink);
}
