/*
 * Restarts the loader thread when the camera has moved too far from the distance of the running
 * pass. `cancelIfJumpedTo` raises one counter, and this thread works until the other has caught
 * up; `endPass` levels them itself, which withdraws the request. Outside a pass the distance is
 * NaN, with which every comparison is false, so no request can arise.
 */
#include "vectormovingmap/loading/ThreadCanceller.h"

#include <numbers>

#include "core/logging/log.h"
#include "core/threads/ParallelFor.h"
#include "core/threads/logExceptions.h"
#include "platform/clock.h"

using ThreadCanceller = VectorMovingMapDataBackgroundLoader::ThreadCanceller;

bool ThreadCanceller::isJump(double from, double to) {
    // From 1000, a move to 1300 or 720 is no jump, but 1500 or 700 is.
    return to > from * std::numbers::sqrt2 || from > to * std::numbers::sqrt2;
}

void ThreadCanceller::beginPass(double distance) {
    underLock([&] { passDistance_ = distance; });
}

void ThreadCanceller::endPass() {
    underLock([this] {
        passDistance_ = noPass;
        handledCancels_ = requestedCancels_;
    });
}

void ThreadCanceller::cancelIfJumpedTo(double distance) {
    if (!isJump(passDistance_, distance)) return;
    updateAndNotify([&] {
        if (!isJump(passDistance_, distance)) return;  // the pass has just ended
        // Makes sure that further camera moves don't cancel the same pass twice.
        passDistance_ = noPass;
        ++requestedCancels_;
    });
}

void ThreadCanceller::threadMethod() {
    while (isRunning()) {
        const BaseAutoreleaseInstance pool;
        waitUntil([this] { return requestedCancels_ != handledCancels_; });
        auto* loader = loader_.get();
        if (!loader) return;

        int32_t handled = 0, requested = 0;
        underLock([&] {
            // Comparing and signalling share one lock, so `endPass` can't come between them.
            requested = requestedCancels_;
            handled = std::exchange(handledCancels_, requested);
            if (handled != requested) loader->signalStop();
        });
        if (handled == requested) continue;
        logDebug("Cancelling background data loader (%d=>%d)", handled, requested);
        restart(*loader);
    }
}

void ThreadCanceller::restart(VectorMovingMapDataBackgroundLoader& loader) {
    const double start = platform::monotonicSeconds();
    loader.parallelFor_->stopWorkers();
    loader.stopThread();
    // Starting threads can fail, so it is tried until the loader runs.
    while (!loader.isStarted()) {
        constexpr double pauseWithoutThreads = 0.1;  // seconds
        runLoggingExceptions("Restart of the background data loader", [&] {
            loader.parallelFor_->startWorkers();
            loader.startThread();
        });
        if (!loader.isStarted()) sleep(pauseWithoutThreads);
    }
    logDebug("Cancel of background data loader took %4k", platform::monotonicSeconds() - start);
}
