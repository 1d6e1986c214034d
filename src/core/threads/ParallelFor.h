#pragma once

#include <memory>
#include <vector>

#include "core/objects/Retained.h"
#include "core/threads/BaseThread.h"

/// Runs a loop's body for every index of a range, on several threads at once.
///
/// Any number of threads may run loops on one pool; the oldest goes first. A loop that is cancelled returns while its
/// bodies may still be at work: they own what they use.
class ParallelFor final : public Object<"ParallelFor"> {
public:
    using Job = std::function<void(int32_t index)>;
    using Progress = std::function<void(int32_t index)>;

    explicit ParallelFor(uint32_t workerCount);
    ~ParallelFor() override;

    /// Returns when all indices from `first` to before `end` have run, or were cancelled. Tells the seconds it took.
    ///
    /// What a body throws is logged, and the loop goes on. The calling thread only waits, and can be stopped meanwhile;
    /// it does the work itself where no worker could: in a loop within a loop, or while they are stopped. `progress`
    /// gets an index at most once per interval, on any thread, and `end` when all is over.
    double run(int32_t first, int32_t end, const Job& job, const Progress& progress = {}, double progressInterval = 0);
    static void runLambdaWithCatch(const Job& job, int32_t index);

    /// Ends all loops at once and tells the workers to stop, without waiting for them.
    void cancelAll();
    /// To be called before the last `stopWorkers`, as `StartsAgain::endForGood`.
    void endForGood();
    /// Ends all loops and waits until no body is at work.
    void stopWorkers();
    /// Starts the workers that aren't running.
    void startWorkers();

private:
    class Worker;
    struct Loop;
    struct Loops;

    const std::shared_ptr<Loops> loops_;  ///< held by the workers, too
    std::vector<Retained<Worker>> workers_;
};
