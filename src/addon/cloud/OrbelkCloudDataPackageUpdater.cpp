/*
 * Compares once, while it is built, and then installs one download per message. The constructor
 * goes through the kinds, pairs local files with the package's items, and fills `removals` and
 * `downloads`. `receiveMessage` later passes each finished download to the installer and takes it
 * off `downloads`; when both lists are empty, `complete` stores the package, tells the listeners
 * and ends the update. A failed installation moves `progress_` to GoingWithFailures, and Over
 * makes the object deaf to further messages.
 */
#include "addon/cloud/OrbelkCloudDataPackageUpdater.h"

#include <algorithm>

#include "addon/cloud/OrbelkCloudController.h"
#include "communication/BaseCurlDownloadQueue.h"
#include "core/formats/BaseMD5.h"
#include "core/io/BaseFile.h"
#include "core/io/StoragePaths.h"
#include "core/logging/log.h"
#include "core/notifications/NotificationCenter.h"
#include "core/threads/BaseAsyncLambda.h"

using enum CloudItemKind;
using Updater = OrbelkCloudDataPackageUpdater;

// Comparing

Updater::OrbelkCloudDataPackageUpdater(OrbelkCloudDataPackage* package)
    : package(package),
      folders_(OrbelkCloudController::sharedInstance()->folders),
      installer_(makeRetained<OrbelkCloudDataInstaller>(folders_.get(), package->getAccount())) {
    BaseAutoreleaseInstance pool;
    compareDocuments();
    compareKind(Routes);
    // While cloud profiles are off, local profiles and aircrafts aren't compared at all, so they
    // end up neither in `downloads` nor in `removals`.
    if (OrbelkCloudController::sharedInstance()->isCloudProfilesEnabled())
        for (const CloudItemKind kind : {Profiles, Aircrafts}) compareKind(kind);
    for (const CloudItemKind kind : {Obstacles, Waypoints, Airspaces}) compareKind(kind);
}

void Updater::compareDocuments() {
    compareDocumentFolders(Array(folders_->folderPath(nameOfKind(Documents), package->getGroup())));
    queueMissingItems(Documents);
}

void Updater::compareKind(CloudItemKind kind) {
    compareLocalFiles(folders_->localFilesOfKind(nameOfKind(kind), package->getGroup(), false), kind);
    // Has to follow the comparison, which sets `present`; before it, items that have a file here
    // would be queued too.
    queueMissingItems(kind);
}

void Updater::compareDocumentFolders(BaseArray* folders) {
    BaseArray* extensions = folders_->extensionsOfKind(nameOfKind(Documents));
    for (BaseString* folder : ItemsOf<BaseString>(folders)) {
        BaseAutoreleaseInstance pool;
        compareLocalFiles(
            StoragePaths::listFilesWithExtensions(folder, extensions, {.fullPaths = true, .lowerCase = true}),
            Documents);
        compareDocumentFolders(StoragePaths::listDirectoriesInFolder(folder, true));
    }
}

void Updater::compareLocalFiles(BaseArray* paths, CloudItemKind kind) {
    for (BaseString* path : ItemsOf<BaseString>(paths)) {
        BaseAutoreleaseInstance pool;
        if (make<BaseFile>(path)->isDirectory()) continue;
        OrbelkCloudDataItem* local =
            kind == Documents ? make<OrbelkCloudDocumentItem>(path) : make<OrbelkCloudDataItem>(path, kind);
        localItems->addObject(local);
        for (OrbelkCloudDataItem* item : *package->itemsOfKind(kind)) {
            if (!item->matchesLocalItem(local)) continue;
            // An outdated file is queued for download but stays out of `removals`, and `present`
            // keeps `queueMissingItems` from queuing its item a second time.
            item->present = local->matched = true;
            if (!BaseMD5::areEqual(item->md5, local->md5)) queue(item);
            break;
        }
        if (!local->matched) removals->addObject(local);
    }
}

