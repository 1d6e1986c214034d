/*
 * Expands the environment variable in the folder's pattern: one call asks for the length,
 * terminator included, the next fills the text; empty on failure.
 */
#include "platform/data_root.h"

#include <windows.h>

#include "platform/windows/text.h"

namespace platform {

std::string dataRoot() {
    constexpr const wchar_t* root = L"%appdata%/Orbelk/Vendramix";
    std::wstring path(ExpandEnvironmentStringsW(root, nullptr, 0), L'\0');
    const DWORD length = ExpandEnvironmentStringsW(root, path.data(), static_cast<DWORD>(path.size()));
    return length ? generic(path.c_str()) : "";
}

}  // namespace platform
