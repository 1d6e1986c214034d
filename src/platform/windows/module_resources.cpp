#include "platform/module_resources.h"

#include <windows.h>

#include "platform/windows/text.h"

extern "C" IMAGE_DOS_HEADER __ImageBase;

namespace platform {

std::span<const uint8_t> moduleResource(std::string_view name) {
    const auto module = reinterpret_cast<HMODULE>(&__ImageBase);
    // The quotes are part of the names, as resource compilers store them.
    const std::wstring quotedName = L'"' + widened(name) + L'"';
    const HRSRC found = FindResourceW(module, quotedName.c_str(), reinterpret_cast<LPCWSTR>(RT_RCDATA));
    if (!found) return {};
    return {static_cast<const uint8_t*>(LockResource(LoadResource(module, found))), SizeofResource(module, found)};
}

}  // namespace platform
