#include <gtest/gtest.h>

#include <optional>

#include "core/io/DiskWriter.h"
#include "core/io/StoragePaths.h"
#include "core/settings/ConfigurationManager.h"
#include "core/text/Format.h"
#include "core/text/paths.h"
#include "fixtures/ChildProcess.h"
#include "fixtures/TemporaryFolder.h"
#include "fixtures/eventually.h"
#include "geography/elevation/ElevationCache.h"
#include "vectordata/tileclient/TileCache.h"
#include "vectordata/tileclient/VDCacheAreasSettings.h"

namespace {

constexpr std::string_view programs[] = {"1", "2"};

/// Where both programs keep everything, and leave empty files as signs for each other.
class SharedFolder {
public:
    explicit SharedFolder(std::string_view path) : path(path) { use(str(path)); }
    ~SharedFolder() { use(nullptr); }

    void leave(std::string_view sign, std::string_view program) const {
        std::fclose(platform::openFile(placeOf(sign, program), "w"));
    }
    /// Of both programs.
    bool has(std::string_view sign) const {
        return std::ranges::all_of(programs, [&](std::string_view program) {
            return platform::fileStatus(placeOf(sign, program)).kind == platform::FileKind::Regular;
        });
    }

    const std::string path;

private:
    static void use(BaseString* folder) {
        for (BaseString* key : {"sp_path_key_documents"_S, "sp_path_key_cache"_S})
            StoragePaths::setPathForKey(folder, key);
    }
    std::string placeOf(std::string_view sign, std::string_view program) const {
        return path + "/" + std::string(sign).append(program);
    }
};

/// Of each kind of file that programs share, opened for the first time or again.
struct SharedFiles {
    explicit SharedFiles(const SharedFolder& folder)
        : settings(makeRetained<ConfigurationManager>(str(folder.path + "/config"))),
          tiles(str(folder.path + "/tiles.db")) {
        EXPECT_TRUE(tiles.open());
    }

    void store(std::string_view program) {
        const int number = program.front() - '0';
        EXPECT_TRUE(settings->setValue(formatted("programs.%s", program), number) && settings->saveChanges());
        areas->addOrUpdateWaypointNeighborhood(str(program), BaseGeoPoint{8.0 + number, 47}.toCartesian(), 1000);
        DiskWriter::finish();
        EXPECT_TRUE(heights.store({legOf(program), {}}, "terrain"_S));
        EXPECT_TRUE(tiles.store(number, "a checksum"_S, boxed(number)) && tiles.commit());
    }
    void expectWhatWasStoredBy(std::string_view program) {
        const int number = program.front() - '0';
        EXPECT_EQ(settings->getIntValue(formatted("programs.%s", program)), number);
        EXPECT_TRUE(areas->getAllAreas()->containsKey(str(program)));
        EXPECT_TRUE(heights.load(legOf(program).identifier(), "terrain"_S));
        EXPECT_TRUE(tiles.row(number));
    }

private:
    static ElevationLeg legOf(std::string_view program) {
        return {.start = {8, 47}, .end = {8, 47.0 + (program.front() - '0')}, .width = 1000};
    }

    const Retained<ConfigurationManager> settings;
    const Retained<VDCacheAreasSettings> areas = makeRetained<VDCacheAreasSettings>();
    ElevationCache heights;
    TileCache tiles;
};

}  // namespace

TEST(TwoPrograms, StartTogetherForTheFirstTimeAndKeepWhatEachOfThemStores) {
    if (const char* place = std::getenv(TemporaryFolder::killedWriterVariable)) {
        const SharedFolder folder(paths::parent(place));
        const std::string_view program = paths::lastComponent(place);
        folder.leave("ready", program);
        while (!folder.has("ready")) std::this_thread::yield();
        SharedFiles(folder).store(program);
        return folder.leave("done", program);
    }
    for (int round = 0; round < 5; ++round) {
        const BaseAutoreleaseInstance pool;
        const TemporaryFolder temporary;
        const SharedFolder folder(temporary.path());
        {
            std::optional<ChildProcess> running[std::size(programs)];
            for (std::size_t i = 0; i < std::size(programs); ++i)
                running[i].emplace("TwoPrograms.StartTogether*", TemporaryFolder::killedWriterVariable,
                                   temporary.path(programs[i]));
            if (!running[0]->hasStarted()) GTEST_SKIP() << "this system starts no second process";
            ASSERT_TRUE(eventually([&] { return folder.has("done"); }));
        }
        SharedFiles files(folder);
        for (const std::string_view program : programs) files.expectWhatWasStoredBy(program);
    }
}
