/*
 * Checks how packages of downloadable resources are listed, downloaded, updated and removed, with
 * answers set up in advance for the catalogue and real files in a folder. The fixture offers a
 * package, a listener plays the host that moves finished downloads and records them, and the tests
 * compare the resulting states, texts, files, requests and notifications. A package's records live
 * on disk, so a second object with the same key stands for a restart or for another program. Later
 * tests cover packages made of other packages, calls from several threads, and catalogue answers
 * that are late, broken or absent. The last test needs none of this and groups a list that is
 * handed over directly.
 */
#include <gmock/gmock.h>

#include "addon/BackEnd.h"
#include "addon/packages/BaseAddonsManager.h"
#include "addon/packages/BaseInstalledAddon.h"
#include "addon/packages/BaseStoreCatalog.h"
#include "addon/packages/BaseUserInstalledAddonManager.h"
#include "communication/BaseCurlDownloadQueue.h"
#include "core/remote/BaseRPC.h"

using enum InstalledResourceState;
using testing::ElementsAre;

namespace {

// Sorted keys and compact output give equal objects the same text, so tests can compare whole
// structures with one string.
std::string json(BaseObject* object) {
    return BaseObject::toString(object, describe::JSON | describe::Compact | describe::SortKeys)->utf8();
}

// Points the settings, the shared catalogue and the documents folder at this test's server and
// folder, and takes it all back afterwards. The shared catalogue is released at both ends so that
// none made under other settings is carried into or out of a test.
class ContentPackages : public BackEnd {
protected:
    ContentPackages() {
        settings->setValue("VoskelCatalogURL"_S, server.url("/catalog"));
        // The language is set in capitals, while the paths answered below contain it in lower
        // case, as in /catalog/de/.
        settings->setValue("user_language"_S, "DE"_S);
        sharedInstanceHolder<BaseStoreCatalog>().releaseInstance();
        BaseInstalledAddon::setDocumentsFolder(str(folder.path()));
    }
    ~ContentPackages() override {
        BaseInstalledAddon::setDocumentsFolder(nullptr);
        for (BaseString* key : {"VoskelCatalogURL"_S, "user_language"_S}) settings->removeValue(key);
        sharedInstanceHolder<BaseStoreCatalog>().releaseInstance();
    }

    /// Lists a package whose resources have these contents.
    void offer(const std::string& key, const std::map<std::string, std::string>& contents) {
        // The value of info is itself a JSON text inside a JSON string. Its release date turns up
        // in the package's description once the details are loaded.
        answer("/catalog/de/getBundleForKey/" + key,
               R"({"name": "Charts", "info": "{\"release_date\": \"2026-01-01\"}"})");
        auto* files = make<BaseArray>();
        // A std::map runs in key order, so east comes before west in the file list whatever order
        // the caller wrote. Tests that look at index 0 rely on this.
        for (const auto& [name, content] : contents) {
            answer("/" + name + ".hpk", content);
            // The name is URL-encoded on purpose: east+%C3%A4 has to come out as "east ä". The
            // hash is taken from the content, so offering a name again with other content turns an
            // installed resource into one with an update.
            files->addObject(Dict("key"_S, key + "." + name, "name"_S, name + "+%C3%A4", "hash"_S, md5(content),
                                  "path"_S, server.url("/" + name + ".hpk")));
        }
        answer("/catalog/getFilesForBundle/" + key + "/4001-01-01", json(files));
    }

    /// What a host does with a finished download.
    void installDownloadsInto(BaseInstalledAddon* addon) {
        // Captures by value because the listener is called after this method has returned. An
        // ASSERT inside leaves just the lambda, so after a failed move or save the item stays
        // queued and a test waiting for an empty queue notices.
        hear(notification::downloadComplete, [=, this](NotificationMessage& message) {
            const int32_t position = message.data->intForKey("QUEUE_INDEX"_S);
            RequestedItem* item = queue->queueItemAtPosition(position);
            BaseString* path = str(folder.path(item->localPath->lastPathComponent()->view()));
            ASSERT_TRUE(BaseFile::movePath(item->localPath, path));
            // The record needs the new path and the checksum of the download. That checksum is
            // later compared with the catalogue's hash to tell Installed from UpdateAvailable.
            addon->setValueForKey(Dict("path"_S, path, "hash"_S, item->checksum),
                                  item->information->stringForKey("key"_S));
            ASSERT_TRUE(addon->save());
            // Must come last: tests wait for the queue to be empty and then expect the file in
            // place and the record saved. The item is also still read in the lines above.
            queue->removeItemAtIndex(static_cast<uint32_t>(position));
        });
    }

