#pragma once

#include "core/text/BaseString.h"

namespace unicode {

/// With each accent in its letter, as fonts want it: some programs write the two apart. Null stays null.
inline BaseString* composed(BaseString* text) { return text ? text->normalizedString(NormalForm::NFC) : nullptr; }

/// Controls, such as a carriage return, and marks that only tell how to treat the characters around them.
bool isInvisible(uint32_t codePoint);

}  // namespace unicode
