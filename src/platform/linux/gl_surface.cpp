/*
 * Draws with OpenGL on X11 windows through GLX, and without a window through EGL. A pixel format
 * is the number of an X visual here: `createWindow` builds a window on it, and `createContext`
 * later gets from the window's visual back to the frame buffer configuration. X requests are
 * generally made under an `XErrorGuard`, and many functions first ask whether the display is lost.
 * `DrawingScope` notes the host's context, switches to ours and finally puts the host's back.
 * `ownWindows` remembers what `destroyWindow` has to free.
 */
#include "platform/gl_surface.h"

#include <EGL/egl.h>
#include <GL/glx.h>
#include <X11/Xlib.h>

#include <algorithm>
#include <string_view>
#include <vector>

#include "platform/linux/x_errors.h"

namespace platform {

namespace {

Display* displayOf(const NativeWindow& window) { return static_cast<Display*>(window.deviceContext); }
Window windowOf(const NativeWindow& window) { return reinterpret_cast<Window>(window.window); }

/// A display may have several.
int screenOf(const NativeWindow& window) {
    XWindowAttributes attributes;
    // A missing window is allowed, as when `createWindow` has no neighbour; the display must be
    // there, because its default screen is the fallback.
    if (!window || !XGetWindowAttributes(displayOf(window), windowOf(window), &attributes))
        return DefaultScreen(displayOf(window));
    return XScreenNumberOfScreen(attributes.screen);
}

/// The frame buffer configuration that belongs to a visual.
GLXFBConfig configOfVisual(Display* display, int screen, VisualID visual) {
    int count = 0;
    GLXFBConfig* configs = glXGetFBConfigs(display, screen, &count);
    GLXFBConfig found = nullptr;
    for (int i = 0; i < count && !found; ++i) {
        int id = 0;
        glXGetFBConfigAttrib(display, configs[i], GLX_VISUAL_ID, &id);
        if (static_cast<VisualID>(id) == visual) found = configs[i];
    }
    // Only the array is freed; the configuration in `found` belongs to the display and stays
    // valid.
    if (configs) XFree(configs);
    return found;
}

// Null both when the window can't be queried and when no configuration has its visual.
GLXFBConfig configOfWindow(const NativeWindow& window) {
    XWindowAttributes attributes;
    if (!XGetWindowAttributes(displayOf(window), windowOf(window), &attributes)) return nullptr;
    return configOfVisual(displayOf(window), XScreenNumberOfScreen(attributes.screen),
                          XVisualIDFromVisual(attributes.visual));
}

/// The visual of the best configuration for the request, 0 for none.
int32_t chooseVisual(Display* display, int screen, const PixelFormatRequest& request, int32_t samples) {
    // These are minimums: 24 or 32 colour bits ask for 8 per channel, while 16 asks for 1, which
    // any colour format meets.
    const int channelBits = request.colorBits >= 24 ? 8 : 1;
    // Four samples ask for one sample buffer with 4 samples; one sample asks for 0 and 0, so that
    // formats without multisampling fit.
    const int attributes[] = {GLX_DRAWABLE_TYPE,
                              GLX_WINDOW_BIT,
                              GLX_X_RENDERABLE,
                              True,
                              GLX_DOUBLEBUFFER,
                              True,
                              GLX_RED_SIZE,
                              channelBits,
                              GLX_GREEN_SIZE,
                              channelBits,
                              GLX_BLUE_SIZE,
                              channelBits,
                              GLX_ALPHA_SIZE,
                              request.alphaBits,
                              GLX_DEPTH_SIZE,
                              request.depthBits,
                              GLX_STENCIL_SIZE,
                              request.stencilBits,
                              GLX_SAMPLE_BUFFERS,
                              samples > 1,
                              GLX_SAMPLES,
                              samples > 1 ? samples : 0,
                              None};
    int count = 0;
    GLXFBConfig* configs = glXChooseFBConfig(display, screen, attributes, &count);
    int visual = 0;
    // GLX sorts the best match first, so the first configuration with a visual wins. An id of 0
    // means that it has none and can't be used for a window.
    for (int i = 0; i < count && !visual; ++i) glXGetFBConfigAttrib(display, configs[i], GLX_VISUAL_ID, &visual);
    if (configs) XFree(configs);
    return visual;
}

/// Windows of ours, which hold their own connection when they have no neighbour.
struct OwnWindow {
    NativeWindow window;
    // X doesn't free a colormap together with its window, so it is kept for `destroyWindow`.
    Colormap colors;
    // True when `createWindow` opened the connection, which `destroyWindow` then closes.
    bool ownsDisplay;
};
// No lock protects the list: it relies on all calls coming from the thread that draws.
std::vector<OwnWindow> ownWindows;

}  // namespace

// The window is never mapped, which keeps it hidden. Without a neighbour it gets its own
// connection to the default display.
NativeWindow createWindow(const char* title, const WindowFrame& frame, const NativeWindow& neighbour, int32_t format,
                          WindowStep* failed) {
    // Written before anything can fail, and left so on success: only an empty result gives it a
    // meaning.
    if (failed) *failed = WindowStep::Creation;
    const bool ownsDisplay = !neighbour.deviceContext;
    Display* display = ownsDisplay ? XOpenDisplay(nullptr) : displayOf(neighbour);
    if (!display) {
        lastXError = "There is no display";
        return {};
    }
    Window window = 0;
    Colormap colors = 0;
    {
        // The block ends the guard before the display may be closed below.
        XErrorGuard guard(display);
        // Without a format, the defaults of `PixelFormatRequest` apply with a single sample. If
        // nothing fits, the visual is 0, which no visual has as its number, and the branch for the
        // error follows.
        const int32_t visual = format ? format : chooseVisual(display, screenOf({display, neighbour.window}), {}, 1);
        XVisualInfo wanted{};
        wanted.visualid = static_cast<VisualID>(visual);
        int count = 0;
        XVisualInfo* info = XGetVisualInfo(display, VisualIDMask, &wanted, &count);
        if (info && count) {
            XSetWindowAttributes attributes{};
            const Window root = RootWindow(display, info->screen);
            // A visual that differs from the root window's needs its own colormap and a border
            // pixel; with the inherited ones the server would refuse the window.
            attributes.colormap = colors = XCreateColormap(display, root, info->visual, AllocNone);
            window = XCreateWindow(display, root, frame.x, frame.y, static_cast<unsigned>(frame.width),
                                   static_cast<unsigned>(frame.height), 0, info->depth, InputOutput, info->visual,
                                   CWBorderPixel | CWColormap, &attributes);
            XStoreName(display, window, title);
        } else {
            lastXError = "The display has no OpenGL (GLX), or not this format";
        }
        if (info) XFree(info);
        // `XCreateWindow` returns an id that the client has made up, before the server has
        // answered. Only the guard tells whether the window really exists.
        if (!guard.succeeded()) window = 0;
    }
    if (!window) {
        if (ownsDisplay) XCloseDisplay(display);
        return {};
    }
    const NativeWindow created = {display, reinterpret_cast<void*>(window)};
    ownWindows.push_back({created, colors, ownsDisplay});
    return created;
}

// Acts only on windows from `createWindow`: one of the host's, or one that was destroyed before,
// isn't in the list and is left alone.
void destroyWindow(const NativeWindow& window) {
    const auto own = std::find_if(ownWindows.begin(), ownWindows.end(),
                                  [&](const OwnWindow& known) { return known.window == window; });
    if (own == ownWindows.end()) return;
    // A copy, because erasing invalidates the iterator while the colormap and the ownership are
    // still needed.
    const OwnWindow closing = *own;
    ownWindows.erase(own);
    // The entry is gone from the list by now, but on a lost display nothing more is sent and the
    // connection isn't closed.
    if (XErrorGuard::isLost(displayOf(window))) return;
    {
        XErrorGuard guard(displayOf(window));
        XDestroyWindow(displayOf(window), windowOf(window));
        XFreeColormap(displayOf(window), closing.colors);
    }
    if (closing.ownsDisplay) XCloseDisplay(displayOf(window));
}

// Each call on a living display waits for the server's answer. A lost display, or a window whose
// attributes can't be read, counts as closed.
bool isClosed(const NativeWindow& window) {
    XErrorGuard guard(displayOf(window));
    XWindowAttributes attributes;
    if (!XErrorGuard::isLost(displayOf(window)) &&
        XGetWindowAttributes(displayOf(window), windowOf(window), &attributes))
        return false;
    guard.succeeded();  // notes what happened
    return true;
}

// The sizes start at 0 and stay so when the display is lost or the request fails, which gives the
// empty frame that the caller expects.
WindowFrame insideOf(const NativeWindow& window) {
    XErrorGuard guard(displayOf(window));
    Window root = 0;
    int x = 0, y = 0;
    unsigned width = 0, height = 0, border = 0, depth = 0;
    if (!XErrorGuard::isLost(displayOf(window)))
        XGetGeometry(displayOf(window), windowOf(window), &root, &x, &y, &width, &height, &border, &depth);
    return {0, 0, static_cast<int32_t>(width), static_cast<int32_t>(height)};
}

// X reports the pointer relative to the window already, so nothing is converted.
WindowPoint wheelPosition(const NativeWindow&, WindowPoint reported) { return reported; }

void stopTouchMessages(const NativeWindow&) {}

// The number is the visual's id, the same kind that `chooseVisual` returns, so it can be passed to
// `createWindow` as a format.
int32_t fixedPixelFormat(const NativeWindow& window) {
    if (XErrorGuard::isLost(displayOf(window))) return 0;
    XErrorGuard guard(displayOf(window));
    XWindowAttributes attributes;
    if (!XGetWindowAttributes(displayOf(window), windowOf(window), &attributes)) return 0;
    return static_cast<int32_t>(XVisualIDFromVisual(attributes.visual));
}

int32_t choosePixelFormat(const NativeWindow& window, const PixelFormatRequest& request) {
    XErrorGuard guard(displayOf(window));
    // The fixed 1 overrides `request.samples`, which is 4 by default.
    return chooseVisual(displayOf(window), screenOf(window), request, 1);
}

// Needs no current context on this system, and never returns `Unsupported`: a display without
// multisampling simply gives `NoneFits`.
MultisampledFormat chooseMultisampledFormat(const NativeWindow& window, const PixelFormatRequest& request,
                                            int32_t& format) {
    XErrorGuard guard(displayOf(window));
    const int32_t visual = chooseVisual(displayOf(window), screenOf(window), request, request.samples);
    if (!visual) return MultisampledFormat::NoneFits;
    format = visual;
    return MultisampledFormat::Found;
}

// The visual was settled when the window was made, so all that can fail here is that the window is
// gone.
bool setPixelFormat(const NativeWindow& window, int32_t) { return !isClosed(window); }

bool describePixelFormat(const NativeWindow& window, PixelFormatRequest& format) {
    XErrorGuard guard(displayOf(window));
    GLXFBConfig config = configOfWindow(window);
    if (!config) return false;
    const auto attribute = [&](int name) {
        int value = 0;
        glXGetFBConfigAttrib(displayOf(window), config, name, &value);
        return value;
    };
    // The order must follow the fields of `PixelFormatRequest`. GLX_BUFFER_SIZE counts alpha too:
    // four channels of 8 bits give 32.
    format = {attribute(GLX_SAMPLES), attribute(GLX_BUFFER_SIZE), attribute(GLX_ALPHA_SIZE), attribute(GLX_DEPTH_SIZE),
              attribute(GLX_STENCIL_SIZE)};
    return true;
}

namespace {

/// A thread can't have a context of EGL and one of GLX.
void releaseEGL() {
    if (eglGetCurrentContext()) eglMakeCurrent(eglGetCurrentDisplay(), EGL_NO_SURFACE, EGL_NO_SURFACE, EGL_NO_CONTEXT);
}

}  // namespace

GLContext createContext(const NativeWindow& window) {
    XErrorGuard guard(displayOf(window));
    GLXFBConfig config = configOfWindow(window);
    if (!config) {
        lastXError = "The window's visual can't be drawn with OpenGL";
        return nullptr;
    }
    int isDoubleBuffered = 0;
    glXGetFBConfigAttrib(displayOf(window), config, GLX_DOUBLEBUFFER, &isDoubleBuffered);
    // `glXSwapBuffers` has no effect on a single-buffered window, so such a visual is refused
    // here, with a reason, rather than when drawing.
    if (!isDoubleBuffered) {
        lastXError = "The window's visual is not double-buffered";
        return nullptr;
    }
    // The null means that the context shares no textures or other objects with another one; True
    // asks for direct rendering.
    GLXContext context = glXCreateNewContext(displayOf(window), config, GLX_RGBA_TYPE, nullptr, True);
    // The handle may be non-null although the server refused the context, so the guard has the
    // last word.
    return guard.succeeded() ? context : nullptr;
}

bool makeCurrent(const NativeWindow& window, GLContext context) {
    if (isClosed(window)) return false;  // else the driver makes buffers of any size, and may crash
    XErrorGuard guard(displayOf(window));
    releaseEGL();
    return glXMakeCurrent(displayOf(window), windowOf(window), static_cast<GLXContext>(context));
}

// Releases whichever kind the thread has. A GLX context on a lost display stays current here;
// `deleteContext` can still release it.
void makeNoneCurrent() {
    releaseEGL();
    Display* display = glXGetCurrentDisplay();
    if (!display || XErrorGuard::isLost(display)) return;
    XErrorGuard guard(display);
    glXMakeCurrent(display, None, nullptr);
}

// GLX also returns null when no context is current, so a null argument needs its own test or it
// would count as current.
bool isCurrent(GLContext context) { return context && glXGetCurrentContext() == context; }

void deleteContext(const NativeWindow& window, GLContext context) {
    const XErrorGuard guard(displayOf(window));
    // Also on a lost display: while its context is current, the thread draws nowhere else.
    if (isCurrent(context)) glXMakeCurrent(displayOf(window), None, nullptr);
    if (XErrorGuard::isLost(displayOf(window))) return;
    // GLX puts off destroying a context that is current, which is why it is released first. On a
    // lost display it is only released, not destroyed.
    glXDestroyContext(displayOf(window), static_cast<GLXContext>(context));
}

/// The thread's context of GLX or EGL, and what it draws on.
struct DrawingScope::Host {
    explicit Host(const NativeWindow& window) : errors(displayOf(window)) {}