    /// As after a restart.
    static BaseInstalledAddon* reopened(const char* key) {
        // Makes a new object instead of asking addonWithKey(), so it has to find its state in what
        // was saved. The result of loading is ignored, which lets tests reopen a package whose
        // catalogue answer is missing.
        auto* addon = make<BaseInstalledAddon>(str(key));
        addon->loadCatalogDetailsIfNeeded();
        return addon;
    }
};

}  // namespace

TEST_F(ContentPackages, AreListedDownloadedUpdatedAndRemoved) {
    offer("story", {{"east", "E1"}, {"west", "W1"}});
    auto* addon = BaseInstalledAddon::addonWithKey("story"_S);
    installDownloadsInto(addon);
    std::vector<std::string> heard;
    // Eight characters from position 7 are enough to tell the three notifications apart, for
    // example DID_UPDA from DID_REMO.
    for (BaseString* name :
         {notification::packageStateChanged, notification::packageFilesWillGo, notification::packageFilesGone})
        hear(name, [&](NotificationMessage& message) { heard.emplace_back(message.name->view().substr(7, 8)); });
    // Before the catalogue is loaded the package knows neither its resources nor its release date.
    // Afterwards it counts two uninstalled ones and the date joins the text.
    EXPECT_STREQ(addon->getDescription()->utf8(), "Not installed");
    ASSERT_TRUE(addon->loadCatalogDetailsIfNeeded());
    EXPECT_EQ(addon->uninstalledCount(), 2u);
    EXPECT_STREQ(addon->getDescription()->utf8(), "Not installed, kReleaseDate 2026-01-01");
    // A listed resource carries its state, here 0 for one that isn't installed, but not the
    // download path that the catalogue gave.
    EXPECT_EQ(json(addon->getAllResources()->objectAtIndex(0)),
              R"({"hash":")" + md5("E1") + R"(","key":"story.east","name":"east ä","state":0})");

    addon->requestDownloadUninstalled();
    EXPECT_STREQ(queue->getDownloadInformation(0)->stringForKey("name"_S)->utf8(), "Charts: east ä");
    EXPECT_STREQ(addon->getStateImageName()->utf8(), "downloading@3x.png");
    EXPECT_STREQ(addon->getStateStringForResource("story.west"_S)->utf8(), "Download in progress");
    ASSERT_TRUE(runsUntil([&] { return queue->count() == 0; }));
    EXPECT_EQ(contentOf("story.east.hpk") + contentOf("story.west.hpk"), "E1W1");
    EXPECT_EQ(addon->getStatusText(), nullptr);
    // The 4 agrees with the two files of two bytes each, E1 and W1.
    EXPECT_THAT(addon->getDescription()->utf8(), testing::StartsWith("Installed, 4"));
    EXPECT_EQ(reopened("story")->getStateForResource("story.west"_S), Installed);
    auto* list = make<BaseUserInstalledAddonManager>();
    list->reloadInstalledAddons();
    EXPECT_EQ(json(list->getAddonsByGroups()), R"({"kMapsAndMore":[{"key":"story","name":"Charts"}]})");

    // Only east gets new content, so only its hash differs from the recorded one; west must stay
    // as it is.
    offer("story", {{"east", "E2"}, {"west", "W1"}});
    answer("/catalog/de/getBundlesForKeys", R"([{"key": "story", "name": "Charts"}])");
    // The second key holds a space and a comma to show the encoding: the comma between keys stays
    // plain, while the one inside a key becomes %2C, so the server can still split the list.
    BaseInstalledAddon::loadCatalogDetailsForAddons(Array("story"_S, "a b,c"_S));
    EXPECT_THAT(requests("/catalog/de/getBundlesForKeys"), ElementsAre("keys=story,a%20b%2Cc"));
    EXPECT_EQ(addon->getStateForResource("story.east"_S), UpdateAvailable);
    EXPECT_STREQ(addon->getStateImageName()->utf8(), "st_orange_big@3x.png");
    addon->requestDownloadUpdates();
    ASSERT_TRUE(runsUntil([&] { return queue->count() == 0; }));
    EXPECT_EQ(contentOf("story.east.hpk"), "E2");
    // One request for west over the whole test, the one from the first download: updating leaves
    // out what is current.
    EXPECT_EQ(requests("/west.hpk").size(), 1u);

    EXPECT_TRUE(addon->removeResource("story.east"_S, false));
    // Nothing is left to remove the second time, and that is reported as false.
    EXPECT_FALSE(addon->removeResource("story.east"_S, false));
    EXPECT_THAT(addon->getDescription()->utf8(), testing::StartsWith("kPartlyInstalled"));
    EXPECT_TRUE(addon->removeAllResources());
    EXPECT_EQ(contentOf("story.east.hpk") + contentOf("story.west.hpk"), "(missing)(missing)");
    EXPECT_EQ(reopened("story")->uninstalledCount(), 2u);
    // Each successful removal announces itself before the files go and again afterwards, giving
    // one pair for east and one for west. The repeated removal of east adds no pair.
    EXPECT_THAT(heard, ElementsAre("DID_UPDA", "DID_UPDA", "DID_UPDA", "WILL_REM", "DID_REMO", "WILL_REM", "DID_REMO",
                                   "DID_UPDA"));
}

