/*
 * Checks a tile source that downloads map tiles into a SQLite cache, running it against an HTTP
 * server in the same process whose answers can be made to fail. A typical case names areas with
 * keep or lookAt, starts the source, and polls with soon or reaches, because the downloads go on
 * in the background. The cache file outlives stop, so a second start shows what was really saved,
 * and request counts show what was fetched again. Values in pace are set before start, often to
 * 1000, so that no timer can bring about the result that a case wants from another cause. Some
 * cases leave the source out and drive the task queue or two tile caches directly.
 */
#include <set>

#include "ServedWorld.h"
#include "core/formats/BaseMD5.h"
#include "core/io/BaseFile.h"
#include "fixtures/LoggedMessages.h"
#include "fixtures/bytesOf.h"
#include "vectordata/sources/VDDatabaseSourceAbstract.h"
#include "vectordata/tileclient/TileCache.h"
#include "writer/VectorDatabaseWriter.h"

namespace {

// Adds two views into a running source to the shared fixture: the pauses of its queued tasks and
// the latest batch request that the server recorded.
class ServerSource : public ServedWorld {
protected:
    /// The waits of the first task of that job, each as it is first seen.
    std::vector<double> retryDelaysOf(BaseString* job, std::size_t count) {
        // Filled by polling, so a short pause can slip by unseen between two looks. The result of
        // soon is not examined, and the list may hold fewer than count entries; callers check its
        // size themselves.
        std::vector<double> delays;
        soon([&] {
            for (auto* task : Source::getTaskQueues()->itemsForKey<BaseDictionary>(source->getPath())) {
                const double delay = task->doubleForKey("retryDelay"_S);
                // Only a pause longer than the last one noted is added, so one pause met on
                // several polls counts once, and a task that is not waiting, with a delay of 0, is
                // passed over. Polls that see 0, 0.25, 0.25 and 0.5 give 0.25 and 0.5.
                if (job->isEqual(task->stringForKey("job"_S)) && delay > (delays.empty() ? 0 : delays.back()))
                    delays.push_back(delay);
            }
            return delays.size() >= count;
        });
        return delays;
    }
    // Needs at least one recorded batch request, since back() on an empty list is undefined. Call
    // it after an area has been reached, not right after start.
    BaseDictionary* lastBatch() {
        return cast<BaseDictionary>(
            JSONParser::parseJSON(str(server.requests("/tiles/get_tiles/0").back().body), false));
    }
};

}  // namespace

// Asking for a second context for area "a" ends the first, so the owner of task 1 has expired by
// the time it is taken. The queue still hands that task out in its turn; noticing the expired
// owner is left to whoever takes it.
TEST(ServerTaskQueue, GivesTheMostUrgentDueTaskFirstAndEqualOnesInTheirOrder) {
    using enum ServerTask::Priority;
    ServerTaskQueue queue;
    const auto add = [&](int number, ServerTask::Priority priority, BaseString* area, double delay = 0) {
        queue.add(ServerTask::Job::kGetTilesInfo, priority, Dict("n"_S, number), queue.newAreaContext(area), delay);
    };
    add(1, kUserAreaDownload, "a"_S);
    add(2, kUserAreaDownload, "a"_S);
    add(3, kInitialMetadataLoad, "b"_S, 1000);
    add(4, kCurrentDisplayDownload, "c"_S);

    std::string order;
    // The loop ends while task 3 is still queued, because takeNext gives nothing when no remaining
    // task is due. That is why the wait for the next task is still close to 1000 afterwards.
    while (const auto task = queue.takeNext())
        order += std::to_string(task->arguments->intForKey("n"_S)) + (task->owner.expired() ? " cancelled, " : ", ");
    EXPECT_EQ(order, "4, 1 cancelled, 2, ");
    EXPECT_NEAR(queue.secondsUntilNext(), 1000, 100);
}

TEST_F(ServerSource, GetsTheLayersOfAWorldFromTheirDatabases) {
    VectorDatabaseWriter database(folder.path("layer_0.vtdb"));
    database.addTileTable("tiles"_S);
    database.describe("tiles"_S, Dict("max_lod"_S, 3, "empty_tile_data"_S, bytesOf("\xff\x01")));
    database.addTile(idAt(zurich), bytesOf("lake"));
    // A tile stored without data stands for the table's empty_tile_data, so the last check of this
    // case expects the bytes ff 01 for level 1.
    database.addTile(idAt(zurich, 1), nullptr);
    database.finish();
    // A file with a layer's name that is no database must be skipped without spoiling the rest,
    // hence one published layer and not two.
    BaseFile::writeStringToFile(str(folder.path("layer_5.vtdb")), "no database"_S);
    EXPECT_EQ(service.publishWorld(folder.path()), 1);

    keep("home"_S, zurich);
    ASSERT_TRUE(startPair());
    ASSERT_TRUE(reaches("home"_S, kVDDownloaded));
    ASSERT_TRUE(soon([&] { return source->getMetadata()->count() == 1; }));
    stop();
    // With the server gone, the second run can only answer from the cache file. Both the tile and
    // the bytes for the empty one must therefore have been saved by the first run.
    server.setFault("/", Fault::Unavailable);
    ASSERT_TRUE(startPair());
    EXPECT_EQ(cached(zurich), "lake");
    EXPECT_EQ(cached(zurich, 1), "\xff\x01");
}

