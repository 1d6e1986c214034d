/*
 * Turns one escape of a quoted text into a character at the end of a buffer, for both the JSON and
 * the property list parser. The letter behind the backslash picks a fixed character or a code
 * point in hexadecimal digits, where two UTF-16 halves are joined.
 */
#include "core/formats/escapes.h"

#include <optional>

#include "core/text/characters.h"

namespace {

std::optional<uint32_t> hexadecimal(std::string_view text, std::size_t position, std::size_t digits) {
    // The first test keeps the unsigned difference in the second from wrapping.
    if (position > text.size() || text.size() - position < digits) return {};
    uint32_t value = 0;
    for (const char digit : text.substr(position, digits)) {
        const int digitValue = characters::hexValue(digit);
        if (digitValue < 0) return {};
        // At most 8 digits are asked for, which just fit into 32 bits.
        value = value * 16 + static_cast<uint32_t>(digitValue);
    }
    return value;
}

constexpr bool isSurrogate(uint32_t unit, uint32_t first) { return unit >= first && unit < first + 0x400; }

}  // namespace

Escape appendEscape(InlineTextBuffer& result, std::string_view text, std::size_t& position) {
    if (position == text.size()) return Escape::Damaged;
    const char letter = text[position++];
    // Both texts go by the same index: "n" is at 5, and so is the line break.
    constexpr std::string_view letters = "\"\\/bfnrt", characters = "\"\\/\b\f\n\r\t";
    if (const std::size_t index = letters.find(letter); index != std::string_view::npos) {
        result.appendByte(characters[index]);
        return Escape::Read;
    }
    if (letter != 'u' && letter != 'U') return Escape::Unknown;

    const std::size_t digits = letter == 'u' ? 4 : 8;
    auto codePoint = hexadecimal(text, position, digits);
    if (!codePoint || *codePoint > 0x10FFFF) return Escape::Damaged;
    position += digits;
    // Other writers spell characters beyond U+FFFF as two UTF-16 units.
    if (isSurrogate(*codePoint, 0xD800) && text.substr(position).starts_with("\\u")) {
        const auto low = hexadecimal(text, position + 2, 4);
        if (low && isSurrogate(*low, 0xDC00)) {
            codePoint = 0x10000 + ((*codePoint - 0xD800) << 10) + (*low - 0xDC00);
            position += 6;
        }
    }
    result.appendUnicodeCharacter(*codePoint);
    return Escape::Read;
}