TEST_F(ContentPackages, OfferTheirResourcesOneByOne) {
    offer("single", {{"east", "E"}, {"west", "W"}});
    BaseInstalledAddon* addon = reopened("single");
    installDownloadsInto(addon);
    BaseArray* resources = addon->getCatalogResourcesInformation();
    EXPECT_EQ(json(resources),
              json(Array(addon->getCatalogResource("single.east"_S), addon->getCatalogResource("single.west"_S))));
    EXPECT_EQ(resources->count(), 2u);
    // An unknown package gives an empty list, not null, so callers can count it without a check.
    EXPECT_EQ(BaseStoreCatalog::sharedCatalog()->getFilesForBundle("unknown"_S)->count(), 0u);

    addon->requestDownloadForResource("single.unknown"_S);
    EXPECT_EQ(queue->count(), 0);
    addon->requestDownloadForResource("single.west"_S);
    ASSERT_TRUE(runsUntil([&] { return queue->count() == 0; }));
    EXPECT_EQ(contentOf("single.east.hpk") + contentOf("single.west.hpk"), "(missing)W");
    EXPECT_EQ(addon->getStateForResource("single.west"_S), Installed);
}

TEST_F(ContentPackages, QueueTheirDownloadsOnTheMainThreadWhoeverAsks) {
    offer("asked", {{"all", "A"}});
    BaseInstalledAddon* addon = reopened("asked");
    installDownloadsInto(addon);
    std::atomic<bool> isQueued = false;
    std::thread tool([&] {
        // The thread needs a pool of its own for the objects that are autoreleased while it runs.
        const BaseAutoreleaseInstance pool;
        addon->requestDownloadForResource("asked.all"_S);
        isQueued = true;
    });
    // The main thread sleeps here without handling any work, so a request that is passed to it
    // can't be finished. If the tool queued the download by itself, isQueued would become true
    // within this time.
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    EXPECT_FALSE(isQueued) << "the main thread has done nothing yet";
    // Both conditions are needed, as the queue is also empty before the request has got through.
    // Joining the thread before this point would block for good: it waits for the main thread,
    // which would be waiting for it.
    EXPECT_TRUE(runsUntil([&] { return isQueued && queue->count() == 0; }));
    tool.join();
    EXPECT_EQ(contentOf("asked.all.hpk"), "A");
}

TEST_F(ContentPackages, ARemovalThatEndsHalfWayLeavesNothingThatPassesForInstalled) {
    offer("half", {{"all", "A"}});
    BaseInstalledAddon* addon = reopened("half");
    // One resource may consist of several files, listed under paths-cluster. The hash equals the
    // catalogue's, so it counts as installed while both files exist.
    addon->setValueForKey(
        Dict("paths-cluster"_S, Array(writeFile("one", "1"), writeFile("two", "2")), "hash"_S, md5("A")), "half.all"_S);
    ASSERT_TRUE(addon->save());
    ASSERT_EQ(addon->getStateForResource("half.all"_S), Installed);

    struct Killed {};
    // Imitates a program that ends in the middle of a removal: one file is already gone, and the
    // exception leaves removeResource() before it can finish. This works because listeners run
    // inside the call that notifies them.
    hear(notification::packageFilesWillGo, [&](NotificationMessage&) {
        BaseFile::deleteFile(str(folder.path("one")));
        throw Killed();
    });
    EXPECT_THROW(addon->removeResource("half.all"_S, false), Killed);
    // File two is still there, so the resource is neither whole nor gone and is offered as an
    // update. Once that file has vanished too, it counts as not installed.
    EXPECT_EQ(reopened("half")->getStateForResource("half.all"_S), UpdateAvailable);
    BaseFile::deleteFile(str(folder.path("two")));
    EXPECT_EQ(reopened("half")->getStateForResource("half.all"_S), NotInstalled);
}

