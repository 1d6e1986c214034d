/*
 * Stores tasks with the earliest time at which each may run, and hands out the most urgent one
 * that is due. A task that has to be repeated goes back in through append with a delay, while
 * outages and recoveries shift the times of waiting requests in place. Tasks refer weakly to the
 * context of their area, so they lapse when that context is released and stay in the list until
 * taken or cleared. The list is guarded by a mutex, but the map of contexts is not.
 */
#include "vectordata/tileclient/ServerTaskQueue.h"

#include <algorithm>
#include <limits>

#include "core/values/BaseDate.h"
#include "platform/clock.h"

BaseString* ServerTask::jobName() const { return JobNames.convert(job); }
BaseString* ServerTask::priorityName() const { return PriorityNames.convert(priority); }

void ServerTask::setJobAndPriority(BaseString* jobName, BaseString* priorityName) {
    job = static_cast<Job>(JobNames.convert(jobName));
    priority = static_cast<Priority>(PriorityNames.convert(priorityName));
}

BaseDictionary* ServerTask::description() const {
    // Turns monotonic times into dates: if the date is 1000 and the monotonic clock shows 40, the
    // offset is 960, and a task inserted at 30 is shown as 990. A start time of 0 means not
    // started and is passed on as 0.
    const double toDate = BaseDate::currentTime() - platform::monotonicSeconds();
    auto* result = Dict("job"_S, jobName(), "priority"_S, priorityName(), "args"_S, arguments.get(), "url"_S,
                        requestKey.get(), "downloaded"_S, downloaded.get(), "insertionTime"_S, insertionTime + toDate,
                        "minExecTime"_S, minimumExecutionTime + toDate, "startedTime"_S,
                        startTime == 0 ? 0 : startTime + toDate, "retryDelay"_S, retryDelay);
    if (httpStatus != 0) result->setObjectForKey(httpStatus, "httpStatus"_S);
    if (const auto context = owner.lock()) result->setObjectForKey(orEmpty(context->seed.get()), "owner"_S);
    return result;
}

std::shared_ptr<TaskContext> ServerTaskQueue::newAreaContext(BaseString* name, BaseString* seed) {
    // Replacing the map's pointer gives up the former context of that name. Once nobody else holds
    // it, tasks queued for it count as expired.
    return contexts_[std::string(name->view())] = std::make_shared<TaskContext>(TaskContext{seed, contextCount_++});
}

BaseString* ServerTaskQueue::seedOf(BaseString* name) const {
    const auto found = contexts_.find(name->view());
    return found != contexts_.end() ? found->second->seed.get() : nullptr;
}

void ServerTaskQueue::add(ServerTask::Job job, ServerTask::Priority priority, BaseDictionary* arguments,
                          std::weak_ptr<TaskContext> owner, double delay) {
    ServerTask task;
    task.job = job;
    task.priority = priority;
    task.arguments = arguments;
    task.owner = std::move(owner);
    append(delay, task);
}

void ServerTaskQueue::append(double delay, ServerTask& task) {
    // The insertion time is renewed with each append, also for a repeated task. The task is moved
    // from, so the caller must not rely on its contents afterwards.
    task.insertionTime = platform::monotonicSeconds();
    task.minimumExecutionTime = task.insertionTime + delay;
    std::lock_guard lock(mutex_);
    tasks_.push_back(std::move(task));
}

std::optional<ServerTask> ServerTaskQueue::takeNext() {
    const double now = platform::monotonicSeconds();
    std::lock_guard lock(mutex_);
    auto next = tasks_.end();
    // The lowest priority value among the due tasks wins, and the strict comparison leaves equals
    // in queue order. An urgent task that is still paused doesn't hold up a lesser one that is
    // due. Owners aren't checked here, so the caller may get a task whose owner has expired.
    for (auto task = tasks_.begin(); task != tasks_.end(); ++task)
        if (task->minimumExecutionTime <= now && (next == tasks_.end() || task->priority < next->priority)) next = task;
    if (next == tasks_.end()) return std::nullopt;

    ServerTask task = std::move(*next);
    tasks_.erase(next);
    task.startTime = now;
    return task;
}

std::vector<ServerTask> ServerTaskQueue::nextDownloads() const {
    const double now = platform::monotonicSeconds();
    std::vector<const ServerTask*> requests;
    std::lock_guard lock(mutex_);
    for (const ServerTask& task : tasks_)
        if (task.isRequest() && task.minimumExecutionTime <= now && !task.owner.expired()) requests.push_back(&task);
    // A stable sort gives the same order as repeated calls of takeNext. The pointers refer to
    // entries of the list, so the lock must be held until the copies are made.
    std::ranges::stable_sort(requests, {}, &ServerTask::priority);
    std::vector<ServerTask> downloads;
    for (const ServerTask* task : requests) {
        // Stops at the first request of another kind, because that one goes alone: of tile, tile,
        // other, tile, just the first two are returned.
        if (task->job != ServerTask::Job::kDownloadOneTile) break;
        downloads.push_back(*task);
    }
    return downloads;
}

double ServerTaskQueue::secondsUntilNext() const {
    double earliest = std::numeric_limits<double>::infinity();
    std::lock_guard lock(mutex_);
    for (const ServerTask& task : tasks_) earliest = std::min(earliest, task.minimumExecutionTime);
    // Infinite for an empty queue, and zero or negative when a task is already due.
    return earliest - platform::monotonicSeconds();
}

void ServerTaskQueue::putOffRequests(double seconds) {
    const double earliest = platform::monotonicSeconds() + seconds;
    std::lock_guard lock(mutex_);
    // Only ever postpones: with 2.5 seconds, a request due in 1 moves to 2.5, while one due in 10
    // stays.
    for (ServerTask& task : tasks_)
        if (task.isRequest()) task.minimumExecutionTime = std::max(task.minimumExecutionTime, earliest);
}

void ServerTaskQueue::endPauses(Leniency leniency) {
    std::lock_guard lock(mutex_);
    for (ServerTask& task : tasks_) {
        if (!task.isRequest()) continue;
        const bool hasFailed = task.retryDelay > 0, hadSecondChance = task.hadSecondChance;
        // With OnceForEach, a failed request is released once and marked. If it has failed again
        // by the next call, the mark makes it sit out its pause, so a request that keeps failing
        // isn't repeated after each recovery. Always clears the mark and releases every request.
        task.hadSecondChance = hasFailed && leniency == OnceForEach;
        if (hadSecondChance && task.hadSecondChance) continue;
        // The insertion time has passed, so the request is due at once, even if its delay came
        // from add and not from a failure. With retryDelay at 0, a new failure starts again from
        // the shortest pause.
        task.minimumExecutionTime = task.insertionTime;
        task.retryDelay = 0;
    }
}

void ServerTaskQueue::clear() {
    std::lock_guard lock(mutex_);
    tasks_.clear();
}

bool ServerTaskQueue::contains(const std::function<bool(const ServerTask&)>& test) const {
    std::lock_guard lock(mutex_);
    // Tasks with an expired owner are ignored here, though count includes them. The test runs
    // under the lock and must not call methods of the queue that take it.
    return std::any_of(tasks_.begin(), tasks_.end(),
                       [&](const ServerTask& task) { return !task.owner.expired() && test(task); });
}

std::size_t ServerTaskQueue::count() const {
    std::lock_guard lock(mutex_);
    return tasks_.size();
}

BaseArray* ServerTaskQueue::descriptions() const {
    auto* result = make<BaseArray>();
    std::lock_guard lock(mutex_);
    for (const ServerTask& task : tasks_) result->addObject(task.description());
    return result;
}
