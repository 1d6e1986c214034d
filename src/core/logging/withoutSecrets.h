#pragma once

#include <string>
#include <string_view>

/// A text with stars in place of the passwords, tokens and session ids that stand in its URLs, forms and JSON: as the
/// log shows every message.
std::string withoutSecrets(std::string_view text);