TEST_F(ContentPackages, AResourceThatHasLostAFileIsOfferedAgain) {
    offer("lossy", {{"all", "A"}});
    BaseInstalledAddon* addon = reopened("lossy");
    addon->setValueForKey(
        Dict("paths-cluster"_S, Array(writeFile("one", "1"), writeFile("two", "2")), "hash"_S, md5("A")),
        "lossy.all"_S);
    ASSERT_TRUE(addon->save());
    ASSERT_EQ(addon->getStateForResource("lossy.all"_S), Installed);
    BaseFile::deleteFile(str(folder.path("one")));
    // The recorded hash still matches the catalogue, so only a look at the files themselves can
    // reveal the loss.
    EXPECT_EQ(reopened("lossy")->getStateForResource("lossy.all"_S), UpdateAvailable);
}

TEST_F(ContentPackages, TwoProgramsKeepEachOthersRecords) {
    offer("shared", {{"a", "A"}, {"b", "B"}, {"c", "C"}});
    const auto install = [&](BaseInstalledAddon* addon, const char* name, const char* hash) {
        addon->setValueForKey(Dict("path"_S, writeFile(name, name), "hash"_S, hash), formatted("shared.%s", name));
        ASSERT_TRUE(addon->save());
    };
    // Both objects are opened before anything is installed, so neither has read the other's
    // records. When first saves c it has to keep the b that second saved in between, or b would be
    // lost.
    BaseInstalledAddon *first = reopened("shared"), *second = reopened("shared");
    install(first, "a", "1");
    install(second, "b", "1");
    install(first, "c", "1");
    // The hash "1" matches nothing in the catalogue, but a resource with an outdated hash still
    // isn't an uninstalled one.
    EXPECT_EQ(reopened("shared")->uninstalledCount(), 0u);

    // Now second saves c after first has removed b, which second itself had installed. Its save
    // must write its own change without restoring b, so exactly one of the three is missing, and a
    // and c keep the newer hash "2".
    install(second, "a", "2");
    EXPECT_TRUE(first->removeResource("shared.b"_S, false));
    install(second, "c", "2");
    EXPECT_EQ(reopened("shared")->uninstalledCount(), 1u) << "what one has removed the other doesn't bring back";
    for (const char* key : {"shared.a", "shared.c"})
        EXPECT_STREQ(cast<BaseDictionary>(reopened("shared")->valueForKey(str(key)))->stringForKey("hash"_S)->utf8(),
                     "2");
}

TEST_F(ContentPackages, AProgramSeesWhatAnotherInstallsRepairsAndRemoves) {
    offer("seen", {{"a", "A"}});
    BaseInstalledAddon *first = reopened("seen"), *second = reopened("seen");
    const auto install = [&](const char* file) {
        first->setValueForKey(Dict("path"_S, writeFile(file, "A"), "hash"_S, md5("A")), "seen.a"_S);
        ASSERT_TRUE(first->save());
    };
    install("chart");
    // The package second was opened before the installation, yet it must notice the new record and
    // queue nothing.
    second->requestDownloadUninstalled();
    EXPECT_EQ(queue->count(), 0);
    EXPECT_EQ(second->getStateForResource("seen.a"_S), Installed);

    // The record now names another file. Removing through second has to delete this one, not the
    // chart it may remember from before.
    install("repaired");
    EXPECT_TRUE(second->removeResource("seen.a"_S, false));
    EXPECT_EQ(contentOf("repaired"), "(missing)");
    EXPECT_EQ(first->getStateForResource("seen.a"_S), NotInstalled);
}

TEST_F(ContentPackages, TakeInRecordsThatCouldNotBeReadAtFirst) {
    BaseString *file = str(folder.path("late.bir")), *chart = writeFile("chart", "A");
    // A directory in the place of the record file makes reading fail on purpose. Saving then has
    // to report false instead of acting as if there were no records.
    ASSERT_TRUE(BaseFile::createDirectoryAtPath(file, false)) << "what can't be read either";
    auto* addon = make<BaseInstalledAddon>("late"_S);
    addon->setValueForKey(Dict("path"_S, chart, "hash"_S, "new"_S), "late.a"_S);
    EXPECT_FALSE(addon->save());

    auto* record = Dict("path"_S, chart, "hash"_S, "old"_S);
    BaseFile::deleteFile(file);
    // The file that can be read at last overlaps with the unsaved change: both have late.a, and
    // only the file has late.b and the package name.
    writeFile("late.bir",
              json(Dict("metadata"_S, Dict("wholePackageName"_S, "Charts"_S), "late.a"_S, record, "late.b"_S, record)));
    // Saving merges the two. The unsaved change wins for late.a, which stays "new", while late.b
    // and the name are taken from the file.
    EXPECT_TRUE(addon->save());
    EXPECT_STREQ(addon->getName()->utf8(), "Charts");
    for (const auto& [key, hash] : {std::pair("late.a", "new"), {"late.b", "old"}})
        EXPECT_STREQ(cast<BaseDictionary>(addon->valueForKey(str(key)))->stringForKey("hash"_S)->utf8(), hash);
}