TEST_F(ServerSource, AtItsFirstStartFetchesTheViewWithItsAncestorsAndTellsItsListeners) {
    auto *tiles = make<Heard>(notification::tilesArrived), *loaders = make<Heard>(notification::loaderUpdated);
    lookAt(zurich);
    // The source is made by hand here, not through start, so that the listener is attached before
    // open and cannot miss the first notification.
    source = makeSource(0, 0);
    source->addListener(listener);
    EXPECT_EQ(cached(zurich), "(none)");
    ASSERT_TRUE(source->open());
    ASSERT_TRUE(soon([&] { return loaders->all->containsObject(Dict("source"_S, listener.get())); }));
    EXPECT_EQ(source->getMetadata()->dictionaryForKey("tiles"_S)->intForKey("max_lod"_S), 3) << "the table's own row";
    // Settling first gives the following zero its meaning: without it, a request that was merely
    // late would go unnoticed.
    settle(source);
    EXPECT_EQ(requests("/tiles/get_tiles"), 0u) << "nobody uses the source yet";

    source->beginUse();
    ASSERT_TRUE(reaches("#CurrentDisplay"_S, kVDDownloaded));
    for (int level = 0; level <= deepestLevel; ++level)
        EXPECT_EQ(cached(zurich, level), contentOf(idAt(zurich, level)));
    // The checksum of a stored tile is the hexadecimal MD5 of its content, while "-" is the answer
    // for a tile of which nothing is known yet.
    EXPECT_TRUE(source->getTileChecksum(tileAt(zurich))->isEqual(BaseMD5::md5HexOfString(str(cached(zurich)))));
    EXPECT_STREQ(source->getTileChecksum(tileAt(sydney))->utf8(), "-");
    EXPECT_TRUE(tiles->all->containsObject(Dict("id"_S, Array(idAt(zurich)), "source"_S, listener.get())));
    EXPECT_TRUE(reaches("#NextDisplay"_S, kVDDownloaded));
}

TEST_F(ServerSource, TakesAnswersInTheFormOfOtherServers) {
    for (const char* path : {"/tiles/layers", "/tiles/get_tiles"}) server.setFault(path, Fault::OtherForm);
    keep("home"_S, zurich);
    ASSERT_TRUE(start());
    ASSERT_TRUE(reaches("home"_S, kVDDownloaded));
    // The count is taken after the run with the unusual answers. The next run gets its tile lists
    // in the usual form and must recognise the stored tiles as the same ones, so the count may not
    // grow.
    const std::size_t files = requests("/tiles/data");
    stop();
    server.setFault("/tiles/get_tiles", Fault::None);
    ASSERT_TRUE(start());
    keep("near home"_S, zurich);
    ASSERT_TRUE(reaches("near home"_S, kVDDownloaded));
    EXPECT_EQ(requests("/tiles/data"), files);
    EXPECT_TRUE(has(zurich));
}

TEST_F(ServerSource, ServesItsCacheWithoutANetworkAndCatchesUpWhenThatReturns) {
    lookAt(zurich);
    ASSERT_TRUE(start());
    ASSERT_TRUE(reaches("#CurrentDisplay"_S, kVDDownloaded));
    stop();

    server.setFault("/", Fault::Unavailable);
    connect(false, false);
    // So long a pause rules out an ordinary retry during the case. When the tiles arrive after
    // connect(true, false), the returning network must have set the work going.
    pace.firstRetry = 1000;
    ASSERT_TRUE(start());
    EXPECT_TRUE(has(zurich));
    EXPECT_EQ(source->getMetadata()->count(), 1u);
    EXPECT_TRUE(reaches("#CurrentDisplay"_S, kVDDownloaded));
    lookAt(sydney);
    EXPECT_TRUE(reaches("#CurrentDisplay"_S, kVDDownloadOffline));

    server.setFault("/", Fault::None);
    connect(true, false);
    EXPECT_TRUE(reaches("#CurrentDisplay"_S, kVDDownloaded));
    EXPECT_TRUE(has(sydney));
    // The count covers both runs: the one request is from the first, and the second took the tile
    // from the cache.
    EXPECT_EQ(requests(pathOfTile(idAt(zurich))), 1u);
}

TEST_F(ServerSource, TellsEmptyTilesFromMissingOnesAndAsksForNoneTooDeepForItsLists) {
    auto tiles = allTiles("sparse");
    // An empty content at the deepest published level makes a tile that exists but holds nothing.
    // It must stay distinct from the levels below it, for which the server has no tile.
    tiles[idAt(zurich)] = "";
    publish("sparse", tiles);
    lookAt(zurich, 14);
    ASSERT_TRUE(start());
    ASSERT_TRUE(reaches("#CurrentDisplay"_S, kVDDownloaded));

    EXPECT_EQ(cached(zurich), "nothing");
    EXPECT_EQ(cached(zurich, 4), "(none)");
    // Three states are told apart. Level 3 is known to be empty, level 12 is known to be missing,
    // and level 13 is too deep to be asked about, so nothing is known of it and its code stays
    // blank. The view at level 14 therefore retains its ancestors only down to level 12.
    const struct {
        int level;
        const char *checksum, *code;
    } cases[] = {{3, "0", "empty"}, {12, "1", "non-existent"}, {13, "-", ""}};
    for (const auto& c : cases) {
        BaseAutoreleaseInstance pool;
        auto* information =
            Source::getCacheInformationAboutTile(tileAt(zurich, c.level))->dictionaryForKey(source->getPath());
        EXPECT_STREQ(source->getTileChecksum(tileAt(zurich, c.level))->utf8(), c.checksum);
        EXPECT_STREQ(information->stringForKey("code"_S, ""_S)->utf8(), c.code);
        EXPECT_EQ(information->arrayForKey("retainedIn"_S)->containsObject("#CurrentDisplay"_S), c.level <= 12);
    }
    // The low five bits of a tile id are its level, so this counts rows deeper than 12.
    EXPECT_EQ(numberFrom("SELECT count(*) FROM tiles WHERE id & 31 > 12"_S), 0);
    // Nothing more can come for these three: levels 4 and 12 are known to be missing and 13 is
    // never asked for. Sydney has not been asked about, so its tile still may arrive.
    for (const int level : {4, 12, 13}) EXPECT_FALSE(source->mayArrive(tileAt(zurich, level))) << level;
    EXPECT_TRUE(source->mayArrive(tileAt(sydney)));
}

