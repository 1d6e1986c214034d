// A package's document, and how it compares with the catalogue.

#include "addon/packages/BaseInstalledAddon.h"

#include <algorithm>
#include <functional>
#include <unordered_set>

#include "addon/packages/BaseAddonsManager.h"
#include "addon/packages/BaseStoreCatalog.h"
#include "addon/packages/sortByName.h"
#include "communication/BaseCurlDownloadQueue.h"
#include "core/formats/BaseMD5.h"
#include "core/io/BaseFile.h"
#include "core/io/StoragePaths.h"
#include "core/io/fileNames.h"
#include "core/logging/log.h"
#include "core/notifications/NotificationCenter.h"
#include "core/objects/BaseNull.h"
#include "core/remote/onMainThread.h"
#include "core/threads/logExceptions.h"
#include "platform/file_lock.h"

using Addon = BaseInstalledAddon;

namespace {

// The state of a resource goes through a lambda, because the method returns an enumeration and the
// signature promises a number.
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

// The key becomes part of a file name, so an empty one, or one that would lead out of the folder,
// is refused before a path is built from it.
bool canBeKey(BaseString* key) { return BaseString::getLength(key) > 0 && !fileNames::leavesItsFolder(key->view()); }

LockedObjectSlot<BaseString>& chosenFolder() {
    // Never destroyed, so that threads still running at exit can use it.
    static auto& folder = *new LockedObjectSlot<BaseString>();
    return folder;
}

}  // namespace

// The document

void Addon::setDocumentsFolder(BaseString* folder) { chosenFolder().set(folder); }

// The constructor fixes a package's path with this folder. A folder that is chosen later counts
// only for packages that haven't been asked for yet, so it should be set before the first
// `addonWithKey`.
BaseString* Addon::documentsFolder() {
    BaseString* folder = chosenFolder().get();
    return folder ? folder : StoragePaths::privateDirectory();
}

Addon* Addon::addonWithKey(BaseString* key) {
    if (!canBeKey(key)) {
        logError("%q can't be the key of a package", key);
        return nullptr;
    }
    // One object per key. Nothing is taken out again, which is why other methods can pass plain
    // pointers to packages around.
    static BaseDictionary& addons = *new BaseDictionary();
    Addon* made = nullptr;
    // `made` stays null if the key was known already, and differs from `addon` if another thread's
    // object got in first.
    auto* addon = static_cast<Addon*>(addons.objectForKeyCreating(key, [&] { return made = make<Addon>(key); }));
    if (addon == made && addon->isModified()) addon->save();  // of two that were made at once, only one may write
    return addon;
}

Addon::BaseInstalledAddon(BaseString* key) : key(key->immutableCopy()) {
    setFilePath(formatted("%S%P.bir", documentsFolder(), key));
    // Read before the content. If another program writes between the two steps, the older edition
    // is remembered and the next turn looks at the file again; in the other order that change
    // would go unnoticed.
    storedEdition_ = BaseFile::editionAtPath(filePath());
    if (!load()) setModified(false);  // a package that was only asked about needs no file
    const auto locked = takeTurn();
    refreshResourceSizes(true);
    // The starting point for announcements: only a state that differs from this one is news.
    announcedState_ = stateCode();
}

void Addon::didLoad() {
    // The summary shares the file with the records but is kept apart in memory, so that each key
    // left in `content` is that of a resource. Counting and listing depend on this.
    summary_ = content->objectForKey<BaseDictionary>("metadata"_S);
    content->removeObjectForKey("metadata"_S);
    // A copy with its values, so that later changes to the records don't reach it. `takeIn` needs
    // it to tell our own changes from those of others.
    storedContent_ = static_cast<BaseDictionary*>(content->copy(CopyValues));
}

Addon::Turn::Turn(Addon* addon, std::unique_lock<std::recursive_mutex> locked)
    : addon_(addon), locked_(std::move(locked)) {
    // The lock is recursive, so turns can nest; the count tells the destructor which one is the
    // outermost.
    ++addon->turns_;
}

// By delegating, the turn is complete before the body runs. If catching up throws, the destructor
// still runs and sets the count right.
Addon::Turn::Turn(Addon* addon) : Turn(addon, addon->BaseDocument::lock()) {
    const uint64_t edition = BaseFile::editionAtPath(addon->filePath());
    // The new edition is stored before the comparison, which takes a turn of its own and would
    // otherwise find the file changed again.
    if (std::exchange(addon->storedEdition_, edition) != edition && addon->catchUp()) addon->updateInstalledResources();
}

