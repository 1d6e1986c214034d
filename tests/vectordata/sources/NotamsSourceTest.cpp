/*
 * Checks the source that keeps a local database of notams current by polling a server. The fixture
 * runs a sample server and a service that publishes databases and updates; the source asks
 * get_files what there is, fetches it from files, and shows it to readers through SQL. The tests
 * work on timing: they publish or set a fault, wait until polls have passed or ids have appeared,
 * and then compare the ids in the tile of Zurich. Everything that start() hands on, such as pause
 * and longestLag, must be set before it is called.
 */
#include <gtest/gtest.h>

#include "core/io/BaseFile.h"
#include "core/notifications/NotificationCenter.h"
#include "core/sql/SQLWrapper.h"
#include "core/text/Format.h"
#include "core/values/BaseDate.h"
#include "fixtures/ChangedSettings.h"
#include "fixtures/Heard.h"
#include "fixtures/LoggedMessages.h"
#include "fixtures/SteppedClock.h"
#include "fixtures/damageFile.h"
#include "fixtures/eventually.h"
#include "fixtures/killWhileWriting.h"
#include "geography/tiles/TileCubic.h"
#include "server/sampleNotams.h"
#include "vectordata/sources/VDDatabaseSourceAbstract.h"
#include "vectordata/sources/VDNotamsSource.h"

namespace {

using Fault = SampleServer::Fault;
constexpr BaseGeoPoint zurich{8.5, 47.4};

class NotamsSource : public testing::Test {
protected:
    NotamsSource() {
        server.recordRequests();
        // Set before any source exists, so that none asks another address.
        settings.set("VoskelNotamURL"_S, server.url("/notams/get_files"));
    }
    // The thread of the source is stopped before the server and the folder that it uses are
    // destroyed.
    ~NotamsSource() override { stop(); }

    void start(const std::string& inFolder = "") {
        // A folder may be given under another spelling, which makes the source treat the file as a
        // different one. A source that is still held in the member is replaced, not stopped by
        // this method.
        source = makeRetained<VDNotamsSource>(str((inFolder.empty() ? folder.path() : inFolder) + "/notams.vtdb"));
        // The limits are set before open(), so the first poll already keeps to them.
        source->pauseAfterAnswer = source->pauseAfterFailure = pause;
        if (longestSilence) source->longestSilence = longestSilence;
        source->longestLag = longestLag;
        source->addListener(listener);
        EXPECT_TRUE(source->open());
    }
    void stop() {
        // May be called with no source, as the destructor does after a test that has stopped it.
        if (source) source->stopThread();
        source = nullptr;
    }

    // All rows lie at the same place, so a single tile shows every id that the source holds.
    static NotamService::Rows rows(std::initializer_list<uint32_t> ids) {
        NotamService::Rows result;
        for (const uint32_t id : ids) result.push_back(NotamService::row(id, make<Aero::Notam>(), zurich));
        return result;
    }
    /// As a loader finds them.
    std::string idsInTile(int level = 8) {
        BaseAutoreleaseInstance pool;
        // The lock is held while the query runs, since the source's own thread may exchange the
        // data meanwhile.
        const VDDatabaseSourceAbstract::ReadLock lock(source);
        BaseString* ids = nullptr;
        // Without metadata no database has come yet, and the answer is an empty string. The inner
        // query sorts the ids, so the result can be compared as text, for example "2 3".
        if (source->getMetadata())
            source->getDatabase()->executeQuery(
                "SELECT group_concat(id, ' ') FROM (SELECT id FROM notams WHERE id MATCH in_tile(?) ORDER BY id)"_S,
                make<TileCubic>(zurich.toCartesian().toCubic(anyFace), level)->packedId(), &ids);
        return orEmpty(ids)->utf8();
    }
    bool comesToHold(const std::string& ids) {
        return eventually([&] { return idsInTile() == ids; });
    }
    /// Also in the file, which takes them after the readers.
    bool comesToStore(const std::string& ids) { return comesToHold(ids) && hasPolled(); }
    /// Until a poll that began after now has ended.
    bool hasPolled() {
        const std::size_t before = server.requests("/notams/get_files").size();
        // The first new request opens a poll, and the second shows that this poll is over. With 5
        // requests so far, it waits for the 7th.
        return eventually([&] { return server.requests("/notams/get_files").size() >= before + 2; });
    }

