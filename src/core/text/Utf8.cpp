/*
 * Converts between UTF-8 bytes and code points. Decoding takes the length from the first byte,
 * gathers six bits from each further byte and lets `faultOf` judge the sum; encoding picks the
 * length from the same table of smallest values and fills the bytes from the end. Encoding checks
 * nothing, so a surrogate is written as it is.
 */
#include "core/text/Utf8.h"

#include <bit>

namespace utf8 {

namespace {

constexpr bool isContinuation(unsigned char byte) { return (byte & 0xC0) == 0x80; }

/// The smallest value that needs a sequence of that length.
constexpr uint32_t smallestValue[] = {0, 0, 0x80, 0x800, 0x10000, 0x200000, 0x4000000};

Fault faultOf(uint32_t value, unsigned length) {
    if (length >= std::size(smallestValue)) return Fault::Invalid;
    if (value < smallestValue[length]) return Fault::Overlong;
    if (value >= 0xD800 && value <= 0xDFFF) return Fault::Surrogate;
    if (value == 0xFFFE || value == 0xFFFF) return Fault::Reserved;
    if (value > 0x10FFFF) return Fault::TooHigh;
    return Fault::None;
}

}  // namespace

Decoded decode(std::string_view text, std::size_t& position) {
    // Behind the end it reads as 0, which is no continuation byte, so a sequence that is cut off
    // comes out as `Invalid`.
    const auto byteAt = [text](std::size_t i) { return i < text.size() ? static_cast<unsigned char>(text[i]) : 0; };
    const unsigned char first = static_cast<unsigned char>(byteAt(position++));
    if (first < 0x80) return {first};
    const auto length = static_cast<unsigned>(std::countl_one(first));
    if (length == 1 || length > 6) return {replacement, Fault::Invalid};

    // Keeps the bits behind the length mark. E2 82 AC: 0xE2 & 0x0F is 2, then 0x82, then 0x20AC.
    uint32_t value = first & (0x7Fu >> length);
    for (unsigned i = 1; i < length; ++i) {
        const unsigned char next = static_cast<unsigned char>(byteAt(position));
        // The position stays at the breaking byte, which the next call takes as a first byte.
        if (!isContinuation(next)) return {replacement, Fault::Invalid, value, length};
        value = (value << 6) | (next & 0x3Fu);
        ++position;
    }
    const Fault fault = faultOf(value, length);
    return {fault == Fault::None ? value : replacement, fault, value, length};
}

unsigned encode(uint32_t codePoint, char* bytes) {
    if (codePoint < 0x80) {
        *bytes = static_cast<char>(codePoint);
        return 1;
    }
    unsigned length = 2;
    while (length < 6 && codePoint >= smallestValue[length + 1]) ++length;
    for (unsigned i = length - 1; i > 0; --i, codePoint >>= 6) bytes[i] = static_cast<char>(0x80 | (codePoint & 0x3F));
    // The loop has shifted out all but the top bits. For length 3 the shift gives 0x1FE0, whose
    // low byte E0 is the mark.
    bytes[0] = static_cast<char>((0xFF00u >> length) | codePoint);
    return length;
}

}  // namespace utf8
