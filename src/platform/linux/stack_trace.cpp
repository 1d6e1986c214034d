#include "platform/stack_trace.h"

#include <backtrace.h>
#include <dlfcn.h>
#include <execinfo.h>

#include <filesystem>

namespace platform {

namespace {

// What can't be told stays empty; there is nobody to whom a failure would matter.
void ignoreError(void*, const char*, int) {}

/// Called for the innermost of the functions inlined at the address first, which is the one we want.
int takePlace(void* result, uintptr_t, const char* file, int line, const char* function) {
    auto& place = *static_cast<CodePlace*>(result);
    if (file) place.file = file;
    place.line = static_cast<uint32_t>(line);
    if (function) place.function = demangled(function);
    return 1;
}

void takeFunction(void* result, uintptr_t, const char* function, uintptr_t, uintptr_t) {
    if (function) static_cast<CodePlace*>(result)->function = demangled(function);
}

}  // namespace

std::vector<void*> captureStack(uint32_t limit) {
    std::vector<void*> addresses(limit);
    addresses.resize(static_cast<size_t>(backtrace(addresses.data(), static_cast<int>(limit))));
    return addresses;
}

CodePlace symbolise(const void* address) {
    // Reads the debug information once and keeps it; made for use by several threads.
    static backtrace_state* const state = backtrace_create_state(nullptr, 1, ignoreError, nullptr);
    const auto position = reinterpret_cast<uintptr_t>(address) - 1;  // the call, not what follows it
    CodePlace place;
    backtrace_pcinfo(state, position, takePlace, ignoreError, &place);
    if (place.function.empty()) backtrace_syminfo(state, position, takeFunction, ignoreError, &place);
    if (Dl_info module{}; dladdr(reinterpret_cast<const void*>(position), &module)) {
        place.module = std::filesystem::path(module.dli_fname).filename().string();
        place.offset = position - reinterpret_cast<uintptr_t>(module.dli_fbase);
    }
    return place;
}

}  // namespace platform
