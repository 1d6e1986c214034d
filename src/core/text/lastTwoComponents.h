#pragma once

#include <string_view>

/// "utility/storagepaths.cpp" of a source path; a path with fewer than two components as it is.
constexpr std::string_view lastTwoComponents(std::string_view path) {
    const std::size_t last = path.rfind('/');
    if (last == std::string_view::npos || last == 0) return path;
    return path.substr(path.rfind('/', last - 1) + 1);
}
