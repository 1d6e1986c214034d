#pragma once

#include <cstddef>
#include <cstdint>

/// Unsigned numbers in bytes, in the order that a format asks for. Compilers turn these into single moves.
namespace byteOrder {

template <class T>
constexpr T littleEndian(const uint8_t* bytes) {
    T value = 0;
    for (std::size_t i = 0; i < sizeof(T); ++i) value |= static_cast<T>(static_cast<T>(bytes[i]) << 8 * i);
    return value;
}

template <class T>
constexpr T bigEndian(const uint8_t* bytes) {
    T value = 0;
    for (std::size_t i = 0; i < sizeof(T); ++i) value = static_cast<T>(value << 8 | bytes[i]);
    return value;
}

template <class T>
constexpr void writeLittleEndian(T value, uint8_t* bytes) {
    for (std::size_t i = 0; i < sizeof(T); ++i) bytes[i] = static_cast<uint8_t>(value >> 8 * i);
}

}  // namespace byteOrder
