// A package's document, and how it compares with the catalogue.

#include "addon/packages/BaseInstalledAddon.h"

#include "addon/packages/BaseAddonsManager.h"
#include "addon/packages/BaseStoreCatalog.h"
#include "addon/packages/sortByName.h"
#include "communication/BaseCurlDownloadQueue.h"
#include "core/io/BaseFile.h"
#include "core/io/StoragePaths.h"
#include "core/logging/log.h"
#include "core/notifications/NotificationCenter.h"
#include "core/remote/onMainThread.h"
#include "platform/file_lock.h"

using Addon = BaseInstalledAddon;

namespace {

const RemoteClass<Addon> remote{
    {"static BaseInstalledAddon* addonWithKey(BaseString* anAddonKey)", &Addon::addonWithKey, describe::ByReference},
    {"BaseString* getName()", &Addon::getName},
    {"BaseArray* getAllResources()", &Addon::getAllResources},
    {"BaseString* getStateStringForResource(BaseString* aResourceKey)", &Addon::getStateStringForResource},
    {"BaseString* getStateImageNameForResource(BaseString* aResourceKey)", &Addon::getStateImageNameForResource},
    {"bool removeResource(BaseString* resourceKey, bool noSave)", &Addon::removeResource},
    {"BaseDictionary* getCatalogResource(BaseString* resourceKey)", &Addon::getCatalogResource},
    {"U32 updateCount()", &Addon::updateCount},
    {"void flushCatalogDetails()", &Addon::flushCatalogDetails},
    {"BaseString* getDescription()", &Addon::getDescription},
    {"BaseDictionary* getUninstalledResources()", &Addon::getUninstalledResources},
    {"void requestDownloadUninstalled()", &Addon::requestDownloadUninstalled},
    {"bool removeAllResources()", &Addon::removeAllResources},
    {"U32 uninstalledCount()", &Addon::uninstalledCount},
    {"void requestDownloadUpdates()", &Addon::requestDownloadUpdates},
    {"bool hasLocalResources()", &Addon::hasLocalResources},
    {"BaseString* getStateImageName()", &Addon::getStateImageName},
    {"BaseDictionary* getCatalogBundleInformation()", &Addon::getCatalogBundleInformation},
    {"bool loadCatalogDetailsIfNeeded()", &Addon::loadCatalogDetailsIfNeeded},
    {"BaseArray* getCatalogResourcesInformation()", &Addon::getCatalogResourcesInformation},
    {"U32 getStateForResource(BaseString*aResourceKey)",
     [](Addon* addon, BaseString* key) { return static_cast<uint32_t>(addon->getStateForResource(key)); }},
    {"void requestDownloadForResource(BaseString*aResourceKey)", &Addon::requestDownloadForResource},
};

LockedObjectSlot<BaseString>& chosenFolder() {
    static auto& folder = *new LockedObjectSlot<BaseString>();
    return folder;
}

}  // namespace

// The document

void Addon::setDocumentsFolder(BaseString* folder) { chosenFolder().set(folder); }

BaseString* Addon::documentsFolder() {
    BaseString* folder = chosenFolder().get();
    return folder ? folder : StoragePaths::privateDirectory();
}

Addon* Addon::addonWithKey(BaseString* key) {
    if (BaseString::getLength(key) == 0 || fileNames::leavesItsFolder(key->view())) {
        logError("%q can't be the key of a package", key);
        return nullptr;
    }
    static BaseDictionary& addons = *new BaseDictionary();
    Addon* made = nullptr;
    auto* addon = static_cast<Addon*>(addons.objectForKeyCreating(key, [&] { return made = make<Addon>(key); }));
    if (addon == made && addon->isModified()) addon->save();  // of two that were made at once, only one may write
    return addon;
}

Addon::BaseInstalledAddon(BaseString* key) : key(key->immutableCopy()) {
    setFilePath(formatted("%S%P.bir", documentsFolder(), key));
    storedEdition_ = BaseFile::editionAtPath(filePath());
    if (!load()) setModified(false);  // a package that was only asked about needs no file
    refreshResourceSizes(true);
    announcedState_ = stateCode();
}

