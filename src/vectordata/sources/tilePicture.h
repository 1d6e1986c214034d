#pragma once

#include <cstdint>

class BaseBuffer;
class BaseImage;

/// The most pixels along a side of a tile's picture. The limit protects memory: a small file can claim any size, and a
/// view has many tiles.
constexpr uint32_t longestTileSide = 2048;

/// From a PNG or a JPEG file; `flip` puts the last row first. Null for what is no picture, or has a longer side.
BaseImage* decodeTilePicture(BaseBuffer* data, bool flip = false);
