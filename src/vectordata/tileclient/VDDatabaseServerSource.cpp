// The source's life, and the loop of its thread.
#include "vectordata/tileclient/VDDatabaseServerSource.h"

#include "communication/BaseConnectivityManager.h"
#include "communication/URLHelper.h"
#include "core/formats/BaseMD5.h"
#include "core/io/LowDiskSpaceMonitor.h"
#include "core/io/dataFolders.h"
#include "core/io/isMissing.h"
#include "core/io/writableCachePath.h"
#include "core/logging/log.h"
#include "core/notifications/NotificationCenter.h"
#include "core/threads/BaseTimer.h"
#include "core/threads/logExceptions.h"
#include "platform/clock.h"
#include "vectordata/finders/AbstractTilesInViewFinder.h"
#include "vectordata/finders/CubicTilesInViewFinder.h"
#include "vectordata/tileclient/SourceRole.h"
#include "vectordata/tileclient/TaskLog.h"
#include "vectordata/tileclient/TileCache.h"
#include "vectordata/tileclient/VDDatabaseServerSourcePair.h"
#include "vectordata/tileclient/tileProtocol.h"

namespace {

/// Sources of other servers, layers or kinds never share a file.
BaseString* defaultCachePath(BaseString* serverURL, BaseString* layerText, uint32_t options) {
    // With both flags set, "_Display" wins because it is assigned last. With neither, the address
    // is hashed without a suffix.
    const char* kind = "";
    if (options & VDDatabaseServerSource::Macro) kind = "_Macro";
    if (options & VDDatabaseServerSource::Display) kind = "_Display";
    const auto pathFor = [=](BaseString* address) {
        // The kind is hashed together with the address, so a macro and a display source of one
        // server and layer get different files. "%.8s" keeps the first eight characters of the
        // digest, and the layer follows in plain text, as in "tiles_<8 characters>_3.db" for layer
        // 3.
        BaseString* digest = BaseMD5::md5HexOfString(formatted("%S%s", address, kind));
        return tilesCacheFolderPath()->stringByAppendingPathComponent(formatted("tiles_%.8s_%s.db", digest, layerText));
    };
    // One server, whether its address ends with a slash or not; its file may have been named by either.
    BaseString* address = serverURL->stringByRemovingTrailingSlash();
    BaseString *path = pathFor(address), *other = pathFor(formatted("%S/", address));
    // The name with the slash is taken just when that file exists and the other doesn't. A new
    // cache therefore gets the name without it.
    return isMissing(path) && BaseFile::fileExistsAtPath(other) ? other : path;
}

// The two members of a pair divide the areas between them: the view goes to the display source,
// the rest to the macro source. A source with neither flag takes both groups. `Display` is tested
// first, as it also wins in the file name.
uint8_t keptAreasOf(uint32_t options) {
    if (options & VDDatabaseServerSource::Display) return KeptAreas::View;
    if (options & VDDatabaseServerSource::Macro) return KeptAreas::AircraftRouteAndUser | KeptAreas::OutlivingEditions;
    return KeptAreas::View | KeptAreas::AircraftRouteAndUser;
}

}  // namespace

// Life

VDDatabaseServerSource::VDDatabaseServerSource(uint32_t layer, CubicTilesInViewFinder* finder, uint32_t options,
                                               BaseString* serverURL, BaseString* cacheFileName,
                                               BaseString* taskLogPath)
    : layer_(static_cast<VDServerLayer>(layer)),
      options_(options),
      layerText_(BaseString::stringWithUnsigned(layer)),
      serverURL_(serverURL ? serverURL : orEmpty(URLHelper::sharedInstance()->getTileServerURL())),
      taskLogPath_(taskLogPath),
      cache_(std::make_unique<TileCache>(
          cacheFileName ? StoragePaths::cacheDirectory()->stringByAppendingPathComponent(cacheFileName)
                        : defaultCachePath(serverURL_, layerText_, options))),
      startTime_(platform::monotonicSeconds()),
      areas_({this, layer_, finder, *cache_, tasks_}, keptAreasOf(options)),
      fetchedAgain_(makeRetained<CompactNumberSet>()) {
    // The initializers above run in the order of the header's declarations, not as listed.
    // `layerText_` and `serverURL_` must stay declared before `cache_`, whose path is made of
    // them, and `cache_` and `tasks_` before `areas_`, which is given both. This plain role stays
    // unless `setSourcePair` replaces it.
    role_ = std::make_unique<SourceRole>(*this);
    useMetadata(nullptr);
    observeSettings();
    answerBeforeOpening();
}

