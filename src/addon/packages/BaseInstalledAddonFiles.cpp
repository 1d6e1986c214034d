// The installed files of a package: measuring and removing them.

#include "addon/packages/BaseInstalledAddon.h"
#include "core/io/BaseFile.h"
#include "core/io/isMissing.h"
#include "core/logging/log.h"
#include "core/notifications/NotificationCenter.h"

using Addon = BaseInstalledAddon;

namespace {

BaseTypedArray<BaseString>* pathsOf(BaseDictionary* record) {
    auto* paths = make<BaseTypedArray<BaseString>>();
    for (BaseString* path : record->itemsForKey<BaseString>("paths-cluster"_S)) paths->addObject(path);
    paths->addObject(record->stringForKey("path"_S));
    return paths;
}

void forgetPath(BaseDictionary* record, BaseString* path) {
    record->arrayForKey("paths-cluster"_S)->removeObject(path);
    if (objectsAreEqual(record->objectForKey("path"_S), path)) record->removeObjectForKey("path"_S);
}

/// In bytes; of a folder, the files directly in it.
int64_t sizeOf(BaseFile* file) {
    if (!file->isDirectory()) return BaseFile::fileSizeAtPath(file->getPath());
    int64_t size = 0;
    for (auto* attributes : ItemsOf<BaseDictionary>(file->attributesOfDirectoryContents(true)))
        size += attributes->longLongForKey("fa_size"_S);
    return size;
}

bool isOneFile(BaseDictionary* record) {
    BaseTypedArray<BaseString>* paths = pathsOf(record);
    return paths->count() == 1 && !make<BaseFile>(paths->lastObject())->isDirectory();
}

/// True when nothing is there afterwards.
bool deleteInstalledPath(BaseString* path) {
    if (!BaseFile::fileExistsAtPath(path)) {
        logWarning("Attempt to remove a file at path %S, but file doesn't exist.", path);
        return true;
    }
    if (BaseFile::deleteFile(path, BaseFile::WithContents)) return true;
    logWarning("unable to delete file at path %S", path);
    return false;
}

}  // namespace

void Addon::refreshResourceSizes(bool noSave) {
    BaseAutoreleaseInstance pool;
    const auto locked = takeTurn();
    int64_t totalSize = 0;
    presentCount_ = 0;
    for (BaseString* resourceKey : *content->allKeysAsStrings()) {
        BaseAutoreleaseInstance turn;
        BaseDictionary* record = recordOf(resourceKey);
        if (!record) continue;
        int64_t size = 0;
        for (BaseString* path : *pathsOf(record)) {
            if (auto* file = make<BaseFile>(path); file->exists()) {
                size += sizeOf(file);
            } else if (isMissing(path)) {
                forgetPath(record, path);
                record->removeObjectForKey("hash"_S);  // what is left is no version of the catalogue
                setModified(true);
            }
        }
        if (pathsOf(record)->count() == 0) {
            content->removeObjectForKey(resourceKey);
            continue;
        }
        record->setObjectForKey(size, "size"_S);
        totalSize += size;
        ++presentCount_;
    }
    totalSize_ = totalSize;
    if (!noSave && isModified()) save();
}

bool Addon::removeResource(BaseString* resourceKey, bool noSave) {
    for (Addon* package : packages()) {
        BaseAutoreleaseInstance pool;
        const auto locked = package->takeTurn();
        if (!package->recordOf(resourceKey)) continue;
        package->forgetVersionsBeforeRemoval(Array(resourceKey));
        const bool isRemoved = package->removeOwnResource(resourceKey);
        if ((noSave || package->save()) && isRemoved) return true;
    }
    return false;
}

bool Addon::removeAllResources() {
    bool areAllRemoved = true;
    for (Addon* package : packages()) {
        BaseAutoreleaseInstance pool;
        const auto locked = package->takeTurn();
        auto* resourceKeys = package->content->allKeysAsStrings();
        package->forgetVersionsBeforeRemoval(resourceKeys);
        for (BaseString* resourceKey : *resourceKeys) areAllRemoved &= package->removeOwnResource(resourceKey);
        areAllRemoved &= package->save();
        if (package->presentCount_ != 0) logWarning("possible remaining data after removal");
    }
    return areAllRemoved;
}

/// A removal may end half-way, with the process or at a file that can't be deleted. What is left of a resource must not
/// pass for the catalogue's version then.
void Addon::forgetVersionsBeforeRemoval(BaseArray* resourceKeys) {
    bool hasForgotten = false;
    for (BaseString* resourceKey : ItemsOf<BaseString>(resourceKeys)) {
        BaseAutoreleaseInstance pool;
        BaseDictionary* record = recordOf(resourceKey);
        if (record && !isOneFile(record)) hasForgotten |= record->removeObjectForKey("hash"_S);
    }
    if (hasForgotten) saveContent();  // when the disk is too full for that, the removal is wanted all the more
}

bool Addon::removeOwnResource(BaseString* resourceKey) {
    BaseAutoreleaseInstance pool;
    BaseDictionary* record = recordOf(resourceKey);
    if (!record) return true;
    NotificationCenter::notify(notification::packageFilesWillGo, Dict("key"_S, key, "resource-key"_S, resourceKey),
                               this);
    auto* deleted = make<BaseArray>();
    for (BaseString* path : *pathsOf(record)) {
        if (!deleteInstalledPath(path)) continue;
        forgetPath(record, path);
        deleted->addObject(path);
    }
    setModified(true);
    const bool isGone = pathsOf(record)->count() == 0;
    if (isGone) {
        content->removeObjectForKey(resourceKey);
        updates_->removeObjectForKey(resourceKey);
        knownUpdates_ = updates_->count();
        uninstalled_->setObjectForKey(catalogResources_->objectForKey(resourceKey), resourceKey);
        logInfo("Uninstalling file %S", resourceKey);
    }
    NotificationCenter::notify(notification::packageFilesGone,
                               Dict("key"_S, key, "resource-key"_S, resourceKey, "resource-files"_S, deleted), this);
    return isGone;
}
