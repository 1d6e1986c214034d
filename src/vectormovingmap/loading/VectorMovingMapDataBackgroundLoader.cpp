/*
 * Runs loading passes on a thread of its own and hands their results to the main thread. Requests,
 * notifications and news of the view reach that thread as queued work, which changes loaders,
 * finders and cached results and raises `tilesChanged_`; the loop in `threadMethod` then makes one
 * pass for the changes so far. A pass collects the tiles of both grids, loads them on the workers
 * and waits for `mayPublish_` before it leaves its result in `pendingResult_`. Taking the result
 * lowers that flag until `allowPublishing` raises it again. `exchangeMutex_` guards the view news
 * and the pending result.
 */
#include "vectormovingmap/loading/VectorMovingMapDataBackgroundLoader.h"

#include <algorithm>
#include <functional>

#include "core/containers/memoryWarning.h"
#include "core/logging/log.h"
#include "core/notifications/NotificationCenter.h"
#include "core/threads/BaseEventLoop.h"
#include "core/threads/BaseTimer.h"
#include "core/threads/ParallelFor.h"
#include "core/threads/logExceptions.h"
#include "core/values/BaseScreen.h"
#include "geography/coordinates/CoordinatesManager.h"
#include "platform/clock.h"
#include "vectordata/finders/CubicTilesInViewFinder.h"
#include "vectordata/finders/OrbelkTilesInViewFinder.h"
#include "vectordata/sources/VDDatabaseSourceAbstract.h"
#include "vectordataengine/styles/VectorEngineLuaStyle.h"
#include "vectordataengine/styles/mapType.h"
#include "vectorengine/data/VectorEngineSurfaceData.h"
#include "vectorengine/data/VectorEngineTextureData.h"
#include "vectorengine/debug/VEConsole.h"
#include "vectormovingmap/camera/VMMCamera.h"
#include "vectormovingmap/loading/DataSourceSetup.h"
#include "vectormovingmap/loading/DebugListener.h"
#include "vectormovingmap/loading/LoadingPass.h"
#include "vectormovingmap/loading/ThreadCanceller.h"
#include "vectormovingmap/loading/VectorEngineLayerData.h"

using BackgroundLoader = VectorMovingMapDataBackgroundLoader;
using enum VectorLoaderAbstract::Grid;

BackgroundLoader::VectorMovingMapDataBackgroundLoader(VMMCamera* camera, uint32_t workerCount)
    : camera_(camera),
      parallelFor_(makeRetained<ParallelFor>(workerCount)),
      canceller_(makeRetained<ThreadCanceller>(this)),
      debugListener_(makeRetained<DebugListener>(this)),
      allLoaders_(makeRetained<BaseTypedArray<VectorLoaderAbstract>>()) {
    grids_[kCubicGrid].finder = makeRetained<CubicTilesInViewFinder>(1024u);
    grids_[kOrbelkGrid].finder = makeRetained<OrbelkTilesInViewFinder>(512u);
    VectorEngineLuaStyle::sharedInstance();  // tells of its first theme while it is made, which is no change for us
    subscribeToChanges();
    setup_ = std::make_unique<DataSourceSetup>(*this);
    tilesChanged_ = layersChanged_ = true;  // the first result has the style's layers
    // Before the loader thread, whose passes call `beginPass` and `endPass` on it.
    canceller_->startThread();
    startThread();
}

BackgroundLoader::~VectorMovingMapDataBackgroundLoader() {
    if (canceller_->isStarted()) canceller_->stopThread();
}

void BackgroundLoader::stop() {
    // The canceller runs from the constructor until here, so it also marks whether there is
    // anything left to stop: a second call returns at once.
    if (!canceller_->isStarted()) return;
    endForGood();  // first, since the canceller may be waiting for these threads
    parallelFor_->endForGood();
    canceller_->stopThread();  // before the others, or it might start them again
    signalStop();
    parallelFor_->stopWorkers();
    stopThread();
    for (auto* loader : *allLoaders_) dropSource(loader);
    closedLoaders_.clear();
    setup_->end();
}

// Changes that make results stale

