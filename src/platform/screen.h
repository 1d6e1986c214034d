#pragma once

#include "platform/gl_surface.h"

namespace platform {

/// Vertical dots per logical inch of the screen that the window is on, as far as the user's desktop tells: 96 is the
/// size at which one layout point is one pixel.
double screenDotsPerInch(const NativeWindow& window);

}  // namespace platform
