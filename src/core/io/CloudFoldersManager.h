#pragma once

#include "core/containers/BaseArray.h"
#include "core/text/BaseString.h"
#include "core/values/LockedObjectSlot.h"

namespace notification {
/// The folders of the user's data have changed.
inline constexpr BaseString* cloudFoldersChanged = "cloudFoldersHasChanged"_S;
/// Posted after `cloudFoldersChanged`, on the main thread. The sender is the manager.
inline constexpr BaseString* cloudEnvironmentChanged = "cloudEnvironmentHasChanged"_S;
}  // namespace notification

/// Knows where the data lies that the user shares through a cloud account: each group has a folder of its own beside
/// the local data of a kind, "BASE/.cloud/ACCOUNT-GROUP", where "/" in names becomes "%2F". For any thread.
///
/// The cloud session sets account and groups. A platform with a cloud service of its own derives from this class; the
/// shared manager of all others knows no base folders.
class CloudFoldersManager : public Object<"CloudFoldersManager"> {
public:
    using Maker = CloudFoldersManager* (*)();
    /// Makes the manager of a platform, with the usual one to fall back on.
    using Factory = CloudFoldersManager* (*)(Maker makeDefault);

    /// The first call makes it.
    static CloudFoldersManager* sharedManager(Factory factory = nullptr);

    /// Sets the account, and forgets the groups of the one before.
    void setManagerId(BaseString* account);
    BaseString* managerId() { return managerId_.get(); }
    void addGroup(BaseString* group, bool notify);
    void setCurrentGroup(BaseString* group, bool notify);
    /// Posts `notification::cloudFoldersChanged`, then `notification::cloudEnvironmentChanged` on the main thread.
    void notifyFoldersChanged();

    // What the platform knows of a kind of data, such as "documents" or "waypoints": null for nothing

    virtual BaseArray* localFilesOfKind(BaseString*, BaseString* /*selector*/, bool /*includeBase*/) { return nullptr; }
    virtual BaseString* baseFolderOfKind(BaseString*, BaseString* /*group*/) { return nullptr; }
    virtual BaseArray* extensionsOfKind(BaseString*) { return nullptr; }

    /// Null when the kind has no base folder.
    BaseString* folderPath(BaseString* kind, BaseString* group, BaseString* account = nullptr) {
        return groupFolder(baseFolderOfKind(kind, group), group, account);
    }
    /// The group's folder, made where it is missing; null stands for the current group and account. Null without base
    /// or account, and for names that would lead elsewhere.
    BaseString* groupFolder(BaseString* base, BaseString* group, BaseString* account = nullptr);

    // The selector is a group, "__All_Groups__" or "__Current_Group__"

    BaseTypedArray<BaseString>* foldersForGroups(BaseString* base, BaseString* selector, bool includeBase);
    BaseTypedArray<BaseString>* directoriesInFolders(BaseString* base, BaseString* selector, bool includeBase);
    /// All files when no extensions are given.
    BaseTypedArray<BaseString>* filesInFolders(BaseString* base, BaseString* selector, bool includeBase,
                                               BaseArray* extensions);

private:
    LockedObjectSlot<BaseString> managerId_, currentGroup_;
    const Retained<BaseTypedArray<BaseString>> groups_ = makeRetained<BaseTypedArray<BaseString>>();  ///< sorted
};