TEST_F(ContentPackages, AFileThatCanNotBeDeletedStaysRecorded) {
    BaseString* fixed = "/proc/version"_S;
    if (!BaseFile::fileExistsAtPath(fixed)) GTEST_SKIP() << "this system has no file that is sure to stay";
    BaseInstalledAddon* addon = reopened("stuck");
    // The record mixes a file that can't be deleted with an ordinary one, to show that a partial
    // failure is kept apart from a success.
    addon->setValueForKey(Dict("paths-cluster"_S, Array(fixed), "path"_S, writeFile("loose", "1")), "stuck.all"_S);
    EXPECT_FALSE(addon->removeAllResources());
    EXPECT_EQ(contentOf("loose"), "(missing)");
    // The ordinary file is gone from disk and record, and the other stays listed so that it isn't
    // forgotten. Its size is 0 because files under /proc report no length.
    EXPECT_EQ(json(reopened("stuck")->valueForKey("stuck.all"_S)), R"({"paths-cluster":["/proc/version"],"size":0})");
}

TEST_F(ContentPackages, MayConsistOfOthersButNotOfThemselves) {
    offer("nest.a", {{"a", "A"}});
    offer("nest.b", {{"b", "B"}, {"c", "C"}});
    // The list mixes two good parts with a reference to the package itself, a key that looks like
    // a path and a plain number. The part nest.b also refers back to nest, which would close a
    // circle.
    answer("/catalog/de/getBundleForKey/nest", R"({"bundles": [{"key": "nest"}, {"key": "nest.a"}, {"key": "../out"}, 7,
        {"key": "nest.b", "bundles": [{"key": "nest"}]}]})");
    auto* addon = BaseInstalledAddon::addonWithKey("nest"_S);
    ASSERT_TRUE(addon->loadCatalogDetailsIfNeeded());
    // Two messages for two circles, one direct and one by way of nest.b. What remains are the
    // three resources of nest.a and nest.b.
    EXPECT_EQ(log.count("which it includes"), 2);
    EXPECT_EQ(addon->uninstalledCount(), 3u);
    EXPECT_EQ(addon->getAllResources()->count(), 3u);
    EXPECT_STREQ(addon->getStateImageName()->utf8(), "st_gray_big@3x.png");

    auto* part = BaseInstalledAddon::addonWithKey("nest.b"_S);
    // The change is made on the part, and the package that includes it must show it in its counts
    // and texts. Removal works the other way round, from the whole down to the part.
    part->setValueForKey(Dict("path"_S, writeFile("b", "old"), "hash"_S, "old"_S), "nest.b.b"_S);
    part->save();
    EXPECT_EQ(addon->updateCount(), 1u);
    EXPECT_STREQ(addon->getStateStringForResource("nest.b.b"_S)->utf8(), "Update available");
    EXPECT_TRUE(addon->removeResource("nest.b.b"_S, false));
    EXPECT_FALSE(addon->hasLocalResources());
}

TEST_F(ContentPackages, CanBeUsedWhileTheCatalogueIsSlow) {
    offer("slow.a", {{"east", "E"}});
    answer("/catalog/de/getBundleForKey/slow", R"({"bundles": [{"key": "slow.a"}]})");
    auto *addon = BaseInstalledAddon::addonWithKey("slow"_S), *part = BaseInstalledAddon::addonWithKey("slow.a"_S);
    // Holds back two different steps of loading in turn: the details of the whole package and the
    // file list of its part.
    for (const char* path : {"/catalog/de/getBundleForKey/slow", "/catalog/getFilesForBundle/slow.a/4001-01-01"}) {
        setSlow(path, true);
        // Without this the second round would find the details already loaded and might not ask
        // the server again.
        addon->flushCatalogDetails();
        std::atomic<bool> isOver = false;
        std::thread update([&] {
            const BaseAutoreleaseInstance pool;
            EXPECT_TRUE(addon->loadCatalogDetailsIfNeeded());
            isOver = true;
        });
        EXPECT_TRUE(eventually([&] { return !requests(path).empty(); }));
        for (BaseInstalledAddon* used : {addon, part}) {
            EXPECT_TRUE(used->save());
            used->getDescription();
        }
        // Has to be checked before the answer is released. If loading is still under way here,
        // save() and getDescription() got through without waiting for the network.
        EXPECT_FALSE(isOver) << "who saved has waited for " << path;
        setSlow(path, false);
        endWaiting();
        update.join();
    }
    EXPECT_EQ(addon->uninstalledCount(), 1u);
}

