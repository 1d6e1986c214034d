/*
 * Puts a mark and a fresh random seed before the content and combines the content with a sequence
 * made from that seed. Reading takes the seed from the header and runs the same step again.
 */
#include "core/formats/scrambling.h"

#include <random>

#include "core/formats/byteOrder.h"
#include "core/values/BaseBuffer.h"

namespace {

constexpr std::string_view mark = "%MDT";
constexpr std::size_t headerSize = 8;

/// Combines the bytes with a sequence that follows from the seed; doing it again restores them.
void combine(const uint8_t* source, std::size_t length, uint32_t seed, uint8_t* result) {
    // The standard fixes the numbers of this generator, so a seed gives the same sequence on every
    // platform. Another generator or shift would make existing data unreadable.
    std::minstd_rand sequence(seed);
    for (std::size_t i = 0; i < length; ++i) result[i] = source[i] ^ static_cast<uint8_t>(sequence() >> 16);
}

}  // namespace

BaseBuffer* scrambleBuffer(BaseBuffer* content) {
    if (!content) return nullptr;
    const uint32_t seed = std::random_device()();
    return BaseBuffer::bufferWithFiller(headerSize + content->length(), [&](uint8_t* result) {
        std::copy(mark.begin(), mark.end(), result);
        byteOrder::writeLittleEndian(seed, result + mark.size());
        combine(content->bytes(), content->length(), seed, result + headerSize);
        return true;
    });
}

BaseBuffer* descrambleBuffer(BaseBuffer* scrambled) {
    // The length is checked first, as the subtraction below would wrap for less than 8 bytes. A
    // header alone gives an empty buffer.
    if (!scrambled || scrambled->length() < headerSize || !scrambled->hasPrefix(mark)) return nullptr;
    const auto seed = byteOrder::littleEndian<uint32_t>(scrambled->bytes() + mark.size());
    const std::size_t length = scrambled->length() - headerSize;
    return BaseBuffer::bufferWithFiller(length, [&](uint8_t* result) {
        combine(scrambled->bytes() + headerSize, length, seed, result);
        return true;
    });
}
