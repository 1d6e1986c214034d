#pragma once

#include <optional>

#include "core/logging/DebugManager.h"
#include "graphics/context/MultisampledTarget.h"
#include "hostapi/MouseTouches.h"
#include "platform/gl_surface.h"

class OGLLayerView;
class VMMAPI;

/// The map in one window of the host: what the handle of the C interface stands for.
///
/// The host owns it between `create` and `destroy`, and calls it from the thread that created it. The
/// views and the API object outlive it, but load nothing more.
struct mtLibrary {
    /// Null when OpenGL can't draw on the window.
    static mtLibrary* create(const platform::NativeWindow& window);
    ~mtLibrary();

    void Init();
    void update();
    void resize(int32_t x, int32_t y, int32_t width, int32_t height);
    void handleWindowMessage(uint32_t message, uint64_t wParam, int64_t lParam);

private:
    explicit mtLibrary(const platform::NativeWindow& hostWindow);
    bool createContext();
    /// False when the window, or OpenGL, refuses it.
    bool showFrame();
    void drawFrame();

    const platform::NativeWindow window;
    platform::GLContext context = nullptr;
    bool hasLostWindow = false;  ///< nothing can be drawn any more
    bool isShown = true;         ///< the last frame was
    platform::PixelFormatRequest windowFormat{.samples = 1};
    platform::WindowFrame frame{0, 0, 1, 1};  ///< where the view lies, from the window's upper left corner
    MultisampledTarget target;                ///< used unless the window itself is smooth and the view fills it
    // From `Init` on.
    Retained<OGLLayerView> layerView;
    Retained<VMMAPI> api;
    std::optional<MouseTouches> mouse;
    Retained<DebugManager> logSink;
};
