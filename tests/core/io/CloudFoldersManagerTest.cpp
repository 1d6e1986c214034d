#include "core/io/CloudFoldersManager.h"

#include <gtest/gtest.h>

#include "core/io/BaseFile.h"
#include "core/notifications/NotificationCenter.h"
#include "fixtures/TemporaryFolder.h"
#include "fixtures/eventually.h"

namespace {

class CloudFoldersManagerTest : public testing::Test {
protected:
    CloudFoldersManagerTest() {
        manager->setManagerId("A"_S);
        manager->addGroup("b"_S, false);
        manager->addGroup("a"_S, false);
    }
    /// Relative to the base.
    std::string folders(BaseString* selector, bool includeBase = false) {
        return BaseString::stringByReplacingOccurrences(
                   BaseString::componentsJoinedByString(manager->foldersForGroups(base, selector, includeBase), " "_S),
                   base, "BASE"_S)
            ->utf8();
    }

    BaseAutoreleaseInstance pool;
    const TemporaryFolder folder;
    BaseString* const base = str(folder.path());
    const Retained<CloudFoldersManager> manager = makeRetained<CloudFoldersManager>();
};

}  // namespace

TEST_F(CloudFoldersManagerTest, EachGroupHasAFolderInTheAccount) {
    EXPECT_EQ(folders("__All_Groups__"_S, true), "BASE BASE/.cloud/A-a BASE/.cloud/A-b");
    EXPECT_TRUE(BaseFile::fileExistsAtPath(str(folder.path(".cloud/A-b"))));
    EXPECT_EQ(folders("__Current_Group__"_S), "");
    manager->setCurrentGroup("b"_S, false);
    EXPECT_EQ(folders("__Current_Group__"_S), "BASE/.cloud/A-b");
    EXPECT_EQ(folders("c"_S), "BASE/.cloud/A-c");

    BaseFile::writeStringToFile(str(folder.path(".cloud/A-a/x.DB")), ""_S);
    EXPECT_EQ(manager->filesInFolders(base, "__All_Groups__"_S, true, Array("db"_S))->count(), 1u);
    EXPECT_EQ(manager->directoriesInFolders(base, "__All_Groups__"_S, true)->count(), 0u);

    manager->setManagerId(nullptr);
    EXPECT_EQ(folders("__All_Groups__"_S, true), "BASE");
    EXPECT_EQ(folders("a"_S), "");
}

TEST_F(CloudFoldersManagerTest, NoGroupLiesInTheFolderOfAnother) {
    BaseFile::createDirectoryAtPath(str(folder.path(".cloud/A-a/young")), true);
    BaseFile::writeStringToFile(str(folder.path(".cloud/A-a/young/x.db")), "theirs"_S);  // by an earlier version
    manager->addGroup("a/young"_S, false);
    manager->addGroup("a\\old"_S, false);
    EXPECT_EQ(folders("a"_S), "BASE/.cloud/A-a");
    EXPECT_EQ(manager->directoriesInFolders(base, "a"_S, false)->count(), 0u);
    EXPECT_EQ(folders("__All_Groups__"_S),
              "BASE/.cloud/A-a BASE/.cloud/A-a%2Fyoung BASE/.cloud/A-a%5Cold BASE/.cloud/A-b");
    EXPECT_TRUE(BaseFile::fileExistsAtPath(str(folder.path(".cloud/A-a%2Fyoung/x.db"))));
}

TEST_F(CloudFoldersManagerTest, WhatWouldLieElsewhereIsRefused) {
    for (const char* group : {"x/../../../outside", "x\\..\\..\\outside"})
        EXPECT_EQ(manager->groupFolder(base, str(group)), nullptr) << group;
    EXPECT_EQ(manager->folderPath("documents"_S, "a"_S), nullptr) << "no base folder";
    EXPECT_EQ(manager->filesInFolders(nullptr, "a"_S, true, nullptr)->count(), 0u);
    EXPECT_EQ(make<BaseFile>(base)->contentsOfDirectory(false)->count(), 2u);
}

TEST_F(CloudFoldersManagerTest, ANewCurrentGroupIsAnnounced) {
    struct Listener : BaseObject {
        std::atomic<bool> hasHeard = false;
    };
    const auto listener = makeRetained<Listener>();
    NotificationCenter::subscribe(
        listener.get(), notification::cloudFoldersChanged, [&](NotificationMessage&) { listener->hasHeard = true; },
        NotifySync);
    manager->setCurrentGroup("a"_S, true);
    EXPECT_TRUE(eventually([&] { return listener->hasHeard.load(); }));
}