    // Must stay the first member: it is constructed before the queries below run and destroyed
    // after them, so it covers the whole life of the scope, including the restoring in the
    // destructor.
    XErrorGuard errors;

    // These initialisers take their values when `Host` is constructed, so that has to happen
    // before any context is switched.
    Display* display = glXGetCurrentDisplay();
    GLXDrawable drawable = glXGetCurrentDrawable(), readable = glXGetCurrentReadDrawable();
    GLXContext context = glXGetCurrentContext();

    EGLDisplay displayOfEGL = eglGetCurrentDisplay();
    EGLSurface surface = eglGetCurrentSurface(EGL_DRAW), readSurface = eglGetCurrentSurface(EGL_READ);
    EGLContext contextOfEGL = eglGetCurrentContext();
};

// `host_` is filled in the initialiser list, before the body replaces the current context.
DrawingScope::DrawingScope(const NativeWindow& window, GLContext context) : host_(std::make_unique<Host>(window)) {
    // A context that is current already and equals ours isn't the host's, so it isn't restored. A
    // scope inside another one with the same context therefore leaves none current when it ends.
    if (host_->context == context) host_->context = nullptr;
    // If ours can't be made current, the host's is still released, so that our calls can't change
    // its state.
    if (!context || !makeCurrent(window, context)) makeNoneCurrent();
}

DrawingScope::~DrawingScope() {
    // Ours has to go first, since the host's context may be of the other kind and the thread can't
    // hold both.
    makeNoneCurrent();
    if (host_->contextOfEGL)
        eglMakeCurrent(host_->displayOfEGL, host_->surface, host_->readSurface, host_->contextOfEGL);
    // A host with EGL, or with no context at all, has nothing to restore in GLX.
    if (!host_->context || XErrorGuard::isLost(host_->display)) return;
    const XErrorGuard guard(host_->display);  // the host may have closed the window that it drew on last
    glXMakeContextCurrent(host_->display, host_->drawable, host_->readable, host_->context);
}

// The swap is only a request to the server and returns nothing, so its failure shows in the guard
// alone.
bool swapBuffers(const NativeWindow& window) {
    if (XErrorGuard::isLost(displayOf(window))) return false;
    XErrorGuard guard(displayOf(window));
    glXSwapBuffers(displayOf(window), windowOf(window));
    return guard.succeeded();
}

void setSwapInterval(const NativeWindow& window, int32_t interval) {
    if (XErrorGuard::isLost(displayOf(window))) return;
    XErrorGuard guard(displayOf(window));
    using SwapInterval = void (*)(Display*, GLXDrawable, int);
    // A non-null address doesn't prove support, since GLX may return one for any name that it
    // knows; the extension string of the window's screen has to list the extension too.
    const auto set =
        reinterpret_cast<SwapInterval>(glXGetProcAddressARB(reinterpret_cast<const GLubyte*>("glXSwapIntervalEXT")));
    const char* extensions = glXQueryExtensionsString(displayOf(window), screenOf(window));
    if (!set || !extensions || std::string_view(extensions).find("GLX_EXT_swap_control") == std::string_view::npos)
        return;
    set(displayOf(window), windowOf(window), interval);
}

namespace {

/// The one context without a window, made when it is first needed.
struct OffscreenContext {
    EGLDisplay display = nullptr;
    // Stays null when any step of the setup fails, and `makeOffscreenContextCurrent` tests just
    // that.
    EGLContext context = nullptr;

