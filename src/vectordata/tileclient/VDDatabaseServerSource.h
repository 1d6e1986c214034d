#pragma once

#include <memory>
#include <mutex>

#include "core/text/BaseString.h"
#include "core/threads/BaseThread.h"
#include "core/values/LockedObjectSlot.h"
#include "geography/tiles/coveringTiles.h"
#include "vectordata/sources/VDDatabaseSourceAbstract.h"
#include "vectordata/tileclient/KeptAreas.h"
#include "vectordata/tileclient/ServerContact.h"
#include "vectordata/tileclient/ServerTaskQueue.h"
#include "vectordata/tileclient/SummedBytes.h"

namespace notification {
/// All tasks are over; "done" counts them. The sender of the first two is the source.
inline constexpr BaseString* serverSourceIdle = "kMsgServerSourceIdle"_S;
/// An array with the changed tile under "id".
inline constexpr BaseString* tileCacheChanged = "kMsgVectorDownloadCacheUpdated"_S;
/// Every source shall drop its oldest tiles.
inline constexpr BaseString* shrinkCaches = "VDDatabaseServerSource::triggerStepCacheShrink()"_S;
/// Every source shall drop all that nobody needs.
inline constexpr BaseString* shrinkCachesFully = "VDDatabaseServerSource::triggerMaximumCacheShrink()"_S;
}  // namespace notification

class CubicTilesInViewFinder;
class NotificationMessage;
class TaskLog;
class TileCache;
class VDDatabaseServerSourcePair;

