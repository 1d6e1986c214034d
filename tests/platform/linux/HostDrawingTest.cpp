/*
 * Lets a host use X and OpenGL beside the map in one process and checks that neither disturbs the
 * other. SetUp first draws the map undisturbed and keeps that picture; the tests then start it
 * again while the host draws through EGL, causes X errors from another thread, or offers a window
 * on a second screen. They draw frames until the map looks like the kept picture, and check the
 * host's own output along the way.
 */
#include <thread>

#include "core/threads/BaseEventLoop.h"
#include "fixtures/HostedMap.h"

// Last, since they define words such as None. A window has another name here than the engine's own class.
#define Window WindowOfX
#include <EGL/egl.h>
#include <GL/glx.h>
#undef Window

namespace {

/// What a host draws through EGL, as newer toolkits do: a texture that it made once, stretched over its window.
class DrawingThroughEGL {
public:
    // In memory on a little-endian machine the bytes are 99 66 33 FF, so red is 0x99 and blue
    // 0x33. Upload and reading back use the same layout, so the number survives the round trip.
    // The alpha is full because a window without an alpha channel reads as opaque.
    static constexpr uint32_t color = 0xFF336699;

    DrawingThroughEGL() {
        window_ = XCreateSimpleWindow(display_, DefaultRootWindow(display_), 0, 0, side, side, 0, 0, 0);
        const EGLDisplay display = eglGetDisplay(display_);
        EGLConfig configs[256];
        EGLint count = 0;
        const EGLint wanted[] = {EGL_SURFACE_TYPE, EGL_WINDOW_BIT, EGL_RENDERABLE_TYPE, EGL_OPENGL_BIT, EGL_NONE};
        if (!eglInitialize(display, nullptr, nullptr) || !eglBindAPI(EGL_OPENGL_API) ||
            !eglChooseConfig(display, wanted, configs, std::size(configs), &count))
            return;
        // The simple window above has its parent's visual, here the default one. A surface can be
        // made only with a configuration for that same visual, so the loop takes the first that
        // matches.
        const auto visual = static_cast<EGLint>(XVisualIDFromVisual(DefaultVisual(display_, DefaultScreen(display_))));
        for (EGLConfig config : std::span(configs, static_cast<std::size_t>(count))) {
            EGLint visualOfConfig = 0;
            eglGetConfigAttrib(display, config, EGL_NATIVE_VISUAL_ID, &visualOfConfig);
            if (visualOfConfig != visual) continue;
            surface_ = eglCreateWindowSurface(display, config, window_, nullptr);
            context_ = eglCreateContext(display, config, EGL_NO_CONTEXT, nullptr);
            break;
        }
        if (!eglMakeCurrent(display, surface_, surface_, context_) || !loadGLFunctions()) return;
        GLuint texture = 0, framebuffer = 0;
        glGenTextures(1, &texture);
        glBindTexture(GL_TEXTURE_2D, texture);
        glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, 1, 1, 0, GL_RGBA, GL_UNSIGNED_BYTE, &color);
        glGenFramebuffers(1, &framebuffer);
        // With the texture attached to a framebuffer, draw() can copy it to the window without
        // shaders or vertices.
        glBindFramebuffer(GL_READ_FRAMEBUFFER, framebuffer);
        glFramebufferTexture2D(GL_READ_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D, texture, 0);
        framebuffer_ = framebuffer;
    }
    ~DrawingThroughEGL() {
        // EGL puts off destroying a context that is still current, so it is released first. The
        // connection is closed last, since EGL works through it.
        platform::makeNoneCurrent();
        eglTerminate(eglGetDisplay(display_));
        XCloseDisplay(display_);
    }

    /// Draws a frame, and returns what it looks like. Relies on the context being current still.
    uint32_t draw() {
        // Doesn't make its context current again: if the map had left another one current, this
        // would draw in the wrong place and the colour would differ.
        glBindFramebuffer(GL_READ_FRAMEBUFFER, framebuffer_);
        glBlitFramebuffer(0, 0, 1, 1, 0, 0, side, side, GL_COLOR_BUFFER_BIT, GL_NEAREST);
        // Back to the window's own buffer, so the pixel below comes from what was drawn and not
        // from the texture.
        glBindFramebuffer(GL_READ_FRAMEBUFFER, 0);
        uint32_t drawn = 0;
        // Has to precede the swap, after which the content of the back buffer is undefined.
        glReadPixels(side / 2, side / 2, 1, 1, GL_RGBA, GL_UNSIGNED_BYTE, &drawn);
        eglSwapBuffers(eglGetCurrentDisplay(), surface_);
        return drawn;
    }

private:
    static constexpr int side = 64;

    Display* const display_ = XOpenDisplay(nullptr);
    WindowOfX window_ = 0;
    EGLSurface surface_ = EGL_NO_SURFACE;
    EGLContext context_ = EGL_NO_CONTEXT;
    GLuint framebuffer_ = 0;
};

