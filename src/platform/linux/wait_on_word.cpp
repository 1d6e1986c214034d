/*
 * Lets threads of one process sleep on a 32-bit word and wake each other through Linux futexes.
 */
#include "platform/wait_on_word.h"

#include <linux/futex.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <climits>
#include <ctime>

namespace platform {

namespace {

void futex(const std::atomic<uint32_t>& word, int operation, uint32_t value, const timespec* limit) {
    syscall(SYS_futex, &word, operation | FUTEX_PRIVATE_FLAG, value, limit, nullptr, 0);
}

}  // namespace

// The kernel compares the word with `value` before it puts the thread to sleep, so a change made
// just before isn't missed. The return doesn't tell a wake from a timeout or a signal: callers
// look at the word again.
void waitOnWord(const std::atomic<uint32_t>& word, uint32_t value, uint32_t milliseconds) {
    // 1500 ms become 1 s and 500000000 ns.
    const timespec limit{static_cast<time_t>(milliseconds / 1000), static_cast<long>(milliseconds % 1000) * 1'000'000};
    futex(word, FUTEX_WAIT, value, &limit);
}

void wakeOneOnWord(const std::atomic<uint32_t>& word) { futex(word, FUTEX_WAKE, 1, nullptr); }
void wakeAllOnWord(const std::atomic<uint32_t>& word) { futex(word, FUTEX_WAKE, INT_MAX, nullptr); }

}  // namespace platform
