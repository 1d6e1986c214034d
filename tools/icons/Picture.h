#pragma once

#include <cstdint>

#include "Shape.h"

/// Each part from 0 to 1.
struct Colour {
    double red = 0, green = 0, blue = 0, alpha = 0;
};

/// An opaque colour from 0xRRGGBB.
constexpr Colour rgb(uint32_t value) {
    return {(value >> 16) / 255.0, (value >> 8 & 255) / 255.0, (value & 255) / 255.0, 1};
}

/// Pixels to paint on, transparent at first. Shapes are given in logical pixels, with the origin in the middle.
class Picture {
public:
    /// The size is in logical pixels; `scale` real ones make one of them.
    Picture(int width, int height, int scale = 2);

    /// Lays a colour over what is there; edges are smooth over one pixel.
    Picture& fill(const Shape& shape, const Colour& colour);
    /// The same with a colour that changes from the picture's top to its bottom.
    Picture& fill(const Shape& shape, const Colour& top, const Colour& bottom);
    /// As PNG.
    bool write(const char* path) const;

private:
    int columns_, rows_, scale_;
    std::vector<Colour> pixels_;
};

/// Templates, whose names end in "@D2x" before the extension, are grey pictures that the engine paints: where they are
/// white they take a style's colour, where they are grey its outline colour, and where they are black nothing shows.
namespace shade {
constexpr Colour ink = rgb(0xFFFFFF), halo = rgb(0x808080), clear = rgb(0x000000);
constexpr Colour veil = rgb(0x161616);  ///< a halo that lets the ground shine through
}  // namespace shade

/// A square template with a halo around the ink, which sets it off from any ground. The `paper` is filled with the
/// halo's colour as well. Best seen at the very size that it is drawn for.
Picture symbol(int size, const Shape& ink, const Shape& paper = {}, const Colour& halo = shade::halo);
