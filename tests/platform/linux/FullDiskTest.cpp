/*
 * Checks what happens to files, downloads, databases, tiles and advisories when storage runs out.
 * FullDisk lowers the limit on file size for the whole process, so it also strikes other threads,
 * and whatever a test needs on disk is written before it or after it is lifted. SmallDisk mounts a
 * real file system of 5 MB for code that depends on free space; its tests are skipped where
 * mounting isn't permitted.
 */
#include <gtest/gtest.h>
#include <sys/mount.h>
#include <sys/resource.h>

#include <csignal>
#include <fstream>

#include "communication/BaseCurlHttpRequest.h"
#include "core/io/BaseFile.h"
#include "core/io/LowDiskSpaceMonitor.h"
#include "core/sql/SQLWrapper.h"
#include "core/values/BaseMutableBuffer.h"
#include "fixtures/PlainWaypointFile.h"
#include "fixtures/TemporaryFolder.h"
#include "fixtures/WeatherServices.h"
#include "fixtures/eventually.h"
#include "server/HttpServer.h"
#include "vectordata/loader/LoaderTest.h"
#include "vectordata/loader/legacy/LegacyWaypointsLoader.h"
#include "vectordata/tileclient/TileCache.h"

namespace {

/// While it lives, no file grows beyond that size: further writing fails as on a full disk.
class FullDisk {
public:
    // The signal would end the process by default; while it is ignored, the write returns an error
    // instead. Only the soft limit is lowered, as a process without privileges couldn't raise the
    // hard one again.
    explicit FullDisk(rlim_t bytes) : previousHandler_(std::signal(SIGXFSZ, SIG_IGN)) {
        getrlimit(RLIMIT_FSIZE, &previousLimit_);
        const rlimit limit = {bytes, previousLimit_.rlim_max};
        setrlimit(RLIMIT_FSIZE, &limit);
    }
    ~FullDisk() {
        // The limit goes first, so no write can run into it once the signal has its former effect
        // again.
        setrlimit(RLIMIT_FSIZE, &previousLimit_);
        std::signal(SIGXFSZ, previousHandler_);
    }

private:
    rlimit previousLimit_{};
    void (*previousHandler_)(int);
};

/// A file system of its own.
struct SmallDisk {
    SmallDisk() = default;
    ~SmallDisk() {
        // Detaching works even while a file in there is open, where a plain unmount would fail as
        // busy. It happens before the members are destroyed, so the folder is an ordinary one
        // again when its turn comes.
        if (isThere) umount2(folder.path().c_str(), MNT_DETACH);
    }
    SmallDisk(const SmallDisk&) = delete;
    SmallDisk& operator=(const SmallDisk&) = delete;

    // Has to be declared before isThere, whose initializer mounts onto this path.
    const TemporaryFolder folder;
    const bool isThere = mount("tmpfs", folder.path().c_str(), "tmpfs", 0, "size=5m") == 0;
};

}  // namespace

