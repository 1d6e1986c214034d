#pragma once

#include "core/containers/BaseDictionary.h"
#include "core/objects/SharedInstanceHolder.h"
#include "platform/gl_surface.h"

/// Where a window of ours appears, and on whose display: that of `neighbour`, or the default one.
struct WindowSettings : platform::WindowFrame {
    platform::NativeWindow neighbour;
};

/// A top-level window that the library makes for itself; hosts bring their own. It is never shown.
class Window final : public Object<"Window"> {
public:
    ~Window() override { Destroy(); }

    /// The format is a pixel format's number, or 0 for the system's own choice.
    bool Create(const WindowSettings& settings, int32_t format = 0);
    void Destroy();
    bool isClosed() const { return !native_ || platform::isClosed(native_); }

    const platform::NativeWindow& native() const { return native_; }

private:
    platform::NativeWindow native_;
};

/// The windows of ours that live, under the text of their handle.
class WindowCollection final : public Object<"WindowCollection"> {
public:
    static WindowCollection* sharedInstance() { return ::sharedInstance<WindowCollection>(); }

    const Retained<BaseTypedDictionary<Window>> windows = makeRetained<BaseTypedDictionary<Window>>();
};

BaseString* windowKeyForHandle(const void* window);
