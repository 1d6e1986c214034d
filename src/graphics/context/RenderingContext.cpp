/*
 * Brings a window of ours to a current OpenGL context, with multisampling where it is asked for
 * and found. The public `Create` for such a window hands the work to `CreateImpl`, which uses the
 * other `Create` for a first, plain context and searches for a better format while that one is
 * current. If it finds one, window and context are made again and the steps run a second time.
 * Failures are logged where they occur and come back as false.
 */
#include "graphics/context/RenderingContext.h"

#include <GL/glew.h>

#include "core/logging/log.h"
#include "graphics/context/OGLContext.h"
#include "graphics/context/Window.h"

// Needs a current context, so `Create` calls it after `makeCurrent`. A version below 3.3 is logged
// and counts as a failure, and the caller then deletes the context.
bool loadGLFunctions() {
    const GLenum status = glewInit();
    // Without a window system the functions are all there, and only the window system's own are missing.
    if (status != GLEW_OK && status != GLEW_ERROR_NO_GLX_DISPLAY) {
        logError("glewInit failed: %s", reinterpret_cast<const char*>(glewGetErrorString(status)));
        return false;
    }
    if (!GLEW_VERSION_3_3)
        logError("The map needs OpenGL 3.3, and this is %s", reinterpret_cast<const char*>(glGetString(GL_VERSION)));
    return GLEW_VERSION_3_3;
}

bool ChooseMSAAPixelFormat(const platform::NativeWindow& window, const PixelFormatRequest& request, int32_t& format) {
    switch (platform::chooseMultisampledFormat(window, request, format)) {
        case platform::MultisampledFormat::Found:
            return true;
        case platform::MultisampledFormat::Unsupported:
            logWarning("WGL_ARB_pixel_format not supported (required for full-scene MSAA)");
            return false;
        case platform::MultisampledFormat::NoneFits:
            break;
    }
    logWarning("wglChoosePixelFormatARB couldn't find a match a suitable pixel format with %dx MSAA", request.samples);
    return false;
}

RenderingContext::~RenderingContext() {
    if (ownsContext_) Destroy();
}

// The field is emptied before the deletion, so a second call does nothing. `ownsContext_` isn't
// asked here: after `disown` an explicit call still deletes the context, and just the destructor
// leaves it alone.
void RenderingContext::Destroy() {
    if (context_) platform::deleteContext(window_, std::exchange(context_, nullptr));
}

bool RenderingContext::Create(const platform::NativeWindow& window, int32_t format) {
    if (!platform::setPixelFormat(window, format)) {
        logError("SetPixelFormat failed: %S", platform::lastErrorDescription());
        logError("A pixel format that the window has already must be for OpenGL and double-buffered");
        return false;
    }
    // Kept for `Destroy`, which needs the window again to delete the context.
    window_ = window;
    context_ = platform::createContext(window);
    if (!context_) {
        logError("wglCreateContext failed: %S", platform::lastErrorDescription());
        return false;
    }
    const bool isCurrent = platform::makeCurrent(window, context_);
    if (!isCurrent) logError("wglMakeCurrent failed: %S", platform::lastErrorDescription());
    // The functions are loaded only if the context became current. If either step fails, the
    // context is deleted, but the window keeps the pixel format it has been given.
    if (isCurrent && loadGLFunctions()) return true;
    Destroy();
    return false;
}

bool RenderingContext::CreateImpl(Window* window, const WindowSettings& settings, PixelFormatRequest& request,
                                  bool isFormatKnown, int32_t& format) {
    // A known format marks the second round: neither this choice nor the multisample search runs
    // again, so the recursion is one level deep at most.
    if (!isFormatKnown) format = platform::choosePixelFormat(window->native(), request);
    if (!format) {
        logError("ChoosePixelFormat failed: %S", platform::lastErrorDescription());
        return false;
    }
    if (!Create(window->native(), format)) return false;

    // A request for 2 samples, say, skips the search and stays with the first format.
    if (!isFormatKnown && request.samples >= 4) {
        if (ChooseMSAAPixelFormat(window->native(), request, format)) {
            // The context goes before the window that it was made for.
            Destroy();
            window->Destroy();
            if (window->Create(settings, format)) return CreateImpl(window, settings, request, true, format);
            // The first window and context are gone by now, so there is no plain format to fall
            // back on.
            logWarning("Failed to re-create the window with the same settings");
            return false;
        }
        // This isn't a failure: the first window and its context stay in use.
        logWarning("Failed to find a pixel format with MSAA enabled");
    }
    // The request is overwritten only here, because the search above still needed the number of
    // samples asked for.
    platform::describePixelFormat(window->native(), request);
    return true;
}

bool RenderingContext::Create(Window* window, const WindowSettings& settings, PixelFormatRequest& request,
                              int32_t& format) {
    format = 0;
    if (!CreateImpl(window, settings, request, false, format)) {
        logError("Failed to create the application's window");
        return false;
    }
    // `ownsContext_` stays true, so the deletion remains with this object.
    if (OGLContext::setCurrentContext(make<OGLContext>(window->native(), context_, OGLContext::Borrowed))) return true;
    logError("Failed to register the thread's OpenGL context");
    return false;
}
