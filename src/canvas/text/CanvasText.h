#pragma once

#include <cstdint>

/// Reads a code point of a NUL-terminated text and moves the cursor behind it; U+FFFD for an invalid sequence, whose
/// first wrong byte stays unread.
uint32_t decodeUTF8Char(const char*& cursor);

/// Writes the first character as one unit, U+FFFD where one isn't enough; returns how many bytes it has.
int32_t utf8CharToUTF16Unit(char16_t& unit, const char* text);

/// Writes what fits into `size` units with the closing zero; no pair is split. False, with nothing written, when there
/// is no room at all or a pointer is null.
bool utf8ToUTF16(char16_t* units, const char* text, int32_t size);

/// Copies with the closing zero; a null source gives an empty text.
void copyWideString(char16_t* destination, const char16_t* source);
