#include "core/threads/LightMutex.h"

#include <chrono>
#include <cstdlib>
#include <limits>
#include <thread>

#include "core/logging/log.h"
#include "platform/clock.h"

namespace {

constexpr int attemptsBetweenLooksAtTheClock = 1000;
constexpr double spinningTime = 0.001;                // seconds, before the first sleep
constexpr double longestWriterWait = 15 * 60;         // seconds
constexpr auto pause = std::chrono::milliseconds(1);  // between rounds of attempts

/// Reporting formats and logs, which takes locks of the same kind: a report doesn't report itself.
thread_local bool isReporting = false;

/// Tries on without sleeping for a millisecond, then once a millisecond; `report` hears of waits above 1, 2, 4 ...
/// seconds. A wait above the limit ends the process: whoever holds the lock will never let go.
template <class Attempt, class Report>
void waitUntil(Attempt attempt, Report report, double limit = std::numeric_limits<double>::infinity()) {
    double start = -1, reportAfter = 1;
    for (;;) {
        for (int i = 0; i < attemptsBetweenLooksAtTheClock; ++i)
            if (attempt()) return;
        const double now = platform::monotonicSeconds();
        if (start < 0) start = now;
        if (now - start <= spinningTime) continue;
        if (now - start > reportAfter && !isReporting) {
            isReporting = true;
            report(reportAfter);
            isReporting = false;
            reportAfter *= 2;
        }
        if (now - start > limit) std::abort();
        std::this_thread::sleep_for(pause);
    }
}

}  // namespace

void LightMutex::waitForReading() {
    waitUntil([this] { return tryReading(); },
              [this](double seconds) {
                  logError("Could not acquire READ lock on LightMutex %p during > %.0f s", static_cast<void*>(this),
                           seconds);
              });
}

void LightMutex::waitForWriting() {
    waitUntil([this] { return tryWriting(); },
              [this](double seconds) {
                  logError("Could not acquire WRITE lock on LightMutex %p during > %.0f s (cnt=%d)",
                           static_cast<void*>(this), seconds, word_.load(std::memory_order_relaxed));
              },
              longestWriterWait);
}