    OffscreenContext() {
        constexpr EGLenum surfacelessPlatform = 0x31DD;
        display = eglGetPlatformDisplay(surfacelessPlatform, nullptr, nullptr);
        // EGL looks for configurations for windows unless told otherwise, so pbuffers are named
        // here, although none is made: the context is used without a surface.
        const EGLint attributes[] = {EGL_SURFACE_TYPE, EGL_PBUFFER_BIT, EGL_RENDERABLE_TYPE, EGL_OPENGL_BIT, EGL_NONE};
        EGLConfig config;
        EGLint count = 0;
        // The chain stops at the first step that fails. `eglBindAPI` must come before
        // `eglCreateContext`, which would otherwise make a context for OpenGL ES.
        const bool isReady = display && eglInitialize(display, nullptr, nullptr) && eglBindAPI(EGL_OPENGL_API) &&
                             eglChooseConfig(display, attributes, &config, 1, &count) && count > 0;
        if (isReady) context = eglCreateContext(display, config, EGL_NO_CONTEXT, nullptr);
    }
};

}  // namespace

bool makeOffscreenContextCurrent() {
    // Built at the first call and kept until the process ends. A failure is kept too: later calls
    // return false without another attempt.
    static const OffscreenContext offscreen;
    return offscreen.context && eglMakeCurrent(offscreen.display, EGL_NO_SURFACE, EGL_NO_SURFACE, offscreen.context);
}

std::string lastErrorDescription() { return lastXError; }

}  // namespace platform
