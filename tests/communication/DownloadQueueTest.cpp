/*
 * Runs the download queue against a local HTTP server whose answers depend on the path and on how
 * often that path was asked for. The tests add requests, wait with runsUntil for a number of
 * completions or a state, and then look at the queue and at the files. The fixture points the
 * temporary directory to a folder of its own and sets the shared connectivity manager to
 * connected; both outlive a test, so TearDown has to reset them. Names of completion notices
 * gather in one list in the order they arrive, which lets a test check the order of downloads as
 * well.
 */
#include "communication/BaseCurlDownloadQueue.h"

#include <gtest/gtest.h>

#include "communication/BaseConnectivityManager.h"
#include "communication/HttpTransfer.h"
#include "core/formats/BaseMD5.h"
#include "core/io/BaseFile.h"
#include "core/io/StoragePaths.h"
#include "core/notifications/NotificationCenter.h"
#include "core/threads/BaseEventLoop.h"
#include "core/threads/mainThread.h"
#include "fixtures/Heard.h"
#include "fixtures/TemporaryFolder.h"
#include "fixtures/eventually.h"
#include "server/HttpServer.h"

namespace {

class DownloadQueue : public testing::Test {
protected:
    void SetUp() override {
        setMainThread();
        // Read before the path is replaced below, since TearDown can restore only what was saved
        // here.
        temporaryBefore = StoragePaths::temporaryDirectory();
        StoragePaths::setPathForKey(str(folder.path()), "sp_path_key_temp"_S);
        connect(true);
        for (BaseString* name :
             {notification::downloadComplete, notification::cloudItemDownloaded, notification::packageFileDownloaded})
            NotificationCenter::subscribe(listener.get(), name, [this](NotificationMessage& message) {
                completed.push_back(message.name->utf8());
            });
    }
    void TearDown() override {
        // The queue is emptied before the connection goes, so that the change finds no downloads
        // left to act on.
        queue->removeAllItems();
        connect(false);
        StoragePaths::setPathForKey(temporaryBefore, "sp_path_key_temp"_S);
    }

    static void connect(bool isConnected) {
        BaseConnectivityManager::sharedManager(false)->setConnectivityState(isConnected, isConnected, false);
    }
    bool add(const char* path, const char* name, BaseDictionary* information = nullptr) {
        return queue->addDownloadRequest(server.url(path), str(name), nullptr, information);
    }
    RequestState stateAt(int32_t position) { return queue->queueItemAtPosition(position)->state; }

    // Members are destroyed from the last one up, so the fixture lets go of the queue before the
    // server it loads from stops and before the folder it writes to disappears.
    const TemporaryFolder folder;
    const HttpServer server{[](const HttpServer::Request& request) -> HttpServer::Response {
        if (request.path == "/missing") return {.status = 404, .body = ""};
        if (request.path == "/behind-portal" && request.count == 1)
            return {.body = "<html>Please log in</html>", .headers = "Content-Type: text/html; charset=utf-8\r\n"};
        // The first answer breaks off after 5 of its 13 bytes and the second is a 511, the status
        // for a network that wants a login. From the third on, the last line of the handler sends
        // the whole path.
        if (request.path == "/behind-login" && request.count == 1) return {.body = request.path, .sentBytes = 5};
        if (request.path == "/behind-login" && request.count == 2) return {.status = 511, .body = "Please log in"};
        if (request.path == "/circle") return {.status = 302, .body = "", .headers = "Location: /circle\r\n"};
        if (request.path.starts_with("/renewed")) {
            const std::string date = "Last-Modified: Sun, 27 Dec 2026 10:00:00 GMT\r\n";
            // This path begins with /renewed too, so it is picked out before the count matters. It
            // gives a dated HTML page each time, whereas /renewed stops after 500 of 1000 bytes
            // under ETag 1 and then sends "new" under ETag 2.
            if (request.path == "/renewed-page")
                return {.body = "<html>", .headers = date + "Content-Type: text/html\r\n"};
            if (request.count == 1)
                return {.body = std::string(1000, 'o'), .headers = "ETag: \"1\"\r\n", .sentBytes = 500};
            return {.body = "new", .headers = "ETag: \"2\"\r\n"};
        }
        // Two answers end before their first byte; the third request falls through to the last
        // line and gets the path as its body.
        if (request.path == "/breaks" && request.count < 3) return {.body = "x", .sentBytes = 0};
        // Just the first request for such a path is held for five seconds, so a second try is
        // answered at once.
        if (request.path.starts_with("/stalls") && request.count == 1)
            std::this_thread::sleep_for(std::chrono::seconds(5));
        return {.body = request.path};
    }};
    const Retained<BaseCurlDownloadQueue> queue = makeRetained<BaseCurlDownloadQueue>();
    const Retained<BaseDictionary> listener = makeRetained<BaseDictionary>();
    std::vector<std::string> completed;
    Retained<BaseString> temporaryBefore;
};

}  // namespace

