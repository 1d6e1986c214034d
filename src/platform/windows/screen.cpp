/*
 * Gives the vertical dots per inch of the screen as a whole, whichever window is passed, or 96
 * when the system reports nothing usable.
 */
#include "platform/screen.h"

#include <windows.h>

namespace platform {

double screenDotsPerInch(const NativeWindow&) {
    const HDC screen = GetDC(nullptr);
    const int dots = GetDeviceCaps(screen, LOGPIXELSY);
    ReleaseDC(nullptr, screen);
    return dots > 0 ? dots : 96;
}

}  // namespace platform
