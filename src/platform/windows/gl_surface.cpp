/*
 * Puts OpenGL on Win32 windows: a window is created with its device context, gets a pixel format,
 * and then contexts are made for it and switched. That order matters, since a context needs a
 * device context whose format is set, and the driver's own functions can be looked up only while a
 * context is current. NativeWindow carries both handles from call to call. The window procedure
 * notes destroyed windows in a shared list that isClosed consults. DrawingScope borrows the
 * calling thread's current context for drawing and hands it back to the host.
 */
#include "platform/gl_surface.h"

#include <windows.h>

#include <algorithm>
#include <string_view>
#include <vector>

#include "platform/windows/text.h"

namespace platform {

namespace {

constexpr char className[] = "Orbelk";

HDC contextOf(const NativeWindow& window) { return static_cast<HDC>(window.deviceContext); }
HWND windowOf(const NativeWindow& window) { return static_cast<HWND>(window.window); }

/// Windows of ours that the system destroyed.
std::vector<HWND> closedWindows;

LRESULT CALLBACK windowProcedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    if (message != WM_DESTROY) return DefWindowProcA(window, message, wParam, lParam);
    // Comes when the user closes the window as well as through destroyWindow. The list has no
    // lock, so windows have to be created, queried and destroyed on one thread.
    closedWindows.push_back(window);
    return 0;
}

bool registerClass() {
    WNDCLASSEXA description{};
    description.cbSize = sizeof description;
    // With a device context of its own, a window keeps the same one for life, so NativeWindow can
    // hold on to it and the pixel format stays set.
    description.style = CS_HREDRAW | CS_VREDRAW | CS_OWNDC;
    description.lpfnWndProc = windowProcedure;
    description.hbrBackground = reinterpret_cast<HBRUSH>(COLOR_BTNFACE + 1);
    description.lpszClassName = className;
    // Each new window registers the class again; from the second on the system reports that it
    // exists, which is as good.
    return RegisterClassExA(&description) || GetLastError() == ERROR_CLASS_ALREADY_EXISTS;
}

// This older structure has no place for the number of samples; chooseMultisampledFormat asks the
// driver for those.
PIXELFORMATDESCRIPTOR descriptorFor(const PixelFormatRequest& request) {
    PIXELFORMATDESCRIPTOR descriptor{};
    descriptor.nSize = sizeof descriptor;
    descriptor.nVersion = 1;
    descriptor.dwFlags = PFD_DRAW_TO_WINDOW | PFD_SUPPORT_OPENGL | PFD_DOUBLEBUFFER;
    descriptor.iPixelType = PFD_TYPE_RGBA;
    descriptor.cColorBits = static_cast<BYTE>(request.colorBits);
    descriptor.cAlphaBits = static_cast<BYTE>(request.alphaBits);
    descriptor.cDepthBits = static_cast<BYTE>(request.depthBits);
    descriptor.cStencilBits = static_cast<BYTE>(request.stencilBits);
    return descriptor;
}

/// A function of the driver; null where it has none. Needs a current context.
template <class Function>
Function driverFunction(const char* name) {
    // The answer belongs to the current context, so callers look functions up anew instead of
    // keeping them.
    return reinterpret_cast<Function>(reinterpret_cast<void*>(wglGetProcAddress(name)));
}

// Attributes of the driver's pixel format functions, as their published extension numbers them.
enum FormatAttribute : int {
    DrawToWindow = 0x2001,
    Acceleration = 0x2003,
    SupportOpenGL = 0x2010,
    DoubleBuffer = 0x2011,
    ColorBits = 0x2014,
    AlphaBits = 0x201B,
    DepthBits = 0x2022,
    StencilBits = 0x2023,
    FullAcceleration = 0x2027,
    SampleBuffers = 0x2041,
    Samples = 0x2042,
};

}  // namespace

// On failure the result is empty and `failed`, unless null, names the step that went wrong. The
// two unnamed parameters have no effect here.
NativeWindow createWindow(const char* title, const WindowFrame& frame, const NativeWindow&, int32_t,
                          WindowStep* failed) {
    const auto fail = [failed](WindowStep step) {
        if (failed) *failed = step;
        return NativeWindow{};
    };
    if (!registerClass()) return fail(WindowStep::Registration);
    HWND window = CreateWindowExA(WS_EX_APPWINDOW, className, title, WS_OVERLAPPEDWINDOW, frame.x, frame.y, frame.width,
                                  frame.height, nullptr, nullptr, nullptr, nullptr);
    if (!window) return fail(WindowStep::Creation);
    // The system reuses the numbers of destroyed windows. Without this, a new window with an old
    // number would at once be reported as closed.
    std::erase(closedWindows, window);
    HDC context = GetDC(window);
    if (context) return {context, window};
    // DestroyWindow may overwrite the error, so it is saved and put back for lastErrorDescription.
    const DWORD reason = GetLastError();
    DestroyWindow(window);
    SetLastError(reason);
    return fail(WindowStep::DeviceContext);
}

