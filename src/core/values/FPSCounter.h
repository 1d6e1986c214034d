#pragma once

#include <array>

#include "core/objects/BaseAutoreleaseInstance.h"
#include "platform/clock.h"

/// Frames a second over the last 25 frames, and the longest of them. Both are 0 until the second frame.
///
/// Belongs to the thread that draws.
class FPSCounter final : public Object<"FPSCounter"> {
public:
    FPSCounter() { frameDurations_.fill(0.1); }

    /// Call once a frame; the first call only starts the clock.
    void tick(double now = platform::monotonicSeconds());

    double framesPerSecond = 0;
    double longestFrame = 0;  ///< seconds

private:
    std::array<double, 25> frameDurations_;  ///< seconds, newest first
    double previousTime_ = -1;
};