TEST_F(ServerSource, UnderANewTagFetchesOnlyWhatChangedAndFollowsTheUsersTag) {
    keep("home"_S, zurich);
    ASSERT_TRUE(start());
    ASSERT_TRUE(reaches("home"_S, kVDDownloaded));
    stop();

    // The backslash, the quote and the control character all need escaping in JSON. Comparing the
    // tag parsed from the request body shows that it reached the server unchanged.
    const std::string tag = "se\\con\"d\x01";
    auto tiles = allTiles("first");
    // Only this tile differs between the two worlds, so exactly one file may be fetched from the
    // second one's path; the others keep their checksums and stay as they are.
    tiles[idAt(zurich)] = contentOf(idAt(zurich), "second");
    publish(tag, tiles);
    ASSERT_TRUE(start());
    ASSERT_TRUE(soon([&] { return has(zurich, "second"); }));
    ASSERT_TRUE(reaches("home"_S, kVDDownloaded));
    EXPECT_EQ(requests("/tiles/data/0/1/"), 1u);
    EXPECT_EQ(lastBatch()->stringForKey("tag"_S)->view(), tag);

    // The setting changes while the source runs, and no restart follows: the source has to notice
    // it and go back to the older content.
    settings.set("VoskelTileLayerTag.0"_S, "first"_S);
    EXPECT_TRUE(soon([&] { return has(zurich); }));
    EXPECT_TRUE(soon([&] {
        auto* information = Source::getGenericCacheInformation()->dictionaryForKey(source->getPath());
        return "first"_S->isEqual(information->stringForKey("user_tag"_S)) &&
               information->doubleForKey("downloaded_cnt"_S) == 2;
    }));
}

TEST_F(ServerSource, AsksForAHundredTilesAtATimeAndRewritesOnlyTheirAddresses) {
    SampleServer mirror;
    // The mirror offers the same world, so a tile's path is valid on both servers and only the
    // front part of its address has to change. The batch requests themselves still go to the first
    // server.
    TileService(mirror).publish(0, TileLayer::fromTiles("first", {}, allTiles("first")));
    mirror.recordRequests();
    settings.set("VoskelTileURLMatch"_S, server.url());
    settings.set("VoskelTileURLReplacement"_S, mirror.url());
    keep("continent"_S, zurich, 6'000'000);
    ASSERT_TRUE(start());
    ASSERT_TRUE(reaches("continent"_S, kVDDownloaded));

    const auto batches = server.requests("/tiles/get_tiles/0");
    ASSERT_EQ(batches.size(), 2u);
    EXPECT_TRUE(batches[0].body.ends_with(R"(],"date":0,"tag":"first"})"));
    // A full batch of 100 ids has 99 commas between them, and two more stand before "date" and
    // "tag", which makes 101.
    EXPECT_EQ(std::count(batches[0].body.begin(), batches[0].body.end(), ','), 99 + 2);
    EXPECT_EQ(requests("/tiles/data"), 0u);
    // The first batch brings 100 files and the second the rest, so the expected sum is 100 plus
    // the length of the last list.
    EXPECT_EQ(mirror.requests("/tiles/data").size(), 100 + lastBatch()->arrayForKey("tiles"_S)->count());
}

TEST_F(ServerSource, AsksForFiveTilesAtATime) {
    // The handler runs for several requests at once, so the counters are atomic.
    std::atomic<int> askedNow = 0, mostAsked = 0;
    server.serve("/tiles/data/0/0/", [&](const HttpServer::Request& request) {
        const int asked = ++askedNow;
        if (asked > mostAsked) mostAsked = asked;
        // Answers are slow until five requests have overlapped, which gives the source time to
        // send the others. After that they are quick, so that the large area does not take long.
        std::this_thread::sleep_for(std::chrono::milliseconds(mostAsked < 5 ? 200 : 10));
        --askedNow;
        return HttpServer::Response{.body = contentOf(std::stoul(request.path.substr(request.path.rfind('/') + 1)))};
    });
    keep("continent"_S, zurich, 6'000'000);
    ASSERT_TRUE(start());
    ASSERT_TRUE(reaches("continent"_S, kVDDownloaded));
    EXPECT_EQ(mostAsked, 5);
    const std::size_t tiles = static_cast<std::size_t>(numberFrom("SELECT count(*) FROM tiles WHERE id >= 0"_S));
    EXPECT_EQ(requests("/tiles/data"), tiles) << "each once";
    // The handler refers to local variables of this case, so the source must have stopped asking
    // before they go out of scope.
    stop();
}

