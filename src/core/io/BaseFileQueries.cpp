// Temporary files, names that are free, and what can be asked of a path without opening it.

#include <algorithm>
#include <random>

#include "core/io/BaseFile.h"
#include "core/io/isMissing.h"
#include "core/logging/log.h"
#include "core/text/characters.h"
#include "core/text/paths.h"

namespace {

/// Whether the name fits a pattern with "*" and "?". Case doesn't matter, and "*.*" stands for all names, as users of
/// Windows expect.
bool matchesWildcards(std::string_view name, std::string_view pattern) {
    if (pattern == "*.*") return true;
    std::size_t n = 0, p = 0;
    std::size_t star = pattern.npos, afterStar = 0;  // where to go on when the rest doesn't fit
    while (n < name.size()) {
        if (p < pattern.size() && pattern[p] == '*') {
            star = p++;
            afterStar = n;
        } else if (p < pattern.size() &&
                   (pattern[p] == '?' || characters::lower(pattern[p]) == characters::lower(name[n]))) {
            ++n, ++p;
        } else if (star != pattern.npos) {
            p = star + 1;
            n = ++afterStar;
        } else {
            return false;
        }
    }
    return pattern.find_first_not_of('*', p) == pattern.npos;
}

platform::FileStatus statusAt(BaseString* path) {
    return platform::fileStatus(fileNames::pathOnDisk(orEmpty(path)->view()));
}

}  // namespace

BaseString* BaseFile::temporaryDirectory() {
    static const auto& folder = *[] {
        std::string path = platform::privateTemporaryFolder();
        if (!path.ends_with('/')) path += '/';
        return new std::string(path);
    }();
    return str(folder);
}

BaseString* BaseFile::temporaryFilePath(BaseString* suffix) {
    std::random_device random;
    const uint64_t number = uint64_t{random()} << 32 | random();
    const char* dot = BaseString::getLength(suffix) == 0 || suffix->byteAtIndex(0) != '.' ? "." : "";
    return formatted("%S%P%016X%s%S", temporaryDirectory(), "BaseFile", number, dot, orEmpty(suffix));
}

BaseFile* BaseFile::createTemporaryFile(BaseString* suffix) {
    for (int attempt = 0; attempt < 10; ++attempt) {
        BaseString* path = temporaryFilePath(suffix);
        std::FILE* created = platform::openFile(fileNames::pathOnDisk(path->view()), "wbx");
        if (!created) continue;
        std::fclose(created);
        auto* file = make<BaseFile>(path);
        file->setDeleteOnDestroy(true);
        return file;
    }
    logError("Unable to create temporary file");
    return nullptr;
}

BaseString* BaseFile::uniquePath(BaseString* folder, BaseString* name, BaseString* extension) {
    bool isOutOfReach = false;
    for (uint32_t number = 0;;) {
        BaseAutoreleaseInstance pool;
        InlineTextBuffer path;
        appendFormat(path, "%S%P", orEmpty(folder), orEmpty(name));
        if (number > 0) appendFormat(path, " %u", number);
        if (extension) appendFormat(path, ".%S", extension);
        BaseString* candidate = path.toString();
        if (isMissing(candidate) || isOutOfReach) return pool.keep(candidate);
        // Nobody can tell then which names are taken, but a random one won't be.
        isOutOfReach = !fileExistsAtPath(candidate);
        number = isOutOfReach ? std::random_device{}() : number + 1;
    }
}

BaseTypedArray<BaseString>* BaseFile::findFilesWithPattern(BaseString* pattern) {
    auto* found = make<BaseTypedArray<BaseString>>();
    std::string path(orEmpty(pattern)->view());
    std::replace(path.begin(), path.end(), '\\', '/');
    const std::string_view wanted = paths::lastComponent(path);
    const std::string folder = path.substr(0, path.size() - wanted.size());
    for (BaseString* name : *makeRetained<BaseFile>(str(folder.empty() ? "." : folder))->contentsOfDirectory(false))
        if (matchesWildcards(name->view(), wanted)) found->addObject(name);
    return found;
}

int64_t BaseFile::fileSizeAtPath(BaseString* path) {
    const auto status = statusAt(path);
    const bool isThere = status.kind == platform::FileKind::Regular || status.kind == platform::FileKind::Folder;
    return isThere ? status.size : -1;
}

double BaseFile::modificationTimeAtPath(BaseString* path) { return static_cast<double>(statusAt(path).modified); }
uint64_t BaseFile::editionAtPath(BaseString* path) { return statusAt(path).edition; }

uint64_t BaseFile::availableDiskCapacity(BaseString* path) {
    std::error_code error;
    auto place = std::filesystem::absolute(platform::filePath(fileNames::pathOnDisk(orEmpty(path)->view())), error);
    // What isn't there yet will be made in the nearest folder that is.
    while (!std::filesystem::exists(place, error) && place.has_relative_path()) place = place.parent_path();
    const auto space = std::filesystem::space(place, error);
    return error ? ~uint64_t{0} : space.available;
}

BaseString* BaseFile::fullPath(BaseString* path) {
    std::error_code error;
    const auto absolute = std::filesystem::absolute(platform::filePath(orEmpty(path)->view()), error);
    return str(platform::utf8Path(absolute.lexically_normal()));
}

BaseString* BaseFile::genericFileNameToOS(BaseString* name) {
    const std::string encoded = fileNames::encoded(orEmpty(name)->view());
    return name && encoded == name->view() ? name : str(encoded);
}

BaseString* BaseFile::genericPathToOS(BaseString* path) { return str(fileNames::pathOnDisk(orEmpty(path)->view())); }
