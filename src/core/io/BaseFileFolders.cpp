// Folders and folder trees.

#include <algorithm>
#include <system_error>
#include <vector>

#include "core/containers/BaseDictionary.h"
#include "core/io/BaseFile.h"
#include "core/io/DirectoryStructureEnumerator.h"
#include "core/logging/log.h"
#include "core/text/paths.h"

namespace fs = std::filesystem;

namespace {

fs::path systemPath(BaseString* path) { return platform::filePath(fileNames::pathOnDisk(path->view())); }

/// For its owner alone: routes and secrets lie in such folders.
bool makeFolder(const fs::path& folder, std::error_code& error) {
    std::error_code unknown;
    if (fs::create_directory(folder, error)) {
        fs::permissions(folder, fs::perms::owner_all, unknown);
        const std::string path = platform::utf8Path(folder);
        if (paths::lastComponent(path).starts_with('.')) platform::hideFile(path);
    }
    return fs::is_directory(folder, unknown);
}

/// Whether the path leads to the folder or to something in it, existing or not.
bool isInside(const fs::path& path, const fs::path& folder) {
    std::error_code error;
    for (fs::path outer = fs::weakly_canonical(path, error); !error; outer = outer.parent_path()) {
        std::error_code missing;
        if (fs::equivalent(outer, folder, missing)) return true;
        if (outer == outer.parent_path()) return false;
    }
    return false;
}

/// Deletes what the folder holds as far as it can. A link goes without what it points to.
bool deleteContents(const fs::path& folder) {
    std::error_code error;
    std::vector<fs::path> entries;
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error))
        entries.push_back(entry->path());

    bool areDeleted = !error;
    for (const fs::path& entry : entries) {
        const std::string path = platform::utf8Path(entry);
        const bool isFolder = platform::fileStatus(path).kind == platform::FileKind::Folder && !platform::isLink(path);
        if (isFolder && !deleteContents(entry)) areDeleted = false;
        if (!platform::removeEntry(path)) areDeleted = false;
    }
    return areDeleted;
}

}  // namespace

bool BaseFile::createDirectoryAtPath(BaseString* path, bool recursive) {
    if (!path) return false;
    const std::string folder(paths::withoutTrailingSlash(fileNames::pathOnDisk(path->view())));
    std::error_code error;
    if (makeFolder(platform::filePath(folder), error)) return true;
    if (!recursive) return false;
    // Beginnings such as "//server" can't be made and need not be.
    for (std::size_t end = folder.find('/', 1); end != folder.npos; end = folder.find('/', end + 1))
        makeFolder(platform::filePath(folder.substr(0, end)), error);
    if (makeFolder(platform::filePath(folder), error)) return true;
    logError("%S failed %s", path, error.message());
    return false;
}

BaseTypedArray<BaseString>* BaseFile::contentsOfDirectory(bool skipHidden) {
    std::vector<std::string> names;
    if (isDirectory() && !skipHidden) names = {".", ".."};
    std::error_code error;
    if (isDirectory()) {
        for (fs::directory_iterator entry(platform::filePath(path_), error), end; !error && entry != end;
             entry.increment(error)) {
            if (skipHidden && platform::isHidden(platform::utf8Path(entry->path()))) continue;
            names.push_back(fileNames::decoded(platform::utf8Path(entry->path().filename())));
        }
    }
    std::sort(names.begin(), names.end());
    auto* result = make<BaseTypedArray<BaseString>>(static_cast<uint32_t>(names.size()));
    for (const std::string& name : names) result->addObject(str(name));
    return result;
}

BaseTypedArray<BaseDictionary>* BaseFile::attributesOfDirectoryContents(bool skipHidden) {
    auto* result = make<BaseTypedArray<BaseDictionary>>();
    BaseString* folder = getPath();
    for (BaseString* name : *contentsOfDirectory(skipHidden)) {
        BaseAutoreleaseInstance pool;
        result->addObject(makeRetained<BaseFile>(folder->stringByAppendingPathComponent(name))->attributes());
    }
    return result;
}

bool BaseFile::copyDirectoryContents(BaseString* source, BaseString* destination) {
    if (!source || !destination || isInside(systemPath(destination), systemPath(source))) return false;
    BaseAutoreleaseInstance pool;
    auto* folder = make<BaseFile>(source);
    if (!folder->isDirectory() || !createDirectoryAtPath(destination, true)) return false;

    // All is listed before anything is copied: through a link, copies can lie among the originals.
    using Walk = DirectoryStructureEnumerator;
    BaseString* root = folder->getPath();
    std::vector<Retained<BaseString>> entries;
    for (Walk walk(root, Walk::SkipDots | Walk::SkipOthers); walk.current(); walk.next())
        entries.push_back(walk.current()->getPath());

    bool areCopied = true;
    for (BaseString* entry : entries) {
        BaseAutoreleaseInstance entryPool;
        BaseString* target = destination->stringByAppendingPathComponent(entry->stringByRemovingPrefix(root));
        const bool isFolder = make<BaseFile>(entry)->isDirectory();
        if (!(isFolder ? createDirectoryAtPath(target, false) : copyFile(entry, target))) areCopied = false;
    }
    return areCopied;
}

bool BaseFile::moveDirectoryContents(BaseString* source, BaseString* destination) {
    if (!source || !destination) return false;
    auto folder = makeRetained<BaseFile>(source);
    if (!folder->isDirectory()) logError("rootpath is not a directory %S", source);
    bool areMoved = true;
    for (BaseString* name : *folder->contentsOfDirectory(false)) {
        if (name->view() == "." || name->view() == "..") continue;
        BaseAutoreleaseInstance pool;
        const bool isMoved =
            createDirectoryAtPath(destination, true) &&
            movePath(source->stringByAppendingPathComponent(name), destination->stringByAppendingPathComponent(name));
        if (!isMoved) areMoved = false;
    }
    return areMoved;
}

bool BaseFile::deleteDirectoryContents(BaseString* folder) {
    if (makeRetained<BaseFile>(folder)->isDirectory()) return deleteContents(systemPath(folder));
    logError("rootpath is not a directory %S", folder);
    return true;
}
