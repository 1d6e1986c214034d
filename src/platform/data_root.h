#pragma once

#include <string>

namespace platform {

/// The folder for everything that the engine keeps for this user, with "/" between folders. It may not exist yet.
std::string dataRoot();

}  // namespace platform