// Defined here because the header only declares `TileCache`, `TaskLog` and `SourceRole`, and a
// `unique_ptr` needs the complete type to delete what it holds.
VDDatabaseServerSource::~VDDatabaseServerSource() = default;

// The pair must already know its primary member, since that decides the role: the primary becomes
// the display source, any other the macro source. `init` lets the role join, so a role set after
// that would have missed it.
void VDDatabaseServerSource::setSourcePair(VDDatabaseServerSourcePair* pair) {
    pair_ = pair;
    if (pair->primary() == this)
        role_ = std::make_unique<DisplayRole>(*this, pair);
    else
        role_ = std::make_unique<MacroRole>(*this, pair);
}

void VDDatabaseServerSource::observeSettings() {
    auto* settings = ConfigurationManager::sharedInstance();
    const auto readRewriting = [this, settings] {
        urlMatch_ = settings->getStringValue("VoskelTileURLMatch"_S);
        urlReplacement_ = settings->getStringValue("VoskelTileURLReplacement"_S);
    };
    // The observers run on the source's thread, to which both strings belong. They copy the
    // lambda, as the local one is gone when a setting changes.
    for (BaseString* key : {"VoskelTileURLMatch"_S, "VoskelTileURLReplacement"_S})
        settings->addObserver(
            this, key, [=](ConfigurationMessage&) { readRewriting(); }, NotifySubscriberThread);
    readRewriting();

    BaseString* tagKey = formatted("%s.%s", "VoskelTileLayerTag", layerText_.get());
    // The closure outlives this method, so it retains the key. The new tag is set before the task
    // is queued, so that the request for metadata can't run with the old one.
    const auto followTag = [this, settings, tagKey = Retained(tagKey)](ConfigurationMessage&) {
        userTag_.set(settings->getStringValue(tagKey));
        tasks_.add(Job::kDownloadMetadata, Priority::kUpdatingMetadata, nullptr, metadataContext_);
    };
    settings->addObserver(this, tagKey, followTag, NotifySubscriberThread);
    // The first value queues nothing, because `init` asks for metadata anyway.
    userTag_.set(settings->getStringValue(tagKey));
}

// May be called again, and by several threads: whoever comes second finds the thread started and
// returns true. `openCache` takes and releases the same mutex itself, which isn't recursive, so
// the lock here must come after that call.
bool VDDatabaseServerSource::open() {
    BaseAutoreleaseInstance pool;
    if (!openCache()) return false;
    std::lock_guard lock(opening_);
    return isStarted() || init();
}

bool VDDatabaseServerSource::openCache() {
    std::lock_guard lock(opening_);
    if (cache_->isOpen()) return true;
    BaseString* place = writableCachePath(cache_->path);
    if (options_ & (Record | Replay)) {
        // Without a path of its own the log lies beside the cache's nominal path, with "csv" for
        // its extension. It is opened before the cache, so if it can't be used the cache stays
        // closed and a later `open` tries both again.
        BaseString* path = taskLogPath_ ? taskLogPath_.get() : cache_->path->stringByReplacingPathExtension("csv"_S);
        // Replay wins when both flags are set.
        const auto begin = options_ & Replay ? TaskLog::beginReplay : TaskLog::beginRecording;
        taskLog_ = begin(path, place, startTime_);
        if (!taskLog_) {
            logError("Cannot use the task log %S", path);
            return false;
        }
    }
    logDebug("Using cache file for raster %s", place);
    return cache_->open(place);
}

