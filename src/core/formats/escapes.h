#pragma once

#include "core/text/InlineTextBuffer.h"

enum class Escape { Read, Unknown, Damaged };

/// Appends the character that an escape in a quoted text stands for: one of "\/bfnrt, or "u" with 4 or "U" with 8
/// hexadecimal digits. `position` stands behind the backslash and moves behind the escape.
Escape appendEscape(InlineTextBuffer& result, std::string_view text, std::size_t& position);
