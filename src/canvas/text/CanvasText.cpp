/*
 * Converts UTF-8 to UTF-16, one character or a whole text at a time, with a single decoder that
 * moves a cursor, and copies UTF-16 texts.
 */
#include "canvas/text/CanvasText.h"

#include <cstring>
#include <string>

#include "core/text/Utf8.h"

uint32_t decodeUTF8Char(const char*& cursor) {
    constexpr std::size_t longestSequence = 8;
    std::size_t length = 0;
    // The bounded length spares a scan of the whole remaining text for each character.
    const uint32_t codePoint = utf8::decode({cursor, strnlen(cursor, longestSequence)}, length).codePoint;
    cursor += length;
    return codePoint;
}

int32_t utf8CharToUTF16Unit(char16_t& unit, const char* text) {
    const char* cursor = text;
    const uint32_t codePoint = decodeUTF8Char(cursor);
    unit = static_cast<char16_t>(codePoint > 0xFFFF ? utf8::replacement : codePoint);
    return static_cast<int32_t>(cursor - text);
}

bool utf8ToUTF16(char16_t* units, const char* text, int32_t size) {
    if (!units || !text || size < 1) return false;
    const char16_t* const end = units + size - 1;
    while (const uint32_t codePoint = decodeUTF8Char(text)) {
        const bool isPair = codePoint > 0xFFFF;
        // `end` is the last unit, kept for the closing zero.
        if (end - units < (isPair ? 2 : 1)) break;
        // 0xD7C0 is 0xD800 less 0x10000 >> 10. U+1F600 gives 0xD7C0 + 0x7D = 0xD83D, then 0xDC00 +
        // 0x200 = 0xDE00.
        if (isPair) *units++ = static_cast<char16_t>(0xD7C0 + (codePoint >> 10));
        *units++ = static_cast<char16_t>(isPair ? 0xDC00 + (codePoint & 0x3FF) : codePoint);
    }
    *units = 0;
    return true;
}

void copyWideString(char16_t* destination, const char16_t* source) {
    if (!destination) return;
    const std::size_t length = source ? std::char_traits<char16_t>::length(source) : 0;
    if (length) std::memcpy(destination, source, length * sizeof(char16_t));
    destination[length] = 0;
}
