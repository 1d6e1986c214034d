#pragma once

#include <array>
#include <bit>
#include <cmath>
#include <cstdint>
#include <limits>

/// Turns 32-bit floats into the 16-bit ones that graphics cards read: one look-up and one shift.
class HalfHelper {
public:
    /// Cuts the mantissa off; too large values become infinite, too small ones 0.
    static constexpr uint16_t floatToHalf(float value) {
        const auto bits = std::bit_cast<uint32_t>(value);
        const Entry& entry = entries[bits >> 23];
        return static_cast<uint16_t>(entry.base + ((bits & 0x7FFFFF) >> entry.shift));
    }

private:
    /// What the sign and exponent of a float come to, and by how much its mantissa moves.
    struct Entry {
        uint16_t base;
        uint8_t shift;
    };

    static constexpr Entry entryFor(unsigned exponent) {
        if (exponent < 103) return {0, 24};
        if (exponent < 113)
            return {static_cast<uint16_t>(0x400 >> (113 - exponent)), static_cast<uint8_t>(126 - exponent)};
        if (exponent < 143) return {static_cast<uint16_t>((exponent - 112) << 10), 13};
        return {0x7C00, static_cast<uint8_t>(exponent < 255 ? 24 : 13)};
    }

    static constexpr std::array<Entry, 512> makeEntries() {
        std::array<Entry, 512> result{};
        for (unsigned exponent = 0; exponent < 256; ++exponent) {
            result[exponent] = result[exponent + 256] = entryFor(exponent);
            result[exponent + 256].base |= 0x8000;
        }
        return result;
    }
    static const std::array<Entry, 512> entries;
};

inline constexpr std::array<HalfHelper::Entry, 512> HalfHelper::entries = HalfHelper::makeEntries();

/// A 16-bit floating number: 11 significant bits, up to 65504.
struct HalfFloat {
    HalfFloat() = default;
    constexpr explicit HalfFloat(float value) : bits(HalfHelper::floatToHalf(value)) {}

    explicit operator double() const {
        const int exponent = bits >> 10 & 31, mantissa = bits & 0x3FF;
        const double magnitude = exponent == 0   ? std::ldexp(mantissa, -24)
                                 : exponent < 31 ? std::ldexp(mantissa + 1024, exponent - 25)
                                 : mantissa == 0 ? std::numeric_limits<double>::infinity()
                                                 : std::numeric_limits<double>::quiet_NaN();
        return bits & 0x8000 ? -magnitude : magnitude;
    }

    uint16_t bits;
};