void BackgroundLoader::subscribeToChanges() {
    const auto subscribe = [this](BaseString* name, auto handler) {
        // A handler that runs out of memory halfway may have forgotten some stale results and not
        // others. Forgetting all of them costs a full load, but no outdated tile is taken from the
        // cache.
        const auto loseNothing = [=, this](NotificationMessage& message) {
            try {
                std::invoke(handler, this, message);
            } catch (const std::bad_alloc&) {
                forgetAllResults();  // which of them are stale is not known any more
                tilesChanged_ = true;
                throw;
            }
        };
        NotificationCenter::subscribe(this, name, loseNothing, NotifySubscriberThread);
    };
    // What is on the screen is still right, so this one doesn't ask for a pass. The next pass
    // loads its tiles anew.
    subscribe(notification::memoryWarning,
              [](BackgroundLoader* loader, NotificationMessage&) { loader->forgetAllResults(); });
    subscribe(notification::mapStyleChanged, &BackgroundLoader::styleChanged);
    subscribe(notification::loaderUpdated, &BackgroundLoader::loaderUpdated);
    subscribe(notification::tilesArrived, &BackgroundLoader::tilesUpdated);
}

void BackgroundLoader::forgetAllResults() {
    for (Grid& grid : grids_) grid.results.clear();
}

void BackgroundLoader::styleChanged(NotificationMessage&) {
    forgetAllResults();
    tilesChanged_ = layersChanged_ = true;
    beginWaitingForPhotograph();
}

void BackgroundLoader::loaderUpdated(NotificationMessage& message) {
    for (Grid& grid : grids_) grid.results.forget(message.data->objectForKey<VectorLoaderAbstract>("source"_S));
    tilesChanged_ = true;
}

void BackgroundLoader::tilesUpdated(NotificationMessage& message) {
    auto* source = message.data->objectForKey<VectorLoaderAbstract>("source"_S);
    if (!source) return;
    TileResultCache::TileIds tiles;
    // The ids travel as signed numbers. The cast restores those with the highest bit set: -1
    // becomes 18446744073709551615.
    for (auto* id : message.data->itemsForKey<BaseNumber>("id"_S))
        tiles.insert(static_cast<uint64_t>(id->longLongValue()));
    grids_[kCubicGrid].results.forgetInside(source, tiles);
    tilesChanged_ = true;
}

// The loaders

void BackgroundLoader::addSource(VectorLoaderAbstract* loader, bool activate) {
    if (!loader) return;
    setParentThread(loader, this);
    runOnThread([this, added = ClosedLoader{loader, activate}] {
        if (open(added)) return;
        closedLoaders_.push_back(added);
        // The number 0 is the one under which `openClosedLoaders` cancels the timer once no loader
        // is waiting. It runs on this thread, as it changes the loaders.
        BaseTimer::startTimer(
            pauseBetweenOpenings, this, [this] { openClosedLoaders(); }, 0, BaseTimer::OnOwnersThread);
    });
}

/// False also where memory was refused.
bool BackgroundLoader::open(const ClosedLoader& added) {
    bool isOpen = allLoaders_->containsObject(added.loader);
    runLoggingExceptions("Opening of a loader's source", [&] {
        if (isOpen || !added.loader->openSource()) return;
        allLoaders_->addObject(added.loader);
        // Last, so that an exception from either step leaves it false and the loader is tried
        // again later.
        isOpen = true;
    });
    if (isOpen) changeActivity(added.loader, added.activate);
    return isOpen;
}

/// The disk may have been full, or another program may have held the file.
void BackgroundLoader::openClosedLoaders() {
    // The setup hears only of loaders that the timer opened, not of those that `addSource` could
    // open at once.
    const auto isOpen = [this](const ClosedLoader& closed) {
        if (!open(closed)) return false;
        setup_->loaderHasOpenedLate(closed.loader);
        return true;
    };
    // The test itself opens the loader. That works because `erase_if` applies it exactly once to
    // each entry.
    std::erase_if(closedLoaders_, isOpen);
    if (closedLoaders_.empty()) BaseTimer::cancelTimer(this, 0);
}

void BackgroundLoader::setSourceActive(VectorLoaderAbstract* loader, bool activate) {
    if (loader) runOnThread([this, loader = Retained(loader), activate] { changeActivity(loader, activate); });
}

void BackgroundLoader::removeSource(VectorLoaderAbstract* loader) {
    if (loader) runOnThread([this, loader = Retained(loader)] { dropSource(loader); });
}

