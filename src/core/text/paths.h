#pragma once

#include <string>
#include <string_view>

/// The engine's own notion of paths, the same on every system: components between "/", a drive root being "C:/".
/// Parts of a path point into it.
namespace paths {

/// What follows the last "/".
constexpr std::string_view lastComponent(std::string_view path) { return path.substr(path.rfind('/') + 1); }

/// "core/BaseString.cpp" of a longer path, where "\" separates too; a path with fewer than two components whole.
std::string lastTwoComponents(std::string_view path);

/// "txt" of "a/b.txt"; empty for "a.d/b" and for hidden files such as ".profile".
std::string_view extension(std::string_view path);
std::string_view withoutExtension(std::string_view path);

/// Without one "/" at the end, which only a root keeps.
std::string_view withoutTrailingSlash(std::string_view path);

/// What stands before the last component: empty for a path of one component, also for "/a".
std::string_view parent(std::string_view path);

/// Appends a component to a text that holds a path, with exactly one "/" between them. An empty path gets none.
template <class Text>
void appendComponent(Text& path, std::string_view component) {
    const std::string_view written = path.view();
    if (!written.empty()) {
        const bool endsWithSlash = written.ends_with('/'), startsWithSlash = component.starts_with('/');
        if (endsWithSlash && startsWithSlash) component.remove_prefix(1);
        if (!endsWithSlash && !startsWithSlash) path.appendByte('/');
    }
    path.append(component);
}

}  // namespace paths
