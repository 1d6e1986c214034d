#pragma once

#include <cstdint>
#include <memory>
#include <string>

/// Drawing with OpenGL on a window. Everything here belongs to the thread that draws.
namespace platform {

/// A window as hosts name it: on Windows its HDC and HWND, on Linux the Display* and the number of the Window.
struct NativeWindow {
    void* deviceContext = nullptr;
    void* window = nullptr;

    explicit operator bool() const { return deviceContext && window; }
    friend bool operator==(const NativeWindow&, const NativeWindow&) = default;
};

/// What a picture needs; after a choice, what it got.
struct PixelFormatRequest {
    int32_t samples = 4;
    int32_t colorBits = 32;
    int32_t alphaBits = 8;
    int32_t depthBits = 24;
    int32_t stencilBits = 8;
};

struct WindowFrame {
    int32_t x = 0, y = 0, width = 64, height = 64;

    friend bool operator==(const WindowFrame&, const WindowFrame&) = default;
};

/// Pixels from the upper left corner of a window's inside.
struct WindowPoint {
    int32_t x = 0, y = 0;
};

/// An OpenGL context, to be used with a window of its pixel format.
using GLContext = void*;

/// What a window takes. On Linux it is all one step.
enum class WindowStep { Registration, Creation, DeviceContext };

/// A hidden top-level window on the same display as `neighbour`, or on the default one. The format is a number from
/// one of the functions below, or 0. What fails gives an empty window: `failed` is the step, and
/// `lastErrorDescription` tells why.
NativeWindow createWindow(const char* title, const WindowFrame& frame, const NativeWindow& neighbour = {},
                          int32_t format = 0, WindowStep* failed = nullptr);
void destroyWindow(const NativeWindow& window);
/// Whether the window or its display is gone, which is for good.
bool isClosed(const NativeWindow& window);
/// The size of the window's inside, at (0, 0); without width and height once the window is gone.
WindowFrame insideOf(const NativeWindow& window);
/// Where in the window the mouse was for a wheel message with that position: Windows counts it from the screen's
/// corner.
WindowPoint wheelPosition(const NativeWindow& window, WindowPoint reported);
/// The system sends the window no touch messages any more.
void stopTouchMessages(const NativeWindow& window);

/// The format that the window has from its beginning, as each has on Linux; 0 where it takes one later.
int32_t fixedPixelFormat(const NativeWindow& window);
/// The nearest format with one sample; 0 when there is none.
int32_t choosePixelFormat(const NativeWindow& window, const PixelFormatRequest& request);
enum class MultisampledFormat { Found, NoneFits, Unsupported };
/// Needs a current context. The format is only written when one is found.
MultisampledFormat chooseMultisampledFormat(const NativeWindow& window, const PixelFormatRequest& request,
                                            int32_t& format);
/// A window takes a format once: one that has its own already keeps it, where OpenGL can draw with that. On Linux its
/// visual has decided, and any format is accepted.
bool setPixelFormat(const NativeWindow& window, int32_t format);
/// The format that the window has; false, with nothing written, where the system won't tell.
bool describePixelFormat(const NativeWindow& window, PixelFormatRequest& format);

/// Null on failure.
GLContext createContext(const NativeWindow& window);
bool makeCurrent(const NativeWindow& window, GLContext context);
void makeNoneCurrent();
bool isCurrent(GLContext context);
/// Also when it is current.
void deleteContext(const NativeWindow& window, GLContext context);
/// For all that is done with OpenGL in a call of the host. While it lives, a window or display that goes away makes
/// calls fail, where some systems would end the process.
///
/// The host may draw with OpenGL too. Its context is not current meanwhile, whatever fails here, and is again at the
/// end. Where there was none, none stays on Linux, whose threads can't have contexts of two kinds; on Windows the last
/// one does.
class DrawingScope {
public:
    /// Makes `context` current, which is ours, or none if it is null or that fails.
    explicit DrawingScope(const NativeWindow& window, GLContext context = nullptr);
    ~DrawingScope();
    DrawingScope(const DrawingScope&) = delete;
    DrawingScope& operator=(const DrawingScope&) = delete;

private:
    struct Host;
    std::unique_ptr<Host> host_;
};

/// Also false for a single frame that the system refuses: `isClosed` tells whether the window is gone.
bool swapBuffers(const NativeWindow& window);
/// 0 doesn't wait for the screen.
void setSwapInterval(const NativeWindow& window, int32_t interval);

/// A context without a window, current from now on; false where the system has none.
bool makeOffscreenContextCurrent();

/// The system's last error on this thread, with its code.
std::string lastErrorDescription();

}  // namespace platform
