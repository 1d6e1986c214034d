/*
 * Writes the bytes to standard error as they are, without adding a newline.
 */
#include "platform/debugger_output.h"

#include <cstdio>

namespace platform {

void debuggerOutput(std::string_view text) { std::fwrite(text.data(), 1, text.size(), stderr); }

}  // namespace platform
