/*
 * Converts between the program's UTF-8 and the UTF-16 of Windows, and builds paths and error texts
 * on that. Both conversions call the system twice, first for the size and then for the text.
 */
#include "platform/windows/text.h"

#include <windows.h>

#include <algorithm>

namespace platform {

std::wstring widened(std::string_view utf8) {
    // With the length given, no terminator is needed or counted, and zeros inside the text
    // survive. Empty text gives size 0 and an empty result.
    const int given = static_cast<int>(utf8.size());
    std::wstring wide(static_cast<size_t>(MultiByteToWideChar(CP_UTF8, 0, utf8.data(), given, nullptr, 0)), L'\0');
    MultiByteToWideChar(CP_UTF8, 0, utf8.data(), given, wide.data(), static_cast<int>(wide.size()));
    return wide;
}

std::string narrowed(std::wstring_view utf16) {
    const int given = static_cast<int>(utf16.size());
    const int needed = WideCharToMultiByte(CP_UTF8, 0, utf16.data(), given, nullptr, 0, nullptr, nullptr);
    std::string narrow(static_cast<size_t>(needed), '\0');
    WideCharToMultiByte(CP_UTF8, 0, utf16.data(), given, narrow.data(), needed, nullptr, nullptr);
    return narrow;
}

std::string generic(std::wstring_view systemPath) {
    std::string path = narrowed(systemPath);
    // In UTF-8 a backslash byte is never part of a longer character, so bytes can be replaced one
    // by one.
    std::replace(path.begin(), path.end(), '\\', '/');
    return path;
}

std::string systemErrorText(uint32_t error) {
    wchar_t text[512];
    // Some messages have places for arguments that we do not know, so these stay unfilled. The
    // loop then removes the line end and spaces, and a number without a text becomes "error
    // 12345".
    DWORD length = FormatMessageW(FORMAT_MESSAGE_FROM_SYSTEM | FORMAT_MESSAGE_IGNORE_INSERTS, nullptr, error, 0, text,
                                  static_cast<DWORD>(std::size(text)), nullptr);
    while (length && text[length - 1] <= L' ') --length;
    return length ? narrowed({text, length}) : "error " + std::to_string(error);
}

}  // namespace platform