    // The order counts: the service refers to the server, and the source, declared last, is
    // destroyed before both and before the folder.
    const TemporaryFolder folder;
    ChangedSettings settings;
    SampleServer server;
    NotamService service{server};
    // So short that many polls fit into one wait; tests that need none between two steps raise it.
    double pause = 0.005;
    int32_t longestSilence = 0;  ///< 0 leaves the source's own
    double longestLag = 600;
    const Retained<BaseString> listener = str("a loader");
    Retained<VDNotamsSource> source;
};

}  // namespace

TEST_F(NotamsSource, TakesADatabaseAndThenOnlyWhatHasChangedAlsoAfterARestart) {
    auto *databases = make<Heard>(notification::metadataArrived), *polls = make<Heard>(notification::loaderUpdated);
    auto *begun = make<Heard>(notification::notamDownloadStarted),
         *ended = make<Heard>(notification::notamDownloadFinished);
    // The source has to begin without a database, although a file stands in its place. The update
    // with id 9 must not be fetched, since there is nothing to apply it to.
    BaseFile::writeStringToFile(str(folder.path("notams.vtdb")), "a damaged file"_S);
    service.publishUpdate(rows({9}));
    start();
    ASSERT_TRUE(hasPolled());
    EXPECT_EQ(server.requests("/notams/get_files").back().path, "/notams/get_files") << "no update without a database";
    EXPECT_TRUE(polls->all->containsObject(Dict("source"_S, listener.get())));
    stop();

    service.publishDatabase(rows({1, 2}));
    service.publishUpdate({rows({3})[0], NotamService::deletion(1)});
    start();
    ASSERT_TRUE(comesToHold("2 3") && hasPolled());
    // The database came once; the update that followed it counts as no new one.
    EXPECT_EQ(databases->all->count(), 1u);
    EXPECT_TRUE(
        source->getMetadata()->dictionaryForKey("notams"_S)->stringForKey("creation_time"_S)->hasSuffix("_s"_S));
    stop();

    // Id 2 comes a second time and replaces its row, so the list holds it once.
    service.publishUpdate(rows({2, 4}));
    start();
    EXPECT_TRUE(comesToHold("2 3 4"));
    // A new database takes the place of all rows, also of those from later updates.
    service.publishDatabase(rows({7}));
    EXPECT_TRUE(comesToHold("7") && hasPolled());
    stop();
    // Two databases and two updates. The early update was never fetched, and the restarts fetched
    // nothing twice.
    EXPECT_EQ(server.requests("/notams/files").size(), 4u);
    EXPECT_EQ(begun->all->count(), ended->all->count());
}

TEST_F(NotamsSource, KeepsOneFileCurrentTogetherWithAnotherProgram) {
    start();
    // Keeps the first source alive, as the member is about to hold the second.
    const Retained<VDNotamsSource> theirs = source;
    start(folder.path("."));  // under another name for the same file, a source has a connection of its own
    const Retained<VDNotamsSource> ours = source;
    const auto bothComeToHold = [&](const std::string& ids) {
        bool isSo = true;
        for (const auto& each : {theirs, ours}) {
            // The helpers read the member, so it is pointed at each source in turn. The call
            // stands before isSo, so that the second source is waited for even if the first has
            // failed.
            source = each;
            isSo = comesToHold(ids) && isSo;
        }
        return isSo;
    };
    service.publishDatabase(rows({1, 2}));
    EXPECT_TRUE(bothComeToHold("1 2"));
    for (const uint32_t id : {3, 4, 5}) {
        // Each round drops the older of two ids: from 1 and 2 with id 3, the deletion of 1 leaves
        // "2 3".
        service.publishUpdate({rows({id})[0], NotamService::deletion(id - 2)});
        EXPECT_TRUE(bothComeToHold(std::to_string(id - 1) + " " + std::to_string(id)));
    }
    service.publishDatabase(rows({7}));
    EXPECT_TRUE(bothComeToHold("7"));
    // The destructor stops one source at most, so both are stopped here.
    theirs->stopThread();
    ours->stopThread();
}

TEST_F(NotamsSource, KeepsItsStateWhileAFaultLastsAndGoesOnFromThere) {
    service.publishDatabase(rows({1}));
    start();
    ASSERT_TRUE(comesToHold("1"));
    const std::pair<const char*, Fault> faults[] = {
        {"/notams/get_files", Fault::WebPage}, {"/notams/get_files", Fault::Unavailable},
        {"/notams/files", Fault::BrokenLink},  {"/notams/files", Fault::WrongBytes},
        {"/notams/files", Fault::NotFound},
    };
    // The id that the source holds at present. Each round replaces it by the next, so a lost or
    // half applied edition shows at once; ten rounds lead from 1 to 11.
    uint32_t id = 1;
    for (const auto& [path, fault] : faults) {
        for (const bool isDatabase : {false, true}) {
            server.setFault(path, fault);
            // Polls that began before the fault are let pass first, or one of them could still
            // fetch what is published next.
            ASSERT_TRUE(hasPolled());
            if (isDatabase)
                service.publishDatabase(rows({id + 1}));
            else
                service.publishUpdate({NotamService::deletion(id), rows({id + 1})[0]});
            // The source has now had a whole poll to stumble over the fault and must still show
            // the old id.
            ASSERT_TRUE(hasPolled());
            EXPECT_EQ(idsInTile(), std::to_string(id));
            server.setFault(path, Fault::None);
            ASSERT_TRUE(comesToHold(std::to_string(++id)));
        }
    }
}