Addon::Turn::~Turn() {
    // Inner turns leave the flag alone, so that the outermost one announces the result after all
    // changes are made.
    if (--addon_->turns_ > 0 || !std::exchange(addon_->isCompared_, false)) return;
    runLoggingExceptions("The new state of a package", [this] {
        // The state is worked out under the lock, but announced after it is released, so that
        // listeners don't run while we hold it. If a comparison turns Absent into Current, that is
        // announced once; the next one that gives Current again is silent.
        const PackageStateCode state = addon_->stateCode();
        const bool isNew = std::exchange(addon_->announcedState_, state) != state;
        locked_.unlock();
        if (isNew) addon_->announceState();
    });
}

void Addon::announceState() {
    BaseAutoreleaseInstance pool;
    logDebug("Our addon has now the state %S", getStatusText());
    NotificationCenter::notify(notification::packageStateChanged, Dict("key"_S, key), this);
}

/// What another program has written since, except for resources that this one has installed anew.
void Addon::takeIn(BaseDictionary* stored) {
    BaseAutoreleaseInstance pool;
    if (auto* summary = stored->objectForKey<BaseDictionary>("metadata"_S)) summary_ = summary;
    stored->removeObjectForKey("metadata"_S);
    // Retained, because the next assignment replaces the member that held it.
    const Retained<BaseDictionary> before = orEmpty(storedContent_.get());
    storedContent_ = static_cast<BaseDictionary*>(stored->copy(CopyValues));
    auto* resourceKeys = stored->allKeysAsStrings();
    // With the earlier keys added, a resource that the other program has dropped is visited too;
    // `theirs` is null then.
    resourceKeys->addObjectsFromArray(before->allKeysAsStrings());
    for (BaseString* resourceKey : *resourceKeys) {
        BaseObject *theirs = stored->objectForKey(resourceKey), *known = before->objectForKey(resourceKey);
        BaseString* ownHash = orEmpty(recordOf(resourceKey))->stringForKey("hash"_S);
        // Our own installation shows in a hash that differs from the one last seen in the file. If
        // that was A, we have B and the file now says C, B stays; if we still have A, C is taken.
        // A resource that we removed and the others left alone stays removed, since `theirs`
        // equals `known`.
        const bool isInstalledAnew =
            ownHash && !ownHash->isEqual(before->dictionaryForKey(resourceKey)->stringForKey("hash"_S));
        if (!isInstalledAnew && !objectsAreEqual(theirs, known)) content->setObjectForKey(theirs, resourceKey);
    }
}

/// Only the file has a summary, for code that lists packages without opening them.
bool Addon::saveContent() {
    // One lock file serves all packages of the folder. It is held from catching up to reading the
    // new edition, so that no other program that takes it can write in between.
    const platform::FileLock turn(fileNames::pathOnDisk(formatted("%S%P", documentsFolder(), "packages.lock")->view()));
    if (!catchUp()) return false;
    // Without catalogue details the summary from the file is kept, and only its count of installed
    // resources is renewed.
    if (getCatalogBundleInformation() && getName())
        summary_ = Dict("wholePackageName"_S, getName(), "allCnt"_S, catalogResources_->count());
    if (summary_) {
        // Counted before the summary joins the content, or it would count itself: three records
        // must give 3, not 4.
        summary_->setObjectForKey(content->count(), "installedCnt"_S);
        content->setObjectForKey(summary_, "metadata"_S);
    }
    const bool isSaved = BaseDocument::saveContent();
    // Taken out even if saving failed, since it would pass for a resource otherwise.
    content->removeObjectForKey("metadata"_S);
    if (!isSaved) return false;
    // Both are renewed only after a successful write. The new edition keeps the next turn from
    // taking our own write for that of another program.
    storedContent_ = static_cast<BaseDictionary*>(content->copy(CopyValues));
    storedEdition_ = BaseFile::editionAtPath(filePath());
    return true;
}

// The catalogue

void Addon::loadCatalogDetailsForAddons(BaseArray* keys) {
    BaseAutoreleaseInstance pool;
    // One request for all keys, instead of one for each package.
    BaseArray* bundles = BaseStoreCatalog::sharedCatalog()->getBundlesForKeys(keys);
    for (BaseString* key : ItemsOf<BaseString>(keys)) {
        Addon* addon = addonWithKey(key);
        if (!addon) continue;
        // Without this, details that still count as current would make `setCatalogDetails` return
        // before it looks at the new ones.
        addon->flushCatalogDetails();
        for (auto* bundle : ItemsOf<BaseDictionary>(bundles))
            if (key->isEqual(bundle->stringForKey("key"_S, ""_S))) addon->setCatalogDetails(bundle);
    }
}