TEST_F(ContentPackages, MayBeAskedByAListenerWhileAnotherThreadUpdatesThem) {
    offer("heard.a", {{"east", "E"}});
    answer("/catalog/de/getBundleForKey/heard", R"({"bundles": [{"key": "heard.a"}]})");
    auto *addon = BaseInstalledAddon::addonWithKey("heard"_S), *part = BaseInstalledAddon::addonWithKey("heard.a"_S);
    const auto lists = [this] { return requests("/catalog/getFilesForBundle/heard.a/4001-01-01").size(); };
    std::thread update;
    hear(notification::packageStateChanged, [&](NotificationMessage&) {
        // Only the first notification may start the thread. Assigning to a std::thread that is
        // still joinable ends the program.
        if (update.joinable()) return;
        update = std::thread([&] {
            const BaseAutoreleaseInstance pool;
            EXPECT_TRUE(addon->loadCatalogDetailsIfNeeded());
        });
        EXPECT_TRUE(eventually([&] { return lists() == 1; }));
        BaseThread::sleep(0.1);  // by now the other thread waits for the part, which is being saved
        // The crucial call: save() waits for this listener, and the other thread waits for the
        // part that is being saved. If this call waited for the other thread in turn, none of the
        // three could go on and the test would hang.
        addon->getCatalogResourcesInformation();
    });
    part->setValueForKey(Dict("path"_S, writeFile("chart", "E"), "hash"_S, md5("E")), "heard.a.east"_S);
    EXPECT_TRUE(part->save());
    // Makes sure that the listener has run at all, since otherwise nothing above was tested.
    ASSERT_TRUE(update.joinable());
    update.join();
    EXPECT_TRUE(addon->hasLocalResources());
}

TEST_F(ContentPackages, MayBeAskedByListenersWhileAnotherThreadDescribesThem) {
    offer("told.a", {{"east", "E"}});
    answer("/catalog/de/getBundleForKey/told", R"({"bundles": [{"key": "told.a"}]})");
    auto *addon = BaseInstalledAddon::addonWithKey("told"_S), *part = BaseInstalledAddon::addonWithKey("told.a"_S);
    ASSERT_TRUE(addon->loadCatalogDetailsIfNeeded());
    int changes = 0;
    for (BaseString* name : {notification::packageStateChanged, notification::packageFilesWillGo})
        hear(name, [&](NotificationMessage&) {
            ++changes;
            addon->getDescription();
        });
    std::atomic<bool> isOver = false;
    // Keeps describing the whole package while the main thread changes its part and the listeners
    // describe the package as well. Locks taken in different orders would sooner or later block
    // both threads, hence the many turns.
    std::thread tool([&] {
        while (!isOver) {
            const BaseAutoreleaseInstance pool;
            addon->getDescription();
        }
    });
    constexpr int turns = 100;
    for (int turn = 0; turn < turns; ++turn) {
        // A pool for each turn, so that temporary objects don't pile up over the hundred turns.
        const BaseAutoreleaseInstance pool;
        part->setValueForKey(Dict("path"_S, writeFile("chart", "E"), "hash"_S, md5("E")), "told.a.east"_S);
        EXPECT_TRUE(part->save());
        EXPECT_TRUE(part->removeResource("told.a.east"_S, false));
    }
    isOver = true;
    tool.join();
    EXPECT_EQ(changes, 3 * turns) << "installed, about to go, gone";
}

TEST_F(ContentPackages, ThatShareTheirPartsAreCountedOnce) {
    // Each level has two packages, and each of them includes both of the next level. A walk that
    // doesn't remember where it has been would take over a billion paths, so this test ends in
    // reasonable time only if each package is visited once.
    constexpr int levels = 30;  // 2^30 ways lead down
    const auto keyOf = [](int level, const char* side) { return "tower." + std::to_string(level) + side; };
    auto* bundles = make<BaseArray>();
    for (int level = levels; level >= 0; --level) {
        for (const char* side : {"a", "b"}) {
            offer(keyOf(level, side), {{"chart", "C"}});
            auto* parts = make<BaseArray>();
            // The lowest level gets an empty list of parts. For example, tower.29a names tower.30a
            // and tower.30b, which name none.
            if (level < levels)
                for (const char* partSide : {"a", "b"}) parts->addObject(Dict("key"_S, keyOf(level + 1, partSide)));
            bundles->addObject(Dict("key"_S, keyOf(level, side), "bundles"_S, parts));
        }
    }
    answer("/catalog/de/getBundleForKey/tower", json(Dict("bundles"_S, bundles)));
    auto* addon = BaseInstalledAddon::addonWithKey("tower"_S);
    ASSERT_TRUE(addon->loadCatalogDetailsIfNeeded());
    // Although a file list is offered for all 62 packages, only the two at the bottom count, as
    // the others consist of their parts.
    EXPECT_EQ(addon->getAllResources()->count(), 2u);
    EXPECT_EQ(addon->updateCount(), 0u);
    EXPECT_STREQ(addon->getStateImageName()->utf8(), "st_gray_big@3x.png");
    EXPECT_STREQ(addon->getDescription()->utf8(), "Not installed");
    EXPECT_FALSE(addon->removeResource("tower.unknown"_S, false));
    EXPECT_EQ(requests("/catalog/getFilesForBundle/" + keyOf(levels, "a") + "/4001-01-01").size(), 1u);
}