void BackgroundLoader::removeSourcesOfType(VectorLoaderAbstract::Type type) {
    runOnThread([this, type] {
        for (auto* loader : *allLoaders_)
            if (loader->type == type) dropSource(loader);
        // Loaders that are still closed have to go too, or the timer would open them later.
        std::erase_if(closedLoaders_, [=](const ClosedLoader& closed) { return closed.loader->type == type; });
    });
}

BaseTypedArray<VectorLoaderAbstract>* BackgroundLoader::getSourcesList() {
    return static_cast<BaseTypedArray<VectorLoaderAbstract>*>(allLoaders_->copy(ShareValues));
}

void BackgroundLoader::changeActivity(VectorLoaderAbstract* loader, bool activate) {
    Grid& grid = grids_[loader->getGrid()];
    const auto place = std::find(grid.activeLoaders.begin(), grid.activeLoaders.end(), loader);
    const bool isActive = place != grid.activeLoaders.end();
    // A loader that isn't open is ignored, as is a request for the state it already has. Hence
    // `dropSource` calls this before it takes the loader out of `allLoaders_`; the other way round
    // it would stay active.
    if (activate == isActive || !allLoaders_->containsObject(loader)) return;
    tilesChanged_ = true;
    if (activate) {
        // A loader that fails to activate stays out of the list and so counts as inactive, which
        // lets a later request try again.
        if (loader->activate()) grid.activeLoaders.emplace_back(loader);
        if (loader->type == VectorLoaderAbstract::kSatelliteImages) beginWaitingForPhotograph();
    } else {
        // `allLoaders_` still holds the loader, so it outlives its place here and can be
        // deactivated afterwards.
        grid.activeLoaders.erase(place);
        grid.results.forget(loader);
        loader->deactivate();
    }
}

void BackgroundLoader::dropSource(VectorLoaderAbstract* loader) {
    changeActivity(loader, false);
    allLoaders_->removeObject(loader);
    std::erase_if(closedLoaders_, [=](const ClosedLoader& closed) { return closed.loader == loader; });
    tilesChanged_ = true;
}

// The view

template <class Change>
void BackgroundLoader::tellViewNews(Change change) {
    // Work is queued only while both fields are empty. Later news overwrite what is still waiting:
    // ten camera moves during a busy moment lead to one `applyViewNews`, with the tenth pose.
    const std::lock_guard lock(exchangeMutex_);
    // Queued first: if that fails there are no news, and the next frame tells them again.
    if (!viewNews_.camera && !viewNews_.size) runOnThread([this] { applyViewNews(); });
    change(viewNews_);
}

void BackgroundLoader::setCamera(const VEVector3d& groundPoint, double distance, const VEVector3d& backwardAxis) {
    // Goes past the queue, so that a pass can be cancelled while the loader thread is still busy
    // with it.
    canceller_->cancelIfJumpedTo(distance);
    const CameraState camera{groundPoint, distance, backwardAxis};
    // The loader thread took the last news but couldn't apply them. Both remembered values are
    // emptied, since an unchanged view would otherwise not be sent again.
    if (isViewLost_) {
        lastCamera_ = {};
        reload();
        isViewLost_ = false;
    }
    if (lastCamera_ == camera) return;
    tellViewNews([&](ViewNews& news) { news.camera = camera; });
    lastCamera_ = camera;
}

void BackgroundLoader::setViewSize(const VEVector2& size) {
    if (lastViewSize_ == size) return;
    tellViewNews([&](ViewNews& news) { news.size = size; });
    lastViewSize_ = size;
}

void BackgroundLoader::reload() {
    // Lets an unchanged size through the comparison in `setViewSize`. It is the size that forces
    // the pass, because `applyViewSize` raises `tilesChanged_` whatever tiles it finds.
    lastViewSize_ = {};
    if (auto* camera = camera_.get()) setViewSize(camera->viewportSize());
}

void BackgroundLoader::applyViewNews() {
    std::unique_lock lock(exchangeMutex_);
    // Emptying the news under the lock also makes the next caller of `tellViewNews` queue new
    // work. They are applied after unlocking, so the main thread doesn't wait for the finders.
    const ViewNews news = std::exchange(viewNews_, {});
    lock.unlock();
    try {
        applyView(news.camera, news.size);
    } catch (const std::bad_alloc&) {
        isViewLost_ = true;
        throw;
    }
}

