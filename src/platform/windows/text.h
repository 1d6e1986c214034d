#pragma once

#include <cstdint>
#include <string>
#include <string_view>

/// Text as Windows takes and gives it; for the files of this folder alone.
namespace platform {

std::wstring widened(std::string_view utf8);
std::string narrowed(std::wstring_view utf16);

/// A path that the system gave, with "/" between folders.
std::string generic(std::wstring_view systemPath);

/// The system's text for an error number, without a line end.
std::string systemErrorText(uint32_t error);

}  // namespace platform
