/*
 * Takes the lock by polling: one attempt is made in any case, then another about every 5 ms until
 * one succeeds or `longestWait` seconds are over.
 */
#include "platform/file_lock.h"

#include <chrono>
#include <thread>

namespace platform {

FileLock::FileLock(std::string_view path, double longestWait) : file_(open(path)) {
    using Clock = std::chrono::steady_clock;
    const auto end = Clock::now() + std::chrono::duration<double>(longestWait);
    while (isTakenByOthers() && Clock::now() < end) std::this_thread::sleep_for(std::chrono::milliseconds(5));
}

}  // namespace platform