void BackgroundLoader::applyView(const std::optional<CameraState>& camera, const std::optional<VEVector2>& size) {
    if (size) applyViewSize(*size);
    // A jump stays noted until `runPass` clears it: after 1000 to 1500 metres, a factor of 1.5, a
    // small step to 1600 doesn't undo it.
    if (camera)
        hasCameraJumped_ |= ThreadCanceller::isJump(std::exchange(cameraDistance_, camera->distance), camera->distance);
    for (Grid& grid : grids_) {
        // Kept from before the move for the comparison below: a camera that still sees the same
        // tiles starts no pass.
        BaseString* digest = grid.finder->inViewDigest();
        if (camera) grid.finder->setCameraPose(camera->groundPoint, camera->distance, camera->backwardAxis);
        grid.finder->updateTilesInView();
        tilesChanged_ |= !objectsAreEqual(digest, grid.finder->inViewDigest());
    }
}

void BackgroundLoader::applyViewSize(VEVector2 size) {
    // The camera sees 60 degrees across the shorter side; the finders want the angle across the diagonal.
    const double diagonal = std::hypot(size.x, size.y) / std::min(size.x, size.y);
    // For 800 by 600 pixels the diagonal is 1000 / 600 = 1.667 shorter sides, and 2 · atan(1.667 ·
    // tan 30°) gives about 87.8 degrees.
    const double viewAngle = 2 * std::atan(diagonal * std::tan(30 * degreesToRadians)) * radiansToDegrees;
    for (Grid& grid : grids_) grid.finder->setViewAngle(viewAngle);
    const double longerSide = std::max(size.x, size.y);
    // The cubic grid counts in units of the screen's scale, the other in pixels: a side of 2400
    // pixels at scale 3 is 800 here and 2400 below.
    finder(kCubicGrid)->setResolution(longerSide / BaseScreen::sharedInstance()->getScale());
    finder(kOrbelkGrid)->setResolution(longerSide);
    tilesChanged_ = true;

    constexpr double finestLevel = 11.6;
    const double nearest = finder(kCubicGrid)->distanceForLevel(finestLevel);
    // Only the weak reference goes along, as the camera may be gone when the main thread gets to
    // this.
    BaseEventLoop::sharedInstance()->runOnMainThread([weakCamera = camera_, nearest] {
        if (auto* camera = weakCamera.get()) camera->setMinimumDistance(nearest);
    });
}

// Passes

void BackgroundLoader::threadMethod() {
    constexpr double timeForRelatedChanges = 0.001;  // seconds
    while (isRunning()) {
        const BaseAutoreleaseInstance pool;
        if (!tilesChanged_) waitForQueuedWork();
        sleep(timeForRelatedChanges);
        // Lowered before the pass, so that a change during it raises the flag again and gets a
        // pass of its own. Queued work that changed no tiles ends here.
        if (!std::exchange(tilesChanged_, false)) continue;

        // Taken first: a pass may serve calls, and a style that changes meanwhile counts for the next one.
        const bool sendsLayers = std::exchange(layersChanged_, false);
        // A pass can end in three ways: it runs through, which lowers `hasFailed`; it throws an
        // exception that is logged, which leaves it raised; or it is cancelled, for which
        // `runLoggingExceptions` returns false.
        bool isPublished = false, hasFailed = true;
        const bool isCancelled = !runLoggingExceptions("Loading pass", [&] {
            isPublished = runPass(sendsLayers);
            hasFailed = false;
        });
        // Gives the layers back to the next pass if they weren't sent. A style change that came
        // meanwhile has raised the flag itself, and `|=` keeps that.
        if (!isPublished) layersChanged_ |= sendsLayers;
        if (!isCancelled && hasFailed) tryAgainSoon();
        if (!isCancelled) continue;
        tilesChanged_ = true;  // for the thread that takes this one's place
        return;
    }
}

/// Called after a pass that ran out of memory. Changes that come meanwhile are served, and start the next one as well.
void BackgroundLoader::tryAgainSoon() {
    constexpr double pause = 0.5;  // seconds
    waitUntil([this] { return !isHeldByOthers(); }, pause);
    tilesChanged_ = true;
}