void destroyWindow(const NativeWindow& window) {
    ReleaseDC(windowOf(window), contextOf(window));
    DestroyWindow(windowOf(window));
}

bool isClosed(const NativeWindow& window) {
    // The list comes first because IsWindow alone would also say yes to a later window that was
    // given the same number.
    return std::find(closedWindows.begin(), closedWindows.end(), windowOf(window)) != closedWindows.end() ||
           !IsWindow(windowOf(window));
}

WindowFrame insideOf(const NativeWindow& window) {
    RECT inside{};
    GetClientRect(windowOf(window), &inside);
    // A client area starts at 0, 0, so its right and bottom edges are its width and height; both
    // are 0 if the call fails.
    return {0, 0, inside.right, inside.bottom};
}

WindowPoint wheelPosition(const NativeWindow& window, WindowPoint reported) {
    // Wheel messages report the pointer in screen coordinates, unlike the other mouse messages.
    POINT point{reported.x, reported.y};
    ScreenToClient(windowOf(window), &point);
    return {point.x, point.y};
}

void stopTouchMessages(const NativeWindow& window) { UnregisterTouchWindow(windowOf(window)); }

int32_t fixedPixelFormat(const NativeWindow&) { return 0; }

int32_t choosePixelFormat(const NativeWindow& window, const PixelFormatRequest& request) {
    const PIXELFORMATDESCRIPTOR descriptor = descriptorFor(request);
    // Finds the nearest format, which needn't match the request; 0 means failure.
    return ChoosePixelFormat(contextOf(window), &descriptor);
}

MultisampledFormat chooseMultisampledFormat(const NativeWindow& window, const PixelFormatRequest& request,
                                            int32_t& format) {
    using Choose = BOOL(WINAPI*)(HDC, const int*, const FLOAT*, UINT, int*, UINT*);
    // Needs a current context, such as the one from makeOffscreenContextCurrent. `format` is
    // written only when the result is Found.
    const auto choose = driverFunction<Choose>("wglChoosePixelFormatARB");
    if (!choose) return MultisampledFormat::Unsupported;
    // Pairs of attribute and value, ended by a single 0.
    const int attributes[] = {DrawToWindow,
                              1,
                              SupportOpenGL,
                              1,
                              Acceleration,
                              FullAcceleration,
                              ColorBits,
                              request.colorBits,
                              AlphaBits,
                              request.alphaBits,
                              DepthBits,
                              request.depthBits,
                              StencilBits,
                              request.stencilBits,
                              DoubleBuffer,
                              1,
                              SampleBuffers,
                              1,
                              Samples,
                              request.samples,
                              0};
    const FLOAT noFloats[] = {0, 0};
    int found = 0;
    UINT count = 0;
    // The driver may succeed and still report no formats, hence the test of the count.
    if (!choose(contextOf(window), attributes, noFloats, 1, &found, &count) || count == 0)
        return MultisampledFormat::NoneFits;
    format = found;
    return MultisampledFormat::Found;
}

bool setPixelFormat(const NativeWindow& window, int32_t format) {
    // A window's format can be set only once. If it has one already, that one is examined instead,
    // and `format` is ignored.
    const int own = GetPixelFormat(contextOf(window));
    PIXELFORMATDESCRIPTOR descriptor{};
    DescribePixelFormat(contextOf(window), own ? own : format, sizeof descriptor, &descriptor);
    if (!own) return SetPixelFormat(contextOf(window), format, &descriptor);
    constexpr DWORD needed = PFD_DRAW_TO_WINDOW | PFD_SUPPORT_OPENGL | PFD_DOUBLEBUFFER;
    // A format set earlier will do if it can draw OpenGL to a window with two buffers in RGBA,
    // even if its depth or samples differ from the request.
    if ((descriptor.dwFlags & needed) == needed && descriptor.iPixelType == PFD_TYPE_RGBA) return true;
    // No system call failed here, so the reason is supplied for lastErrorDescription.
    SetLastError(ERROR_INVALID_PIXEL_FORMAT);
    return false;
}

