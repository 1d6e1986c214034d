#pragma once

#include <utility>

#include "core/threads/BaseThread.h"

/// Inside a `catch (...)`: logs what was thrown, after who it ended.
void logCurrentException(const char* who);

/// Runs work that somebody handed in. What it throws is logged and ends it alone. False when it ended because its
/// thread is asked to stop.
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