bool Addon::loadCatalogDetailsIfNeeded() {
    BaseAutoreleaseInstance pool;
    return areDetailsCurrent() || setCatalogDetails(BaseStoreCatalog::sharedCatalog()->getBundleForKey(key));
}

/// All requests come before the lock, for which the host's thread may wait.
bool Addon::setCatalogDetails(BaseDictionary* details) {
    BaseAutoreleaseInstance pool;
    auto* fileLists = make<BaseDictionary>();
    if (details) fetchFileLists(details, fileLists);
    return takeCatalogDetails(details, fileLists);
}

void Addon::fetchFileLists(BaseDictionary* details, BaseDictionary* fileLists) {
    if (areDetailsCurrent()) return;
    // The dictionary is shared by the whole recursion, so a part of two packages is asked for
    // once. A failed request leaves a null object under the key and isn't repeated either.
    if (!fileLists->containsKey(key)) {
        BaseArray* files = BaseStoreCatalog::sharedCatalog()->filesOfBundle(key);
        fileLists->setObjectForKey(files ? static_cast<BaseObject*>(files) : BaseNull::sharedInstance(), key);
    }
    for (auto* bundle : details->itemsForKey<BaseDictionary>("bundles"_S))
        if (BaseString* partKey = bundle->stringForKey("key"_S); canBeKey(partKey))
            addonWithKey(partKey)->fetchFileLists(bundle, fileLists);
}

bool Addon::takeCatalogDetails(BaseDictionary* details, BaseDictionary* fileLists) {
    if (areDetailsCurrent()) return true;
    // If the new details can't be used, the package stays flushed and the next call tries again.
    // The result tells whether there are any details, so older ones still count as success.
    if (details && useCatalogDetails(details, fileLists)) isFlushed_ = false;
    return getCatalogBundleInformation() != nullptr;
}

bool Addon::areDetailsCurrent() {
    // The list includes the package itself, so a single flushed part makes the whole package out
    // of date.
    return std::ranges::none_of(packages(), [](Addon* package) { return package->isFlushed_.load(); });
}

bool Addon::useCatalogDetails(BaseDictionary* details, BaseDictionary* fileLists) {
    // Without the list of its files, or that of a part, a package would pass for complete, whatever it lacks.
    BaseArray* files = castToBaseArray(fileLists->objectForKey(key));
    // A package that consists of parts can do without a list of its own.
    if (!files && details->arrayForKey("bundles"_S)->count() == 0) return false;
    // `addSubAddon` changes the list during the loop, so the earlier parts are noted for the way
    // back.
    auto *partsBefore = static_cast<BaseArray*>(subAddons_->copy(ShareValues)), *parts = make<BaseArray>();
    bool arePartsKnown = true;
    for (auto* bundle : details->itemsForKey<BaseDictionary>("bundles"_S)) {
        Addon* part = addSubAddon(bundle->stringForKey("key"_S));
        if (!part) continue;
        parts->addObject(part);
        // Not a short circuit: the remaining parts get their details even after one has failed.
        arePartsKnown &= part->takeCatalogDetails(bundle, fileLists);
    }
    const auto keepOnly = [this](BaseArray* remaining) {
        subAddons_->removeObjectsPassingTest([=](BaseObject* part) { return !remaining->containsObject(part); });
    };
    // If the parts were A and B and the details name B and C, the list holds A, B and C by now. It
    // goes back to A and B if nothing is known of C, and becomes B and C otherwise.
    if (!arePartsKnown) {
        keepOnly(partsBefore);
        return false;
    }
    {
        const auto locked = takeTurn();
        keepOnly(parts);
        for (auto* part : ItemsOf<Addon>(parts)) subAddons_->addObjectIfAbsent(part);  // if another thread took it out
        catalogDetails_.set(details);
        // If the list of files couldn't be fetched, the resources known so far stay.
        if (files) catalogResources_->removeAllObjects();
        for (auto* file : ItemsOf<BaseDictionary>(files))
            catalogResources_->setObjectForKey(file, file->stringForKey("key"_S));
    }
    refreshResourceSizes(false);
    updateInstalledResources();
    return true;
}

