#include <gtest/gtest.h>
#include <vendramix.h>

#include "platform/gl_surface.h"

// Last, since it defines words such as None.
#include <X11/Xlib.h>
#include <sys/socket.h>

namespace {

constexpr int survived = 42;

[[noreturn]] void drawWhileTheServerDies() {
    const platform::NativeWindow window = platform::createWindow("Host", {});
    mtLibrary* map = mtCreate(nullptr, window.deviceContext, window.window);
    if (!map) std::_Exit(EXIT_FAILURE);
    mtInit(map);
    mtUpdate(map);
    shutdown(ConnectionNumber(static_cast<Display*>(window.deviceContext)), SHUT_RDWR);
    mtUpdate(map);
    mtUpdate(map);
    mtDestroy(map);
    platform::destroyWindow(window);
    std::_Exit(survived);
}

}  // namespace

// In a process of its own: the context of a lost display stays current, and its thread can never have another.
TEST(LostDisplay, EndsThePictureButNotTheProcess) {
    const platform::NativeWindow window = platform::createWindow("Host", {});
    if (!window) GTEST_SKIP() << "There is no display";
    platform::destroyWindow(window);
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    EXPECT_EXIT(drawWhileTheServerDies(), testing::ExitedWithCode(survived), "");
}
