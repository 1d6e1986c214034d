#include "platform/linux/x_errors.h"

#include <atomic>
#include <map>
#include <mutex>
#include <utility>

// Last, since it defines words such as min. The public interface can set what is in force, but not tell it.
#include <X11/Xlibint.h>

namespace platform {

namespace {

/// A handler that X has once for the whole process: ours in the place of the host's while guards live.
///
/// The host may change its own meanwhile, on any thread. What it sets then stays; and should it put back ours later,
/// that passes everything on.
template <class Handler, Handler (*set)(Handler)>
class ProcessHandler {
public:
    explicit constexpr ProcessHandler(Handler ours) : ours_(ours) {}

    void take() {
        if (const Handler found = set(ours_); found != ours_) hosts_ = found;
    }
    void giveBack() {
        if (const Handler found = set(hosts_); found != ours_) set(found);
    }
    template <class... A>
    int passOn(A... arguments) {
        thread_local bool isPassingOn = false;
        if (std::exchange(isPassingOn, true)) return 0;  // the host's handler calls the one before it, which was ours
        const Handler hosts = hosts_;                    // null for the moment in which ours is set for the first time
        const int result = hosts ? hosts(arguments...) : 0;
        isPassingOn = false;
        return result;
    }

private:
    const Handler ours_;
    std::atomic<Handler> hosts_ = nullptr;
};

/// What guards know of a display.
struct Watch {
    int guards = 0;
    unsigned long firstRequest = 0;  ///< the first of ours
    int errors = 0;
    unsigned char lastCode = 0;
    bool isLost = false;
    // The host's function for a lost display.
    XIOErrorExitHandler exitHandler = nullptr;
    void* exitHandlerData = nullptr;
};

// Xlib calls the handlers on whichever thread reads from a display. They touch nothing but this.
std::mutex watchesMutex;
std::map<Display*, Watch>& watches = *new std::map<Display*, Watch>;

/// Null where no guard lives. The mutex must be held.
Watch* guardedWatch(Display* display) {
    const auto found = watches.find(display);
    return found != watches.end() && found->second.guards > 0 ? &found->second : nullptr;
}

int noteError(Display* display, XErrorEvent* event);
int noteLostDisplay(Display* display);

constinit ProcessHandler<XErrorHandler, XSetErrorHandler> errorHandler(noteError);
constinit ProcessHandler<XIOErrorHandler, XSetIOErrorHandler> lostDisplayHandler(noteLostDisplay);
int guardsOfAllDisplays = 0;

int noteError(Display* display, XErrorEvent* event) {
    std::unique_lock lock(watchesMutex);
    Watch* watch = guardedWatch(display);
    if (watch && event->serial >= watch->firstRequest) {
        ++watch->errors;
        watch->lastCode = event->error_code;
        return 0;
    }
    lock.unlock();
    return errorHandler.passOn(display, event);
}

int noteLostDisplay(Display* display) {
    std::unique_lock lock(watchesMutex);
    if (Watch* watch = guardedWatch(display)) {
        watch->isLost = true;
        return 0;
    }
    lock.unlock();
    return lostDisplayHandler.passOn(display);
}

/// What Xlib calls next for a lost display, and only once. Its own function ends the process, but the host's must hear
/// of it, since nothing else tells the host.
void tellHost(Display* display, void*) {
    std::unique_lock lock(watchesMutex);
    const Watch watch = watches[display];
    lock.unlock();
    if (watch.exitHandler != _XDefaultIOErrorExit) watch.exitHandler(display, watch.exitHandlerData);
}

}  // namespace

XErrorGuard::XErrorGuard(Display* display) : display_(display) {
    if (guardsOfAllDisplays++ == 0) {
        lostDisplayHandler.take();
        errorHandler.take();
    }
    const unsigned long nextRequest = XNextRequest(display);

    std::unique_lock lock(watchesMutex);
    Watch& watch = watches[display];
    const bool isFirstOfDisplay = watch.guards++ == 0;
    if (isFirstOfDisplay) {
        watch.firstRequest = nextRequest;
        watch.isLost = display->flags & XlibDisplayIOError;  // an earlier one may have had the same address
        watch.exitHandler = display->exit_handler;
        watch.exitHandlerData = display->exit_handler_data;
    }
    errorsBefore_ = watch.errors;
    lock.unlock();
    if (isFirstOfDisplay) XSetIOErrorExitHandler(display, tellHost, nullptr);
}

XErrorGuard::~XErrorGuard() {
    std::unique_lock lock(watchesMutex);
    const Watch watch = watches[display_];
    lock.unlock();
    if (watch.guards == 1) {
        succeeded();  // which waits for what is still on its way
        XSetIOErrorExitHandler(display_, watch.exitHandler, watch.exitHandlerData);
    }
    lock.lock();
    --watches[display_].guards;
    lock.unlock();
    if (--guardsOfAllDisplays > 0) return;
    errorHandler.giveBack();
    lostDisplayHandler.giveBack();
}

bool XErrorGuard::succeeded() {
    if (!isLost(display_)) XSync(display_, False);
    std::unique_lock lock(watchesMutex);
    const Watch watch = watches[display_];
    lock.unlock();
    if (watch.isLost) {
        lastXError = "The display is gone";
        return false;
    }
    if (watch.errors == errorsBefore_) return true;
    char text[256];
    XGetErrorText(display_, watch.lastCode, text, sizeof text);
    lastXError = std::string(text) + " (code: " + std::to_string(watch.lastCode) + ")";
    return false;
}

bool XErrorGuard::isLost(Display* display) {
    const std::lock_guard lock(watchesMutex);
    const auto known = watches.find(display);
    return known != watches.end() && known->second.isLost;
}

}  // namespace platform
