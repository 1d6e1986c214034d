#pragma once

#include <array>
#include <cstdint>

/// Red, green and blue from 0 to 255 of 4 x 4 pixels, row after row.
using PixelBlock = std::array<std::array<float, 3>, 16>;

/// The block in the texture format ETC2 without alpha, to be stored with its highest byte first. Made for photographs:
/// it chooses between a colour gradient and two halves with steps of brightness, and leaves out the modes for edges
/// between colours.
uint64_t encodeETC2(const PixelBlock& pixels);
