/*
 * Reads a KTX file from memory without copying its texels. The header is tested first, then the
 * levels are walked in order, and each must have just the size that its width and height demand.
 * One mismatch refuses the whole file.
 */
#include "vectorengine/gpu/KTXFile.h"

#include <GL/glew.h>

#include <algorithm>

#include "core/formats/byteOrder.h"
#include "core/values/Bits.h"

namespace {

constexpr uint8_t identifier[] = {0xAB, 'K', 'T', 'X', ' ', '1', '1', 0xBB, '\r', '\n', 0x1A, '\n'};
constexpr uint32_t largestSide = 1 << 16;

/// Where the numbers of the header stand.
enum Field : std::size_t {
    Type = 16,
    TypeSize = 20,
    Format = 24,
    InternalFormat = 28,
    BaseInternalFormat = 32,
    Width = 36,
    Height = 40,
    Depth = 44,
    ArrayElements = 48,
    Faces = 52,
    Levels = 56,
    KeyValueBytes = 60,
    EndOfHeader = 64,
};

uint32_t numberAt(std::span<const uint8_t> bytes, std::size_t offset) {
    return byteOrder::littleEndian<uint32_t>(&bytes[offset]);
}

// Levels may go down to 1 x 1 but no further: for 256 x 64 the longer side has a bit width of 9,
// which allows 9 levels.
bool describesOneETC2Image(std::span<const uint8_t> header) {
    const auto is = [&](Field field, uint32_t value) { return numberAt(header, field) == value; };
    const uint32_t width = numberAt(header, Width), height = numberAt(header, Height),
                   levels = numberAt(header, Levels);
    const uint32_t longerSide = std::max(width, height);
    return std::ranges::equal(header.first(sizeof identifier), identifier) && is(Type, 0) && is(TypeSize, 1) &&
           is(Format, 0) && is(Depth, 0) && is(ArrayElements, 0) && is(Faces, 1) &&
           (is(InternalFormat, GL_COMPRESSED_RGB8_ETC2) || is(InternalFormat, GL_COMPRESSED_RGBA8_ETC2_EAC)) &&
           (is(BaseInternalFormat, GL_RGB) || is(BaseInternalFormat, GL_RGBA)) && isPowerOfTwo(width) &&
           isPowerOfTwo(height) && longerSide <= largestSide && levels >= 1 &&
           levels <= static_cast<uint32_t>(std::bit_width(longerSide));
}

}  // namespace

std::optional<KTXFile> KTXFile::read(std::span<const uint8_t> bytes) {
    if (bytes.size() < EndOfHeader || !describesOneETC2Image(bytes)) return std::nullopt;
    // The subtraction can't wrap, as the line above has refused anything shorter than the header.
    if (numberAt(bytes, KeyValueBytes) > bytes.size() - EndOfHeader) return std::nullopt;

    KTXFile file;
    file.hasAlpha = numberAt(bytes, InternalFormat) == GL_COMPRESSED_RGBA8_ETC2_EAC;
    std::span<const uint8_t> rest = bytes.subspan(EndOfHeader + std::size_t{numberAt(bytes, KeyValueBytes)});
    for (uint32_t level = 0; level < numberAt(bytes, Levels); ++level) {
        // The shorter side reaches 1 first and stays there: level 7 of 256 x 64 is 2 x 1.
        const uint32_t width = std::max(1u, numberAt(bytes, Width) >> level);
        const uint32_t height = std::max(1u, numberAt(bytes, Height) >> level);
        const uint64_t size = etc2Size(width, height, file.hasAlpha);
        // The length is tested before the number is read. Sizes are multiples of 8, so no padding
        // stands between levels. With alpha, 65536 x 65536 would take 2^32 bytes, which the 32-bit
        // number can't say, so it is refused.
        if (rest.size() < sizeof(uint32_t) + size || numberAt(rest, 0) != size) return std::nullopt;
        file.levels.push_back({width, height, rest.subspan(sizeof(uint32_t), size)});
        rest = rest.subspan(sizeof(uint32_t) + size);
    }
    return file;
}
