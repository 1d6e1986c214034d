#include "core/io/CloudFoldersManager.h"

#include "core/io/BaseFile.h"
#include "core/io/StoragePaths.h"
#include "core/notifications/NotificationCenter.h"
#include "core/threads/BaseAsyncLambda.h"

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
    BaseString* name = formatted("%S-%S", account, group);
    if (fileNames::leavesItsFolder(name->view())) return nullptr;
    BaseString* folder = formatted("%S%P%P", base, ".cloud", name);
    BaseFile::createDirectoryAtPath(folder, true);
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
