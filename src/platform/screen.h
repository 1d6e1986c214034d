#pragma once

namespace platform {

/// Vertical dots per logical inch of the main screen; 96 is the size at which one layout point is one pixel.
double screenDotsPerInch();

}  // namespace platform
