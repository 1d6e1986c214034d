/*
 * Hands text to an attached debugger, converted to wide characters first.
 */
#include "platform/debugger_output.h"

#include <windows.h>

#include "platform/windows/text.h"

namespace platform {

void debuggerOutput(std::string_view text) { OutputDebugStringW(widened(text).c_str()); }

}  // namespace platform
