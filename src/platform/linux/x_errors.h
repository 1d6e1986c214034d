#pragma once

#include <X11/Xlib.h>

#include <string>

namespace platform {

/// While it lives, errors of X that its display reports for our requests fail a call, in place of ending the process. A
/// destroyed window and a lost display arrive this way. What other displays report, and what the host has asked for
/// before, goes to the host's own handlers.
///
/// Belongs to the thread that draws, and nests.
class XErrorGuard {
public:
    explicit XErrorGuard(Display* display);
    ~XErrorGuard();
    XErrorGuard(const XErrorGuard&) = delete;
    XErrorGuard& operator=(const XErrorGuard&) = delete;

    /// Whether all went well up to now. If not, `lastXError` tells what happened.
    bool succeeded();
    /// Whether the connection broke while a guard lived. Nothing may be asked of the display then.
    static bool isLost(Display* display);

private:
    Display* const display_;
    int errorsBefore_ = 0;
};

inline thread_local std::string lastXError;

}  // namespace platform
