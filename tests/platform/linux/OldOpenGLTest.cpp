/*
 * Checks that a driver offering only OpenGL 3.1 gets no map. The test sets the override and lets
 * createMap run in a child process. Its exit code is 0 only if mtCreate returned null and the
 * reason was logged exactly once.
 */
#include <gtest/gtest.h>
#include <vendramix.h>

#include <cstdlib>

#include "fixtures/LoggedMessages.h"
#include "platform/gl_surface.h"

namespace {

[[noreturn]] void createMap() {
    const platform::NativeWindow window = platform::createWindow("Host", {});
    LoggedMessages log(LogLevel::Error);
    const bool isRefused = !mtCreate(nullptr, window.deviceContext, window.window);
    std::_Exit(isRefused && log.count("The map needs OpenGL 3.3, and this is 3.1") == 1 ? 0 : 1);
}

}  // namespace

// In a process of its own: the driver reads the variable once.
TEST(OldOpenGLDeathTest, GivesNoMapAndNamesItsVersion) {
    const platform::NativeWindow window = platform::createWindow("Host", {});
    if (!window) GTEST_SKIP() << "There is no display";
    platform::destroyWindow(window);
    // In this style the child starts the program anew, so it inherits the variable but no driver
    // that is already loaded.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    setenv("MESA_GL_VERSION_OVERRIDE", "3.1", true);
    EXPECT_EXIT(createMap(), testing::ExitedWithCode(0), "");
    unsetenv("MESA_GL_VERSION_OVERRIDE");
}
