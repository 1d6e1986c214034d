#include "core/io/CloudFoldersManager.h"

#include "core/io/BaseFile.h"
#include "core/io/StoragePaths.h"
#include "core/notifications/NotificationCenter.h"
#include "core/threads/BaseAsyncLambda.h"

namespace {

/// Null for names that would lead elsewhere.
BaseString* pathOfGroup(BaseString* base, BaseString* account, BaseString* group) {
    BaseString* name = formatted("%S-%S", account, group);
    if (fileNames::leavesItsFolder(name->view())) return nullptr;
    BaseString* all = formatted("%S%P", base, ".cloud");
    if (name->view().find_first_of("/\\") == std::string_view::npos) return formatted("%S%P", all, name);

    // No group lies inside the folder of another one, as it did in earlier versions.
    BaseString* inner = formatted("%S%P", all, name);
    name = BaseString::stringByReplacingOccurrences(name, "/"_S, "%2F"_S);
    BaseString* path = formatted("%S%P", all, BaseString::stringByReplacingOccurrences(name, "\\"_S, "%5C"_S));
    if (!BaseFile::fileExistsAtPath(path) && BaseFile::fileExistsAtPath(inner)) BaseFile::movePath(inner, path);
    return path;
}

}  // namespace

CloudFoldersManager* CloudFoldersManager::sharedManager(Factory factory) {
    constexpr Maker makeDefault = [] { return new CloudFoldersManager(); };
    static CloudFoldersManager* const manager = factory ? factory(makeDefault) : makeDefault();
    return manager;
}

void CloudFoldersManager::setManagerId(BaseString* account) {
    managerId_.set(account);
    groups_->removeAllObjects();
}

void CloudFoldersManager::addGroup(BaseString* group, bool notify) {
    groups_->addObject(group);
    groups_->sortAscending();
    if (notify) notifyFoldersChanged();
}

void CloudFoldersManager::setCurrentGroup(BaseString* group, bool notify) {
    currentGroup_.set(group);
    if (notify) runAsync([self = Retained(this)] { self->notifyFoldersChanged(); });
}

void CloudFoldersManager::notifyFoldersChanged() {
    NotificationCenter::notify(notification::cloudFoldersChanged);
    NotificationCenter::notify(notification::cloudEnvironmentChanged, nullptr, this, {}, NotifyMainThread);
}

BaseString* CloudFoldersManager::groupFolder(BaseString* base, BaseString* group, BaseString* account) {
    if (!account) account = managerId_.get();
    if (!group) group = currentGroup_.get();
    if (!base || !account || !group) return nullptr;
    for (BaseString* known : *groups_) pathOfGroup(base, account, known);  // takes it out of this group's folder
    BaseString* folder = pathOfGroup(base, account, group);
    if (folder) BaseFile::createDirectoryAtPath(folder, true);
    return folder;
}

BaseTypedArray<BaseString>* CloudFoldersManager::foldersForGroups(BaseString* base, BaseString* selector,
                                                                  bool includeBase) {
    auto* folders = make<BaseTypedArray<BaseString>>();
    if (includeBase) folders->addObject(base);
    const std::string_view wanted = orEmpty(selector)->view();
    if (wanted == "__All_Groups__")
        for (BaseString* group : *groups_) folders->addObject(groupFolder(base, group));
    else
        folders->addObject(groupFolder(base, wanted == "__Current_Group__" ? nullptr : selector));
    return folders;
}

BaseTypedArray<BaseString>* CloudFoldersManager::directoriesInFolders(BaseString* base, BaseString* selector,
                                                                      bool includeBase) {
    auto* found = make<BaseTypedArray<BaseString>>();
    for (BaseString* folder : *foldersForGroups(base, selector, includeBase))
        found->addObjectsFromArray(StoragePaths::listDirectoriesInFolder(folder, true));
    return found;
}

BaseTypedArray<BaseString>* CloudFoldersManager::filesInFolders(BaseString* base, BaseString* selector,
                                                                bool includeBase, BaseArray* extensions) {
    auto* found = make<BaseTypedArray<BaseString>>();
    for (BaseString* folder : *foldersForGroups(base, selector, includeBase))
        found->addObjectsFromArray(
            StoragePaths::listFilesWithExtensions(folder, extensions, {.fullPaths = true, .lowerCase = true}));
    return found;
}
