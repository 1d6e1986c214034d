/*
 * Loads a library for as long as its object lives and looks up symbols in it, which are null when
 * nothing was loaded.
 */
#include "platform/dynamic_library.h"

#include <windows.h>

#include <cstring>

#include "platform/windows/text.h"

namespace platform {

const char* const serviceDiscoveryLibrary = "dnssd.dll";

DynamicLibrary::DynamicLibrary(const char* name) {
    // A name with a slash, backslash or colon isn't loaded at all; for others neither the current
    // folder nor PATH is searched.
    if (!std::strpbrk(name, "/\\:"))
        handle = LoadLibraryExW(widened(name).c_str(), nullptr,
                                LOAD_LIBRARY_SEARCH_APPLICATION_DIR | LOAD_LIBRARY_SEARCH_SYSTEM32);
}

DynamicLibrary::~DynamicLibrary() {
    if (handle) FreeLibrary(static_cast<HMODULE>(handle));
}

void* DynamicLibrary::symbol(const char* name) const {
    return handle ? reinterpret_cast<void*>(GetProcAddress(static_cast<HMODULE>(handle), name)) : nullptr;
}

}  // namespace platform
