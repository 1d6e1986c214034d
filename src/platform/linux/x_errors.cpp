#include "platform/linux/x_errors.h"

#include <atomic>
#include <map>
#include <mutex>
#include <utility>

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
    bool isLost = false;  ///< for good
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

/// What Xlib calls next for a lost display. Its own function ends the process.
void stayAlive(Display*, void*) {}

}  // namespace

XErrorGuard::XErrorGuard(Display* display) : display_(display) {
    if (guardsOfAllDisplays++ == 0) {
        lostDisplayHandler.take();
        errorHandler.take();
    }
    XSetIOErrorExitHandler(display, stayAlive, nullptr);
    const unsigned long nextRequest = XNextRequest(display);

    const std::lock_guard lock(watchesMutex);
    Watch& watch = watches[display];
    if (watch.guards++ == 0) watch.firstRequest = nextRequest;
    errorsBefore_ = watch.errors;
}

XErrorGuard::~XErrorGuard() {
    std::unique_lock lock(watchesMutex);
    const bool isLastOfDisplay = watches[display_].guards == 1;
    lock.unlock();
    if (isLastOfDisplay) {
        succeeded();  // which waits for what is still on its way
        XSetIOErrorExitHandler(display_, nullptr, nullptr);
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