TEST_F(ServerSource, AsksForSeveralTilesAtATimeAlsoAfterAnotherProgramHasBroughtSome) {
    std::mutex mutex;
    std::set<uint32_t> askedNow;
    int timesFiveWereAsked = 0;
    server.serve("/tiles/data/0/0/", [&](const HttpServer::Request& request) {
        const auto id = static_cast<uint32_t>(std::stoul(request.path.substr(request.path.rfind('/') + 1)));
        std::unique_lock lock(mutex);
        askedNow.insert(id);
        // The counter rises only when five different tiles are being asked for together, and the
        // block runs only the first time. It then stores just those five through a second
        // connection, so the source finds them in the file while its own requests for them are
        // still open.
        if (askedNow.size() == 5 && ++timesFiveWereAsked == 1) {
            TileCache theirs(str(folder.path("./0.db")));
            EXPECT_TRUE(theirs.open());
            for (const uint32_t tile : askedNow) {
                const std::string content = contentOf(tile);
                EXPECT_TRUE(theirs.store(tile, BaseMD5::md5HexOfBytes(content.data(), content.size()),
                                         BaseBuffer::bufferWithBytes(content.data(), content.size())));
            }
            EXPECT_TRUE(theirs.commit());
            // Emptying the set makes the next five a fresh count. The five handlers still under
            // way later erase ids that are no longer there, which does nothing.
            askedNow.clear();
        }
        // The delay is chosen under the lock because it reads the shared counter, but the sleep
        // comes after unlocking; otherwise the requests would queue at the mutex and five could
        // never be counted together.
        const int delay = timesFiveWereAsked < 2 ? 200 : 10;
        lock.unlock();
        std::this_thread::sleep_for(std::chrono::milliseconds(delay));
        lock.lock();
        askedNow.erase(id);
        return HttpServer::Response{.body = contentOf(id)};
    });
    keep("continent"_S, zurich, 6'000'000);
    // From here a failed check does not leave the function, so stop is still reached while the
    // mutex and the set used by the handler exist.
    EXPECT_TRUE(start());
    EXPECT_TRUE(soon([&] {
        const std::lock_guard lock(mutex);
        return timesFiveWereAsked > 1;
    }));
    EXPECT_TRUE(reaches("continent"_S, kVDDownloaded));
    stop();
}

// A server that misbehaves

TEST_F(ServerSource, NeverCallsAnAreaDownloadedWhileAFaultLastsAndCompletesItAfterwards) {
    const struct {
        std::string path;
        Fault fault;
    } cases[] = {
        {"/tiles/layers", Fault::Unavailable},      {"/tiles/layers", Fault::WebPage},
        {"/tiles/get_tiles", Fault::Unavailable},   {"/tiles/get_tiles", Fault::NotFound},
        {"/tiles/get_tiles", Fault::WebPage},       {pathOfTile(idAt(zurich)), Fault::BrokenLink},
        {pathOfTile(idAt(zurich)), Fault::WebPage}, {pathOfTile(idAt(zurich)), Fault::WrongBytes},
    };
    keep("home"_S, zurich);
    for (const auto& c : cases) {
        SCOPED_TRACE(c.path + " " + std::to_string(static_cast<int>(c.fault)));
        // The server's counts run on from case to case, so the three requests are measured from
        // here.
        const std::size_t before = requests(c.path);
        server.setFault(c.path, c.fault);
        ASSERT_TRUE(start());
        // Three requests to the faulty path show that the source has met the fault repeatedly. The
        // wait also ends if the area is called downloaded, and the next check then fails unless
        // that status is withdrawn.
        ASSERT_TRUE(soon([&] { return status("home"_S) == kVDDownloaded || requests(c.path) >= before + 3; }));
        ASSERT_TRUE(soon([&] { return status("home"_S) != kVDDownloaded; }));
        EXPECT_EQ(cached(zurich), "(none)");

        server.setFault(c.path, Fault::None);
        EXPECT_TRUE(reaches("home"_S, kVDDownloaded));
        EXPECT_TRUE(has(zurich));
        stop();
        // Each case needs an empty cache, or the tile saved by the one before would hide the
        // fault. The file can go only after stop has released it.
        ASSERT_TRUE(BaseFile::deleteFile(str(folder.path("0.db"))));
    }
}

TEST_F(ServerSource, WaitsTwiceAsLongBeforeEachRetry) {
    pace.firstRetry = 0.25;
    server.setFault("/tiles/get_tiles", Fault::Unavailable);
    keep("home"_S, zurich);
    ASSERT_TRUE(start());
    const std::vector<double> delays = retryDelaysOf("kGetTilesInfo"_S, 2);
    ASSERT_EQ(delays.size(), 2u);
    // Doubling from 0.25 gives only powers of two, which a double holds exactly, so rounding the
    // logarithm must return the same value: 0.5 has the logarithm -1, and 2 to the power -1 is 0.5
    // again. The check holds even if polling missed a pause in between.
    EXPECT_EQ(std::exp2(std::round(std::log2(delays[1]))), delays[1]);
    // With a second pause of 0.5 the bound is 2 + 1 = 3 requests: two that led to the pauses of
    // 0.25 and 0.5, and one that may have gone out since the last poll.
    EXPECT_LE(requests("/tiles/get_tiles"), 2 + std::log2(delays[1] / 0.25)) << "one for each pause, and no more";
}

