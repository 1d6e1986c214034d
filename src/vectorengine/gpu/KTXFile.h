#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

/// The levels of a KTX 1.1 file that holds one flat ETC2 image. They point into the file's bytes.
struct KTXFile {
    struct Level {
        uint32_t width, height;
        std::span<const uint8_t> blocks;
    };

    bool hasAlpha = false;
    std::vector<Level> levels;  ///< at least one, the largest first

    /// Nothing for any other kind of file, and for one that is damaged.
    static std::optional<KTXFile> read(std::span<const uint8_t> bytes);

    /// The bytes of an ETC2 image: blocks of 4 x 4 texels.
    static uint64_t etc2Size(uint32_t width, uint32_t height, bool hasAlpha) {
        return ((uint64_t{width} + 3) / 4) * ((uint64_t{height} + 3) / 4) * (hasAlpha ? 16 : 8);
    }
};
