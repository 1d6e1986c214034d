#include "graphics/context/Window.h"

#include "core/logging/log.h"
#include "core/objects/SharedInstanceHolder.h"

BaseString* windowKeyForHandle(const void* window) { return formatted("%p", window); }

bool Window::Create(const WindowSettings& settings, int32_t format) {
    Destroy();
    native_ = platform::createWindow("Orbelk", settings, settings.neighbour, format);
    if (!native_) {
        logError("CreateWindowExA failed: %S", platform::lastErrorDescription());
        return false;
    }
    WindowCollection::sharedInstance()->windows->setObjectForKey(this, windowKeyForHandle(native_.window));
    return true;
}

void Window::Destroy() {
    if (!native_) return;
    const platform::NativeWindow closing = std::exchange(native_, {});
    platform::destroyWindow(closing);
    WindowCollection::sharedInstance()->windows->removeObjectForKey(windowKeyForHandle(closing.window));
}