TEST_F(DownloadQueue, FetchesOneFileAfterTheOtherAndForgetsThoseThatPackagesTakeOver) {
    ASSERT_TRUE(add("/a", "a"));
    ASSERT_TRUE(add("/a", "a")) << "it is in the queue already";
    ASSERT_TRUE(add("/missing", "missing"));
    ASSERT_TRUE(add("/b", "b", Dict("cloudGroup"_S, "maps"_S)));
    ASSERT_TRUE(add("/b", "other name"));
    EXPECT_FALSE(add("/b", "../outside"));
    // Five adds returned true but there are four items: a repeat of the same address and name is
    // accepted without a new entry, while /b under another name is an entry of its own. The name
    // that climbs out of the folder is refused.
    EXPECT_EQ(queue->count(), 4);
    EXPECT_EQ(stateAt(1), RequestStateWaiting);

    ASSERT_TRUE(runsUntil([&] { return completed.size() == 3; }));
    // The middle notice belongs to the item with a cloudGroup, which is reported differently and
    // leaves the queue when it is done. The 404 posts none of the three notices.
    EXPECT_EQ(completed, (std::vector<std::string>{"DOWNLOAD_COMPLETE", "CLOUD_ITEM_DOWNLOADED", "DOWNLOAD_COMPLETE"}));
    EXPECT_EQ(queue->count(), 2) << "the missing file and the cloud's one are gone";
    EXPECT_EQ(stateAt(0), RequestStateFinished);
    // Position 1 is now the file called "other name". The server sends the path as the body, so /b
    // makes 2 bytes.
    EXPECT_EQ(BaseFile::fileSizeAtPath(queue->queueItemAtPosition(1)->localPath), 2);
}

TEST_F(DownloadQueue, ADownloadNeverMeetsAnotherTemporaryFile) {
    BaseString* copyOfResource = str(folder.path("airspaces_0123.vtdb"));
    BaseFile::writeStringToFile(copyOfResource, "ours"_S);
    ASSERT_TRUE(add("/a", "airspaces_0123.vtdb"));
    ASSERT_TRUE(runsUntil([&] { return completed.size() == 1; }));
    queue->removeAllItems();
    // Still the 4 bytes of "ours". Had the download used this path, the file would hold the 2
    // bytes of /a or be gone with its item.
    EXPECT_EQ(BaseFile::fileSizeAtPath(copyOfResource), 4);
}

TEST_F(DownloadQueue, ASilentServerHoldsUpTheOthersForAWhileOnly) {
    // One second of silence is allowed against the five that the server holds /stalls, so that
    // transfer is given up before its answer comes.
    queue->longestSilence = 1;
    add("/stalls", "a");
    add("/b", "b");
    ASSERT_TRUE(runsUntil([&] { return completed.size() == 1; }));
    // The stalled file was added first, so finding /b at position 0 shows that the other one was
    // moved behind it.
    EXPECT_TRUE(queue->queueItemAtPosition(0)->localPath->view().ends_with("/b"));
}