TEST_F(ServerSource, LeavesNothingWaitingOnceTheServerAnswersAgain) {
    // This first run only saves the metadata, so the later one has something to start from while
    // the server is unavailable.
    ASSERT_TRUE(start());
    ASSERT_TRUE(soon([&] { return source->getMetadata()->count() == 1; }));
    stop();
    pace.firstRetry = 1000;
    server.setFault("/", Fault::Unavailable);
    keep("home"_S, zurich);
    ASSERT_TRUE(start());
    ASSERT_EQ(retryDelaysOf("kDownloadMetadata"_S, 1), std::vector{ServerContact::longestPause});

    server.setFault("/", Fault::None);
    // A new view gives the source fresh work. Once the server has answered that, the older area
    // must follow as well, without sitting out the long pause just seen.
    lookAt(sydney);
    EXPECT_TRUE(reaches("#CurrentDisplay"_S, kVDDownloaded));
    EXPECT_TRUE(reaches("home"_S, kVDDownloaded));
}

TEST_F(ServerSource, LearnsOfANewEditionThoughAHotelsPageCameFirst) {
    keep("home"_S, zurich);
    ASSERT_TRUE(start());
    ASSERT_TRUE(reaches("home"_S, kVDDownloaded));
    stop();
    publish("second");
    server.setFault("/tiles/layers", Fault::WebPage);
    ASSERT_TRUE(start());
    // The count includes the first run, so more than two requests mean that the web page has been
    // received and did not end the attempts. Taking it for an answer would leave the source on the
    // first edition.
    ASSERT_TRUE(soon([&] { return requests("/tiles/layers") > 2; }));
    server.setFault("/tiles/layers", Fault::None);
    EXPECT_TRUE(soon([&] { return has(zurich, "second"); }));
}

TEST_F(ServerSource, ReloadsItsMetadataAtOnceForErrorThirteenButPausesWhenThatGoesOn) {
    pace.firstRetry = 1000;
    // The first error 13 leads to an immediate reload of the layers and a second batch request;
    // the second error makes the task pause. That gives two requests of either kind.
    server.serve("/tiles/get_tiles", [](auto&) { return HttpServer::Response{.body = R"({"0":{"error":13}})"}; });
    keep("home"_S, zurich);
    ASSERT_TRUE(start());
    ASSERT_EQ(retryDelaysOf("kGetTilesInfo"_S, 1).size(), 1u);
    // New areas during the pause must not get round it. They wait as downloading, and both counts
    // stay at two.
    keep("away"_S, sydney);
    lookAt(lima);
    ASSERT_TRUE(reaches("#CurrentDisplay"_S, kVDDownloading));
    settle(source);
    EXPECT_EQ(requests("/tiles/layers"), 2u);
    EXPECT_EQ(requests("/tiles/get_tiles"), 2u);
}

TEST_F(ServerSource, OutlivesHostileAnswersAndKeepsWhatItHas) {
    keep("home"_S, zurich);
    ASSERT_TRUE(start());
    ASSERT_TRUE(reaches("home"_S, kVDDownloaded));
    stop();

    const std::string secret = folder.path("secret");
    BaseFile::writeStringToFile(str(secret), "secret"_S);
    // The checksum fits the file, so a source that did follow the file address would find nothing
    // wrong with the content. Only refusing the address keeps it out of the cache.
    const std::string checksum = BaseMD5::md5HexOfString("secret"_S)->utf8();
    const auto entry = [](int level, const std::string& text) {
        return '"' + std::to_string(idAt(sydney, level)) + "\":" + text + ",";
    };
    // Each entry is wrong in its own way: a local file as address, a list in place of an address,
    // and an unexpected error. Of the last two ids, 4294967296 is 2 to the power 32, one more than
    // 32 bits can hold, and 31 has all five level bits set.
    const std::string batch = "{\"0\":{" +
                              entry(0, R"({"url":"file://)" + secret + R"(","checksum":")" + checksum + "\"}") +
                              entry(1, R"({"url":[1]})") + entry(2, R"({"error":7})") +
                              R"("4294967296":{"empty":true},"31":{"empty":true}}})";
    server.serve("/tiles/get_tiles", [=](auto&) { return HttpServer::Response{.body = batch}; });
    // Among the metadata rows are a number in place of a row, an incomplete value and an empty
    // row. The sound row for c must still come through with its value 2.
    server.serve("/tiles/layers", [](auto&) {
        return HttpServer::Response{.body = R"({"0":{"active_tag_name":"first","server":"file:///","max_lod":3,
            "metadata":[["(","a","1"],7,[null,"b","{"],[null,"c","2"],[]]}})"};
    });
    LoggedMessages log(LogLevel::Warning);
    keep("away"_S, sydney);
    ASSERT_TRUE(start());
    // A second refusal shows that the source goes on trying after the first and has survived it.
    ASSERT_TRUE(soon([&] { return log.count("has no web address") > 1; }));

    EXPECT_EQ(source->getMetadata()->dictionaryForKey("tiles"_S)->intForKey("c"_S), 2);
    EXPECT_TRUE(reaches("away"_S, kVDDownloading));
    for (int level = 0; level < 3; ++level) EXPECT_EQ(cached(sydney, level), "(none)");
    EXPECT_EQ(numberFrom("SELECT count(*) FROM tiles WHERE id IN (31, 4294967296)"_S), 0);
    EXPECT_TRUE(has(zurich));
}

