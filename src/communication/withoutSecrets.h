#pragma once

#include <string>
#include <string_view>

/// A URL, a form or a JSON text for the log, with stars in place of passwords, tokens and session ids.
std::string withoutSecrets(std::string_view text);