TEST_F(NotamsSource, AppliesAnUpdateWhollyOrNotAtAllButPassesOverARowThatCanNeverFit) {
    service.publishDatabase(rows({1}));
    start();
    // Waits for the file too; otherwise the trigger below could hit the storing of the database
    // itself.
    ASSERT_TRUE(comesToStore("1"));
    const auto execute = [&](BaseString* sql) {
        BaseAutoreleaseInstance pool;
        EXPECT_TRUE(source->getDatabase()->executeQuery(sql));
    };
    // Updates also write metadata, so each one fails after it may have inserted rows. If those
    // stayed, the ids 2 and 4 would show.
    execute("CREATE TRIGGER full BEFORE INSERT ON metadata BEGIN SELECT RAISE(ABORT, 'full'); END"_S);
    const NotamService::Rows update = rows({2, 3, 4});
    // Id 3 gets a minimum above its maximum and can be stored at no attempt. It must not hold up
    // its neighbours or the next update.
    std::swap(update[1]->minX, update[1]->maxX);
    service.publishUpdate(update);
    service.publishUpdate({NotamService::deletion(1)});
    ASSERT_TRUE(hasPolled());
    EXPECT_EQ(idsInTile(), "1");

    execute("DROP TRIGGER full"_S);
    // Both updates are caught up on in order: 2 and 4 come in, 3 is passed over and 1 is deleted.
    EXPECT_TRUE(comesToHold("2 4"));
}

TEST_F(NotamsSource, SendsBackChecksumsAsItHasReceivedThem) {
    server.setFault("/notams/get_files", Fault::OtherForm);
    service.publishDatabase(rows({1}));
    service.publishUpdate(rows({2}));
    start();
    ASSERT_TRUE(comesToHold("1 2") && hasPolled());
    const std::string path = server.requests("/notams/get_files").back().path;
    // Without a '=' the whole path would remain, whose 17 characters fail the check for 32.
    const std::string checksum = path.substr(path.find('=') + 1);
    EXPECT_EQ(checksum.size(), 32u);
    // The server gives its checksums in another form here. Small letters would mean that the
    // source had computed or rewritten the text instead of repeating it.
    EXPECT_EQ(checksum.find_first_of("abcdef"), std::string::npos) << checksum;
}

TEST_F(NotamsSource, KeepsItsDatabaseWhenAFileHasItsChecksumButNoSense) {
    service.publishDatabase(rows({1}));
    start();
    ASSERT_TRUE(comesToHold("1"));
    for (const bool isDatabase : {false, true}) {
        // The checksum fits the bytes, so the download itself succeeds and the failure comes when
        // the content is read.
        service.publishFile(isDatabase ? "no database" : "\x0a\x7f cut", isDatabase);
        ASSERT_TRUE(hasPolled());
        EXPECT_EQ(idsInTile(), "1");
    }
    const auto polls = [&] { return server.requests("/notams/get_files").size(); };
    const std::size_t firstPoll = polls(), filesBefore = server.requests("/notams/files").size();
    // Over a hundred polls the useless file may be fetched again now and then, but fewer than 25
    // times.
    ASSERT_TRUE(eventually([&] { return polls() >= firstPoll + 100; }));
    EXPECT_LT(server.requests("/notams/files").size(), filesBefore + 25) << "it costs a whole transfer each time";

    service.publishDatabase(sampleNotams(BaseDate::currentTime()));
    // These notams are spread more widely, so they are looked for in a tile of level 0, a whole
    // face of the cube.
    EXPECT_TRUE(eventually([&] { return idsInTile(0) == "1 2 3 4 5 6 7 8 9 10"; }));
}

