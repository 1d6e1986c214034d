/*
 * Takes paths apart by searching for the last "/" or "." in the text, without asking the file
 * system. The functions that return views copy nothing, so the caller's text must outlive the
 * result; `lastTwoComponents` returns a string because it rewrites backslashes.
 */
#include "core/text/paths.h"

#include <algorithm>

#include "core/text/characters.h"

namespace paths {

namespace {

/// Where the "." of the extension stands, or the path's end.
std::size_t startOfExtension(std::string_view path) {
    // Looks for both characters at once: in "a.d/b" the slash comes last, so the dot before it
    // doesn't count.
    const std::size_t dot = path.find_last_of("./");
    const bool isExtension = dot != std::string_view::npos && path[dot] == '.' && dot > 0 && path[dot - 1] != '/';
    return isExtension ? dot : path.size();
}

bool isDriveRoot(std::string_view path) {
    return path.size() == 3 && characters::isLetter(path[0]) && path[1] == ':' && path[2] == '/';
}

}  // namespace

std::string lastTwoComponents(std::string_view path) {
    std::string result(path);
    std::replace(result.begin(), result.end(), '\\', '/');
    const std::size_t last = result.rfind('/');
    // In "x/core/a.cpp" the slashes are at 6 and 1, so two characters go. For "a/b" the inner
    // search finds nothing, and `npos` + 1 is 0, which erases nothing.
    if (last != std::string::npos && last > 0) result.erase(0, result.rfind('/', last - 1) + 1);
    return result;
}

std::string_view extension(std::string_view path) {
    const std::size_t dot = startOfExtension(path);
    return dot == path.size() ? std::string_view() : path.substr(dot + 1);
}

std::string_view withoutExtension(std::string_view path) { return path.substr(0, startOfExtension(path)); }

std::string_view withoutTrailingSlash(std::string_view path) {
    const bool isRoot = path.size() == 1 || isDriveRoot(path);
    if (path.ends_with('/') && !isRoot) path.remove_suffix(1);
    return path;
}

std::string_view parent(std::string_view path) {
    // Makes "a/b/" and "a/b" both give "a".
    path = withoutTrailingSlash(path);
    const std::size_t slash = path.rfind('/');
    return slash == std::string_view::npos ? std::string_view() : path.substr(0, slash);
}

}  // namespace paths
