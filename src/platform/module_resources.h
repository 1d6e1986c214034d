#pragma once

#include <cstdint>
#include <span>
#include <string_view>

namespace platform {

/// The bytes that travel inside the library under a file name, such as "COUNTRIES.DB"; case doesn't matter.
/// They stay valid while the library is loaded. Null data when there is no such resource.
std::span<const uint8_t> moduleResource(std::string_view name);

}  // namespace platform
