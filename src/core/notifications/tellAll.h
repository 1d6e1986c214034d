#pragma once

#include <exception>

#include "core/objects/BaseAutoreleaseInstance.h"
#include "core/threads/BaseThread.h"

/// Calls the function for one listener after the other. What the first of them throws is thrown on only when all have
/// been told.
template <class Listeners, class Tell>
void tellAll(Listeners&& listeners, Tell tell) {
    std::exception_ptr thrown;
    for (auto&& listener : listeners) {
        BaseAutoreleaseInstance turn;
        try {
            tell(listener);
        } catch (const BaseThread::ThreadCancelException&) {
            throw;
        } catch (...) {
            if (!thrown) thrown = std::current_exception();
        }
    }
    if (thrown) std::rethrow_exception(thrown);
}
