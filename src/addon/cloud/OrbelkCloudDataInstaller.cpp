/*
 * Puts a downloaded file into the folder of its kind and group, and remembers the paths of
 * profiles and aircrafts for unpacking. The destination is checked and its folder made before the
 * file is touched, so a failure there leaves the download in place.
 */
#include "addon/cloud/OrbelkCloudDataInstaller.h"

#include "communication/RequestedItem.h"
#include "core/io/BaseFile.h"
#include "core/logging/log.h"

bool OrbelkCloudDataInstaller::install(RequestedItem* request, OrbelkCloudDataItem* item, BaseString* group,
                                       Source source) {
    BaseAutoreleaseInstance pool;
    BaseString* destination = prepareDestination(item, group);
    const auto transfer = source == KeepSource ? BaseFile::copyFile : BaseFile::movePath;
    if (!destination || !transfer(request->localPath, destination)) {
        logError("%q of the group %q can't be installed", item->filename.get(), group);
        return false;
    }
    // Reached only after the transfer has succeeded, so the lists hold no path of a failed
    // installation.
    if (item->kind == CloudItemKind::Profiles) profilesToUnpack_->addObject(destination);
    if (item->kind == CloudItemKind::Aircrafts) aircraftsToUnpack_->addObject(destination);
    return true;
}

BaseString* OrbelkCloudDataInstaller::prepareDestination(OrbelkCloudDataItem* item, BaseString* group) {
    BaseString *name = orEmpty(item->filename.get()), *subfolder = item->getSubfolder(), *kind = nameOfKind(item->kind);
    // Both parts come from the package's description and are checked before any folder is made.
    if (name->isEmpty() || fileNames::leavesItsFolder(name->view()) || fileNames::leavesItsFolder(subfolder->view()))
        return nullptr;
    BaseString* groupFolder = kind ? folders_->folderPath(kind, group, account_) : nullptr;
    if (!groupFolder) return nullptr;
    BaseString* folder = groupFolder->stringByAppendingPathComponent(subfolder);
    BaseString* path = folder->stringByAppendingPathComponent(name);
    // A folder that already bears the file's name also gives null, so it is never the target of a
    // transfer.
    return BaseFile::createDirectoryAtPath(folder, true) && !make<BaseFile>(path)->isDirectory() ? path : nullptr;
}
