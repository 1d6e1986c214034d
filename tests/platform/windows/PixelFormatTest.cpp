/*
 * Checks which pixel format a window has after the map has asked for one. Windows lets the format
 * of a window be set only once, so setPixelFormat has to make do with one that is already there,
 * or fail if the map can't draw with it. giveFormat takes the part of a toolkit that was first.
 */
#include <gtest/gtest.h>

#include "platform/gl_surface.h"

// Last, since it defines words such as near.
#include <windows.h>

namespace {

/// Gives the window its first format that has these flags of the mask. 0 where there is none.
int giveFormat(const platform::NativeWindow& window, DWORD flags, DWORD mask) {
    HDC context = static_cast<HDC>(window.deviceContext);
    PIXELFORMATDESCRIPTOR descriptor{};
    // Formats are numbered from 1, and past the last one the call returns 0, which ends the loop.
    for (int number = 1; DescribePixelFormat(context, number, sizeof descriptor, &descriptor); ++number) {
        // A flag that is in the mask but not in flags must be absent. This is how the plain window
        // gets a format without PFD_DOUBLEBUFFER.
        const bool fits = (descriptor.dwFlags & mask) == flags && descriptor.iPixelType == PFD_TYPE_RGBA;
        if (fits) return SetPixelFormat(context, number, &descriptor) ? number : 0;
    }
    return 0;
}

}  // namespace

TEST(PixelFormat, AWindowKeepsItsOwnWhereTheMapCanDrawWithThat) {
    constexpr DWORD drawn = PFD_DRAW_TO_WINDOW | PFD_SUPPORT_OPENGL;
    const platform::NativeWindow ours = platform::createWindow("Ours", {});
    if (!ours) GTEST_SKIP() << platform::lastErrorDescription();
    const int32_t format = platform::choosePixelFormat(ours, {});
    EXPECT_TRUE(platform::setPixelFormat(ours, format));
    EXPECT_TRUE(platform::setPixelFormat(ours, format)) << "a second map in the same window";

    const platform::NativeWindow toolkits = platform::createWindow("A toolkit's", {});
    const int own = giveFormat(toolkits, drawn | PFD_DOUBLEBUFFER, drawn | PFD_DOUBLEBUFFER);
    EXPECT_NE(own, 0);
    // Asks for another number than the window has: the call succeeds, and the window still keeps
    // its own.
    EXPECT_TRUE(platform::setPixelFormat(toolkits, own + 1));
    EXPECT_EQ(GetPixelFormat(static_cast<HDC>(toolkits.deviceContext)), own);

    const platform::NativeWindow plain = platform::createWindow("Without a second buffer", {});
    // A driver may offer no such format, and then there is nothing to check.
    if (giveFormat(plain, drawn, drawn | PFD_DOUBLEBUFFER)) {
        EXPECT_FALSE(platform::setPixelFormat(plain, format));
    }
    for (const platform::NativeWindow& window : {ours, toolkits, plain}) platform::destroyWindow(window);
}