// Runs under `opening_` and before the thread starts, which is why it may touch members that later
// belong to that thread alone. The pace is copied here, so later changes to these values have no
// effect.
bool VDDatabaseServerSource::init() {
    contact_.firstPause = pace.firstRetry;
    contact_.longestSilence = pace.longestSilence;
    areas_.firstRetry = pace.firstRetry;
    BaseDictionary* metadata = cache_->readMetadata();
    useMetadata(metadata);
    isLayerMissing_ = cache_->row(TileCache::signedId(TileCache::missingLayerId)).has_value();
    // Stored metadata can serve until the server answers, so the request is a mere update. Without
    // them it gets the priority of an initial load.
    tasks_.add(Job::kDownloadMetadata, metadata ? Priority::kUpdatingMetadata : Priority::kInitialMetadataLoad, nullptr,
               metadataContext_);
    tasks_.newAreaContext("#TileList"_S);  // takes the number 0, whose tasks a replay passes over
    cache_->readTileList();

    role_->join();
    subscribeToChanges();
    answerQueries();
    BaseTimer::startTimer(
        pace.maintenanceInterval, this, [this] { onMaintenanceTimer(); }, 0, BaseTimer::OnOwnersThread);
    runOnThread([this] { refreshAreas(); });
    return startThread();
}

void VDDatabaseServerSource::subscribeToChanges() {
    // Wraps a handler that doesn't care about the message. All of these run on the source's
    // thread.
    const auto on = [this](std::initializer_list<BaseString*> names, std::function<void()> handler) {
        NotificationCenter::subscribeLambdaToNames(
            this, names, [handler = std::move(handler)](NotificationMessage&) { handler(); }, NotifySubscriberThread);
    };
    on({notification::shrinkCaches}, [this] { queueShrink(false, "#CacheClean"_S); });
    on({notification::shrinkCachesFully}, [this] { queueShrink(true, "#MaxCacheShrink"_S); });
    on({notification::connectivityChanged, notification::diskSpaceStateChanged}, [this] {
        // Pauses end just when there is a network, but the areas are looked at again in either
        // case, since free disk space matters to them too.
        if (BaseConnectivityManager::sharedManager()->isInternetAvailable()) contact_.endPauses();
        refreshAreas();
    });
    const auto hearOfServer = [this](NotificationMessage& message) {
        const auto* source = message.sender<VDDatabaseServerSource>();
        // Skips its own message and those of sources with another server, whose return says
        // nothing about this one.
        if (source && source != this && source->serverURL_->isEqual(serverURL_)) contact_.noteAnswerToOthers();
    };
    NotificationCenter::subscribe(this, serverIsBack, hearOfServer, NotifySubscriberThread);
    areas_.follow();
}

bool VDDatabaseServerSource::beginUse() {
    // The old count is compared, so the first user alone causes the message. A second one, raising
    // it from 1 to 2, finds the view already served.
    if (areas_.viewerCount++ == 0) NotificationCenter::notify(notification::tilesInViewChanged, nullptr, this);
    return true;
}

// The thread

void VDDatabaseServerSource::threadMethod() {
    runLoggingExceptions("Tile-server source", [this] {
        if (options_ & Replay)
            playbackThreadMethod();
        else
            runTasks();
    });
    // Writes what was stored since the last commit task, after either loop has ended.
    cache_->commit();
}

// Each turn does one thing: run a task, report, or wait. After three tasks, the fourth turn
// announces "done" = 3 and resets the count, and the fifth waits. A source that had nothing to do
// thus announces nothing.
void VDDatabaseServerSource::runTasks() {
    int32_t taken = 0;
    runTurns("Tile-server source", this, [&] {
        rebuildCacheIfDamaged();
        if (std::optional<Task> task = tasks_.takeNext()) {
            runTask(*task);
            ++taken;
        } else if (taken > 0) {
            // The count is reset while the message is being made, so an observer that throws
            // doesn't cause the same message again.
            runLoggingExceptions("Observer of an idle source", [&] {
                NotificationCenter::notify(notification::serverSourceIdle, Dict("done"_S, std::exchange(taken, 0)),
                                           this);
            });
        } else {
            cache_->endTransaction();  // an area of which nothing is missing has begun one all the same
            waitForQueuedWork(tasks_.secondsUntilNext());
        }
    });
}

