#pragma once

#include <cstdint>

/// Red, green, blue and how opaque the colour is, each from 0 to 1.
struct ColorRGBA {
    float r = 0, g = 0, b = 0, a = 0;

    friend bool operator==(const ColorRGBA&, const ColorRGBA&) = default;
};

/// The colour 0xTTRRGGBB, whose top byte tells how transparent it is: 00 is opaque, FF can't be seen.
constexpr ColorRGBA colorFromTransparencyARGB(uint32_t value) {
    const auto part = [](uint32_t byte) { return static_cast<float>(byte & 0xFF) * (1.0f / 255); };
    return {part(value >> 16), part(value >> 8), part(value), part(~value >> 24)};
}

/// A horizontal and a vertical value.
template <class T>
struct BaseVectorT {
    T x{}, y{};

    friend bool operator==(const BaseVectorT&, const BaseVectorT&) = default;
};

/// The values from `from` up to, but without, `to`.
template <class T>
struct BaseRangeT {
    T from{}, to{};
};

/// Which side of a text lies at its anchor: -1 is left or bottom, 0 the middle, 1 right or top.
using VETextAlignment = int8_t;
