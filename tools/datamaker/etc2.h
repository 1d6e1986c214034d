#pragma once

#include <array>
#include <cstdint>

/// Red, green and blue from 0 to 255 of 4 x 4 pixels, row after row.
using PixelBlock = std::array<std::array<float, 3>, 16>;

/// The block in the texture format ETC2 without alpha, to be stored with its highest byte first. Made for photographs
/// with shores: it chooses between a colour gradient, two halves with steps of brightness, and any mixture of two
/// colours. The mode that gives both of these steps is left out.
uint64_t encodeETC2(const PixelBlock& pixels);
