#pragma once

#include <cstddef>
#include <cstdint>

/// The hash of value objects: of long content it samples about 32 bytes. Stored nowhere, but tables are walked in an
/// order that follows from it.
constexpr uint32_t hashBytes(const char* bytes, std::size_t length) {
    uint32_t hash = static_cast<uint32_t>(length);
    const std::size_t step = length / 32 + 1;
    for (std::size_t i = 0; i < length; i += step)
        hash ^= (hash << 5) + (hash >> 2) + static_cast<unsigned char>(bytes[i]);
    return hash;
}
