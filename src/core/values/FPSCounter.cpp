/*
 * Each tick pushes one frame duration into a fixed window and recomputes the rate and the longest
 * frame from it.
 */
#include "core/values/FPSCounter.h"

#include <algorithm>
#include <numeric>

void FPSCounter::tick(double now) {
    const double previousTime = std::exchange(previousTime_, now);
    if (previousTime < 0) return;

    auto& durations = frameDurations_;
    std::shift_right(durations.begin(), durations.end(), 1);
    durations.front() = now - previousTime;
    longestFrame = std::max(0.0, *std::max_element(durations.begin(), durations.end()));
    // The window starts full of 0.1, so a first duration of 0.02 gives 25 / 2.42, about 10.
    framesPerSecond = static_cast<double>(durations.size()) / std::accumulate(durations.begin(), durations.end(), 0.0);
}
