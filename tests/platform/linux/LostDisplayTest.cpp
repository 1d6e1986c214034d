#include <gtest/gtest.h>
#include <vendramix.h>

#include "platform/gl_surface.h"

// Last, since it defines words such as None.
#include <X11/Xlib.h>
#include <sys/socket.h>

TEST(LostDisplay, EndsThePictureButNotTheProcess) {
    const platform::NativeWindow window = platform::createWindow("Host", {});
    if (!window) GTEST_SKIP() << "There is no display";
    mtLibrary* map = mtCreate(nullptr, window.deviceContext, window.window);
    ASSERT_NE(map, nullptr);
    mtInit(map);
    mtUpdate(map);
    shutdown(ConnectionNumber(static_cast<Display*>(window.deviceContext)), SHUT_RDWR);  // as when the server dies
    mtUpdate(map);
    mtUpdate(map);
    mtDestroy(map);
    platform::destroyWindow(window);
}
