#include <GL/glew.h>
#include <gtest/gtest.h>
#include <vendramix.h>

#include "graphics/OGLContext.h"
#include "platform/gl_surface.h"

namespace {

/// Calls the C interface as a host does, on a window of its own.
class HostInterface : public testing::Test {
protected:
    void SetUp() override {
        otherWindow = platform::createWindow("Another of the host's", {});
        if (!otherWindow) GTEST_SKIP() << "There is no display: " << platform::lastErrorText();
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

TEST_F(HostInterface, DrawsIntoTheWindowFromTheFirstFrameOn) {
    mtInit(map);
    mtResize(map, 0, 0, 320, 200);
    mtUpdate(map);
    mtUpdate(map);
    ASSERT_NE(OGLContext::getCurrentContext(), nullptr);
    EXPECT_EQ(glGetError(), static_cast<GLenum>(GL_NO_ERROR));
    uint8_t pixel[4] = {1, 1, 1, 1};
    glReadBuffer(GL_FRONT);
    glReadPixels(160, 100, 1, 1, GL_RGB, GL_UNSIGNED_BYTE, pixel);
    EXPECT_EQ(pixel[0] + pixel[1] + pixel[2], 0) << "the cleared view is black";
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