void Addon::didLoad() {
    summary_ = content->objectForKey<BaseDictionary>("metadata"_S);
    content->removeObjectForKey("metadata"_S);
    storedContent_ = static_cast<BaseDictionary*>(content->copy(CopyValues));
}

std::unique_lock<std::recursive_mutex> Addon::lock() {
    auto locked = BaseDocument::lock();
    const uint64_t edition = BaseFile::editionAtPath(filePath());
    if (std::exchange(storedEdition_, edition) != edition && catchUp()) updateInstalledResources();
    return locked;
}

/// What another program has written since, except for resources that this one has installed anew.
void Addon::takeIn(BaseDictionary* stored) {
    BaseAutoreleaseInstance pool;
    if (auto* summary = stored->objectForKey<BaseDictionary>("metadata"_S)) summary_ = summary;
    stored->removeObjectForKey("metadata"_S);
    const Retained<BaseDictionary> before = orEmpty(storedContent_.get());
    storedContent_ = static_cast<BaseDictionary*>(stored->copy(CopyValues));
    auto* resourceKeys = stored->allKeysAsStrings();
    resourceKeys->addObjectsFromArray(before->allKeysAsStrings());
    for (BaseString* resourceKey : *resourceKeys) {
        BaseObject *theirs = stored->objectForKey(resourceKey), *known = before->objectForKey(resourceKey);
        BaseString* ownHash = orEmpty(recordOf(resourceKey))->stringForKey("hash"_S);
        const bool isInstalledAnew =
            ownHash && !ownHash->isEqual(before->dictionaryForKey(resourceKey)->stringForKey("hash"_S));
        if (!isInstalledAnew && !objectsAreEqual(theirs, known)) content->setObjectForKey(theirs, resourceKey);
    }
}

/// The file alone has a summary, for who lists packages without opening them.
bool Addon::saveContent() {
    const platform::FileLock turn(
        fileNames::encodedPath(formatted("%S%P", documentsFolder(), "packages.lock")->view()));
    if (!catchUp()) return false;
    if (getCatalogBundleInformation() && getName())
        summary_ = Dict("wholePackageName"_S, getName(), "allCnt"_S, catalogResources_->count());
    if (summary_) {
        summary_->setObjectForKey(content->count(), "installedCnt"_S);
        content->setObjectForKey(summary_, "metadata"_S);
    }
    const bool isSaved = BaseDocument::saveContent();
    content->removeObjectForKey("metadata"_S);
    if (!isSaved) return false;
    storedContent_ = static_cast<BaseDictionary*>(content->copy(CopyValues));
    storedEdition_ = BaseFile::editionAtPath(filePath());
    return true;
}

// The catalogue

void Addon::loadCatalogDetailsForAddons(BaseArray* keys) {
    BaseAutoreleaseInstance pool;
    BaseArray* bundles = BaseStoreCatalog::sharedCatalog()->getBundlesForKeys(keys);
    for (BaseString* key : ItemsOf<BaseString>(keys)) {
        Addon* addon = addonWithKey(key);
        if (!addon) continue;
        addon->flushCatalogDetails();
        for (auto* bundle : ItemsOf<BaseDictionary>(bundles))
            if (key->isEqual(bundle->stringForKey("key"_S, ""_S))) addon->setCatalogDetails(bundle);
    }
}

bool Addon::loadCatalogDetailsIfNeeded() {
    BaseAutoreleaseInstance pool;
    const auto locked = lock();
    return areDetailsCurrent() || setCatalogDetails(BaseStoreCatalog::sharedCatalog()->getBundleForKey(key));
}

bool Addon::setCatalogDetails(BaseDictionary* details) {
    BaseAutoreleaseInstance pool;
    if (areDetailsCurrent()) return true;
    if (details && takeCatalogDetails(details)) isFlushed_ = false;
    return getCatalogBundleInformation() != nullptr;
}

bool Addon::areDetailsCurrent() {
    if (isFlushed_) return false;
    for (Addon* part : *subAddons_)
        if (!part->areDetailsCurrent()) return false;
    return true;
}

