#pragma once

#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "core/containers/BaseDictionary.h"
#include "core/values/BaseBuffer.h"
#include "core/values/SmartEnum.h"

/// What tasks are done for, such as one state of an area. When it goes, the tasks that wait are never run.
struct TaskContext {
    const Retained<BaseString> seed = nullptr;  ///< what the area looked like
    const uint32_t count = 0;                   ///< its number in a task log
};

enum TaskResult { kTaskDone, kTaskRetry, kTaskFailed };

/// A piece of work of a tile-server source. Times are those of `platform::monotonicSeconds`.
struct ServerTask {
    NAMED_ENUM(Job, U8, kDownloadMetadata, kCommitDatabase, kGetTilesInfo, kDownloadOneTile, kSetStatus,
               kFindOutdatedCache, kDeleteOutdatedCache, kDecodeTilesList);
    /// The most urgent first.
    NAMED_ENUM(Priority, U8, kInitialMetadataLoad, kDecodeTilesList, kCommitDatabase, kSetDownloadStatus,
               kCurrentDisplayDownload, kNextDisplayDownload, kUpdatingMetadata, kCurrentRouteDownload,
               kUserAreaDownload, kCurrentPositionDownload, kSetIdleStatus, kDeleteOutdatedCache, kFindOutdatedCache);

    BaseString* jobName() const;
    BaseString* priorityName() const;
    /// Throws for names that don't exist.
    void setJobAndPriority(BaseString* jobName, BaseString* priorityName);
    /// Whether it is a step towards tiles.
    bool isDownload() const { return job == Job::kGetTilesInfo || job == Job::kDownloadOneTile; }
    bool isRequest() const { return isDownload() || job == Job::kDownloadMetadata; }
    BaseDictionary* description() const;

    Job job = Job::kCommitDatabase;
    Priority priority = Priority::kCommitDatabase;
    Retained<BaseDictionary> arguments;  ///< replaced, never changed: other threads may be printing them
    std::weak_ptr<TaskContext> owner;
    double insertionTime = 0, minimumExecutionTime = 0, startTime = 0;
    double retryDelay = 0;
    bool hadSecondChance = false;  ///< an answer to another request has ended its pause

    // Of the last request.
    Retained<BaseString> requestKey;
    int32_t httpStatus = 0;
    Retained<BaseBuffer> downloaded;  ///< only for a task log
};

/// The waiting tasks of a tile-server source, and the contexts that keep them valid.
///
/// The source's thread changes it; any thread may ask for the count and the descriptions.
class ServerTaskQueue {
public:
    /// Takes the place of the name's last context, and so cancels that one's tasks.
    std::shared_ptr<TaskContext> newAreaContext(BaseString* name, BaseString* seed = nullptr);
    /// Of the name's present context; null where there is none.
    BaseString* seedOf(BaseString* name) const;

    void add(ServerTask::Job job, ServerTask::Priority priority, BaseDictionary* arguments,
             std::weak_ptr<TaskContext> owner, double delay = 0);
    /// At the end, to be run after its retry delay.
    void addAgain(ServerTask task) { append(task.retryDelay, task); }
    /// The most urgent task whose time has come, of equal ones the first. Its owner may be gone.
    std::optional<ServerTask> takeNext();
    /// The downloads of tiles that would be taken next, up to the first other request, if nothing more urgent came.
    std::vector<ServerTask> nextDownloads() const;
    /// Infinite for an empty queue.
    double secondsUntilNext() const;
    /// All requests wait for at least so many seconds from now.
    void putOffRequests(double seconds);
    enum Leniency { Always, OnceForEach };
    /// Requests that wait are due now, as if they had never failed. Once for each means: but not those that have failed
    /// again since.
    void endPauses(Leniency leniency);
    void clear();

    /// Among the tasks whose owner exists.
    bool contains(const std::function<bool(const ServerTask&)>& test) const;
    std::size_t count() const;
    BaseArray* descriptions() const;

private:
    void append(double delay, ServerTask& task);

    mutable std::mutex mutex_;  ///< for the tasks
    std::deque<ServerTask> tasks_;
    std::map<std::string, std::shared_ptr<TaskContext>, std::less<>> contexts_;
    uint32_t contextCount_ = 0;
};