TEST_F(ContentPackages, AreNotCalledInstalledWhileAPartIsUnknownOrMissing) {
    answer("/catalog/de/getBundleForKey/top", R"({"bundles": [{"key": "top.a", "bundles": [{"key": "top.a.b"}]}]})");
    auto* addon = BaseInstalledAddon::addonWithKey("top"_S);
    // The inner part top.a.b has no file list yet, so loading fails as a whole. An empty count of
    // missing resources must not be read as installed in that state.
    EXPECT_FALSE(addon->loadCatalogDetailsIfNeeded());
    EXPECT_STREQ(addon->getDescription()->utf8(), "Not installed");

    offer("top.a.b", {{"c", "C"}});
    // A failed load isn't remembered as done: the next call asks again and finds the part without
    // any flush.
    EXPECT_TRUE(addon->loadCatalogDetailsIfNeeded());
    EXPECT_EQ(addon->getAllResources()->count(), 1u);
    EXPECT_STREQ(addon->getDescription()->utf8(), "Not installed");
}

TEST_F(ContentPackages, ARefreshRenewsThePartsTooButForgetsNothingWithoutANetwork) {
    offer("whole.a", {{"east", "E1"}, {"west", "W"}});
    answer("/catalog/de/getBundleForKey/whole", R"({"name": "Whole", "bundles": [{"key": "whole.a"}]})");
    auto* addon = BaseInstalledAddon::addonWithKey("whole"_S);
    ASSERT_TRUE(addon->loadCatalogDetailsIfNeeded());
    auto* part = BaseInstalledAddon::addonWithKey("whole.a"_S);
    part->setValueForKey(Dict("path"_S, writeFile("east", "E1"), "hash"_S, str(md5("E1"))), "whole.a.east"_S);
    ASSERT_TRUE(part->save());

    const std::string before = json(addon->getAllResources()), text = addon->getDescription()->utf8();
    EXPECT_THAT(text, testing::StartsWith("kPartlyInstalled"));
    // No answer is set for this request yet, so the refresh fails. Resources and description must
    // be the same as before it.
    BaseInstalledAddon::loadCatalogDetailsForAddons(Array("whole"_S));
    part->updateInstalledResources();
    EXPECT_EQ(json(addon->getAllResources()), before);
    EXPECT_EQ(addon->getDescription()->utf8(), text);

    std::vector<std::string> updated;
    hear(notification::packageStateChanged,
         [&](NotificationMessage& message) { updated.emplace_back(message.data->stringForKey("key"_S)->view()); });
    offer("whole.a", {{"east", "E2"}, {"west", "W"}});
    answer("/catalog/de/getBundlesForKeys", R"([{"key": "whole", "bundles": [{"key": "whole.a"}]}])");
    // This time the refresh succeeds, and the file list of the part is fetched anew as well: east
    // now has the hash of E2 while E1 is recorded. The part is announced before the package that
    // includes it.
    BaseInstalledAddon::loadCatalogDetailsForAddons(Array("whole"_S));
    EXPECT_EQ(addon->updateCount(), 1u);
    EXPECT_THAT(updated, ElementsAre("whole.a", "whole"));
}

TEST_F(ContentPackages, KeepTheirNameAndTheirGapsOverARestartWithoutANetwork) {
    offer("away", {{"east", "E"}, {"west", "W"}});
    BaseInstalledAddon* addon = reopened("away");
    addon->setValueForKey(Dict("path"_S, writeFile("east", "E"), "hash"_S, str(md5("E"))), "away.east"_S);
    ASSERT_TRUE(addon->save());
    // An empty answer for the details means that the reopened package can't learn its name from
    // the server and has to know it from before.
    answer("/catalog/de/getBundleForKey/away", "");
    addon = reopened("away");
    EXPECT_STREQ(addon->getName()->utf8(), "Charts");
    EXPECT_THAT(addon->getDescription()->utf8(), testing::StartsWith("kPartlyInstalled"));
    // Saving in this state must not replace the known name with an empty one, which the list
    // loaded afterwards would show.
    ASSERT_TRUE(addon->save());
    auto* list = make<BaseUserInstalledAddonManager>();
    list->loadAddons();
    EXPECT_EQ(json(list->getAddonsByGroups()), R"({"kMapsAndMore":[{"key":"away","name":"Charts"}]})");
}

