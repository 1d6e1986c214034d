#pragma once

#include <chrono>
#include <thread>

/// Tries again for a tenth of a second. For a thread that must not wait for long, such as the host's: most threads and
/// programs let go of what they hold within that time.
template <class Attempt>
bool succeedsSoon(Attempt attempt) {
    using namespace std::chrono;
    const auto end = steady_clock::now() + milliseconds(100);
    while (!attempt()) {
        if (steady_clock::now() > end) return false;
        std::this_thread::sleep_for(milliseconds(1));
    }
    return true;
}