TEST_F(DownloadQueue, WaitsForAConnectionAndForTheUser) {
    connect(false);
    BaseEventLoop::sharedInstance()->drain();
    add("/a", "a");
    EXPECT_EQ(stateAt(0), RequestStateIdle);
    queue->setPaused(true);
    connect(true);
    BaseEventLoop::sharedInstance()->drain();
    // Connection and pause are separate gates: without a connection the item is Idle, with one but
    // paused it is Waiting, and it runs once the pause is lifted too.
    EXPECT_EQ(stateAt(0), RequestStateWaiting);
    queue->setPaused(false);
    ASSERT_TRUE(runsUntil([&] { return completed.size() == 1; }));

    connect(false);
    connect(true);
    BaseEventLoop::sharedInstance()->drain();
    EXPECT_EQ(stateAt(0), RequestStateFinished) << "what is there isn't fetched again";
}

TEST_F(DownloadQueue, GoesOnWithWhatAChangedConnectionInterrupted) {
    add("/stalls", "a");
    ASSERT_TRUE(runsUntil([&] { return stateAt(0) == RequestStateRunning; }));
    // The first flag stays true, so the link changes its kind without being lost. The running
    // request is one that the server holds back; a fresh request for the same path is answered at
    // once.
    BaseConnectivityManager::sharedManager()->setConnectivityState(true, false, true);
    ASSERT_TRUE(runsUntil([&] { return completed.size() == 1; }));
    EXPECT_EQ(stateAt(0), RequestStateFinished);

    add("/stalls-too", "b");
    // The stop follows the add directly, perhaps before the transfer has begun, and the item must
    // end as Cancelled either way.
    queue->stop(1, true);
    ASSERT_TRUE(runsUntil([&] { return stateAt(1) == RequestStateCancelled; })) << "the user's stop holds";
}

TEST_F(DownloadQueue, WaitsForServersThatNobodyReachesAndLetsOthersPass) {
    const auto answer = [](const HttpServer::Request&) -> HttpServer::Response { return {.body = "late"}; };
    // This server is started just to learn a port and is then destroyed, so its address is one
    // where nothing listens until "back" opens the same port again.
    auto away = std::make_unique<HttpServer>(answer);
    const std::string address = away->url()->utf8();
    away = nullptr;
    for (const char* name : {"a", "b"})
        queue->addDownloadRequest(str(address + "/" + name), str(name), nullptr, nullptr);
    add("/c", "c");
    ASSERT_TRUE(runsUntil([&] { return completed.size() == 1; }));
    EXPECT_EQ(queue->count(), 3);

    // The last colon is the one before the port, not the one after "http", so the digits behind it
    // are the port to reopen.
    const HttpServer back(answer, static_cast<uint16_t>(std::stoi(address.substr(address.rfind(':') + 1))));
    ASSERT_TRUE(back.isListening());
    EXPECT_TRUE(runsUntil([&] { return completed.size() == 3; }));
}

TEST_F(DownloadQueue, WaitsUntilTheUserIsThroughACaptivePortal) {
    for (const char* path : {"/behind-portal", "/behind-login"})
        queue->addDownloadRequest(server.url(path), str(path + 1), BaseMD5::md5HexOfString(str(path)), nullptr);
    // The wait also ends as soon as an item is dropped, so that a failure shows in the count below
    // without waiting for the time limit.
    EXPECT_TRUE(runsUntil([&] { return completed.size() == 2 || queue->count() < 2; }));
    EXPECT_EQ(queue->count(), 2);
}

TEST_F(DownloadQueue, AFileThatIsAnotherOneOnTheServerEndsItsDownload) {
    for (const char* path : {"/renewed", "/renewed-page"}) {
        // No answer has the MD5 of "old". Both paths name their edition, by ETag or by date, and
        // so the item is given up, unlike the undated page of /behind-portal, which is waited out.
        queue->addDownloadRequest(server.url(path), "a"_S, BaseMD5::md5HexOfString("old"_S), nullptr);
        EXPECT_TRUE(runsUntil([&] { return queue->count() == 0; })) << path;
        EXPECT_FALSE(BaseFile::fileExistsAtPath(str(folder.path("downloads/a"))));
    }
}

TEST_F(DownloadQueue, OutlastsLinksThatBreakOffAtOnceAndPortalsThatLeadInACircle) {
    add("/breaks", "a");
    EXPECT_TRUE(runsUntil([&] { return completed.size() == 1; }));
    add("/circle", "b");
    add("/c", "c");
    EXPECT_TRUE(runsUntil([&] { return completed.size() == 2; }));
    // a and c are finished, and b stays in the queue: an endless redirect neither removes an item,
    // as a 404 does, nor keeps the next one from its turn.
    EXPECT_EQ(queue->count(), 3);
}