TEST_F(ServerSource, EndsWithoutWaitingForASilentServer) {
    server.setFault("/", Fault::Silence);
    LoggedMessages log(LogLevel::Warning);
    ASSERT_TRUE(start());
    ASSERT_TRUE(soon([&] { return requests("/tiles/layers") == 1; }));
    stop();
    // A message about a timeout would mean that stop had waited for the silent request to run out
    // instead of breaking it off.
    EXPECT_EQ(log.count("timed out"), 0);
}

// The disk

TEST_F(ServerSource, LosesNothingOnAFullDiskAndGoesOnWhenThereIsRoom) {
    keep("home"_S, zurich);
    ASSERT_TRUE(start());
    ASSERT_TRUE(reaches("home"_S, kVDDownloaded));
    settle(source);

    LoggedMessages log(LogLevel::Error);
    // SQLite does not set this limit below the present size of the file, so 1 means that the file
    // can no longer grow, just as on a full disk. The limit belongs to the connection and not to
    // the file, so it works only through the one that the source writes with.
    numberFrom("PRAGMA max_page_count = 1"_S);
    keep("away"_S, sydney);
    ASSERT_TRUE(soon([&] { return log.count("cannot be saved") > 2; }));
    EXPECT_TRUE(reaches("away"_S, kVDDownloading));
    EXPECT_TRUE(has(zurich));

    numberFrom("PRAGMA max_page_count = 100000"_S);
    EXPECT_TRUE(reaches("away"_S, kVDDownloaded));
    for (int level = 0; level <= deepestLevel; ++level)
        EXPECT_EQ(cached(sydney, level), contentOf(idAt(sydney, level)));
}

TEST_F(ServerSource, LetsOthersWriteWhileItWaitsForTheServer) {
    // Neither a timed commit nor maintenance can come round during the case, so the lock must be
    // given up because the source is waiting for the server.
    pace.commitDelay = pace.maintenanceInterval = 1000;
    server.setFault(pathOfTile(idAt(zurich)), Fault::Silence);
    keep("home"_S, zurich);
    ASSERT_TRUE(start());
    ASSERT_TRUE(soon([&] { return requests(pathOfTile(idAt(zurich))) == 1; }));
    ASSERT_NE(source->getTileChecksum(tileAt(zurich, 0))->view(), "-") << "it waits to be saved";
    BaseAutoreleaseInstance pool;
    // Under another name for the same file, this is a connection as another program has it.
    SQLWrapper* other = SQLWrapper::open(str(folder.path("./0.db")), SQLMode::ReadWrite);
    ASSERT_TRUE(other);
    // The statement changes no value but still needs SQLite's write lock, so it fails if the
    // source keeps a write transaction open.
    EXPECT_TRUE(other->executeQuery("UPDATE bake SET version=version"_S));
    other->close();

    server.setFault(pathOfTile(idAt(zurich)), Fault::None);
    EXPECT_TRUE(reaches("home"_S, kVDDownloaded));
    EXPECT_EQ(cached(zurich, 0), contentOf(idAt(zurich, 0)));
    // With a rollback journal, SQLite keeps this file while a write transaction is open. Its
    // absence shows that reaching the downloaded status brought a commit, despite the long
    // commitDelay.
    EXPECT_FALSE(BaseFile::fileExistsAtPath(str(folder.path("0.db-journal")))) << "downloaded means saved";
}

TEST_F(ServerSource, LetsOthersWriteWhileItHasNothingToDo) {
    keep("home"_S, zurich);
    ASSERT_TRUE(start());
    ASSERT_TRUE(reaches("home"_S, kVDDownloaded));
    stop();
    pace.commitDelay = pace.maintenanceInterval = 1000;
    ASSERT_TRUE(start());
    ASSERT_TRUE(reaches("home"_S, kVDDownloaded));
    settle(source);
    BaseAutoreleaseInstance pool;
    // Unshared gives a separate connection although the path is the one the source uses.
    SQLWrapper* other = SQLWrapper::open(str(folder.path("0.db")), SQLMode::ReadWrite | SQLMode::Unshared);
    ASSERT_TRUE(other);
    EXPECT_TRUE(other->executeQuery("UPDATE bake SET version=version"_S));
}

TEST_F(ServerSource, StopsLoadingWhenTheDiskRunsFullMeanwhile) {
    pace.maintenanceInterval = 1000;
    const std::string first = pathOfTile(idAt(zurich, 0));
    LowDiskSpaceMonitor::instance()->simulateLowDiskSpace(30'000'000, 30'000'000);
    server.setFault(first, Fault::Silence);
    lookAt(zurich);
    ASSERT_TRUE(start());
    ASSERT_TRUE(soon([&] { return requests(first) == 1; }));
    // Space shrinks while the first tile is still awaited. The case relies on 30,000,000 being
    // enough to begin and 20,000,000 being too little to go on, so the source's limit has to lie
    // between them.
    LowDiskSpaceMonitor::instance()->simulateLowDiskSpace(20'000'000, 20'000'000);
    server.setFault(first, Fault::None);
    EXPECT_TRUE(reaches("#CurrentDisplay"_S, kVDDownloadNoSpace));
    EXPECT_FALSE(has(zurich));
}

