#pragma once

#include "core/logging/DebugManager.h"
#include "graphics/context/MultisampledTarget.h"
#include "platform/gl_surface.h"

/// The map in one window of the host: what the handle of the C interface stands for.
///
/// The host owns it between `create` and `destroy`, and calls it from the thread that created it.
struct mtLibrary {
    /// Null when OpenGL can't draw on the window.
    static mtLibrary* create(const platform::NativeWindow& window);
    ~mtLibrary();

    void initialise();
    void update();
    void resize(int32_t x, int32_t y, int32_t width, int32_t height);

private:
    struct Frame {
        int32_t x = 0, y = 0, width = 1, height = 1;
    };

    explicit mtLibrary(const platform::NativeWindow& hostWindow) : window(hostWindow) {}
    bool createContext();
    void drawFrame();

    const platform::NativeWindow window;
    platform::GLContext context = nullptr;
    bool isInitialised = false;
    bool hasLostWindow = false;  ///< nothing can be drawn any more
    int32_t windowSamples = 1;
    Frame frame;
    MultisampledTarget target;  ///< used where the window has fewer samples than the picture needs
    Retained<DebugManager> logSink;
};
