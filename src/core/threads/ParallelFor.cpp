#include "core/threads/ParallelFor.h"

#include <algorithm>
#include <condition_variable>
#include <limits>

#include "core/logging/BaseException.h"
#include "core/logging/log.h"
#include "core/threads/StartsAgain.h"
#include "core/threads/logExceptions.h"
#include "platform/clock.h"

using platform::monotonicSeconds;

namespace {

void runBody(const ParallelFor::Job& job, int32_t index) {
    BaseAutoreleaseInstance pool;
    try {
        job(index);
    } catch (const BaseThread::ThreadCancelException&) {
        throw;
    } catch (const std::exception& exception) {
        logError("Standard exception %s in ParallelFor at %d", exception.what(), index);
    } catch (const BaseException& exception) {
        exception.log();
        logError("Base exception in ParallelFor at %d", index);
    } catch (...) {
        logError("Exception caught from ParallelFor at %d", index);
    }
}

}  // namespace

/// One call of `run`.
struct ParallelFor::Loop {
    Loop(int32_t first, int32_t end, const Job& job, const Progress& progress, double progressInterval)
        : job(job),
          progress(progress),
          progressInterval(progressInterval),
          first(first),
          end(end),
          next(first),
          left(int64_t{end} - first) {}

    const Job job;
    const Progress progress;
    const double progressInterval;  // seconds
    const int64_t first, end;
    std::atomic<int64_t> next;  // to hand out; may pass the end
    std::atomic<int64_t> left;  // not yet run
    /// No other index is due before the first has been reported.
    std::atomic<double> lastProgress = std::numeric_limits<double>::infinity();
    bool isOver = false;  // all have run, or the rest never will

    bool hasIndices() const { return next < end; }
    void reportProgress(int64_t index, double now) {
        if (!progress) return;
        double last = lastProgress;
        const bool isDue =
            index == first || (now - last > progressInterval && lastProgress.compare_exchange_strong(last, now));
        if (!isDue) return;
        BaseAutoreleaseInstance pool;
        runLoggingExceptions("Progress of ParallelFor", [&] { progress(static_cast<int32_t>(index)); });
        if (index == first) lastProgress = now;
    }
};

/// The loops that aren't over, oldest first.
struct ParallelFor::Loops {
    std::mutex mutex;
    std::condition_variable workAvailable, loopOver;
    std::vector<std::shared_ptr<Loop>> open;
    bool hasWorkers = false;

    /// False, and nothing added, while the workers are stopped.
    bool add(const std::shared_ptr<Loop>& loop) {
        std::lock_guard lock(mutex);
        if (!hasWorkers) return false;
        open.push_back(loop);
        workAvailable.notify_all();
        return true;
    }
    void finish(const std::shared_ptr<Loop>& loop) {
        std::lock_guard lock(mutex);
        loop->isOver = true;
        std::erase(open, loop);
        loopOver.notify_all();
    }
    void cancelAll() {
        std::lock_guard lock(mutex);
        hasWorkers = false;
        for (const auto& loop : open) {
            loop->next = loop->end;
            loop->isOver = true;
        }
        open.clear();
        loopOver.notify_all();
    }
};

class ParallelFor::Worker final : public Object<"ParallelFor.Worker">, public BaseThread, public StartsAgain {
public:
    Worker(std::shared_ptr<Loops> loops, uint32_t workerCount) : loops_(std::move(loops)), workerCount_(workerCount) {}

    void signalStop() override {
        BaseThread::signalStop();
        { std::lock_guard lock(loops_->mutex); }  // it is either before its test or asleep
        loops_->workAvailable.notify_all();
    }
    bool serves(const std::shared_ptr<Loops>& loops) const { return loops_ == loops; }

private:
    void threadMethod() override {
        while (isRunning()) {
            const std::shared_ptr<Loop> loop = waitForWork();
            try {
                workOn(loop);
            } catch (const ThreadCancelException&) {
                loops_->finish(loop);
            }
        }
    }

    std::shared_ptr<Loop> waitForWork() {
        std::unique_lock lock(loops_->mutex);
        for (;;) {
            checkCancellation();
            for (const auto& loop : loops_->open)
                if (loop->hasIndices()) return loop;
            loops_->workAvailable.wait(lock);
        }
    }

    /// Takes single indices of long work, and several at a time of short work, but never so many that the others would
    /// have to wait for this worker at the end.
    void workOn(const std::shared_ptr<Loop>& loop) {
        constexpr double longWork = 20e-6;  // seconds
        int64_t count = 1;
        double now = monotonicSeconds();
        for (;;) {
            const int64_t first = loop->next.fetch_add(count);
            const int64_t end = std::min(first + count, loop->end);
            if (first >= end) return;
            loop->reportProgress(first, now);
            for (int64_t index = first; index < end; ++index) {
                checkCancellation();
                runBody(loop->job, static_cast<int32_t>(index));
            }
            if (loop->left.fetch_sub(end - first) == end - first) return loops_->finish(loop);

            const double start = std::exchange(now, monotonicSeconds());
            const int64_t most = std::max<int64_t>((loop->end - end) / (50 * workerCount_), 1);
            count = std::clamp<int64_t>(now - start < longWork ? 2 * count : count / 2, 1, most);
        }
    }

    const std::shared_ptr<Loops> loops_;
    const int64_t workerCount_;
};

ParallelFor::ParallelFor(uint32_t workerCount) : loops_(std::make_shared<Loops>()) {
    for (uint32_t i = 0; i < workerCount; ++i) workers_.push_back(makeRetained<Worker>(loops_, workerCount));
    startWorkers();
}

ParallelFor::~ParallelFor() { stopWorkers(); }

double ParallelFor::run(int32_t first, int32_t end, const Job& job, const Progress& progress, double progressInterval) {
    const double start = monotonicSeconds();
    const auto loop = std::make_shared<Loop>(first, end, job, progress, progressInterval);
    BaseThread* thread = BaseThread::getCurrentThread();
    const auto* worker = dynamic_cast<Worker*>(thread);
    const bool isInsideLoop = worker && worker->serves(loops_);

    if (loop->left >= 2 && !isInsideLoop && loops_->add(loop)) {
        constexpr auto betweenChecks = std::chrono::milliseconds(20);  // stopping this thread doesn't wake it here
        std::unique_lock lock(loops_->mutex);
        for (; !loop->isOver; loops_->loopOver.wait_for(lock, betweenChecks)) thread->checkCancellation();
    } else {
        for (int64_t index = first; index < end; ++index) {
            runLambdaWithCatch(job, static_cast<int32_t>(index));
            loop->reportProgress(index, monotonicSeconds());
        }
    }
    thread->checkCancellation();  // a loop that was given up must not pass for a complete one
    if (progress) progress(end);
    return monotonicSeconds() - start;
}

void ParallelFor::runLambdaWithCatch(const Job& job, int32_t index) {
    BaseThread::getCurrentThread()->checkCancellation();
    runBody(job, index);
}

void ParallelFor::cancelAll() {
    loops_->cancelAll();
    for (const auto& worker : workers_) worker->signalStop();
}

void ParallelFor::endForGood() {
    for (const auto& worker : workers_) worker->endForGood();
}

void ParallelFor::stopWorkers() {
    cancelAll();
    for (const auto& worker : workers_) worker->stopThread();
}

void ParallelFor::startWorkers() {
    for (const auto& worker : workers_) {
        if (!worker->isStarted()) worker->startThread();
        std::lock_guard lock(loops_->mutex);
        loops_->hasWorkers = true;
    }
}
