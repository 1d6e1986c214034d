#pragma once

#include "core/objects/BaseObject.h"
#include "platform/gl_surface.h"

class Window;
struct WindowSettings;

using PixelFormatRequest = platform::PixelFormatRequest;

/// Chooses a pixel format, sets it on a window and makes an OpenGL context there.
///
/// Multisampled formats are found only while some context is current, and a window takes a format once: so a window of
/// ours finds the format, and the host's window then gets it.
class RenderingContext final : public Object<"RenderingContext"> {
public:
    ~RenderingContext() override;

    /// On a window of ours, which may be made anew on the way. On success `format` is the format's number and the
    /// request holds what it offers: one sample where the system has no more. The calling thread uses the context.
    bool Create(Window* window, const WindowSettings& settings, PixelFormatRequest& request, int32_t& format);
    /// On any window, with a known format. The context is current from then on.
    bool Create(const platform::NativeWindow& window, int32_t format);
    void Destroy();

    platform::GLContext context() const { return context_; }
    /// From now on the context outlives this object.
    void disown() { ownsContext_ = false; }

    /// The window of contexts that are made later without one.
    static inline platform::NativeWindow defaultDeviceContext;

private:
    bool CreateImpl(Window* window, const WindowSettings& settings, PixelFormatRequest& request, bool isFormatKnown,
                    int32_t& format);

    platform::NativeWindow window_;
    platform::GLContext context_ = nullptr;
    bool ownsContext_ = true;
};

/// Finds a format with the request's samples, while a context is current. What can't be found leaves `format` alone.
bool ChooseMSAAPixelFormat(const platform::NativeWindow& window, const PixelFormatRequest& request, int32_t& format);

/// Loads the functions of OpenGL for the current context. False, with a line in the log, where it is older than 3.3.
bool loadGLFunctions();