bool Addon::takeCatalogDetails(BaseDictionary* details) {
    // Without the list of its files, or that of a part, a package would pass for complete, whatever it lacks.
    BaseArray* files = BaseStoreCatalog::sharedCatalog()->filesOfBundle(key);
    if (!files && details->arrayForKey("bundles"_S)->count() == 0) return false;
    const auto locked = lock();
    auto *partsBefore = static_cast<BaseArray*>(subAddons_->copy(ShareValues)), *parts = make<BaseArray>();
    bool arePartsKnown = true;
    for (auto* bundle : details->itemsForKey<BaseDictionary>("bundles"_S)) {
        Addon* part = addSubAddon(bundle->stringForKey("key"_S));
        if (!part) continue;
        parts->addObject(part);
        arePartsKnown &= part->setCatalogDetails(bundle);
    }
    subAddons_->removeObjectsPassingTest([remaining = arePartsKnown ? parts : partsBefore](BaseObject* part) {
        return !remaining->containsObject(part);
    });
    if (!arePartsKnown) return false;
    catalogDetails_.set(details);
    if (files) catalogResources_->removeAllObjects();
    for (auto* file : ItemsOf<BaseDictionary>(files))
        catalogResources_->setObjectForKey(file, file->stringForKey("key"_S));
    refreshResourceSizes(false);
    updateInstalledResources();
    return true;
}

Addon* Addon::addSubAddon(BaseString* partKey) {
    Addon* part = addonWithKey(partKey);
    if (!part) return nullptr;
    static auto& nesting = *new std::mutex();  // or two threads could put two packages into each other
    const std::lock_guard lock(nesting);
    if (part->includes(this)) {
        logWarning("The package %S can't be a part of %S, which it includes", partKey, key.get());
        return nullptr;
    }
    subAddons_->addObjectIfAbsent(part);
    return part;
}

bool Addon::includes(Addon* addon) {
    if (addon == this) return true;
    for (Addon* part : *subAddons_)
        if (part->includes(addon)) return true;
    return false;
}

void Addon::flushCatalogDetails() {
    isFlushed_ = true;
    for (Addon* part : *subAddons_) part->flushCatalogDetails();
}

BaseString* Addon::getName() {
    if (BaseDictionary* details = getCatalogBundleInformation()) return details->stringForKey("name"_S);
    const auto locked = lock();
    return orEmpty(retainAutorelease(summary_.get()))->stringForKey("wholePackageName"_S);
}

BaseDictionary* Addon::getCatalogResource(BaseString* resourceKey) {
    const auto locked = lock();
    for (Addon* part : *subAddons_)
        if (BaseDictionary* resource = part->getCatalogResource(resourceKey)) return resource;
    return catalogResources_->objectForKey(resourceKey);
}

BaseArray* Addon::getCatalogResourcesInformation() {
    const auto locked = lock();
    return sortByName(catalogResources_->allValues());
}

// States

void Addon::updateInstalledResources() {
    BaseAutoreleaseInstance pool;
    const auto locked = lock();
    refreshResourceSizes(true);
    updates_->removeAllObjects();
    uninstalled_->removeAllObjects();
    for (BaseString* resourceKey : *catalogResources_->allKeysAsStrings()) {
        BaseAutoreleaseInstance turn;
        BaseDictionary *resource = catalogResources_->objectForKey(resourceKey), *record = recordOf(resourceKey);
        if (!record)
            uninstalled_->setObjectForKey(resource, resourceKey);
        else if (!objectsAreEqual(record->stringForKey("hash"_S), resource->stringForKey("hash"_S)))
            updates_->setObjectForKey(resource, resourceKey);
    }
    if (const PackageStateCode state = stateCode(); std::exchange(announcedState_, state) == state) return;
    logDebug("Our addon has now the state %S", getStatusText());
    NotificationCenter::notify(notification::packageStateChanged, Dict("key"_S, key), this);
}

Addon::PackageStateCode Addon::stateCode() {
    if (updateCount() > 0) return PackageStateCode::Outdated;
    return hasLocalResources() ? PackageStateCode::Current : PackageStateCode::Absent;
}

