/*
 * Runs two further processes on one folder at the same time and checks that neither loses or
 * misses what is written there. start() launches the same test twice, with an environment variable
 * that holds the child's place, such as "folder/1"; a test that finds it set plays the child,
 * otherwise the parent. Children report through files whose names say how far they are, and the
 * parent waits for the signs of both before it goes on.
 */
#include <gtest/gtest.h>

#include <optional>

#include "core/io/BaseFile.h"
#include "core/io/DiskWriter.h"
#include "core/io/StoragePaths.h"
#include "core/text/Format.h"
#include "core/text/paths.h"
#include "core/values/BaseMutableBuffer.h"
#include "fixtures/ChangedSettings.h"
#include "fixtures/ChildProcess.h"
#include "fixtures/TemporaryFolder.h"
#include "fixtures/eventually.h"
#include "geography/elevation/ElevationCache.h"
#include "server/NotamService.h"
#include "vectordata/sources/VDDatabaseSourceAbstract.h"
#include "vectordata/sources/VDNotamsSource.h"
#include "vectordata/tileclient/TileCache.h"
#include "vectordata/tileclient/VDCacheAreasSettings.h"

namespace {

// Single digits, since SharedFiles turns the first character into the number that its records are
// stored under.
constexpr std::string_view names[] = {"1", "2"};

/// Where two programs keep everything, and leave signs of how far they are.
class SharedFolder {
public:
    // Points the storage paths of this process at the folder, so it has to exist before
    // SharedFiles, whose areas and heights are made without a path. The destructor sets the paths
    // back to null.
    explicit SharedFolder(std::string_view path) : path(path) { use(str(path)); }
    ~SharedFolder() { use(nullptr); }

    void leave(std::string_view program, std::string_view sign) const {
        // The file stays empty; that it exists is the message.
        std::fclose(platform::openFile(placeOf(program, sign), "w"));
    }
    bool hasOfBoth(std::string_view sign) const {
        return std::ranges::all_of(names, [&](std::string_view program) {
            return platform::fileStatus(placeOf(program, sign)).kind == platform::FileKind::Regular;
        });
    }

    const std::string path;

private:
    static void use(BaseString* folder) {
        for (BaseString* key : {"sp_path_key_documents"_S, "sp_path_key_cache"_S})
            StoragePaths::setPathForKey(folder, key);
    }
    std::string placeOf(std::string_view program, std::string_view sign) const {
        return path + "/" + std::string(program).append(" ").append(sign);
    }
};

/// Each test runs as two programs too, which are the processes that see their place here.
class TwoPrograms : public testing::Test {
protected:
    static const char* placeOfThisProgram() { return std::getenv(TemporaryFolder::killedWriterVariable); }

    /// False where the system starts no further process.
    bool start(const std::string& folder) {
        const auto* test = testing::UnitTest::GetInstance()->current_test_info();
        // The first argument names the one test that the child is to run, as suite, dot and name.
        for (std::size_t i = 0; i < std::size(programs_); ++i)
            programs_[i].emplace(test->test_suite_name() + std::string(".") + test->name(),
                                 TemporaryFolder::killedWriterVariable, folder + "/" + std::string(names[i]));
        return programs_[0]->hasStarted();
    }
    void end() {
        for (auto& program : programs_) program.reset();
    }

private:
    std::optional<ChildProcess> programs_[std::size(names)];
};

/// One of each kind, opened for the first time or again.
class SharedFiles {
public:
    explicit SharedFiles(const SharedFolder& folder)
        : settings_(makeRetained<ConfigurationManager>(str(folder.path + "/config"))),
          tiles_(str(folder.path + "/tiles.db")) {
        EXPECT_TRUE(tiles_.open());
    }

    void store(std::string_view program) {
        // The number sets the records of the two programs apart. If one program wrote over a whole
        // file of the other, a record would be missing later.
        const int number = program.front() - '0';
        EXPECT_TRUE(settings_->setValue(formatted("programs.%s", program), number) && settings_->saveChanges());
        areas_->addOrUpdateWaypointNeighborhood(str(program), BaseGeoPoint{8.0 + number, 47}.toCartesian(), 1000);
        DiskWriter::finish();
        EXPECT_TRUE(heights_.store({legOf(number), {}}, "terrain"_S));
        EXPECT_TRUE(tiles_.store(number, "a checksum"_S, boxed(number)) && tiles_.commit());
    }
    void expectWhatWasStoredBy(std::string_view program) {
        const int number = program.front() - '0';
        EXPECT_EQ(settings_->getIntValue(formatted("programs.%s", program)), number);
        EXPECT_TRUE(areas_->getAllAreas()->containsKey(str(program)));
        EXPECT_TRUE(heights_.load(legOf(number).identifier(), "terrain"_S));
        EXPECT_TRUE(tiles_.row(number));
    }

private:
    static ElevationLeg legOf(int number) { return {.start = {8, 47}, .end = {8, 47.0 + number}, .width = 1000}; }

