/*
 * Lets threads sleep until a 32-bit word changes, without a lock or an event object. Whoever
 * changes the word has to wake the sleepers afterwards.
 */
#include "platform/wait_on_word.h"

#include <windows.h>

namespace platform {

namespace {

void* address(const std::atomic<uint32_t>& word) { return const_cast<std::atomic<uint32_t>*>(&word); }

}  // namespace

// Returns at once if the word no longer holds `value`. It may also return after the time or
// without cause, so the caller must read the word again.
void waitOnWord(const std::atomic<uint32_t>& word, uint32_t value, uint32_t milliseconds) {
    WaitOnAddress(address(word), &value, sizeof value, milliseconds);
}

void wakeOneOnWord(const std::atomic<uint32_t>& word) { WakeByAddressSingle(address(word)); }
void wakeAllOnWord(const std::atomic<uint32_t>& word) { WakeByAddressAll(address(word)); }

}  // namespace platform
