/*
 * Opens and closes native windows and keeps `WindowCollection` in step with them: a window is
 * entered under its handle once it exists, and taken out after it is closed.
 */
#include "graphics/context/Window.h"

#include "core/logging/log.h"
#include "core/objects/SharedInstanceHolder.h"

BaseString* windowKeyForHandle(const void* window) { return formatted("%p", window); }

bool Window::Create(const WindowSettings& settings, int32_t format) {
    // An earlier window is closed first, so that its entry doesn't stay behind under the old
    // handle.
    Destroy();
    platform::WindowStep failed{};
    native_ = platform::createWindow("Orbelk", settings, settings.neighbour, format, &failed);
    if (native_) {
        WindowCollection::sharedInstance()->windows->setObjectForKey(this, windowKeyForHandle(native_.window));
        return true;
    }
    // Read before anything is logged, since later system calls may replace the last error.
    const std::string reason = platform::lastErrorDescription();
    switch (failed) {
        case platform::WindowStep::Registration:
            logWarning("RegisterClassExA failed: %S", reason);
            break;
        case platform::WindowStep::Creation:
            logError("CreateWindowExA failed: %S", reason);
            break;
        case platform::WindowStep::DeviceContext:
            logError("GetDC failed: %S", reason);
            break;
    }
    return false;
}

void Window::Destroy() {
    if (!native_) return;
    // The copy still supplies the key after `native_` has been emptied.
    const platform::NativeWindow closing = std::exchange(native_, {});
    platform::destroyWindow(closing);
    WindowCollection::sharedInstance()->windows->removeObjectForKey(windowKeyForHandle(closing.window));
}
