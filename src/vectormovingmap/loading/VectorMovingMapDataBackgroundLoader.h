#pragma once

#include <array>
#include <optional>

#include "core/notifications/NotificationMessage.h"
#include "core/threads/BaseThread.h"
#include "core/threads/StartsAgain.h"
#include "vectordata/loader/VectorLoaderAbstract.h"
#include "vectorengine/data/VEVector.h"
#include "vectormovingmap/loading/TileResultCache.h"

class AbstractTilesInViewFinder;
class DataSourceSetup;
class LoadingPass;
class ParallelFor;
class VMMCamera;
class VMMInputListener;

/// Turns where the camera is into render data, away from the main thread: finds the tiles in view, has every active
/// loader load them on the workers, and publishes all of it as one result, of which each replaces the one before.
///
/// The controller owns it and drives it once a frame; nothing that it calls waits for a pass. Loaders, finders and
/// cached results are changed on the loader thread alone, in the order of the requests, which any thread may make.
class VectorMovingMapDataBackgroundLoader final : public Object<"VectorMovingMapDataBackgroundLoader">,
                                                  public BaseThread,
                                                  public StartsAgain {
public:
    class DebugListener;
    class ThreadCanceller;

    /// Begins with the loaders that the setting "vector_sources_set" names.
    VectorMovingMapDataBackgroundLoader(VMMCamera* camera, uint32_t workerCount);
    ~VectorMovingMapDataBackgroundLoader() override;

    /// For good: ends the pass, waits for the threads and lets go of all loaders.
    void stop();

    // The frame, on the main thread

    /// Positions are unit vectors, the distance is in metres. A distance that changes by more than a factor of √2
    /// cancels the running pass.
    void setCamera(const VEVector3d& groundPoint, double distance, const VEVector3d& backwardAxis);
    /// In pixels. Tells the camera in a later frame how near it may come. The same size again has no effect.
    void setViewSize(const VEVector2& size);
    /// Takes the size of the camera's view, and loads again in any case.
    void reload();
    /// Allows the loader to publish one result. A finished pass waits for this.
    void allowPublishing();
    /// Null without news. The result is that of `LoadingPass`, with the `VectorEngineLayerData` under "layers" if the
    /// style has changed; if not, it lacks the textures that the surfaces of the last result used.
    BaseDictionary* getNewDataIfThereAreAny();

    // The loaders, which remote callers know as sources

    /// A loader that can't open its source takes part once it can.
    void addSource(VectorLoaderAbstract* loader, bool activate = true);
    void setSourceActive(VectorLoaderAbstract* loader, bool activate = true);
    void removeSource(VectorLoaderAbstract* loader);
    void removeSourcesOfType(VectorLoaderAbstract::Type type);
    /// Active or not, in the order in which they were added.
    BaseTypedArray<VectorLoaderAbstract>* getSourcesList();
    AbstractTilesInViewFinder* finder(VectorLoaderAbstract::Grid grid) { return grids_[grid].finder; }
    double pauseBetweenOpenings = 15;  ///< seconds; may be changed before a loader is added

    // For developers

    /// From now on only the cubic tiles with these keys are loaded, wherever the camera is; no keys end that.
    void forceLoadTiles(BaseArray* keys);
    /// The keys of the tiles in view.
    BaseArray* getTilesList();
    /// For each loader "type", "time", "tiles", "grid", "name" and "path".
    BaseArray* getLoadersStatistics();
    /// Writes the tiles under a tap to the console.
    VMMInputListener* debugListener();

private:
    struct CameraState {
        VEVector3d groundPoint;
        double distance = 0;
        VEVector3d backwardAxis;

        friend bool operator==(const CameraState&, const CameraState&) = default;
    };
    /// What the main thread has told since the loader thread last looked. Only the newest counts.
    struct ViewNews {
        std::optional<CameraState> camera;
        std::optional<VEVector2> size;
    };
    struct Grid {
        Retained<AbstractTilesInViewFinder> finder;
        Retained<BaseArray> forcedTiles;  ///< in place of those in view
        std::vector<Retained<VectorLoaderAbstract>> activeLoaders;
        TileResultCache results;
        int32_t lastMinimumLevel = 0;
    };
    friend class DataSourceSetup;

    void subscribeToChanges();
    void styleChanged(NotificationMessage& message);
    void loaderUpdated(NotificationMessage& message);
    void tilesUpdated(NotificationMessage& message);
    void forgetAllResults();

    struct ClosedLoader {
        Retained<VectorLoaderAbstract> loader;
        bool activate;
    };
    bool open(const ClosedLoader& added);
    void openClosedLoaders();
    void changeActivity(VectorLoaderAbstract* loader, bool activate);
    void dropSource(VectorLoaderAbstract* loader);

    template <class Change>
    void tellViewNews(Change change);
    void applyViewNews();
    void applyView(const std::optional<CameraState>& camera, const std::optional<VEVector2>& size);
    void applyViewSize(VEVector2 size);

    void threadMethod() override;
    bool runPass(bool sendsLayers);
    void beginWaitingForPhotograph();
    bool hasPhotographOrWaitedLongEnough(const LoadingPass& pass);
    void tryAgainSoon();
    BaseArray* tilesToLoad(VectorLoaderAbstract::Grid index);
    void announceLevel(VectorLoaderAbstract::Grid index, BaseArray* tiles);
    void publish(BaseDictionary* result);
    void filterTextures(BaseDictionary* result);

    const Weak<VMMCamera> camera_;  ///< for the main thread
    const Retained<ParallelFor> parallelFor_;
    const Retained<ThreadCanceller> canceller_;
    const Retained<DebugListener> debugListener_;
    const Retained<BaseTypedArray<VectorLoaderAbstract>> allLoaders_;  ///< that are open
    std::unique_ptr<DataSourceSetup> setup_;

    // Of the loader thread
    std::array<Grid, 2> grids_;
    std::vector<ClosedLoader> closedLoaders_;  ///< that are still to open their sources
    double cameraDistance_ = std::numeric_limits<double>::quiet_NaN();
    bool tilesChanged_ = false;     ///< a pass is due
    bool layersChanged_ = false;    ///< its result will carry the style's layers
    bool hasCameraJumped_ = false;  ///< since the pass began
    bool hasPublished_ = false;
    double photographDeadline_ = 0;  ///< by then the satellite view is shown, however little there is of it

    // Of the main thread
    CameraState lastCamera_;
    VEVector2 lastViewSize_;
    std::unordered_set<int64_t> usedTextureIds_;

    // Between the two
    std::mutex exchangeMutex_;
    ViewNews viewNews_;
    Retained<BaseDictionary> pendingResult_;
    bool mayPublish_ = true;                ///< written by the main thread, through `updateAndNotify`
    std::atomic<bool> isViewLost_ = false;  ///< for lack of memory: the next frame sends it again
};