TEST_F(ServerSource, KnowsItsServerWithAndWithoutASlashAtTheEnd) {
    hasOwnNames = false;
    const std::string address = server.url()->stringByRemovingTrailingSlash()->utf8();
    // Builds a cache name from the first eight hexadecimal digits of the address's MD5. A slash at
    // the end changes the digits, so one server can have two names.
    const auto nameFor = [&](const std::string& text) {
        return folder.path(formatted("tiles_%.8s_0.db", BaseMD5::md5HexOfString(str(text)))->utf8());
    };
    for (const std::string& first : {address, address + "/"}) {
        for (const std::string& next : {address, address + "/"}) {
            BaseAutoreleaseInstance pool;
            const std::string known = nameFor(first);
            BaseFile::writeStringToFile(str(known), "as an earlier version has named it"_S);
            // Only the file under the first spelling is left, and the source is then started with
            // either spelling. It must find that file and not begin another.
            for (const std::string& file : {nameFor(address), nameFor(address + "/")})
                if (file != known) BaseFile::deleteFile(str(file));
            serverURL = str(next);
            ASSERT_TRUE(start());
            stop();
            // The text written above is much shorter than 4096 bytes, so a larger file means that
            // the source has built its database under the known name.
            EXPECT_GT(BaseFile::fileSizeAtPath(str(known)), 4096) << first << " and " << next;
        }
    }
}

TEST_F(ServerSource, LeavesItsCacheToTheSourceThatReplacesIt) {
    BaseString* path = str(folder.path("0.db"));
    BaseBuffer* bytes = BaseBuffer::bufferWithBytes("tile", 4);
    TileCache old(path), successor(path);
    ASSERT_TRUE(old.open() && old.saveMetadata(Dict(), "tag"_S));
    ASSERT_TRUE(old.store(1, "a"_S, bytes) && old.store(2, "b"_S, bytes) && old.commit());
    // This removal is left uncommitted. The last check still finds tile 1, so the successor must
    // begin from what the old cache last committed.
    ASSERT_TRUE(old.remove(1));

    ASSERT_TRUE(successor.open());
    EXPECT_TRUE(successor.store(3, "c"_S, bytes));
    // Once the successor is open, the old cache is refused any change, and tile 2 and the tag stay
    // as they were.
    EXPECT_FALSE(old.remove(2));
    EXPECT_FALSE(old.saveMetadata(Dict(), "other"_S));
    EXPECT_FALSE(old.commit());
    EXPECT_TRUE(successor.commit());
    for (const uint32_t id : {1, 2, 3}) EXPECT_TRUE(successor.tagTiles().contains(id) && successor.data(id)) << id;
}

TEST_F(ServerSource, SharesItsCacheWithAnotherProgram) {
    BaseBuffer* bytes = BaseBuffer::bufferWithBytes("tile", 4);
    // Under another name for the same file, a cache has a connection of its own.
    TileCache ours(str(folder.path("0.db"))), theirs(str(folder.path("./0.db")));
    // Ending the transaction after opening keeps the second cache from standing in the way of the
    // first one's commit.
    ASSERT_TRUE(ours.open() && ours.saveMetadata(Dict(), "tag"_S) && theirs.open() && theirs.endTransaction());
    ASSERT_TRUE(ours.store(1, "a"_S, bytes) && theirs.store(2, "b"_S, bytes));
    EXPECT_TRUE(ours.commit());
    EXPECT_TRUE(theirs.commit());
    ASSERT_TRUE(ours.remove(1) && ours.endTransaction());
    EXPECT_TRUE(theirs.store(3, "c"_S, bytes) && theirs.commit());
    EXPECT_EQ(theirs.tagTiles().numbers(), (std::vector<uint32_t>{2, 3}));

    // Both store tile 4 before either commits, so the later commit meets a row it has not seen. It
    // keeps the "_" found there and adds its own checksum "d", giving "_d".
    ASSERT_TRUE(ours.store(4, "d"_S, bytes) && theirs.store(4, "_"_S, bytes) && theirs.commit() && ours.commit());
    EXPECT_STREQ(ours.row(4)->md5->utf8(), "_d") << "it still belongs to a macro tile";

    BaseBuffer* newer = BaseBuffer::bufferWithBytes("newer", 5);
    // Tiles 5 and 6 are still uncommitted when the other cache begins a new edition. They must not
    // enter it: 6 disappears, and 5 keeps the newer content that the other cache stored.
    ASSERT_TRUE(ours.store(5, "e"_S, bytes) && ours.store(6, "f"_S, bytes));
    ASSERT_TRUE(theirs.saveMetadata(Dict(), "next"_S) && theirs.store(5, "g"_S, newer) && theirs.commit());
    ours.followOtherPrograms();
    ASSERT_TRUE(theirs.store(7, "h"_S, newer) && theirs.commit());
    EXPECT_TRUE(ours.commit());
    EXPECT_EQ(ours.tagTiles().numbers(), (std::vector<uint32_t>{5, 7})) << "the others are of the last edition";
    EXPECT_TRUE(objectsAreEqual(ours.data(5), newer));
}

TEST_F(ServerSource, FollowsAnotherProgramThatCleansUpOrBeginsANewEdition) {
    keep("home"_S, zurich);
    ASSERT_TRUE(start());
    ASSERT_TRUE(reaches("home"_S, kVDDownloaded));
    TileCache theirs(str(folder.path("./0.db")));
    // The area already counts as downloaded when its tile vanishes, so the source has to notice
    // the change in the file and fetch the tile again.
    ASSERT_TRUE(theirs.open() && theirs.remove(idAt(zurich)) && theirs.commit());
    EXPECT_TRUE(soon([&] { return has(zurich); }));

    publish("second");
    EXPECT_TRUE(theirs.saveMetadata(Dict(), "second"_S));
    EXPECT_TRUE(soon([&] { return has(zurich, "second"); }));
}