/// One layer of the tile server. Loaders are answered from a cache on disk alone, on any thread. The source's own
/// thread fills the cache with what its areas need: the view, a circle around the aircraft, a corridor along the route
/// and the user's areas. It ends when nobody else holds the source.
class VDDatabaseServerSource final : public Object<"VDDatabaseServerSource", VDDatabaseSourceAbstract>,
                                     public BaseThread {
public:
    // What depends on whether the source belongs to a pair, and as which of the two.
    class SourceRole;
    class PairedRole;
    class DisplayRole;
    class MacroRole;

    /// Flags that add up. A source that is neither `Macro` nor `Display` serves all areas with single tiles.
    enum Option : uint32_t {
        Record = 1,   ///< writes every task to a log
        Replay = 2,   ///< runs the tasks of such a log in place of its own
        Macro = 4,    ///< serves all areas but the view, with tiles that each hold many of its partner's
        Display = 8,  ///< serves the view alone, and keeps what its partner's macro tiles hold
    };
    /// In seconds.
    struct Pace {
        double firstRetry = 5;        ///< every further one waits twice as long, up to two minutes
        int32_t longestSilence = 20;  ///< before a request is given up, however slow it is otherwise
        double commitDelay = 1;
        double maintenanceInterval = 10;
    };

    /// Null stands for the server of the settings, a file in the folder of the tile caches, and a log beside that.
    VDDatabaseServerSource(uint32_t layer, CubicTilesInViewFinder* finder, uint32_t options = 0,
                           BaseString* serverURL = nullptr, BaseString* cacheFileName = nullptr,
                           BaseString* taskLogPath = nullptr);
    ~VDDatabaseServerSource() override;

    /// Before `open`, for both members of a pair.
    void setSourcePair(VDDatabaseServerSourcePair* pair);
    Pace pace;  ///< may be changed before `open`

    bool open() override;
    /// The view is served only while somebody uses the source.
    bool beginUse() override;
    void endUse() override { --areas_.viewerCount; }
    BaseBuffer* getTileData(TileAbstract* tile) override;
    /// "-" for a tile that isn't stored.
    BaseString* getTileChecksum(TileAbstract* tile) override;
    bool tryReading(const std::function<void()>& work) override;
    /// The tile is fetched again, unless its checksum shows that it is what the server has.
    void tileIsDamaged(TileAbstract* tile) override;
    /// The layer as the one table "tiles"; empty until the server has answered once.
    BaseDictionary* getMetadata() override { return Dict("tiles"_S, metadata_.get()); }
    /// Where the source asks for tiles. Names it in logs and in the answers below.
    BaseString* getPath() override { return getTilesURL_.get(); }
    bool isTileServerSource() override { return true; }
    /// Not when the server is known to lack the tile.
    bool mayArrive(TileAbstract* tile) override;
    SQLWrapper* getDatabase() override { return nullptr; }

    // Of all open sources, from any thread. Dictionaries hold each source's answer under its path.

    /// The highest that any source has; but not downloaded while a layer has yet to look at the area as it is now.
    static VDDownloadedStatus getDownloadStatusForArea(BaseString* name);
    /// The user's areas, and "#CurrentRoute" while a route is in use.
    static BaseTypedArray<BaseString>* getCacheAreas();
    static BaseDictionary* getCacheStatus();
    static BaseDictionary* getTaskQueues();
    static BaseDictionary* getCacheInformationAboutTile(TileAbstract* tile);
    static BaseDictionary* getGenericCacheInformation();
    static int64_t getTotalAutoCacheSize();  ///< bytes
    static int64_t getAutoCacheSizeLimit();
    /// Deletes all tiles that only outdated areas needed.
    static void triggerMaximumCacheShrink();
    /// Deletes the cache files that no source has, open or not. So call it only while all sources exist. Deletes
    /// nothing while the settings name no server: they may have been lost, and the chart could not be had again.
    static void getCachePaths();

    static BaseTypedArray<TileCubic>* tilesCoveringPolygons(BaseArray* polygons, int32_t maxLevel) {
        return ::tilesCoveringPolygons(polygons, maxLevel);
    }

private:
    using Task = ServerTask;
    using Job = ServerTask::Job;
    using Priority = ServerTask::Priority;
    using Context = std::shared_ptr<TaskContext>;
    using TaskResult = ::TaskResult;
    /// Tells the other sources, from the one that has heard of the server after an outage.
    static constexpr BaseString* serverIsBack = "VDDatabaseServerSource::serverIsBack()"_S;

    // Life and the thread
    void observeSettings();
    bool openCache();
    bool init();
    void subscribeToChanges();
    void threadMethod() override;
    void runTasks();
    void runTask(Task& task);
    void playbackThreadMethod();
    TaskResult executeTask(Task& task);
    TaskResult dispatch(Task& task);
    TaskResult retryLater(Task& task) const;
    TaskResult retryWhenInReach(Task& task);
    TaskResult failTask(BaseString* reason);

    // Tiles in the cache
    bool storeTile(uint32_t id, BaseString* md5, BaseObject* data);
    bool deleteTile(uint32_t id);
    void scheduleCommit(uint32_t changedTile);
    void announceTiles(BaseArray* ids);

    // Damage
    using TileTest = std::function<bool(uint32_t id)>;
    void rebuildCacheIfDamaged();
    void dropDamagedTile(uint32_t id);

    // Requests
    BaseBuffer* sendRequest(BaseString* url, BaseString* body, Task& task);
    void useMetadata(BaseDictionary* metadata);
    void noteAnswer();
    BaseDictionary* askForMetadata(Task& task);
    TaskResult downloadMetadata(Task& task);
    bool isServedWithoutLayer(const Task& failed);
    void setLayerMissing(bool isMissing);
    void announceMetadata();
    TaskResult getTilesInfo(Task& task);
    TaskResult reloadMetadataAndRetry(Task& task);
    void queueDownloads(const Task& batch, CompactNumberSet* asked, BaseDictionary* entries);
    BaseString* addressOf(const Task& download) const;
    bool isStored(uint32_t id, BaseString* checksum);
    void askForNextTiles(const Task& current);
    TaskResult downloadOneTile(Task& task);
    TaskResult keepTile(uint32_t id, BaseString* md5, BaseObject* data);

    // Upkeep
    void refreshAreas();
    TaskResult closeArea(Task& task);
    void onMaintenanceTimer();
    void followOtherPrograms();
    bool canMakeRoomForAreas();
    void queueCleaning();
    void queueShrink(bool isFullClean, BaseString* contextName);
    TaskResult findOutdatedCache(Task& task);
    TaskResult deleteOutdatedCache(Task& task);

    // Answers to the questions above
    void answer(BaseString* query, std::function<BaseObject*(NotificationMessage&)> result);
    void answerBeforeOpening();
    void answerQueries();
    bool hasOnDisk(BaseString* area, BaseString* digest);
    BaseDictionary* cacheInformationForTile(TileAbstract* tile);
    BaseDictionary* genericCacheInformation();

    const VDServerLayer layer_;
    const uint32_t options_;
    const Retained<BaseString> layerText_, serverURL_, taskLogPath_;
    const std::unique_ptr<TileCache> cache_;
    const double startTime_;
    Weak<VDDatabaseServerSourcePair> pair_;
    std::unique_ptr<SourceRole> role_;
    std::mutex opening_;

    // Read by any thread.
    ServerTaskQueue tasks_;
    LockedObjectSlot<BaseDictionary> metadata_;
    LockedObjectSlot<BaseString> getTilesURL_, userTag_;
    KeptAreas areas_;
    std::atomic<bool> isLayerMissing_ = false;  ///< the server doesn't have it, so no area waits for it
    std::atomic<uint32_t> batchHalves_ = 0, downloadHalves_ = 0;  ///< a request counts when it begins and when it ends

    // For the source's thread alone.
    std::unique_ptr<TaskLog> taskLog_;
    Retained<BaseString> urlMatch_, urlReplacement_;
    Context metadataContext_ = std::make_shared<TaskContext>();  ///< replaced when metadata arrive
    ServerContact contact_{tasks_};
    // Once only, since the damage may be the server's, or that of a failing disk.
    const Retained<CompactNumberSet> fetchedAgain_;
    bool hasRebuiltCache_ = false;
    static std::atomic<int64_t> totalOutdatedBytes_;
    SummedBytes outdatedBytes_{totalOutdatedBytes_};  ///< known only while an area waits for room
};
