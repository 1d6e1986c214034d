#pragma once

#include <utility>

#include "core/objects/BaseAutoreleaseInstance.h"
#include "core/threads/BaseThread.h"

/// Inside a `catch (...)`: logs what was thrown. `who` names the work that it has ended.
void logCurrentException(const char* who);

/// Runs work that comes from a caller. What it throws is logged, and ends only this work. False when it ended because
/// its thread is asked to stop.
template <class Work>
bool runLoggingExceptions(const char* who, Work&& work) {
    try {
        std::forward<Work>(work)();
    } catch (const BaseThread::ThreadCancelException&) {
        return false;
    } catch (...) {
        logCurrentException(who);
    }
    return true;
}

/// The loop of a thread: turn after turn, each in a pool of its own, until the thread is to end. What a turn throws is
/// logged, and the loop goes on after a short pause.
template <class Turn>
void runTurns(const char* who, BaseThread* thread, Turn turn) {
    constexpr double pauseAfterFailure = 0.1;  // seconds
    while (thread->isRunning()) {
        BaseAutoreleaseInstance pool;
        bool hasSucceeded = false;
        const auto attempt = [&] {
            turn();
            hasSucceeded = true;
        };
        if (!runLoggingExceptions(who, attempt)) throw BaseThread::ThreadCancelException();
        if (!hasSucceeded) BaseThread::sleep(pauseAfterFailure);
    }
}
