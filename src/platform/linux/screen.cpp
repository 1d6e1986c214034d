/*
 * Reads the Xft.dpi resource of the window's display and falls back to 96 when it is unset, not a
 * number or outside 48 to 960.
 */
#include "platform/screen.h"

#include <X11/Xlib.h>

#include <charconv>
#include <string_view>

namespace platform {

double screenDotsPerInch(const NativeWindow& window) {
    constexpr double plain = 96, least = 48, most = 960;
    const char* setting = XGetDefault(static_cast<Display*>(window.deviceContext), "Xft", "dpi");
    const std::string_view text = setting ? setting : "";
    double dots = plain;
    // Leaves `dots` at 96 when the text doesn't start with a number.
    std::from_chars(text.data(), text.data() + text.size(), dots);
    return dots >= least && dots <= most ? dots : plain;
}

}  // namespace platform