    const Retained<ConfigurationManager> settings_;
    const Retained<VDCacheAreasSettings> areas_ = makeRetained<VDCacheAreasSettings>();
    ElevationCache heights_;
    TileCache tiles_;
};

std::string idsIn(VDNotamsSource* source) {
    // Held until the ids are read. Without metadata the query is skipped and the result is "".
    const VDDatabaseSourceAbstract::ReadLock lock(source);
    BaseString* ids = nullptr;
    if (SQLWrapper* database = source->getMetadata() ? source->getDatabase() : nullptr)
        database->executeQuery("SELECT group_concat(id, ' ') FROM (SELECT id FROM notams ORDER BY id)"_S, &ids);
    return orEmpty(ids)->utf8();
}

}  // namespace

TEST_F(TwoPrograms, ThatStartTogetherForTheFirstTimeKeepWhatEachOfThemStores) {
    if (const char* place = placeOfThisProgram()) {
        const SharedFolder folder(paths::parent(place));
        const std::string_view program = paths::lastComponent(place);
        // Each child waits until both are there, so they open the files for the first time at
        // nearly the same moment.
        folder.leave(program, "is ready");
        while (!folder.hasOfBoth("is ready")) std::this_thread::yield();
        // The temporary is destroyed at the end of this statement, so its files are done with
        // before the next sign is left.
        SharedFiles(folder).store(program);
        return folder.leave(program, "has stored");
    }
    // Which program gets to a file first is a matter of timing, so it is tried three times, each
    // in a new folder.
    for (int round = 0; round < 3; ++round) {
        const BaseAutoreleaseInstance pool;
        const TemporaryFolder temporary;
        const SharedFolder folder(temporary.path());
        if (!start(folder.path)) GTEST_SKIP() << "this system starts no second process";
        ASSERT_TRUE(eventually([&] { return folder.hasOfBoth("has stored"); }));
        // Both children are gone before the files are opened again, so the check sees what they
        // left on disk.
        end();
        SharedFiles files(folder);
        for (const std::string_view program : names) files.expectWhatWasStoredBy(program);
    }
}

TEST_F(TwoPrograms, FollowNewNotamsWhicheverOfThemFetchesThem) {
    if (const char* place = placeOfThisProgram()) {
        const SharedFolder folder(paths::parent(place));
        ChangedSettings settings;
        // The server lives in the parent, so its address comes through a file, which the parent
        // writes before start().
        settings.set("VoskelNotamURL"_S, BaseFile::contentsAtPath(str(folder.path + "/url"))->view());
        const auto source = makeRetained<VDNotamsSource>(str(folder.path + "/notams.vtdb"));
        source->pauseAfterAnswer = source->pauseAfterFailure = 0.05;
        // Opens the source once and then loops without an end of its own; the child runs until its
        // parent drops it. Signs are not taken back, so each step of the parent has to wait for a
        // set of ids that has not occurred before.
        for (source->open();; std::this_thread::sleep_for(std::chrono::milliseconds(10))) {
            const BaseAutoreleaseInstance pool;
            folder.leave(paths::lastComponent(place), "has " + idsIn(source));
        }
    }
    const TemporaryFolder temporary;
    const SharedFolder folder(temporary.path());
    SampleServer server;
    NotamService service(server);
    BaseFile::writeStringToFile(str(folder.path + "/url"), server.url("/notams/get_files"));
    const auto rows = [](std::initializer_list<uint32_t> ids) {
        NotamService::Rows result;
        for (const uint32_t id : ids) result.push_back(NotamService::row(id, make<Aero::Notam>(), {8.5, 47.4}));
        return result;
    };
    service.publishDatabase(rows({1, 2}));
    if (!start(folder.path)) GTEST_SKIP() << "this system starts no second process";
    EXPECT_TRUE(eventually([&] { return folder.hasOfBoth("has 1 2"); }));
    service.publishUpdate(rows({3}));
    EXPECT_TRUE(eventually([&] { return folder.hasOfBoth("has 1 2 3"); }));
    // A whole database replaces 1, 2 and 3, while an update adds to what is there.
    service.publishDatabase(rows({7}));
    EXPECT_TRUE(eventually([&] { return folder.hasOfBoth("has 7"); }));
    service.publishUpdate(rows({8}));
    EXPECT_TRUE(eventually([&] { return folder.hasOfBoth("has 7 8"); }));
}