Addon* Addon::addSubAddon(BaseString* partKey) {
    Addon* part = addonWithKey(partKey);
    if (!part) return nullptr;
    static auto& nesting = *new std::mutex();  // or two threads could put two packages into each other
    const std::lock_guard lock(nesting);
    // The part's own list includes the part itself, so a package can't contain itself either. In a
    // circle each package would have parts, and `leaves` would find none to take the state from.
    // The check and the insertion share one lock, as either alone would let a circle through.
    if (const auto included = part->packages(); std::ranges::find(included, this) != included.end()) {
        logWarning("The package %S can't be a part of %S, which it includes", partKey, key.get());
        return nullptr;
    }
    subAddons_->addObjectIfAbsent(part);
    return part;
}

// Parts come before the package that contains them, and each package appears once. If A has the
// parts B and C, which both contain D, the result is D, B, C, A.
std::vector<Addon*> Addon::packages() {
    std::vector<Addon*> packages;
    std::unordered_set<Addon*> seen;
    const std::function<void(Addon*)> add = [&](Addon* addon) {
        if (!seen.insert(addon).second) return;
        for (Addon* part : *addon->subAddons_) add(part);
        packages.push_back(addon);
    };
    add(this);
    return packages;
}

// A package without parts is its own only leaf, so callers needn't treat it separately.
std::vector<Addon*> Addon::leaves() {
    std::vector<Addon*> leaves = packages();
    std::erase_if(leaves, [](Addon* package) { return package->hasSubAddons(); });
    return leaves;
}

void Addon::flushCatalogDetails() {
    // Only marks the details as old. They stay in use until new ones have been taken.
    for (Addon* package : packages()) package->isFlushed_ = true;
}

BaseString* Addon::getName() {
    if (BaseDictionary* details = getCatalogBundleInformation()) return details->stringForKey("name"_S);
    const auto locked = takeTurn();
    // The summary is kept alive past the lock, because another thread may replace it as soon as
    // the turn ends.
    return orEmpty(retainAutorelease(summary_.get()))->stringForKey("wholePackageName"_S);
}

BaseDictionary* Addon::getCatalogResource(BaseString* resourceKey) {
    // The parts are searched before the package itself, with one package's turn at a time.
    for (Addon* package : packages()) {
        const auto locked = package->takeTurn();
        if (BaseDictionary* resource = package->catalogResources_->objectForKey(resourceKey)) return resource;
    }
    return nullptr;
}

BaseArray* Addon::getCatalogResourcesInformation() {
    const auto locked = takeTurn();
    return sortByName(catalogResources_->allValues());
}

// States

void Addon::updateInstalledResources() {
    BaseAutoreleaseInstance pool;
    const auto locked = takeTurn();
    refreshResourceSizes(true);
    updates_->removeAllObjects();
    uninstalled_->removeAllObjects();
    for (BaseString* resourceKey : *catalogResources_->allKeysAsStrings()) {
        BaseAutoreleaseInstance turn;
        // A resource without a record is uninstalled, one whose record has another hash is an
        // update, and one with the same hash is in neither list.
        BaseDictionary *resource = catalogResources_->objectForKey(resourceKey), *record = recordOf(resourceKey);
        if (!record)
            uninstalled_->setObjectForKey(resource, resourceKey);
        else if (!BaseMD5::areEqual(record->stringForKey("hash"_S), resource->stringForKey("hash"_S)))
            updates_->setObjectForKey(resource, resourceKey);
    }
    // `stateCode` reads this number for every leaf without taking that leaf's turn.
    knownUpdates_ = updates_->count();
    // Makes the outermost turn announce the state if it has changed; without a surrounding turn,
    // that happens as this method returns.
    isCompared_ = true;
}

Addon::PackageStateCode Addon::stateCode() {
    // An update outranks everything else: a single outdated resource in one leaf makes the whole
    // package Outdated, however much is installed or missing.
    if (std::ranges::any_of(leaves(), [](Addon* leaf) { return leaf->knownUpdates_ > 0; }))
        return PackageStateCode::Outdated;
    return hasLocalResources() ? PackageStateCode::Current : PackageStateCode::Absent;
}

bool Addon::hasLocalResources() {
    for (Addon* part : *subAddons_)
        if (part->totalSize_ != 0) return true;
    return totalSize_ != 0;
}

uint32_t Addon::updateCount() {
    uint32_t count = 0;
    for (Addon* leaf : leaves()) {
        // Taking the turn can itself renew `updates_`, if another program has changed the file, so
        // the count comes after it.
        const auto locked = leaf->takeTurn();
        count += leaf->updates_->count();
    }
    return count;
}