bool describePixelFormat(const NativeWindow& window, PixelFormatRequest& format) {
    using Describe = BOOL(WINAPI*)(HDC, int, int, UINT, const int*, int*);
    const auto describe = driverFunction<Describe>("wglGetPixelFormatAttribivARB");
    // The values come back in this order, which is also the one in which the request is filled
    // below: samples first, then colour, alpha, depth and stencil.
    const int attributes[] = {Samples, ColorBits, AlphaBits, DepthBits, StencilBits};
    int values[std::size(attributes)];
    const int number = GetPixelFormat(contextOf(window));
    if (!describe || !describe(contextOf(window), number, 0, std::size(attributes), attributes, values)) return false;
    format = {values[0], values[1], values[2], values[3], values[4]};
    return true;
}

GLContext createContext(const NativeWindow& window) { return wglCreateContext(contextOf(window)); }

bool makeCurrent(const NativeWindow& window, GLContext context) {
    return wglMakeCurrent(contextOf(window), static_cast<HGLRC>(context));
}

void makeNoneCurrent() { wglMakeCurrent(nullptr, nullptr); }

bool isCurrent(GLContext context) { return context && wglGetCurrentContext() == context; }

void deleteContext(const NativeWindow&, GLContext context) {
    // Let go of first, so that this thread isn't left with a deleted context. A context that is
    // current on another thread isn't noticed here.
    if (isCurrent(context)) makeNoneCurrent();
    wglDeleteContext(static_cast<HGLRC>(context));
}

// Filled in as it is constructed, before DrawingScope switches anything.
struct DrawingScope::Host {
    HDC window = wglGetCurrentDC();
    HGLRC context = wglGetCurrentContext();
};

DrawingScope::DrawingScope(const NativeWindow& window, GLContext context) : host_(std::make_unique<Host>()) {
    // If our context is current already, nothing is switched, and clearing the host's entry tells
    // the destructor to leave it so. If ours is missing or can't be made current, none is, so that
    // drawing calls don't end up in the host's context.
    if (context && host_->context == context)
        host_->context = nullptr;
    else if (!context || !makeCurrent(window, context))
        makeNoneCurrent();
}

DrawingScope::~DrawingScope() {
    // Also true when the host had no context: ours then stays current, and the next scope takes
    // the short way.
    if (!host_->context) return;
    makeNoneCurrent();
    wglMakeCurrent(host_->window, host_->context);
}

bool swapBuffers(const NativeWindow& window) { return SwapBuffers(contextOf(window)); }

void setSwapInterval(const NativeWindow&, int32_t interval) {
    using SwapInterval = BOOL(WINAPI*)(int);
    // Without the extension the driver keeps its own interval. Needs a current context.
    if (const auto set = driverFunction<SwapInterval>("wglSwapIntervalEXT")) set(interval);
}

bool makeOffscreenContextCurrent() {
    const NativeWindow window = createWindow(className, {});
    // The format has to be set before the context is created. This window exists only to carry a
    // context, so the real window's single chance to set a format is kept until the driver has
    // been asked.
    if (!window || !setPixelFormat(window, choosePixelFormat(window, {}))) return false;
    const GLContext context = createContext(window);
    return context && makeCurrent(window, context);
}

std::string lastErrorDescription() {
    // Read before anything else, as the calls below may change it.
    const DWORD code = GetLastError();
    char number[32];
    // Code 5 gives "0x00000005 == 5".
    std::snprintf(number, sizeof number, "0x%08lX == %lu", code, code);
    wchar_t* text = nullptr;
    const DWORD length =
        FormatMessageW(FORMAT_MESSAGE_ALLOCATE_BUFFER | FORMAT_MESSAGE_FROM_SYSTEM | FORMAT_MESSAGE_IGNORE_INSERTS,
                       nullptr, code, 0, reinterpret_cast<wchar_t*>(&text), 0, nullptr);
    // Nothing was allocated in this case, so there is nothing to free.
    if (!length) return "FormatMessage failed to format the Win32 error code " + std::to_string(code);
    // Copied before the system's buffer is released.
    const std::string message = narrowed({text, length});
    LocalFree(text);
    return message + " (code: " + number + ")";
}

}  // namespace platform
