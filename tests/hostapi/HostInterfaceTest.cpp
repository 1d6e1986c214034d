#include <GL/glew.h>
#include <gtest/gtest.h>
#include <vendramix.h>

#include "graphics/context/OGLContext.h"
#include "platform/gl_surface.h"

namespace {

/// Calls the C interface as a host does, on a window of its own.
class HostInterface : public testing::Test {
protected:
    void SetUp() override {
        otherWindow = platform::createWindow("Another of the host's", {});
        if (!otherWindow) GTEST_SKIP() << "There is no display: " << platform::lastErrorDescription();
        window = platform::createWindow("Host", {0, 0, 320, 200}, otherWindow);
        map = mtCreate(nullptr, window.deviceContext, window.window);
        ASSERT_NE(map, nullptr);
    }
    void TearDown() override {
        if (map) mtDestroy(map);
        if (window) platform::destroyWindow(window);
        if (otherWindow) platform::destroyWindow(otherWindow);
    }

    platform::NativeWindow otherWindow, window;
    mtLibrary* map = nullptr;
};

}  // namespace

TEST_F(HostInterface, DrawsIntoTheWholeWindowFromTheFirstFrameOn) {
    const auto drawnAt = [](int x, int y) {  // the buffer keeps the frame that was shown last
        uint8_t pixel[4] = {};
        glReadPixels(x, y, 1, 1, GL_RGB, GL_UNSIGNED_BYTE, pixel);
        return pixel[0];
    };
    mtInit(map);
    for (const int width : {320, 100}) {  // all of the window, and a part of it
        mtResize(map, 0, 0, width, 200);
        ASSERT_NE(OGLContext::getCurrentContext(), nullptr);
        glClearColor(1, 1, 1, 1);
        glClear(GL_COLOR_BUFFER_BIT);
        ASSERT_EQ(drawnAt(50, 100), 255);
        mtUpdate(map);
        EXPECT_EQ(drawnAt(50, 100), 0) << "the cleared view is black";
        EXPECT_EQ(drawnAt(300, 100), 0);
    }
    EXPECT_EQ(glGetError(), static_cast<GLenum>(GL_NO_ERROR));
}

TEST_F(HostInterface, CallsOutOfOrderAndAfterTheEndHaveNoEffect) {
    mtUpdate(map);  // not initialised yet
    mtInit(map);
    mtInit(map);
    mtResize(map, 0, 0, 0, 0);
    mtUpdate(map);
    mtHandleWndMsg(map, 0x201, 0, 0);
    mtDestroy(map);
    mtDestroy(map);
    mtUpdate(map);
    mtUpdate(nullptr);
    map = nullptr;
}

TEST_F(HostInterface, SurvivesTheEndOfItsWindow) {
    mtInit(map);
    mtUpdate(map);
    platform::destroyWindow(window);
    window = {};
    mtUpdate(map);
    mtUpdate(map);
}

TEST(HostInterfaceWithoutWindow, GivesNoHandle) {
    EXPECT_EQ(mtCreate(nullptr, nullptr, nullptr), nullptr);
    EXPECT_EQ(mtGetVersion(), 3);
    EXPECT_STREQ(mtGetCommit(), "4db5a75c31");
    mtLogMessage(u"100 % sure");
}
