/*
 * Replaces single bytes of names that Windows wouldn't take by characters from U+F000 on, and
 * turns them back. encodedPath cuts a path into components for encoded, pathOnDisk then asks the
 * disk which spelling is in use, and decoded undoes the change for names and whole paths. No state
 * is shared, and only pathOnDisk looks at the disk.
 */
#include "core/io/fileNames.h"

#include <algorithm>

#include "core/text/BaseString.h"
#include "core/text/Utf8.h"
#include "core/text/characters.h"
#include "platform/files.h"

namespace fileNames {

namespace {

constexpr uint32_t firstPrivateCharacter = 0xF000;

// The cast matters where char is signed: bytes of UTF-8 from 128 on would be negative there and
// pass for control characters.
bool isForbidden(char byte) {
    constexpr std::string_view punctuation = "\\:*?\"<>|";
    return static_cast<unsigned char>(byte) < 32 || punctuation.find(byte) != punctuation.npos;
}

/// True for names that open a device in whatever folder they are looked for: "con", "Nul.txt", "com1 .tar.gz".
bool isDevice(std::string_view name) {
    std::string stem = characters::lowercased(name.substr(0, name.find('.')));
    // If nothing but spaces stands there, npos + 1 is 0 and the stem becomes empty.
    stem.erase(stem.find_last_not_of(' ') + 1);
    if (stem == "con" || stem == "prn" || stem == "aux" || stem == "nul") return true;
    return stem.size() == 4 && (stem.starts_with("com") || stem.starts_with("lpt")) && characters::isDigit(stem[3]);
}

/// Whether Windows would drop the last byte of the name. Names of two bytes keep their dot, as ".." must.
bool losesLastByte(std::string_view name) { return name.ends_with(' ') || (name.size() > 2 && name.ends_with('.')); }

/// The byte behind the three bytes of an encoded character, or -1 where none stands.
int encodedByteAt(std::string_view text, std::size_t position) {
    if (position + 3 > text.size() || text[position] != '\xEF') return -1;
    const char middle = text[position + 1];
    // The bytes that get encoded are all below 128, so U+F000 to U+F07F suffice, which begin with
    // EF 80 or EF 81.
    if (middle != '\x80' && middle != '\x81') return -1;
    // ":" is 3A and stands as EF 80 BA: BA & 3F gives 3A. "n" is 6E and stands as EF 81 AE: 2E |
    // 40 gives 6E.
    return (text[position + 2] & 0x3F) | (middle == '\x81' ? 0x40 : 0);
}

/// Without the mark in "//?/C:/a" and "//?/UNC/server/a".
void dropMarkOfLongPaths(std::string& path) {
    constexpr std::string_view mark = "//?/", markOfServers = "//?/UNC/";
    if (path.starts_with(markOfServers))
        path.replace(0, markOfServers.size(), "//");
    else if (path.starts_with(mark) && path.find(':') == mark.size() + 1)
        path.erase(0, mark.size());
}

bool exists(const std::string& path) {
    // A link counts even if its target is missing, because its name is taken.
    return platform::fileStatus(path).kind != platform::FileKind::Missing || platform::isLink(path);
}

}  // namespace

std::string encoded(std::string_view name) {
    // Changing the third letter is enough: "con.txt" no longer has the stem "con", so encoding it
    // again changes nothing.
    const std::size_t changedForDevice = isDevice(name) ? 2 : name.npos;
    const std::size_t changedAtEnd = losesLastByte(name) ? name.size() - 1 : name.npos;
    std::string result;
    result.reserve(name.size() + 2);
    for (std::size_t i = 0; i < name.size(); ++i) {
        if (i == changedForDevice || i == changedAtEnd || isForbidden(name[i])) {
            char bytes[6];
            result.append(bytes, utf8::encode(firstPrivateCharacter + static_cast<unsigned char>(name[i]), bytes));
        } else {
            result += name[i];
        }
    }
    return result;
}

std::string encodedPath(std::string_view path) {
    std::string generic(path);
    std::replace(generic.begin(), generic.end(), '\\', '/');
    dropMarkOfLongPaths(generic);
    // "C:" and "C:/a" have a drive. "C:a" has none, so its colon is encoded like others.
    const bool hasDrive = generic.size() >= 2 && generic[1] == ':' && (generic.size() == 2 || generic[2] == '/');

    std::string result = generic.substr(0, hasDrive ? 2 : 0);
    // Empty components add only their slash, so "/a//b" keeps its form.
    for (std::size_t start = result.size(); start < generic.size();) {
        const std::size_t end = std::min(generic.find('/', start), generic.size());
        result += encoded(std::string_view(generic).substr(start, end - start));
        if (end < generic.size()) result += '/';
        start = end + 1;
    }
    return result;
}

std::string pathOnDisk(std::string_view path) {
    std::string usual = encodedPath(path);
    // The disk is asked last, and only if encoding changes the path on a system where the plain
    // name could exist.
    if (usual == path || !platform::takesAnyName() || exists(usual)) return usual;
    std::string found;
    for (std::size_t start = 0; start < path.size();) {
        const std::size_t end = std::min(path.find('/', start), path.size());
        const std::string name(path.substr(start, end - start));
        // The slash in front keeps a later component "c:" from passing for a drive; only the first
        // may be one.
        const std::string usualName = start == 0 ? encodedPath(name) : encodedPath("/" + name).substr(1);
        // Names are looked up below the parents as already found, so one path may mix both
        // spellings. If both exist, the encoded one wins.
        found += exists(found + name) && !exists(found + usualName) ? name : usualName;
        if (end < path.size()) found += '/';
        start = end + 1;
    }
    return found;
}

std::string decoded(std::string_view text) {
    std::string result;
    result.reserve(text.size());
    for (std::size_t i = 0; i < text.size();) {
        const int byte = encodedByteAt(text, i);
        result += byte < 0 ? text[i] : static_cast<char>(byte);
        i += byte < 0 ? 1 : 3;
    }
    return result;
}

bool leavesItsFolder(std::string_view path) {
    if (path.find('\0') != std::string_view::npos) return true;
    while (!path.empty()) {
        const std::size_t end = std::min(path.find_first_of("/\\"), path.size());
        if (path.substr(0, end) == "..") return true;
        // The last component has no separator behind it, and end + 1 would go past the end.
        path.remove_prefix(std::min(end + 1, path.size()));
    }
    return false;
}

}  // namespace fileNames

BaseString* decodeFileName(BaseString* text) {
    if (!text) return nullptr;
    const std::string decoded = fileNames::decoded(text->view());
    // Each decoded character shortens the text by two bytes, so equal length means that nothing
    // was encoded.
    return decoded.size() == text->length() ? text : str(decoded);
}
