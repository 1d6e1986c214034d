#include "core/io/StoragePaths.h"

#include <algorithm>
#include <vector>

#include "core/containers/BaseDictionary.h"
#include "core/io/BaseFile.h"
#include "core/io/DirectoryStructureEnumerator.h"
#include "core/logging/log.h"
#include "core/remote/RemoteClass.h"
#include "core/text/paths.h"
#include "core/values/BaseDate.h"

namespace {

/// The paths that are known, by key.
BaseDictionary* folders() {
    static BaseDictionary* const known = [] {
        auto* made = new BaseDictionary();
        made->setObjectForKey(BaseFile::temporaryDirectory(), "sp_path_key_temp"_S);
        return made;
    }();
    return known;
}

/// Keys also come from peers: one that isn't a plain name could lead out of the root folder.
bool namesOneFolder(BaseString* key) {
    return key->view() != ".." && key->view().find_first_of("/\\") == std::string_view::npos;
}

BaseObject* folderInRoot(BaseString* key) {
    BaseString* root = folders()->stringForKey("root_dir"_S);
    if (!root || !namesOneFolder(key)) {
        logWarning("Path was not set for '%S'", key);
        return ""_S;
    }
    BaseString* folder = root->stringByAppendingPathComponent(key);
    BaseFile::createDirectoryAtPath(folder, true);
    return folder;
}

double accessDate(BaseDictionary* attributes) { return attributes->objectForKey<BaseDate>("fa_adate"_S)->seconds(); }

}  // namespace

BaseString* StoragePaths::getPathForKey(BaseString* key) {
    if (!key) return nullptr;
    return cast<BaseString>(folders()->objectForKeyCreating(key, [key] { return folderInRoot(key); }));
}

BaseString* StoragePaths::existingPathForKey(BaseString* key) { return folders()->stringForKey(key); }

void StoragePaths::setPathForKey(BaseString* path, BaseString* key) {
    folders()->setObjectForKey(path, key);
    if (path && paths::extension(path->view()).empty() && !BaseFile::fileExistsAtPath(path))
        BaseFile::createDirectoryAtPath(path, true);
}

BaseTypedArray<BaseString>* StoragePaths::listFilesWithExtensions(BaseString* folder, BaseArray* extensions,
                                                                  const Listing& listing) {
    const auto comparable = [&](BaseString* extension) {
        return listing.lowerCase ? extension->lowercaseString() : extension;
    };
    if (extensions && listing.lowerCase)
        for (uint32_t i = 0; i < extensions->count(); ++i)
            extensions->replaceObjectAtIndex(i, comparable(orEmpty(extensions->stringAtIndex(i))));

    std::vector<BaseDictionary*> entries;
    for (BaseDictionary* entry : *makeRetained<BaseFile>(folder)->attributesOfDirectoryContents(listing.skipHidden))
        entries.push_back(entry);
    if (listing.sortByAccessDate) std::ranges::stable_sort(entries, {}, accessDate);

    auto* files = make<BaseTypedArray<BaseString>>();
    for (BaseDictionary* entry : entries) {
        BaseString* name = entry->stringForKey("fa_name"_S);
        const bool isFile = entry->stringForKey("fa_type"_S)->view() == "ft_reg" || name->hasSuffix("dir"_S);
        if (isFile && (!extensions || extensions->containsObject(comparable(name->pathExtension()))))
            files->addObject(listing.fullPaths ? folder->stringByAppendingPathComponent(name) : name);
    }
    return files;
}

BaseTypedArray<BaseString>* StoragePaths::listFilesWithExtension(BaseString* folder, BaseString* extension,
                                                                 const Listing& listing) {
    return listFilesWithExtensions(folder, extension ? Array(extension) : nullptr, listing);
}

BaseTypedArray<BaseString>* StoragePaths::listDirectoriesInFolder(BaseString* folder, bool fullPaths) {
    const auto parent = makeRetained<BaseFile>(folder);
    if (!parent->isDirectory()) return nullptr;
    auto* found = make<BaseTypedArray<BaseString>>();
    for (BaseString* name : *parent->contentsOfDirectory(false)) {
        if (name->view().starts_with('.')) continue;
        BaseString* path = folder->stringByAppendingPathComponent(name);
        if (makeRetained<BaseFile>(path)->isDirectory()) found->addObject(fullPaths ? path : name);
    }
    return found;
}

BaseDictionary* StoragePaths::listRelativeTreeFiles(BaseString* rootKey) {
    using Walk = DirectoryStructureEnumerator;
    BaseString* root = orEmpty(getPathForKey(rootKey))->stringByAppendingPathComponent(""_S);
    auto* files = make<BaseDictionary>();
    for (Walk walk(root, Walk::SkipDots | Walk::SkipHidden | Walk::SkipFolders | Walk::SkipOthers); walk.current();
         walk.next())
        files->setObjectForKey(walk.current()->attributes(), walk.current()->getPath()->stringByRemovingPrefix(root));
    return files;
}

static const RemoteClass<StoragePaths> remote{
    {"static BaseString* userHomeDirectory();", &StoragePaths::userHomeDirectory},
    {"static void setUserHomeDirectory(BaseString*aPath)",
     [](BaseString* path) { StoragePaths::setPathForKey(path, "sp_path_key_home"_S); }},
    {"static BaseDictionary* listRelativeTreeFiles(BaseString* rootDir)", &StoragePaths::listRelativeTreeFiles},
    {"static BaseString* getPathForKey(BaseString* aKey);", &StoragePaths::getPathForKey},
};