TEST_F(DownloadQueue, StopsADownloadForWhoeverHearsOfItsStart) {
    for (BaseString* name : {notification::transferStarted, notification::downloadStateChanged}) {
        const auto host = makeRetained<BaseDictionary>();
        NotificationCenter::subscribe(host.get(), name, [&](NotificationMessage&) {
            // Stopping may itself change the state and lead back into this handler, so an item
            // already Cancelled is left alone. The count is checked first because position 0 needs
            // an item.
            if (queue->count() > 0 && stateAt(0) != RequestStateCancelled) queue->stop(0, true);
        });
        add("/a", "a");
        ASSERT_TRUE(runsUntil([&] { return stateAt(0) == RequestStateCancelled; })) << name->view();
        // The handler is still subscribed, but item 0 is Cancelled by now, so /b may run to its
        // end.
        add("/b", "b");
        ASSERT_TRUE(runsUntil([&] { return completed.size() == 1; }));
        completed.clear();
        queue->removeAllItems();
    }
}

TEST_F(DownloadQueue, NothingFollowsADeletionThoughTheFileHasJustArrived) {
    const auto states = makeRetained<Heard>(notification::downloadStateChanged);
    add("/a", "a");
    BaseString* path = queue->queueItemAtPosition(0)->localPath;
    // All bytes are on disk here, while the news of the finished transfer may not have been
    // handled yet. The stop is meant to fall into that gap.
    ASSERT_TRUE(eventually([&] { return BaseFile::fileSizeAtPath(path) == 2; }));
    queue->stop(0, true);
    ASSERT_TRUE(runsUntil([&] { return stateAt(0) == RequestStateCancelled; }));
    add("/b", "b");
    // /b serves as a marker: once it has finished, a late notice about /a would have come through
    // as well and would show up in completed or in states.
    ASSERT_TRUE(runsUntil([&] { return stateAt(1) == RequestStateFinished && !completed.empty(); }));
    EXPECT_EQ(completed.size(), 1u) << "the other file alone";
    for (BaseDictionary* told : *states->all)
        EXPECT_FALSE(told->intForKey("DOWNLOAD_STATE"_S) == RequestStateFinished &&
                     told->intForKey("QUEUE_INDEX"_S) == 0);
    EXPECT_FALSE(BaseFile::fileExistsAtPath(path));
}

TEST_F(DownloadQueue, RemembersWhatIsLeftToDo) {
    connect(false);
    BaseString* document = str(folder.path("queue.json"));
    queue->setFilePath(document);
    for (const char* name : {"a", "b", "c"}) add("/file", name);
    // A target beyond the end means the last place: a, b, c becomes b, c, a. Removing index 0 then
    // leaves c, a, which is the order checked below.
    queue->moveItem(0, 99);
    queue->removeItemAtIndex(0);

    // Nothing above asks for a save, so changing the queue must itself have written the document
    // that this second queue reads.
    const auto again = makeRetained<BaseCurlDownloadQueue>();
    again->setFilePath(document);
    ASSERT_TRUE(again->load());
    ASSERT_EQ(again->count(), 2);
    EXPECT_TRUE(again->queueItemAtPosition(0)->localPath->view().ends_with("/c"));
    EXPECT_TRUE(again->queueItemAtPosition(1)->localPath->view().ends_with("/a"));

    // Of the three entries, 7 is no dictionary and ../x leaves the folder, so d alone is taken. A
    // count of 1 also shows that load replaces the two items held before.
    BaseFile::writeStringToFile(
        document, R"({"DOWNLOAD_ORDER":[7,{"url":"u","localpath":"../x"},{"url":"u","localpath":"d"}]})"_S);
    ASSERT_TRUE(again->load());
    ASSERT_EQ(again->count(), 1) << "no download leaves its folder";
    EXPECT_TRUE(again->queueItemAtPosition(0)->localPath->view().ends_with("/d"));
}