void VDDatabaseServerSource::runTask(Task& task) {
    const Context owner = task.owner.lock();  // a task may replace its own context, and the log still names it
    // A task whose context is gone is not run, and not repeated either, but it is still logged.
    const bool comesAgain = owner && executeTask(task) == kTaskRetry;
    // Must precede the next line, which moves the task away.
    if (taskLog_) taskLog_->write(task);
    if (comesAgain) tasks_.addAgain(std::move(task));
}

void VDDatabaseServerSource::playbackThreadMethod() {
    while (isRunning()) {
        BaseAutoreleaseInstance pool;
        // Settings and messages go on queueing tasks during a replay, and they must not mix with
        // those of the log.
        tasks_.clear();
        std::optional<Task> task = taskLog_->read();
        if (!task) {
            waitForQueuedWork();  // others wait until their messages to this source have been delivered
            continue;
        }
        // For a task logged at 12.5 s, with the clock at 10 s, this waits 2.5 s. A negative delay
        // means that the replay is late, and the task runs at once. The wait ends early when
        // nobody else holds the source, and so does the replay.
        const double delay = task->startTime - platform::monotonicSeconds();
        logDebug("Sleeping %s", delay);
        if (delay > 0 && waitUntil([this] { return !isHeldByOthers(); }, delay)) return;
        // The result is ignored: `runTask` logs each attempt, so a repeated task has further
        // entries of its own.
        executeTask(*task);
    }
}

TaskResult VDDatabaseServerSource::executeTask(Task& task) {
    try {
        return dispatch(task);
    } catch (const ThreadCancelException&) {
        // A cancelled thread has to unwind. The handler below would turn this into a failed task,
        // and the loop would go on.
        throw;
    } catch (...) {
        logCurrentException(formatted("%S of %S", task.jobName(), getPath())->utf8());
        return kTaskFailed;
    }
}

TaskResult VDDatabaseServerSource::dispatch(Task& task) {
    // These two jobs are queued without arguments. Any other task lacking them fails here, before
    // its handler could read them.
    if (!task.arguments && task.job != Job::kDownloadMetadata && task.job != Job::kCommitDatabase) return kTaskFailed;
    switch (task.job) {
        case Job::kDownloadMetadata:
            return downloadMetadata(task);
        case Job::kCommitDatabase:
            return cache_->commit() ? kTaskDone : failTask("the cache cannot be saved"_S);
        case Job::kGetTilesInfo:
            return getTilesInfo(task);
        case Job::kDownloadOneTile: {
            const TaskResult result = downloadOneTile(task);
            contact_.dropEarlyAnswer(addressOf(task));  // of a tile that another program has brought meanwhile
            return result;
        }
        case Job::kSetStatus:
            return closeArea(task);
        case Job::kFindOutdatedCache:
            return findOutdatedCache(task);
        case Job::kDeleteOutdatedCache:
            return deleteOutdatedCache(task);
        case Job::kDecodeTilesList:
            return cache_->readTileList() ? kTaskDone : kTaskFailed;
    }
    return kTaskFailed;
}

// The contact adjusts the task, and the result makes `runTask` queue it again. During a replay
// nothing is queued.
TaskResult VDDatabaseServerSource::retryLater(Task& task) const {
    contact_.retryLater(task);
    return kTaskRetry;
}

TaskResult VDDatabaseServerSource::retryWhenInReach(Task& task) {
    contact_.retryWhenInReach(task);
    return kTaskRetry;
}

// Returns the failure so that a handler can log and leave in one statement. A failed task isn't
// repeated.
TaskResult VDDatabaseServerSource::failTask(BaseString* reason) {
    logError("Tile source %S: %S", getPath(), reason);
    return kTaskFailed;
}
