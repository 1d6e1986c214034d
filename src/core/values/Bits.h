#pragma once

#include <bit>
#include <cstdint>
#include <utility>

constexpr bool isPowerOfTwo(uint32_t x) { return std::has_single_bit(x); }

/// The smallest power of two that is not below x; 0 for 0 and for values above 2^31.
constexpr uint32_t nextPowerOfTwo(uint32_t x) { return x == 0 || x > 0x80000000u ? 0 : std::bit_ceil(x); }

/// Spreads the bits of x over the even bits of the result.
constexpr uint64_t spreadBits(uint32_t x) {
    uint64_t bits = x;
    bits = (bits | bits << 16) & 0x0000FFFF0000FFFF;
    bits = (bits | bits << 8) & 0x00FF00FF00FF00FF;
    bits = (bits | bits << 4) & 0x0F0F0F0F0F0F0F0F;
    bits = (bits | bits << 2) & 0x3333333333333333;
    return (bits | bits << 1) & 0x5555555555555555;
}

/// Gathers the even bits of x: the inverse of spreadBits.
constexpr uint32_t gatherBits(uint64_t x) {
    x &= 0x5555555555555555;
    x = (x | x >> 1) & 0x3333333333333333;
    x = (x | x >> 2) & 0x0F0F0F0F0F0F0F0F;
    x = (x | x >> 4) & 0x00FF00FF00FF00FF;
    x = (x | x >> 8) & 0x0000FFFF0000FFFF;
    return static_cast<uint32_t>(x | x >> 16);
}

/// Interleaves two numbers: bit i of the first goes to bit 2i + 1, bit i of the second to bit 2i.
constexpr uint64_t mortonEncode(uint32_t first, uint32_t second) { return spreadBits(first) << 1 | spreadBits(second); }

/// The two numbers that mortonEncode was given.
constexpr std::pair<uint32_t, uint32_t> mortonDecode(uint64_t code) {
    return {gatherBits(code >> 1), gatherBits(code)};
}
