/*
 * Stores each frame's time and step in atomics, so that readers see them unchanged until the next
 * tick.
 */
#include "core/values/FrameClock.h"

#include <atomic>

#include "platform/clock.h"

namespace {

std::atomic<double> frameTime = 0, frameDelta = 0;

double secondsSinceFirstUse() {
    // The first tick sets the origin, so its time and delta are close to 0.
    static const double origin = platform::monotonicSeconds();
    return platform::monotonicSeconds() - origin;
}

}  // namespace

void FrameClock::tick() {
    const double now = secondsSinceFirstUse();
    frameDelta = now - frameTime.exchange(now);
}

double FrameClock::currentTime() { return frameTime; }
double FrameClock::delta() { return frameDelta; }