/// False when the view was gone before the result could be published.
bool BackgroundLoader::runPass(bool sendsLayers) {
    auto* style = VectorEngineLuaStyle::sharedInstance();
    style->loadStyle();
    LoadingPass pass;
    for (const auto index : {kCubicGrid, kOrbelkGrid}) {
        Grid& grid = grids_[index];
        // Such a grid neither announces a level nor trims its cache, as both happen in
        // `tilesToLoad`.
        if (grid.activeLoaders.empty()) continue;
        BaseArray* tiles = tilesToLoad(index);
        for (const auto& loader : grid.activeLoaders) loader->beginLoadingPass();
        pass.add(tiles, grid.activeLoaders, grid.results);
    }

    BaseDictionary* result = nullptr;
    {
        // Used as a guard: `endPass` is called at the end of the block also when loading throws,
        // so the canceller doesn't take later work for this pass.
        const std::unique_ptr<ThreadCanceller, void (*)(ThreadCanceller*)> cancellable(
            canceller_.get(), [](ThreadCanceller* canceller) { canceller->endPass(); });
        canceller_->beginPass(cameraDistance_);
        pass.load(*parallelFor_);
        result = pass.result();
    }
    // Notices a cancellation that came too late to interrupt the loading, before anything is
    // published.
    checkCancellation();

    if (!hasPhotographOrWaitedLongEnough(pass)) return false;
    if (sendsLayers) result->setObjectForKey(VectorEngineLayerData::listFromStyle(style->getLayers()), "layers"_S);
    hasCameraJumped_ = false;
    // A jump during this wait makes the finished result outdated. It is dropped, and the next line
    // asks for another pass even if the tiles in view are the same.
    waitUntil([this] { return mayPublish_ || hasCameraJumped_ || !isHeldByOthers(); });
    tilesChanged_ |= hasCameraJumped_;
    if (hasCameraJumped_) return false;
    publish(result);
    // A result with gaps is shown all the same, and a further pass tries to fill them.
    if (!pass.isComplete()) tryAgainSoon();
    return true;
}

/// The view may be about to turn to the satellite picture: by a new theme, by other loaders, and in any order.
void BackgroundLoader::beginWaitingForPhotograph() {
    constexpr double longestWait = 4;  // seconds
    // Before the first result there is nothing on the screen to keep, so the deadline stays 0,
    // which has long passed. A further call moves it: a new theme at second 100 sets 104, a
    // satellite loader activated at 101 makes it 105.
    if (hasPublished_) photographDeadline_ = platform::monotonicSeconds() + longestWait;
}

/// What is on the screen stays until the first tile of the satellite picture can take its place. False when there is
/// news, for the next pass.
bool BackgroundLoader::hasPhotographOrWaitedLongEnough(const LoadingPass& pass) {
    using enum VectorLoaderAbstract::Type;
    const double timeLeft = photographDeadline_ - platform::monotonicSeconds();
    if (timeLeft <= 0 || !mapType::isSatellite() || pass.hasAnyOf(kSatelliteImages)) return true;
    bool canCome = false;
    // Inactive loaders count as well, since the request to activate one may still be queued.
    for (const auto* loader : *allLoaders_) canCome |= loader->type == kSatelliteImages;
    if (!canCome) return true;
    // With the deadline at 104, a pass that is done at 101.5 waits up to 2.5 seconds. Any change
    // of tiles ends the wait, and the finished result gives way to the next pass.
    waitUntil([this] { return tilesChanged_; }, timeLeft);
    return !tilesChanged_;
}

/// The tiles in view. Also announces their level, and forgets the results of tiles that are far from them.
BaseArray* BackgroundLoader::tilesToLoad(VectorLoaderAbstract::Grid index) {
    Grid& grid = grids_[index];
    BaseArray* tiles = grid.forcedTiles ? grid.forcedTiles.get() : grid.finder->tilesInView();
    announceLevel(index, tiles);
    if (index == kCubicGrid)
        VEConsole::setLine(
            "Ldr0"_S, formatted("%d %s tiles: %s", tiles->count(), "cubic", toString(tiles)->view().substr(0, 160)));

    // The prefetch tiles are not returned for loading here. They only keep their cached results,
    // for a camera that moves a little.
    TileResultCache::TileIds nearTheView;
    for (BaseArray* list : {tiles, static_cast<BaseArray*>(grid.finder->prefetchTiles())})
        for (auto* tile : ItemsOf<TileAbstract>(list)) nearTheView.insert(tile->packedId());
    grid.results.keepOnly(nearTheView);
    return tiles;
}