void Updater::queueMissingItems(CloudItemKind kind) {
    for (OrbelkCloudDataItem* item : *package->itemsOfKind(kind))
        if (!item->present) queue(item);
}

void Updater::queue(OrbelkCloudDataItem* item) {
    // An item without a URL can't be fetched, so it isn't counted among the pending changes and
    // doesn't hold up the end.
    if (!item->url) return;
    // Two items with one URL share an entry here, where the later one replaces the earlier, while
    // `wanted_` keeps both. Three items with two URLs thus make two downloads.
    downloads->setObjectForKey(item, item->url);
    wanted_.emplace_back(item);
}

// Installing

void Updater::receiveMessage(BaseString* name, BaseKeyPathStorageObject* info, BaseObject*) {
    // The end releases the host's reference, so it must not be reached twice.
    if (progress_ == Progress::Over) return;
    if (!objectsAreEqual(package->getAccount(), folders_->managerId())) {
        logInfo("The update of the group %q ends with the session that it was made in", package->getGroup());
        progress_ = Progress::Over;
        return endUpdate();
    }
    if (!name) return complete(true);
    if (!info || !name->isEqual(notification::cloudItemDownloaded)) return;
    if (!objectsAreEqual(info->valueForKey("cloudGroup"_S), package->getGroup())) return;
    const int32_t position = intValueOfObject(info->valueForKey("QUEUE_INDEX"_S), -1);
    RequestedItem* request = BaseCurlDownloadQueue::sharedDownloadQueue()->queueItemAtPosition(position);
    // The count includes `removals`, so the update can't complete before the host has emptied that
    // list. With no removals and two downloads, the first message leaves 1 pending and the second
    // completes the update.
    if (installDownload(request) && pendingChangesCount() == 0) complete(false);
}

bool Updater::installDownload(RequestedItem* request) {
    OrbelkCloudDataItem* last = request ? downloads->objectForKey(request->url) : nullptr;
    if (!last) return false;
    const auto install = [&](OrbelkCloudDataItem* item, OrbelkCloudDataInstaller::Source source) {
        // A failure doesn't stop the update. The download still leaves the list, but `complete`
        // won't store the package.
        if (!installer_->install(request, item, package->getGroup(), source)) progress_ = Progress::GoingWithFailures;
    };
    // All items of this URL are served from one downloaded file, so the one that may move it away
    // comes last.
    for (const auto& item : wanted_)
        if (item != last && item->url->isEqual(last->url)) install(item, OrbelkCloudDataInstaller::KeepSource);
    install(last, OrbelkCloudDataInstaller::MoveSource);
    return downloads->removeObjectForKey(request->url);
}

void Updater::complete(bool announcesItem) {
    // Over is set before the notifications go out. The package is stored only if no installation
    // failed and no download is left.
    const bool holdsPackage = std::exchange(progress_, Progress::Over) == Progress::Going && downloads->count() == 0;
    if (holdsPackage) {
        // The lambda holds its own references, because it may run after the updater is gone.
        runAsync([cloud = Retained(OrbelkCloudController::sharedInstance()), package = package] {
            cloud->setMemberDataPackage(package);
        });
    }
    folders_->notifyFoldersChanged();
    NotificationCenter::notify(
        notification::cloudProfilesArrived,
        Dict("profilesToUnpack"_S, installer_->getProfilesToUnpack(), "profilesToRemove"_S, Array(),
             "aircraftsToUnpack"_S, installer_->getAircraftsToUnpack(), "aircraftsToRemove"_S, Array()));
    NotificationCenter::notifyOnMainThread(notification::cloudPackageInstalled);
    // Should this reach the updater itself, `progress_` is Over already and the message is
    // ignored.
    if (announcesItem) NotificationCenter::notifyOnMainThread(notification::cloudItemDownloaded);
    endUpdate();
}

void Updater::endUpdate() {
    NotificationCenter::unsubscribe(this, notification::cloudItemDownloaded);
    release(retainAutorelease(this));  // the host's reference, which lasts until its pool drains
}