bool Addon::hasLocalResources() {
    for (Addon* part : *subAddons_)
        if (part->totalSize_ != 0) return true;
    return totalSize_ != 0;
}

uint32_t Addon::updateCount() {
    const auto locked = lock();
    if (!hasSubAddons()) return updates_->count();
    uint32_t count = 0;
    for (Addon* part : *subAddons_) count += part->updateCount();
    return count;
}

uint32_t Addon::uninstalledCount() {
    if (!hasSubAddons()) return getUninstalledResources()->count();
    uint32_t count = 0;
    for (Addon* part : *subAddons_) count += part->getUninstalledResources()->count();
    return count;
}

BaseDictionary* Addon::getUninstalledResources() {
    const auto locked = lock();
    return static_cast<BaseDictionary*>(uninstalled_->copy(ShareValues));
}

InstalledResourceState Addon::getStateForResource(BaseString* resourceKey) {
    using enum InstalledResourceState;
    const auto locked = lock();
    if (updates_->containsKey(resourceKey)) return UpdateAvailable;
    return recordOf(resourceKey) ? Installed : NotInstalled;
}

BaseArray* Addon::getAllResources() {
    const auto locked = lock();
    auto* all = make<BaseArray>();
    for (Addon* part : *subAddons_) all->addObjectsFromArray(part->getAllResources());
    if (hasSubAddons()) return all;

    BaseDictionary* source = catalogResources_->count() > 0 ? catalogResources_.get() : content.get();
    for (BaseString* resourceKey : *source->allKeysAsStrings()) {
        BaseAutoreleaseInstance pool;
        BaseDictionary* resource = source->dictionaryForKey(resourceKey);
        BaseString* name = resource->stringForKey("name"_S);
        all->addObject(Dict("name"_S, name ? name->stringByDecodingURL() : nullptr, "hash"_S,
                            resource->objectForKey("hash"_S), "key"_S, resourceKey, "size"_S,
                            resource->objectForKey("size"_S), "state"_S,
                            static_cast<uint32_t>(getStateForResource(resourceKey))));
    }
    return sortByName(all);
}

// Downloads

void Addon::requestDownloadUninstalled() { requestDownloads(&Addon::uninstalled_); }
void Addon::requestDownloadUpdates() { requestDownloads(&Addon::updates_); }

// The queue belongs to the main thread. That must not wait for our lock, which is held while the catalogue is fetched.

void Addon::requestDownloads(const Retained<Resources> Addon::*resources) {
    BaseAutoreleaseInstance pool;
    for (Addon* part : *subAddons_) part->requestDownloads(resources);
    lock().unlock();  // what another program has installed meanwhile isn't wanted any more
    auto* wanted = sortByName((this->*resources)->allValues());
    BaseString* name = getName();
    rpc::runAndWaitOnMainThread([&] {
        for (auto* resource : ItemsOf<BaseDictionary>(wanted))
            BaseAddonsManager::sharedManager()->downloadResource(resource, name, true);
        BaseCurlDownloadQueue::sharedDownloadQueue()->save();
    });
}

void Addon::requestDownloadForResource(BaseString* resourceKey) {
    BaseDictionary* resource = getCatalogResource(resourceKey);
    BaseString* name = getName();
    rpc::runAndWaitOnMainThread([&] { BaseAddonsManager::sharedManager()->downloadResource(resource, name, false); });
}

BaseDictionary* Addon::downloadsInProgress() {
    auto* downloads = make<BaseDictionary>();
    for (Addon* part : *subAddons_) downloads->addEntriesFromDictionary(part->downloadsInProgress());
    if (hasSubAddons()) return downloads;

    auto* queue = BaseCurlDownloadQueue::sharedDownloadQueue();
    BaseString* prefix = formatted("%S.", key.get());
    for (int32_t position = 0; RequestedItem* item = queue->queueItemAtPosition(position); ++position) {
        BaseString* resourceKey = orEmpty(item->getInformation())->stringForKey("key"_S, ""_S);
        if (resourceKey->isEqual(key) || resourceKey->hasPrefix(prefix)) downloads->setObjectForKey(item, resourceKey);
    }
    return downloads;
}