TEST(FullDisk, LosesNothingThatWasThereBefore) {
    BaseAutoreleaseInstance pool;
    const TemporaryFolder folder;
    BaseString *small = str(folder.path("small")), *large = str(folder.path("large"));
    BaseString* longText = str(std::string(1'000'000, 'x'));
    ASSERT_TRUE(BaseFile::writeStringToFile(small, "old"_S));
    ASSERT_TRUE(BaseFile::writeStringToFile(large, longText));
    {
        // Lies between the sizes in use: a few bytes still fit, while 1,000,000 fail partway.
        const FullDisk full(50'000);
        EXPECT_FALSE(BaseFile::writeStringToFile(small, longText));
        EXPECT_FALSE(BaseFile::copyFile(large, small));
        EXPECT_FALSE(
            BaseFile::fileAtPath(small, BaseFile::OpenForAppending)->appendContentOfFile(make<BaseFile>(large)));
        EXPECT_TRUE(BaseFile::writeStringToFile(str(folder.path("other")), "fits"_S));
    }
    // Only the beginning counts, since the failed append may have added a part of its text.
    EXPECT_TRUE(BaseFile::contentsAtPath(small)->hasPrefix("old"));
    EXPECT_EQ(BaseFile::fileSizeAtPath(large), 1'000'000);
    // A temporary file that a failed write left behind would raise the count.
    EXPECT_EQ(make<BaseFile>(str(folder.path()))->contentsOfDirectory(false)->count(), 5u) << "something is left over";
}

TEST(FullDisk, KeepsNothingOfADownloadThatHasNoRoom) {
    const BaseAutoreleaseInstance pool;
    const TemporaryFolder folder;
    const HttpServer server([](const HttpServer::Request&) -> HttpServer::Response {
        return {.body = std::string(1'000'000, 'x'), .headers = "ETag: \"1\"\r\n"};
    });
    BaseString* chart = str(folder.path("chart"));
    // The limit concerns files and not sockets, so the server in this same process still sends its
    // whole answer.
    const FullDisk full(50'000);
    EXPECT_FALSE(make<BaseCurlHttpRequest>()->downloadToFile(server.url("/chart"), chart));
    // Neither a part of the chart may remain nor anything stored beside it, such as its ETag.
    EXPECT_EQ(make<BaseFile>(str(folder.path()))->contentsOfDirectory(true)->count(), 0u);
}

TEST(FullDisk, HasRoomForANewDatabaseInPlaceOfTheOldOne) {
    const BaseAutoreleaseInstance pool;
    const SmallDisk disk;
    if (!disk.isThere) GTEST_SKIP() << "only an administrator can make a file system";
    // Two of these take some 4 of the 5 MB. What is left can't hold a third copy of 2 MB, so the
    // replacement can't keep old and new content side by side.
    const auto databaseOf2MB = [&](const char* name, int content) {
        return SQLWrapper::open(str(disk.folder.path(name)), SQLMode::ReadWrite, [=](SQLWrapper* database) {
            return database->executeQuery("CREATE TABLE data AS SELECT ? AS name, zeroblob(2000000) AS bytes"_S,
                                          content);
        });
    };
    SQLWrapper *old = databaseOf2MB("old", 1), *next = databaseOf2MB("next", 2);
    ASSERT_TRUE(old && next);
    EXPECT_TRUE(old->replaceContent(next));
    int content = 0;
    EXPECT_TRUE(old->executeQuery("SELECT name FROM data"_S, &content) && content == 2);
}

TEST(FullDisk, LetsOutdatedTilesGo) {
    const BaseAutoreleaseInstance pool;
    const SmallDisk disk;
    if (!disk.isThere) GTEST_SKIP() << "only an administrator can make a file system";
    constexpr uint32_t tileCount = 100;
    BaseString* path = str(disk.folder.path("tiles.db"));
    TileCache cache(path);
    ASSERT_TRUE(cache.open() && cache.saveMetadata(Dict(), "tag"_S));
    // 100 tiles of 20,000 bytes make 2 MB, which fit easily before the disk is filled.
    BaseBuffer* tile = BaseBuffer::bufferWithBytes(std::string(20'000, '.').data(), 20'000);
    for (uint32_t id = 1; id <= tileCount; ++id) ASSERT_TRUE(cache.store(id, "a"_S, tile));
    ASSERT_TRUE(cache.commit());
    // Writes as much as the whole disk holds, so the stream is bound to fail when the remaining
    // room is used up. That is intended, and the next line checks the outcome.
    std::ofstream(disk.folder.path("all the rest")) << std::string(5 << 20, 'x');
    ASSERT_EQ(BaseFile::availableDiskCapacity(path), 0u);

    LowDiskSpaceMonitor::instance()->simulateLowDiskSpace(0, 0);
    for (uint32_t id = 1; id <= tileCount; ++id) EXPECT_TRUE(cache.remove(id)) << id;
    EXPECT_TRUE(cache.commit());
    // The monitor is one shared instance, so a simulation left on would reach into later tests.
    LowDiskSpaceMonitor::instance()->stopSimulation();
    // The tiles held about 2 MB. To give back more than 1 MB the database file itself must shrink;
    // pages merely marked as free wouldn't count.
    EXPECT_GT(BaseFile::availableDiskCapacity(path), 1'000'000u);
}

TEST(FullDisk, HidesAdvisoriesOnlyUntilThereIsRoom) {
    const BaseAutoreleaseInstance pool;
    WeatherServices services;
    services.announce(1, {8, 47});
    // Optional, so that the limit can be lifted and set again midway. With 0 bytes no file can
    // grow at all, and the database object is made under that condition.
    std::optional<FullDisk> full(0);
    const auto database = makeRetained<PrivateNotamsDatabase>(str(services.folder.path()));
    full.reset();
    services.fetchActivities(database);
    const auto countIn = [&](PrivateNotamsDatabase* activities) {
        return activities->getNotamsInArea({7, 46, 9, 48})->count();
    };
    EXPECT_TRUE(eventually([&] { return countIn(database) == 1; }));

    full.emplace(0);
    services.announce(2, {8, 47});
    services.fetchActivities(database);
    EXPECT_TRUE(eventually([&] { return countIn(database) == 2; })) << "the latest list counts";
    full.reset();
    services.fetchActivities(database);
    // A second object on the same folder shows that the list has reached the disk, and not just
    // the memory of the first one.
    EXPECT_EQ(countIn(make<PrivateNotamsDatabase>(str(services.folder.path()))), 2u);
}

class LoadersOnAFullDisk : public LoaderTest {};

TEST_F(LoadersOnAFullDisk, DrawTheUsersWaypoints) {
    const BaseAutoreleaseInstance pool;
    const TemporaryFolder folder;
    useStyles(R"(["Aero.Waypoint"] = {order = 1, file = "a.png"})");
    PlainWaypointFile file(str(folder.path("user.db")));
    file.addWaypoint("HOME", Aero::WaypointType::Fix, {8, 47});
    // The waypoints are on disk already. From here on the loader can read them but can't write any
    // file of its own.
    const FullDisk full(0);
    auto* loader = opened(make<LegacyWaypointsLoader>(file.path, VEDataKind::kUserWaypoint));
    EXPECT_EQ(load(loader, tileAt({8, 47}, 6))->count(), 1u);
}