TEST_F(ServerSource, TakesNoTileOfAnEditionThatAnotherProgramHasReplacedMeanwhile) {
    pace.commitDelay = 0;
    const std::string first = pathOfTile(idAt(zurich, 0));
    server.setFault(first, Fault::Silence);
    lookAt(zurich);
    ASSERT_TRUE(start());
    ASSERT_TRUE(soon([&] { return requests(first) == 1; }));
    publish("second");
    TileCache theirs(str(folder.path("./0.db")));
    ASSERT_TRUE(theirs.open() && theirs.saveMetadata(Dict(), "second"_S));
    // The waiting request was made for the first edition. What it brings must not be kept as part
    // of the second, so every level has to end with the second content.
    server.setFault(first, Fault::None);
    for (int level = 0; level <= deepestLevel; ++level)
        EXPECT_TRUE(soon([&] { return cached(zurich, level) == contentOf(idAt(zurich, level), "second"); })) << level;
}

TEST_F(ServerSource, BeginsAnewWithAForeignFileAndDeletesOnlyCachesThatNoSourceHas) {
    hasOwnNames = false;
    const std::string name = formatted("tiles_%.8s_0.db", BaseMD5::md5HexOfString(server.url()))->utf8();
    // Apart from the source's own cache, these names only resemble that of a cache, by their
    // ending or their beginning, and must be left alone.
    const std::string kept[] = {name, "tiles_0123abcd_5.csv", "tiles_0123abcd_5.csv.db", "notes.db"};
    const std::string deleted[] = {"tiles_0123abcd_5.db", "tiles_0123abcd_5.db-journal"};
    const std::string ofAnotherProgram = folder.path("tiles_0123abcd_6.db");
    for (const auto& file : kept) BaseFile::writeStringToFile(str(folder.path(file)), "no database"_S);
    for (const auto& file : deleted) {
        BaseFile::writeStringToFile(str(folder.path(file)), "no database"_S);
        // Only their age sets these files apart from tiles_0123abcd_6.db, whose name has the same
        // form but which has just been written.
        platform::setFileTimes(folder.path(file), 1'000'000'000, 1'000'000'000);
    }
    BaseFile::writeStringToFile(str(ofAnotherProgram), "no database"_S);
    ASSERT_TRUE(start());
    settings.remove("VoskelTileServerURL"_S);
    // Called for its effect, not its result: it also clears out old caches. With no server address
    // set, it cannot tell which ones are still wanted and must delete nothing.
    Source::getCachePaths();
    EXPECT_TRUE(BaseFile::fileExistsAtPath(str(folder.path(deleted[0])))) << "lost settings must not cost the chart";
    settings.set("VoskelTileServerURL"_S, server.url());
    Source::getCachePaths();

    EXPECT_GT(BaseFile::fileSizeAtPath(str(folder.path(name))), 4096);
    for (const auto& file : kept) EXPECT_TRUE(BaseFile::fileExistsAtPath(str(folder.path(file)))) << file;
    for (const auto& file : deleted) EXPECT_FALSE(BaseFile::fileExistsAtPath(str(folder.path(file)))) << file;
    EXPECT_TRUE(BaseFile::fileExistsAtPath(str(ofAnotherProgram))) << "it was written lately";
}

// Task logs

TEST_F(ServerSource, ReplaysWhatItRecordedWithoutTheServer) {
    auto tiles = allTiles("odd");
    // These two contents test how the log writes bytes: one is plain text that could be mistaken
    // for encoded data, the other has a zero byte, a tab and a line break. The length 11 is given
    // because the string would otherwise end at the zero.
    tiles[idAt(zurich, 1)] = "LooksLikeBase64ButIsText";
    tiles[idAt(zurich, 2)] = std::string("\xff\0\t\n binary", 11);
    publish("odd", tiles);
    ASSERT_TRUE(start());
    ASSERT_TRUE(soon([&] { return source->getMetadata()->count() == 1; }));
    stop();
    keep("home"_S, zurich);
    ASSERT_TRUE(start(Source::Record));
    ASSERT_TRUE(reaches("home"_S, kVDDownloaded));
    keep("away"_S, sydney);
    ASSERT_TRUE(reaches("away"_S, kVDDownloaded));
    stop();

    const std::size_t before = requests("/");
    ASSERT_TRUE(start(Source::Replay));
    // Sydney was recorded last, so once its tile is there the replay has also passed the tiles of
    // Zurich.
    ASSERT_TRUE(soon([&] { return has(sydney, "odd"); }));
    for (int level = 0; level <= deepestLevel; ++level) EXPECT_EQ(cached(zurich, level), tiles[idAt(zurich, level)]);
    EXPECT_EQ(requests("/"), before);
    stop();

    const int64_t stored = numberFrom("SELECT count(*) FROM tiles"_S);
    ASSERT_TRUE(BaseFile::deleteFile(str(folder.path("0.csv.db"))));
    // The snapshot is checked before the cache is touched, so a replay that cannot start leaves
    // the number of stored tiles unchanged.
    EXPECT_FALSE(start(Source::Replay));
    EXPECT_EQ(numberFrom("SELECT count(*) FROM tiles"_S), stored) << "without a snapshot the cache stays";
    // A folder is passed where the log file belongs. It cannot be written as a file, so open must
    // fail.
    EXPECT_FALSE(make<Source>(0u, finder, Source::Record, server.url(), "0.db"_S, str(folder.path()))->open());
}
