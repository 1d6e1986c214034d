/*
 * Checks that the map and the platform layer cope with a lost X connection or a closed window, and
 * that the screen's density follows the X resources. Losing a connection can end a process, so
 * those scenarios run in child processes that report through their exit code. Only a child that
 * gets to its last line exits with `survived`.
 */
#include <gtest/gtest.h>
#include <vendramix.h>

#include "platform/gl_surface.h"
#include "platform/screen.h"

// Last, since it defines words such as None.
#include <X11/Xlib.h>
#include <X11/Xresource.h>
#include <sys/socket.h>

namespace {

constexpr int survived = 42;

[[noreturn]] void drawWhileTheServerDies() {
    const platform::NativeWindow window = platform::createWindow("Host", {});
    mtLibrary* map = mtCreate(nullptr, window.deviceContext, window.window);
    if (!map) std::_Exit(EXIT_FAILURE);
    mtInit(map);
    mtUpdate(map);
    // Cuts the connection but leaves the descriptor open, so Xlib finds it dead at its next use,
    // as if the server had died.
    shutdown(ConnectionNumber(static_cast<Display*>(window.deviceContext)), SHUT_RDWR);
    mtUpdate(map);
    // The update before this one may be the first to notice the loss; this one runs when it is
    // already known.
    mtUpdate(map);
    mtDestroy(map);
    platform::destroyWindow(window);
    std::_Exit(survived);
}

/// As a kiosk does whose X server has restarted. The new display usually gets the address of the old one.
[[noreturn]] void connectAnewWhenTheServerDies() {
    int hostsCalls = 0;
    // Returning from this handler isn't enough to go on: Xlib then calls the exit handler of the
    // display, which ends the process by default. Hence the one below, set for each connection.
    XSetIOErrorHandler([](Display*) { return 0; });
    for (int connection = 0; connection < 3; ++connection) {
        Display* display = XOpenDisplay(nullptr);
        XSetIOErrorExitHandler(
            display, [](Display*, void* calls) { ++*static_cast<int*>(calls); }, &hostsCalls);
        const Window window = XCreateSimpleWindow(display, DefaultRootWindow(display), 0, 0, 64, 64, 0, 0, 0);
        mtLibrary* map = mtCreate(nullptr, display, reinterpret_cast<void*>(window));
        // The code tells which round failed, and 0 to 2 can't be mistaken for `survived`.
        if (!map) std::_Exit(connection);
        mtInit(map);
        mtUpdate(map);
        // Either of them may be the first to notice.
        shutdown(ConnectionNumber(display), SHUT_RDWR);
        // In the first and the third round the host notices the loss, in the second the map does.
        if (connection != 1) XSync(display, False);
        mtUpdate(map);
        mtDestroy(map);
        XCloseDisplay(display);
    }
    // One call for each of the three lost connections: the map must neither keep the host's
    // handler from being called nor cause a second call.
    std::_Exit(hostsCalls == 3 ? survived : EXIT_FAILURE);
}

}  // namespace

// In processes of their own, which are to survive it.
TEST(LostDisplay, EndsThePictureButNotTheProcess) {
    // Looks for a display before the children start, as one without it could only fail there.
    const platform::NativeWindow window = platform::createWindow("Host", {});
    if (!window) GTEST_SKIP() << "There is no display";
    platform::destroyWindow(window);
    // Starts the child by running the program anew instead of only forking, which is unreliable
    // once there are threads.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    EXPECT_EXIT(drawWhileTheServerDies(), testing::ExitedWithCode(survived), "");
    EXPECT_EXIT(connectAnewWhenTheServerDies(), testing::ExitedWithCode(survived), "");
}

TEST(ClosedWindow, IsDrawnOnNoMore) {
    const platform::NativeWindow other = platform::createWindow("Another", {});
    if (!other) GTEST_SKIP() << "There is no display";
    const platform::NativeWindow window = platform::createWindow("Host", {}, other);
    const platform::GLContext context = platform::createContext(window);
    // The context outlives its window here. Making it current must fail with a description, and
    // deleting it must still work.
    platform::destroyWindow(window);
    EXPECT_FALSE(platform::makeCurrent(window, context));
    EXPECT_NE(platform::lastErrorDescription(), "");
    platform::deleteContext(window, context);
    platform::destroyWindow(other);
}

TEST(Screen, IsAsFineAsTheDesktopSays) {
    auto* display = XOpenDisplay(nullptr);
    if (!display) GTEST_SKIP() << "There is no display";
    // A fraction is kept, while zero or a word in place of the number leads to the default of 96.
    const struct {
        const char* resources;
        double dots;
    } cases[] = {{"Xft.dpi: 192", 192}, {"Xft.dpi: 120.5", 120.5}, {"Xft.dpi: 0", 96}, {"Xft.dpi: high", 96}, {"", 96}};
    for (const auto& c : cases) {
        const XrmDatabase resources = XrmGetStringDatabase(c.resources);
        XrmSetDatabase(display, resources);
        EXPECT_EQ(platform::screenDotsPerInch({display, nullptr}), c.dots) << c.resources;
        // Detached before it is destroyed, so the display doesn't keep a pointer to freed memory.
        XrmSetDatabase(display, nullptr);
        XrmDestroyDatabase(resources);
    }
    XCloseDisplay(display);
}