TEST_F(NotamsSource, RefusesAnOlderDatabaseForAWhile) {
    SampleServer laggingServer;
    NotamService laggingService(laggingServer);
    laggingServer.recordRequests();
    {
        // The clock makes the database of the lagging server 60 seconds older than the other. The
        // block ends before the source starts, which thus runs on the usual time.
        SteppedClock clock;
        laggingService.publishDatabase(rows({1}));
        clock.advance(60);
        service.publishDatabase(rows({2}));
    }
    start();
    ASSERT_TRUE(comesToHold("2"));
    settings.set("VoskelNotamURL"_S, laggingServer.url("/notams/get_files"));
    ASSERT_TRUE(eventually([&] { return laggingServer.requests("/notams/get_files").size() >= 3; }));
    EXPECT_EQ(idsInTile(), "2");
    // No file was requested, so the older database is refused on the answer to the poll alone.
    EXPECT_EQ(laggingServer.requests("/notams/files").size(), 0u);
    stop();

    // With so short a limit the older database is taken after all, as it would be from a server
    // that has been set back for good.
    longestLag = 0.1;
    start();
    EXPECT_TRUE(comesToHold("1"));
}

TEST_F(NotamsSource, ShowsANewDatabaseAlsoWhileItIsBeingStored) {
    service.publishDatabase(rows({1}));
    start();
    ASSERT_TRUE(comesToStore("1"));
    // Unshared, so it is a connection of its own and its lock works against the source as that of
    // another program would.
    const Retained theirs = SQLWrapper::open(str(folder.path("notams.vtdb")), SQLMode::ReadWrite | SQLMode::Unshared);
    const auto storedId = [&] {
        int id = 0;
        theirs->executeQuery("SELECT id FROM notams"_S, &id);
        return id;
    };
    ASSERT_TRUE(theirs->executeQuery("BEGIN"_S));
    // BEGIN alone takes no lock in SQLite; the first read does, so this query is what keeps
    // writers out.
    ASSERT_EQ(storedId(), 1);  // from here on nobody can write
    service.publishDatabase(rows({2}));
    // Readers already get the new database while the file still holds the old one.
    EXPECT_TRUE(comesToHold("2"));
    EXPECT_EQ(storedId(), 1);
    ASSERT_TRUE(theirs->executeQuery("COMMIT"_S));
    EXPECT_TRUE(eventually([&] { return storedId() == 2; }));
    EXPECT_TRUE(comesToHold("2"));
}

TEST_F(NotamsSource, HasNotamsExpireAlsoDuringALongDownload) {
    service.publishDatabase(rows({1}));
    server.setFault("/notams/files", Fault::Silence);
    start();
    ASSERT_TRUE(eventually([&] { return server.requests("/notams/files").size() == 1; }));
    // Heard from here on, with the download already hanging, so earlier notifications do not
    // count.
    auto* redraws = make<Heard>(notification::loaderUpdated);
    EXPECT_TRUE(eventually([&] { return redraws->all->count() >= 2; }));
    // Still the same request: the redraws came during the download, not after a new attempt.
    EXPECT_EQ(server.requests("/notams/files").size(), 1u);
}

TEST_F(NotamsSource, AddsTheChecksumToAnAddressWithAQuery) {
    settings.set("VoskelNotamURL"_S, server.url("/notams/get_files?key=1"));
    service.publishDatabase(rows({1}));
    start();
    ASSERT_TRUE(comesToHold("1") && hasPolled());
    // The address has a '?' already, so the checksum must be joined by '&'.
    EXPECT_TRUE(server.requests("/notams/get_files").back().path.starts_with("/notams/get_files?key=1&checksum="));
}

TEST_F(NotamsSource, AsksAgainWhenTheLinkDiesDuringTheDownloadOfADatabase) {
    service.publishDatabase(rows({1}));
    server.setFault("/notams/files", Fault::Silence);
    // The server stays silent throughout, so the second request can only come from giving up the
    // first.
    longestSilence = 1;
    start();
    EXPECT_TRUE(eventually([&] { return server.requests("/notams/files").size() >= 2; }));
}

TEST_F(NotamsSource, ShowsWhatADamagedDatabaseStillHoldsUntilAWholeOneHasCome) {
    service.publishDatabase(rows({1, 2}));
    start();
    ASSERT_TRUE(comesToStore("1 2"));
    // Gives the damage a page that holds no notams. The rows must stay readable although the file
    // as a whole is no longer sound.
    source->getDatabase()->executeQuery("CREATE TABLE other(a); INSERT INTO other VALUES('unheeded')"_S);
    // Connection and source are closed before the file is changed from outside.
    source->getDatabase()->close();
    stop();
    damageFile(str(folder.path("notams.vtdb")), "unheeded", Damage::OfItsPage);

    server.setFault("/notams/files", Fault::Unavailable);
    start();
    ASSERT_TRUE(hasPolled());
    EXPECT_EQ(idsInTile(), "1 2");
    // No checksum is sent, which asks for a whole database rather than for updates.
    EXPECT_EQ(server.requests("/notams/get_files").back().path, "/notams/get_files");
    server.setFault("/notams/files", Fault::None);
    // A checksum in the request shows that a whole database has come and been accepted.
    EXPECT_TRUE(eventually([&] { return server.requests("/notams/get_files").back().path != "/notams/get_files"; }));
}

