/*
 * Reports the memory that the process has allocated, in millions of bytes, and its threads,
 * counted as entries of /proc/self/task.
 */
#include "fixtures/processUsage.h"

#include <malloc.h>

#include <filesystem>

/// There where a sanitizer has taken the heap over.
extern "C" [[gnu::weak]] std::size_t __sanitizer_get_current_allocated_bytes();

namespace {

std::size_t allocatedBytes() {
    if (__sanitizer_get_current_allocated_bytes) return __sanitizer_get_current_allocated_bytes();
    const struct mallinfo2 heap = mallinfo2();
    // Large blocks that malloc maps on their own are not part of uordblks, so hblkhd is added.
    return heap.uordblks + heap.hblkhd;
}

}  // namespace

ProcessUsage processUsage() {
    const auto threads = std::distance(std::filesystem::directory_iterator("/proc/self/task"), {});
    return {static_cast<double>(allocatedBytes()) / 1e6, static_cast<int>(threads)};
}
