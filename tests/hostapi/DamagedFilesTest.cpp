/*
 * Damages the databases that a map has written and checks that it recovers. A first run in a fresh
 * folder yields a picture and the bytes of its databases. These are written into a second folder
 * in three kinds of damage, and the map is started there and has to show the same picture, with a
 * local server supplying the data. A last run gets a path where no folder can exist.
 */
#include <gtest/gtest.h>

#include <random>

#include "core/values/BaseMutableBuffer.h"
#include "fixtures/MapOfTheSampleWorld.h"

namespace {

constexpr std::size_t page = 4096;

void fillWithNoise(std::string& bytes, std::size_t from) {
    // Seeded with its default, so the noise is the same in every run.
    std::minstd_rand random;
    for (std::size_t i = from; i < bytes.size(); ++i) bytes[i] = static_cast<char>(random());
}

/// The map keeps tiles, NOTAMs and advisories in one folder, a new one for each start.
class DamagedFiles : public MapOfTheSampleWorld {
protected:
    void TearDown() override {
        MapOfTheSampleWorld::TearDown();
        // After the base has shut down, so that nothing still running sees the paths change.
        for (const auto& [key, path] : foldersBefore_) StoragePaths::setPathForKey(path, key);
    }

    BaseString* folder(const std::string& name) const { return str(weather.folder.path(name)); }
    void useFolder(BaseString* key, BaseString* path) {
        // Keeps the first path seen for a key; later starts would otherwise save a test folder as
        // the one to restore.
        foldersBefore_.try_emplace(key, StoragePaths::existingPathForKey(key));
        StoragePaths::setPathForKey(path, key);
    }
    void startIn(BaseString* path) {
        // The old map has to stop before its folders and the NOTAM database are exchanged, and the
        // new one starts once both are in place.
        end();
        for (BaseString* key : {"vsk_sp_path_tiles_cache"_S, "vsk_sp_path_key_notams"_S}) useFolder(key, path);
        sharedInstanceHolder<PrivateNotamsDatabase>().setInstance(make<PrivateNotamsDatabase>(path));
        start();
    }

    /// By their names.
    static std::map<std::string, std::string> databasesIn(BaseString* folder) {
        std::map<std::string, std::string> files;
        for (BaseString* path :
             *StoragePaths::listFilesWithExtensions(folder, Array("db"_S, "vtdb"_S, "sql"_S), {.fullPaths = true})) {
            // Held while the file is read, so the bytes are not caught in the middle of a write.
            const auto betweenWrites = SQLWrapper::open(path, SQLMode::ReadOnly)->scopedLock();
            files[path->lastPathComponent()->utf8()] = BaseFile::contentsAtPath(path)->view();
        }
        return files;
    }

private:
    // Ordered by address, so a key has to be the same string object each time.
    std::map<BaseString*, Retained<BaseString>> foldersBefore_;
};

}  // namespace

TEST_F(DamagedFiles, AreFetchedAnewUntilTheMapLooksAsBefore) {
    WorldServer world(startTime);
    world.recordRequests();
    settings.set("VoskelTileServerURL"_S, world.url());
    settings.set("VoskelNotamURL"_S, world.url("/notams/get_files"));
    useFolder("sp_path_key_temp"_S, folder("temporary"));
    startIn(folder("healthy"));
    const ScenePicture healthy = completePicture(world);
    const auto files = databasesIn(folder("healthy"));
    ASSERT_GE(files.size(), 6u);

    hasDamagedFiles = true;
    BaseFile::createDirectoryAtPath(folder("damaged"), true);
    // Copies each entry, which leaves the healthy bytes untouched.
    for (auto [name, bytes] : files) {
        if (name.ends_with("_7.db"))
            bytes.resize(bytes.size() / 2);
        else
            fillWithNoise(bytes, name.ends_with("_8.db") ? 0 : 3 * page);
        BaseFile::writeBufferToPath(folder("damaged/" + name), BaseBuffer::bufferWithBytes(bytes.data(), bytes.size()));
    }
    startIn(folder("damaged"));
    EXPECT_TRUE(comesToShow(healthy)) << "cut short, all noise, or noise behind a sound beginning";

    // A plain file takes the place of the folder, so no database can be created below it.
    BaseFile::writeStringToFile(folder("no folder"), "but a file"_S);
    startIn(folder("no folder"));
    EXPECT_TRUE(comesToShow(healthy)) << "nothing can be written";
}
