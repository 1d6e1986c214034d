/*
 * Wraps `dlopen`, `dlsym` and `dlclose`; a null handle stands for a library that didn't load,
 * which lookups and the destructor check.
 */
#include "platform/dynamic_library.h"

#include <dlfcn.h>

#include <cstring>

namespace platform {

const char* const serviceDiscoveryLibrary = "libdns_sd.so.1";

DynamicLibrary::DynamicLibrary(const char* name) {
    // With a slash in it, `dlopen` would take the name as a path, possibly from the current
    // folder, instead of searching.
    if (!std::strchr(name, '/')) handle = dlopen(name, RTLD_NOW | RTLD_LOCAL);
}

DynamicLibrary::~DynamicLibrary() {
    if (handle) dlclose(handle);
}

void* DynamicLibrary::symbol(const char* name) const { return handle ? dlsym(handle, name) : nullptr; }

}  // namespace platform