/// The map beside what its host draws, and what the map looks like alone.
class HostDrawing : public HostedMap {
protected:
    void SetUp() override {
        HostedMap::SetUp();
        if (IsSkipped()) return;
        start();
        const ScenePicture empty = picture();
        settings.set("vector_sources_set"_S, 98);  // airspaces
        start();
        settle();
        alone.emplace(picture());
        // Proves that the airspaces are in the picture. If it were nearly empty, looking like it
        // would say nothing about the map.
        ASSERT_GT(differingPixels(*alone, empty), 1000);
        end();
    }
    bool comesToLookAsAlone() {
        return framesUntil([&] { return differingPixels(picture(), *alone) < 50; });
    }

    // No window has this id. The request is sent without waiting, so the error arrives some time
    // later, when the connection is next read.
    static void causeError(Display* display) { XMapWindow(display, 1); }

    std::optional<ScenePicture> alone;
};

// Xlib has one error handler for the process and calls it on whichever thread reads the error,
// hence the atomic.
std::atomic<int> errorsOfHost = 0;
int countError(Display*, XErrorEvent*) {
    ++errorsOfHost;
    return 0;
}
int ignoreError(Display*, XErrorEvent*) { return 0; }

}  // namespace

TEST_F(HostDrawing, ThroughEGLAndTheMapLeaveEachOtherAlone) {
    start();
    EXPECT_EQ(glXGetCurrentContext(), nullptr) << "or the host couldn't use EGL";
    end();

    DrawingThroughEGL host;
    ASSERT_EQ(host.draw(), host.color);
    start();
    ASSERT_NE(map, nullptr);
    EXPECT_TRUE(framesUntil([&] {
        EXPECT_EQ(host.draw(), host.color);
        return differingPixels(picture(), *alone) < 50;
    }));

    // The map loses its window while it lives on. Its next frames must neither crash nor take the
    // host's context away.
    platform::destroyWindow(std::exchange(window, {}));
    for (int frames = 0; frames < 3; ++frames) {
        frame();
        EXPECT_EQ(host.draw(), host.color);
    }
    end();
    EXPECT_EQ(host.draw(), host.color);
}

TEST_F(HostDrawing, ThatCausesErrorsOfXIsNoConcernOfTheMap) {
    const XErrorHandler before = XSetErrorHandler(countError);
    errorsOfHost = 0;
    std::atomic<bool> isOver = false;
    int errors = 0, wrongPixels = 0;
    std::thread other([&] {
        Display* display = XOpenDisplay(nullptr);
        const int screen = DefaultScreen(display);
        const Pixmap picture = XCreatePixmap(display, RootWindow(display, screen), 8, 8,
                                             static_cast<unsigned>(DefaultDepth(display, screen)));
        // Each round causes one error, fills the pixmap with a new colour and reads it back.
        // XGetImage waits for its reply, so the error of the round has come in by then; a wrong
        // pixel means that requests or replies were disturbed.
        for (unsigned long color = 0; !isOver; color = (color + 1) & 0xFFFFFF) {
            causeError(display);
            ++errors;
            XSetForeground(display, DefaultGC(display, screen), color);
            XFillRectangle(display, picture, DefaultGC(display, screen), 0, 0, 8, 8);
            XImage* image = XGetImage(display, picture, 0, 0, 8, 8, AllPlanes, ZPixmap);
            wrongPixels += XGetPixel(image, 5, 5) != color;
            XDestroyImage(image);
        }
        XCloseDisplay(display);
    });
    auto* display = static_cast<Display*>(window.deviceContext);
    causeError(display);  // is on its way when the map begins
    start();
    EXPECT_NE(map, nullptr);
    EXPECT_TRUE(comesToLookAsAlone());
    isOver = true;
    other.join();
    // With 1000 errors, more than 990 must reach the host's handler. The plain counters can be
    // read here because the thread has been joined.
    EXPECT_GT(errorsOfHost, 0.99 * errors) << "the driver takes a few";
    EXPECT_EQ(wrongPixels, 0);

    // For a single request, and just then there is a frame.
    XSetErrorHandler(ignoreError);
    // The host changes its handler while the map is at work. If the map put back the one it had
    // found before, ignoreError would be in place at the end.
    BaseEventLoop::sharedInstance()->runOnMainThread([] { XSetErrorHandler(countError); });
    frame();
    // Restores the handler and, as the call returns the one it replaces, checks it too.
    EXPECT_EQ(XSetErrorHandler(before), countError);
}

TEST_F(HostDrawing, OnAnotherScreenHasAMapToo) {
    auto* display = static_cast<Display*>(window.deviceContext);
    if (ScreenCount(display) < 2) GTEST_SKIP() << "The display has one screen";
    const WindowOfX there = XCreateSimpleWindow(display, RootWindow(display, 1), 0, 0, width, height, 0, 0, 0);
    // The fixture works with whatever is in its window member, so the other window takes that
    // place for a while. The first one is put back after the map has ended and before the other is
    // destroyed.
    const platform::NativeWindow first = std::exchange(window, {display, reinterpret_cast<void*>(there)});
    start();
    EXPECT_NE(map, nullptr);
    EXPECT_TRUE(comesToLookAsAlone());
    end();
    window = first;
    XDestroyWindow(display, there);
}
