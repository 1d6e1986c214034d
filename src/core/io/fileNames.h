#pragma once

#include <string>
#include <string_view>

class BaseString;

/// Names as they stand on disk. In the engine a name may hold any byte and "/" is the only separator; what Windows
/// refuses or drops is written with characters from U+F000 on. All systems do so, since folders move between them.
/// Where a system doesn't refuse such a name, other programs may have used it as it is.
namespace fileNames {

/// Encodes one component of a path. An encoded name stays as it is.
std::string encoded(std::string_view name);

/// Encodes every component; "\" separates as "/" does, and a leading drive such as "C:" stays. The mark of long paths,
/// which Windows puts before a drive or a server, is left out.
std::string encodedPath(std::string_view path);

/// Where the entry of that path is: under its encoded name, or under the plain one if only that exists. What doesn't
/// exist yet gets encoded names.
std::string pathOnDisk(std::string_view path);

/// The name or path that was encoded.
std::string decoded(std::string_view text);

/// Whether a path from outside could lead out of the folder that it is joined to: it has a component "..", where "\"
/// separates too, or a 0 byte.
bool leavesItsFolder(std::string_view path);

}  // namespace fileNames

/// `fileNames::decoded` for objects: the text itself where nothing is encoded.
BaseString* decodeFileName(BaseString* text);