void BackgroundLoader::announceLevel(VectorLoaderAbstract::Grid index, BaseArray* tiles) {
    // Without this the starting value 10000 would be announced as a level.
    if (tiles->count() == 0) return;
    int32_t level = 10000;
    for (auto* tile : ItemsOf<TileAbstract>(tiles)) level = std::min(level, tile->getLod());
    // Only changes are announced: tiles of levels 7, 8 and 8 give 7, and a following pass with 7
    // and 9 is silent.
    if (std::exchange(grids_[index].lastMinimumLevel, level) == level) return;
    if (index == kCubicGrid)
        NotificationCenter::notify(notification::cubicMapLevelChanged, Dict("LOD"_S, level));
    else
        NotificationCenter::notify(notification::flatMapLevelChanged, Dict("system"_S, 0, "zoom"_S, level));
}

// From the loader thread to the main thread

void BackgroundLoader::publish(BaseDictionary* result) {
    const std::lock_guard lock(exchangeMutex_);
    // A result that nobody took is freed with the pool, outside the lock. Only its layers are still news.
    BaseDictionary* untaken = orEmpty(retainAutorelease(pendingResult_.get()));
    // If the main thread hasn't yet taken a result with a new style's layers, they move on to this
    // one. Otherwise they would be lost with it.
    if (!result->containsKey("layers"_S)) result->setObjectForKey(untaken->objectForKey("layers"_S), "layers"_S);
    pendingResult_ = result;
    hasPublished_ = true;
}

void BackgroundLoader::allowPublishing() {
    // The main thread is the flag's only writer and so can read it without the lock.
    // `updateAndNotify` wakes a pass that waits in `runPass`.
    if (!mayPublish_) updateAndNotify([this] { mayPublish_ = true; });
}

BaseDictionary* BackgroundLoader::getNewDataIfThereAreAny() {
    std::unique_lock lock(exchangeMutex_);
    if (!pendingResult_) return nullptr;
    BaseDictionary* result = retainAutorelease(pendingResult_.get());
    pendingResult_ = nullptr;
    lock.unlock();
    // Each result taken uses up the permission, so the next finished pass waits for
    // `allowPublishing`.
    updateAndNotify([this] { mayPublish_ = false; });
    filterTextures(result);
    return result;
}

void BackgroundLoader::filterTextures(BaseDictionary* result) {
    // If the last surfaces used textures 5 and 6 and the new ones use 6 and 7, texture 6 is
    // removed from this result and 7 stays.
    const auto onScreen = std::exchange(usedTextureIds_, {});
    for (auto [key, items] : *result) {
        auto* array = static_cast<BaseArray*>(items);
        // The first item tells the kind of the whole list, so a list must not mix kinds.
        if (!cast<VectorEngineSurfaceData>(array->objectAtIndex(0))) continue;
        for (auto* surface : ItemsOf<VectorEngineSurfaceData>(array)) usedTextureIds_.insert(surface->textureId);
    }
    // With new layers every texture is sent. This comes after the loop above, because the next
    // result is filtered by the ids collected there.
    if (auto* layers = result->objectForKey<BaseArray>("layers"_S))
        return logDebug("new %d layers sent. No texture filtering", layers->count());

    auto* newIds = make<BaseArray>();
    for (auto [key, items] : *result) {
        auto* array = static_cast<BaseArray*>(items);
        if (!cast<VectorEngineTextureData>(array->objectAtIndex(0))) continue;
        array->removeObjectsPassingTest([&](BaseObject* item) {
            return onScreen.contains(static_cast<VectorEngineTextureData*>(item)->textureId);
        });
        for (auto* texture : ItemsOf<VectorEngineTextureData>(array)) newIds->addObject(boxed(texture->textureId));
    }
    if (!isLogged(LogLevel::Debug)) return;
    auto* usedIds = make<BaseArray>();
    for (const int64_t id : usedTextureIds_) usedIds->addObject(boxed(id));
    logDebug("new textures: %s, used textures: %s", newIds, usedIds);
}
