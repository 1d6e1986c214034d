#include "core/values/performanceClock.h"

#include <atomic>

#include "platform/clock.h"

namespace {

// Doubles, since a float counts in steps of 16 ms after a day and a half.
std::atomic<double> timeOfTick = 0, timeOfFrame = 0, timeSinceFrameBefore = 0;

double elapsedSeconds() {
    static const double origin = platform::monotonicSeconds();
    return platform::monotonicSeconds() - origin;
}

}  // namespace

void initPerformanceClock() { elapsedSeconds(); }
double elapsedMilliseconds() { return elapsedSeconds() * 1000; }

void frameClockTick() {
    const double now = elapsedSeconds();
    timeSinceFrameBefore = now - timeOfTick.exchange(now);
    timeOfFrame = now;
}
void frameClockAdvance(double seconds) {
    timeSinceFrameBefore = seconds;
    timeOfFrame += seconds;
}
double frameTime() { return timeOfFrame; }
double frameDelta() { return timeSinceFrameBefore; }
