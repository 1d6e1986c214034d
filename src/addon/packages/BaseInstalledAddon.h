#pragma once

#include <vector>

#include "core/formats/BaseDocument.h"
#include "core/text/BaseString.h"

namespace notification {
/// The "key" of the package, which is the sender of all three.
inline constexpr BaseString* packageStateChanged = "BUNDLE_DID_UPDATE_RESOURCES"_S;
/// The "key" and the "resource-key" whose files are deleted next.
inline constexpr BaseString* packageFilesWillGo = "BUNDLE_WILL_REMOVE_RESOURCES"_S;
/// The same, and the deleted "resource-files".
inline constexpr BaseString* packageFilesGone = "BUNDLE_DID_REMOVE_RESOURCES"_S;
}  // namespace notification

enum class InstalledResourceState : uint32_t { NotInstalled = 0, UpdateAvailable = 1, Installed = 2 };

/// A content package as this device has it: which of its resources are installed and where, and how that compares with
/// the catalogue. A package may consist of others.
///
/// The document holds a record under each installed resource's key: its "path" or "paths-cluster", its "hash" and its
/// "name". The host stores that record once it has put a download in its place, and saves. Other programs may do so at
/// the same time. Any thread may use a package; what needs the catalogue blocks for its requests.
class BaseInstalledAddon final : public Object<"BaseInstalledAddon", BaseDocument> {
public:
    /// The one object for that key. Null for a key that would lead out of the documents' folder.
    static BaseInstalledAddon* addonWithKey(BaseString* key);
    /// Set before the first package is asked for; else the private folder.
    static void setDocumentsFolder(BaseString* folder);
    static BaseString* documentsFolder();

    explicit BaseInstalledAddon(BaseString* key);

    // The catalogue's view

    /// Asks for all of them in one request, and renews what they know.
    static void loadCatalogDetailsForAddons(BaseArray* keys);
    bool loadCatalogDetailsIfNeeded();
    /// Fetches the lists of files, unless the details that are known are current. True when some are known afterwards.
    bool setCatalogDetails(BaseDictionary* details);
    /// The details of the package and its parts are no longer current. They stay in use until others arrive.
    void flushCatalogDetails();
    BaseDictionary* getCatalogBundleInformation() { return catalogDetails_.get(); }
    /// Until the details are known, the name that the file has kept.
    BaseString* getName();
    BaseDictionary* getCatalogResource(BaseString* resourceKey);
    BaseArray* getCatalogResourcesInformation();  ///< in the order of their names

    // What is installed

    /// Measures the recorded files, and forgets those that are gone.
    void refreshResourceSizes(bool noSave);
    /// Compares with the catalogue; posts `notification::packageStateChanged` when the package's state changes by that.
    void updateInstalledResources();
    bool hasLocalResources();
    uint32_t updateCount();
    uint32_t uninstalledCount();
    BaseDictionary* getUninstalledResources();
    InstalledResourceState getStateForResource(BaseString* resourceKey);
    /// "name", "hash", "key", "size" and "state" of each.
    BaseArray* getAllResources();

    // Downloading and removing

    void requestDownloadUninstalled();
    void requestDownloadUpdates();
    void requestDownloadForResource(BaseString* resourceKey);
    /// The queue's items for this package, by resource key.
    BaseDictionary* downloadsInProgress();
    /// False when the resource isn't installed, and when something of it stays: that remains recorded.
    bool removeResource(BaseString* resourceKey, bool noSave);
    bool removeAllResources();

    // Texts for users

    BaseString* getDescription();
    BaseString* getStatusText();  ///< null for a package that is installed and current
    BaseString* getStateImageName();
    BaseString* getStateStringForResource(BaseString* resourceKey);
    BaseString* getStateImageNameForResource(BaseString* resourceKey);

    const Retained<BaseString> key;

private:
    enum class PackageStateCode { Absent, Outdated, Current };
    using Resources = BaseTypedDictionary<BaseDictionary>;

    void didLoad() override;
    bool saveContent() override;
    void takeIn(BaseDictionary* stored) override;
    void didSave() override { updateInstalledResources(); }

    /// Holds the document's lock, after what other programs have installed or removed since was taken in.
    ///
    /// A new state is announced when a thread's outermost turn has let go of the lock: listeners may ask other
    /// packages, for which somebody waits who needs this one.
    class Turn {
    public:
        explicit Turn(BaseInstalledAddon* addon);
        Turn(const Turn&) = delete;
        Turn& operator=(const Turn&) = delete;
        ~Turn();

    private:
        Turn(BaseInstalledAddon* addon, std::unique_lock<std::recursive_mutex> locked);

        BaseInstalledAddon* const addon_;
        std::unique_lock<std::recursive_mutex> locked_;
    };
    Turn takeTurn() { return Turn(this); }
    void announceState();
    BaseDictionary* recordOf(BaseString* resourceKey) { return content->objectForKey<BaseDictionary>(resourceKey); }
    bool areDetailsCurrent();
    /// Asks for the files of the package and its parts that are not current. Puts the answers under the packages' keys.
    void fetchFileLists(BaseDictionary* details, BaseDictionary* fileLists);
    bool takeCatalogDetails(BaseDictionary* details, BaseDictionary* fileLists);
    /// False when they can't be used, or not yet.
    bool useCatalogDetails(BaseDictionary* details, BaseDictionary* fileLists);
    bool hasSubAddons() { return subAddons_->count() > 0; }
    /// This one and all parts, however deep: each once, and after its own parts.
    std::vector<BaseInstalledAddon*> packages();
    /// Of these, the packages without parts. Only their resources are counted and shown.
    std::vector<BaseInstalledAddon*> leaves();
    BaseInstalledAddon* addSubAddon(BaseString* partKey);  ///< null when it can be no part
    PackageStateCode stateCode();                          ///< without the locks of the parts
    void requestDownloads(const Retained<Resources> BaseInstalledAddon::*resources);
    void forgetVersionsBeforeRemoval(BaseArray* resourceKeys);
    bool removeOwnResource(BaseString* resourceKey);
    // Of the package or any part, however deep
    bool hasAnyResource();
    bool lacksAnyResource();
    BaseString* installedText();

    LockedObjectSlot<BaseDictionary> catalogDetails_;
    std::atomic<bool> isFlushed_ = true;      ///< the details, if any, are to be fetched anew
    std::atomic<uint32_t> knownUpdates_ = 0;  ///< the count of `updates_`, for packages that include this one
    /// None of them includes this package.
    const Retained<BaseTypedArray<BaseInstalledAddon>> subAddons_ = makeRetained<BaseTypedArray<BaseInstalledAddon>>();

    // Under the document's lock
    int32_t turns_ = 0;                       ///< of the thread that has it
    bool isCompared_ = false;                 ///< with the catalogue, since the state was last announced
    Retained<BaseDictionary> storedContent_;  ///< of the file, when this package last read or wrote it
    uint64_t storedEdition_ = 0;              ///< of the file then
    Retained<BaseDictionary> summary_;        ///< the file's "metadata", by the last details that were known
    const Retained<Resources> catalogResources_ = makeRetained<Resources>();
    const Retained<Resources> updates_ = makeRetained<Resources>();      ///< installed with another hash
    const Retained<Resources> uninstalled_ = makeRetained<Resources>();  ///< without a record
    std::atomic<int64_t> totalSize_ = 0;                                 ///< bytes
    int32_t presentCount_ = 0;
    PackageStateCode announcedState_ = PackageStateCode::Absent;  ///< what listeners know
};