TEST_F(ContentPackages, ACatalogueThatFailsTellsNothing) {
    auto* addon = make<BaseInstalledAddon>("fails"_S);
    // Three ways to fail: no JSON at all, JSON of the wrong kind, and proper details without a
    // file list to go with them. None of them may leave a record file behind.
    for (const char* bundle : {"<html>", "[1]", R"({"name": "but no list of files"})"}) {
        answer("/catalog/de/getBundleForKey/fails", bundle);
        EXPECT_FALSE(addon->loadCatalogDetailsIfNeeded()) << bundle;
    }
    EXPECT_EQ(log.count("result parsing failed"), 1);
    EXPECT_EQ(log.count("server communication failed"), 1);
    EXPECT_EQ(contentOf("fails.bir"), "(missing)");

    // Neither request may reach the queue: the first has a key that would lead out of the folder,
    // the second has no key and no hash. The log must not repeat the query part of the address.
    BaseAddonsManager::sharedManager()->downloadResource(
        Dict("key"_S, "../x"_S, "path"_S, server.url("/x.hpk"), "hash"_S, "0"_S), nullptr, false);
    BaseAddonsManager::sharedManager()->downloadResource(Dict("path"_S, server.url("/x.hpk?token=secret")), nullptr,
                                                         false);
    EXPECT_EQ(queue->count(), 0);
    EXPECT_EQ(log.count("Missing information"), 1);
    EXPECT_EQ(log.count("secret"), 0);
}

TEST_F(ContentPackages, PeersBrowseTheCatalogue) {
    // Where info holds JSON, its fields replace it in the entry; otherwise the text stays as it
    // is. The slash in b/c must be encoded, or it would split the path.
    answer("/catalog/getSets/a", R"([{"key": 1, "info": "no JSON"}])");
    answer("/catalog/getSets/b%2Fc", R"([{"key": 2, "info": "{\"name\": \"two\"}"}])");
    answer("/catalog/getSetContent/s", R"({"not": "a list"})");
    answer("/catalog/de/getBundlesForCountry/CH?version=Unknown&app=Unknown&packages=0", "[3]");
    // The call returns the catalogue as a string, which serves as the target of the calls that
    // follow.
    BaseString* catalog = BaseRPC::callRPCWithLiterals("null"_S, "BaseStoreCatalog::sharedCatalog", "[]");
    EXPECT_STREQ(BaseRPC::callRPCWithLiterals(catalog, "getBundlesForCountry", R"(["CH"])")->utf8(), "[3]");
    // The server answers with an object where a list is expected, and the caller gets an empty
    // list.
    EXPECT_STREQ(BaseRPC::callRPCWithLiterals(catalog, "getBundlesForSet", R"(["s"])")->utf8(), "[]");
    // The set without an answer is left out, and the others keep the order in which they were
    // asked for.
    EXPECT_EQ(json(BaseStoreCatalog::sharedCatalog()->getSets(Array("a"_S, "missing"_S, "b/c"_S))),
              R"([{"info":"no JSON","key":1},{"key":2,"name":"two"}])");
}

TEST(InstalledPackageList, GroupsByKeyWithSubscriptionsFirst) {
    const auto entry = [](const char* key, const char* name) { return Dict("key"_S, key, "name"_S, name); };
    auto* list = make<BaseUserInstalledAddonManager>();
    // Sets the entries directly, so no folder or catalogue is involved. The empty dictionary at
    // the end has neither key nor name and must not add a group or break the sorting.
    list->setLocalAddons_copy(Array(entry("ch.orbelk.free_database.worldwide.obstacles", "o"),
                                    entry("ch.orbelk.free_database.x", "B"), entry("ch.orbelk.database.briefing", "a"),
                                    entry("x.briefing", "x"), entry("ch.orbelk.group.g", "g"),
                                    entry("com.brevik.corvane.toolchain.t", "t"), Dict()));
    // The raw string needs the delimiter "list" because the text contains a closing parenthesis
    // followed by a quote, which would otherwise end it early.
    EXPECT_EQ(
        json(list->getAddonsGroups()),
        R"list(["Subscription packages","Aeronautical data (waypoints, airspaces, obstacles)","Custom maps","kDatabases","Service subscriptions"])list");
    EXPECT_TRUE("a"_S->isEqual(list->getAddonsByGroups()->valueForKeyPath("kDatabases.0.name"_S)));
}
