#pragma once

#include <atomic>
#include <cstdint>

namespace platform {

/// Sleeps while the word holds the value, at most for the given time. It may return early, so test again.
void waitOnWord(const std::atomic<uint32_t>& word, uint32_t value, uint32_t milliseconds);

/// Wakes one or all of the threads that wait on the word; call it after changing the word.
void wakeOneOnWord(const std::atomic<uint32_t>& word);
void wakeAllOnWord(const std::atomic<uint32_t>& word);

}  // namespace platform
