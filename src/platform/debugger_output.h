#pragma once

#include <string_view>

namespace platform {

/// Shows UTF-8 text in an attached debugger; on Linux it goes to the standard error output.
void debuggerOutput(std::string_view text);

}  // namespace platform