uint32_t Addon::uninstalledCount() {
    if (!hasSubAddons()) return getUninstalledResources()->count();
    uint32_t count = 0;
    for (Addon* part : *subAddons_) count += part->getUninstalledResources()->count();
    return count;
}

BaseDictionary* Addon::getUninstalledResources() {
    const auto locked = takeTurn();
    // A copy, which the caller can go through after the lock is released while a new comparison
    // empties the original.
    return static_cast<BaseDictionary*>(uninstalled_->copy(ShareValues));
}

InstalledResourceState Addon::getStateForResource(BaseString* resourceKey) {
    using enum InstalledResourceState;
    const auto locked = takeTurn();
    // Comes first, because an outdated resource has a record too and would pass for Installed.
    if (updates_->containsKey(resourceKey)) return UpdateAvailable;
    return recordOf(resourceKey) ? Installed : NotInstalled;
}

BaseArray* Addon::getAllResources() {
    if (hasSubAddons()) {
        auto* all = make<BaseArray>();
        // Each leaf sorts its own resources, so the whole is ordered leaf by leaf and not by name
        // throughout.
        for (Addon* leaf : leaves()) all->addObjectsFromArray(leaf->getAllResources());
        return all;
    }
    const auto locked = takeTurn();
    auto* resources = make<BaseArray>();
    // Without a catalogue the installed records stand in, so that a package can still list what it
    // has.
    BaseDictionary* source = catalogResources_->count() > 0 ? catalogResources_.get() : content.get();
    for (BaseString* resourceKey : *source->allKeysAsStrings()) {
        BaseAutoreleaseInstance pool;
        BaseDictionary* resource = source->dictionaryForKey(resourceKey);
        BaseString* name = resource->stringForKey("name"_S);
        resources->addObject(Dict("name"_S, name ? name->stringByDecodingURL() : nullptr, "hash"_S,
                                  resource->objectForKey("hash"_S), "key"_S, resourceKey, "size"_S,
                                  resource->objectForKey("size"_S), "state"_S,
                                  static_cast<uint32_t>(getStateForResource(resourceKey))));
    }
    return sortByName(resources);
}

// Downloads

void Addon::requestDownloadUninstalled() { requestDownloads(&Addon::uninstalled_); }
void Addon::requestDownloadUpdates() { requestDownloads(&Addon::updates_); }

// The queue belongs to the main thread, which may be waiting for our lock.

void Addon::requestDownloads(const Retained<Resources> Addon::*resources) {
    for (Addon* package : packages()) {
        BaseAutoreleaseInstance pool;
        package->takeTurn();  // what another program has installed meanwhile isn't wanted any more
        auto* wanted = sortByName((package->*resources)->allValues());
        BaseString* name = package->getName();
        rpc::runAndWaitOnMainThread([&] {
            // The queue is told not to save itself for each resource and is saved once after the
            // loop: fifty resources cost one save.
            for (auto* resource : ItemsOf<BaseDictionary>(wanted))
                BaseAddonsManager::sharedManager()->downloadResource(resource, name, true);
            BaseCurlDownloadQueue::sharedDownloadQueue()->save();
        });
    }
}

void Addon::requestDownloadForResource(BaseString* resourceKey) {
    // An unknown key gives null, which `downloadResource` answers with a warning and no download.
    // A resource of a part is found as well, but it is shown under the name of this package.
    BaseDictionary* resource = getCatalogResource(resourceKey);
    BaseString* name = getName();
    rpc::runAndWaitOnMainThread([&] { BaseAddonsManager::sharedManager()->downloadResource(resource, name, false); });
}

BaseDictionary* Addon::downloadsInProgress() {
    auto* downloads = make<BaseDictionary>();
    auto* queue = BaseCurlDownloadQueue::sharedDownloadQueue();
    for (Addon* leaf : leaves()) {
        // The dot keeps apart keys that merely begin alike: for the leaf "eu.de", the download
        // "eu.de.maps" belongs to it and "eu.denmark" doesn't.
        BaseString* prefix = formatted("%S.", leaf->key.get());
        // The queue has no count here; the first position without an item ends the loop.
        for (int32_t position = 0; RequestedItem* item = queue->queueItemAtPosition(position); ++position) {
            BaseString* resourceKey = orEmpty(item->getInformation())->stringForKey("key"_S, ""_S);
            if (resourceKey->isEqual(leaf->key) || resourceKey->hasPrefix(prefix))
                downloads->setObjectForKey(item, resourceKey);
        }
    }
    return downloads;
}
