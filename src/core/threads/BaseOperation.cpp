/*
 * Runs a piece of work at most once per `perform` call and records that it is over.
 */
#include "core/threads/BaseOperation.h"

#include "core/logging/log.h"
#include "core/objects/BaseAutoreleaseInstance.h"
#include "core/threads/logExceptions.h"

void BaseOperation::perform() {
    BaseAutoreleaseInstance pool;
    if (!isCancelled_) runLoggingExceptions("Operation", [this] { body_ ? body_() : run(); });
    // Also set after a cancellation, so that whoever checks `isFinished` sees an end.
    isFinished_ = true;
}

void BaseOperation::run() { logWarning("BaseOperation::run() : abstract implementation, will do nothing"); }
