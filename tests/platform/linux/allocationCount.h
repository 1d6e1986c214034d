#pragma once

#include <cstddef>

// There where the program is built with a sanitizer.
extern "C" [[gnu::weak]] int __sanitizer_install_malloc_and_free_hooks(void (*)(const volatile void*, std::size_t),
                                                                       void (*)(const volatile void*));

/// How often this thread has asked for memory since the counting began.
inline thread_local std::size_t allocationCount = 0;

/// False without a sanitizer, since only that tells of allocations.
inline bool beginCountingAllocations() {
    static const bool isCounting =
        __sanitizer_install_malloc_and_free_hooks &&
        __sanitizer_install_malloc_and_free_hooks([](const volatile void*, std::size_t) { ++allocationCount; },
                                                  [](const volatile void*) {});
    return isCounting;
}
