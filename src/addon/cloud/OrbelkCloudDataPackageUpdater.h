#pragma once

#include "addon/cloud/OrbelkCloudDataInstaller.h"
#include "addon/cloud/OrbelkCloudDataPackage.h"
#include "core/text/BaseString.h"

namespace notification {
/// What the host is to unpack or remove: "profilesToUnpack", "profilesToRemove", "aircraftsToUnpack",
/// "aircraftsToRemove".
inline constexpr BaseString* cloudProfilesArrived = "kDataPackageProcessProfiles"_S;
/// Posted after `cloudProfilesArrived`, on the main thread.
inline constexpr BaseString* cloudPackageInstalled = "kDownloadedDataPackage"_S;
}  // namespace notification

/// Compares a group's package with the group's folders, and installs what is missing as it arrives.
///
/// The host applies it, on the main thread: it retains the updater once, subscribes it to
/// `notification::cloudItemDownloaded`, deletes the files of `removals` and empties that list, and queues the
/// `downloads` with the group as their "cloudGroup". With nothing to download it sends a message without a name. The
/// update's end releases that reference. It ends early, without a word, when it finds another account logged in.
class OrbelkCloudDataPackageUpdater final : public Object<"OrbelkCloudDataPackageUpdater"> {
public:
    using Items = OrbelkCloudDataPackage::Items;

    /// Reads all of the group's files.
    explicit OrbelkCloudDataPackageUpdater(OrbelkCloudDataPackage* package);

    int32_t pendingChangesCount() const { return static_cast<int32_t>(removals->count() + downloads->count()); }
    bool hasLocalItems() const { return localItems->count() > 0; }
    void receiveMessage(BaseString* name, BaseKeyPathStorageObject* info, BaseObject* sender) override;

    const Retained<OrbelkCloudDataPackage> package;
    /// The package's items that are missing or outdated here, by URL.
    const Retained<BaseTypedDictionary<OrbelkCloudDataItem>> downloads =
        makeRetained<BaseTypedDictionary<OrbelkCloudDataItem>>();
    const Retained<Items> removals = makeRetained<Items>();  ///< local items that the package doesn't have
    const Retained<Items> localItems = makeRetained<Items>();

private:
    enum class Progress { Going, GoingWithFailures, Over };

    void compareDocuments();
    void compareKind(CloudItemKind kind);
    void compareDocumentFolders(BaseArray* folders);
    void compareLocalFiles(BaseArray* paths, CloudItemKind kind);
    void queueMissingItems(CloudItemKind kind);
    void queue(OrbelkCloudDataItem* item);

    /// False when the download is none of this update.
    bool installDownload(RequestedItem* request);
    void complete(bool announcesItem);
    void endUpdate();

    const Retained<CloudFoldersManager> folders_;
    const Retained<OrbelkCloudDataInstaller> installer_;
    std::vector<Retained<OrbelkCloudDataItem>> wanted_;  ///< several may have one URL
    Progress progress_ = Progress::Going;
};