TEST_F(NotamsSource, FetchesAllAgainAtOnceForAnUnreadableNotamButOnlyOnce) {
    auto* databases = make<Heard>(notification::metadataArrived);
    service.publishDatabase(rows({1}));
    // No regular poll is due within the test, so the second database can only come from the
    // report.
    pause = 1000;
    start();
    ASSERT_TRUE(eventually([&] { return databases->all->count() == 1; }));
    source->tileIsDamaged(nullptr);
    ASSERT_TRUE(eventually([&] { return databases->all->count() == 2; }));
    stop();

    pause = 0.005;
    start();
    for (int report = 0; report < 2; ++report) {
        // Two reports bring one more database: one at the start, one for the report above and one
        // for these make 3.
        source->tileIsDamaged(nullptr);
        ASSERT_TRUE(hasPolled());
    }
    EXPECT_EQ(databases->all->count(), 3u);
}

TEST_F(NotamsSource, GivesWayToItsSuccessorWithoutWaitingForASilentServer) {
    service.publishDatabase(rows({1}));
    server.setFault("/notams/files", Fault::Silence);
    LoggedMessages log(LogLevel::Warning);
    start();
    ASSERT_TRUE(eventually([&] { return server.requests("/notams/files").size() == 1; }));
    // Kept to ask it after the member has been given to its successor.
    const Retained<VDNotamsSource> first = source;
    // Same path as before, so opening the second source ends the first, although its download
    // still hangs.
    start();
    EXPECT_FALSE(first->isStarted());
    server.setFault("/notams/files", Fault::None);
    EXPECT_TRUE(comesToHold("1"));
    // A warning of this kind would mean that the first source was waited for in vain.
    EXPECT_EQ(log.count("timed out"), 0);
}

TEST_F(NotamsSource, HoldsTheOldStateOrTheNewAfterAKill) {
    // Every state has two rows with neighbouring ids.
    std::mt19937 random(std::random_device{}());
    uint32_t id = 0;
    const auto write = [&](const std::string& path) {
        BaseAutoreleaseInstance pool;
        // The new id is even, from 2 to 2,000,000, and its partner is the next odd one, so two
        // different pairs share no id. A remainder of 5 gives 12 and 13.
        const uint32_t old = std::exchange(id, 2 + random() % 1'000'000 * 2);
        // Without a source the former ids are unknown and there is nothing for an update to
        // delete, so the first edition must be a database.
        if (!source || random() % 3 == 0)
            service.publishDatabase(rows({id, id + 1}));
        else
            service.publishUpdate(
                {NotamService::deletion(old), NotamService::deletion(old + 1), rows({id})[0], rows({id + 1})[0]});
        pause = 0;
        if (!source) start(path);
        // A file in the folder outlasts the process, so check can find it where a failed
        // expectation would be lost with the kill.
        if (!comesToStore(std::to_string(id) + " " + std::to_string(id + 1)))
            BaseFile::writeStringToFile(str(path + "/stuck"), ""_S);
    };
    const auto check = [](const std::string& path) {
        BaseAutoreleaseInstance pool;
        EXPECT_FALSE(BaseFile::fileExistsAtPath(str(path + "/stuck"))) << "it did not go on after the last kill";
        SQLWrapper* database = SQLWrapper::open(str(path + "/notams.vtdb"), SQLMode::ReadWrite);
        ASSERT_TRUE(database);
        int count = 0, span = 0, checksums = 0;
        database->executeQuery("SELECT count(*), max(id) - min(id) FROM notams"_S, &count, &span);
        database->executeQuery("SELECT count(*) FROM metadata WHERE key = 'notam_update_cksum'"_S, &checksums);
        // Two rows with neighbouring ids and one checksum make up a whole state. An update cut off
        // after its deletions would leave no rows, one without its deletions four.
        EXPECT_EQ(std::tuple(count, span, checksums), std::tuple(2, 1, 1));
    };
    // Hands over the two steps: write changes the folder until it is killed, and check looks at
    // what is left there.
    killWhileWriting(write, check);
}
