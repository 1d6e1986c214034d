#pragma once

#include <condition_variable>
#include <mutex>
#include <set>

class BaseTimer;

/// Fires timers when they are due.
///
/// One of its threads waits for the next of them. When that one goes to work and nobody else waits, another thread
/// takes its place, so that a slow function delays no other timer.
class TimerQueue {
public:
    static TimerQueue& shared();

    void add(BaseTimer* timer, double seconds);
    void remove(BaseTimer* timer);

private:
    struct ComesFirst {
        bool operator()(const BaseTimer* a, const BaseTimer* b) const;
    };

    /// Lets an idle thread look which timer is next now, a new one where all are at work.
    void haveNextAwaited();
    void serve();
    /// Kept alive by the current pool.
    BaseTimer* waitForDueTimer();
    /// Takes back a timer that has fired. False when this thread isn't needed any more.
    bool takeBack(BaseTimer* timer);

    std::mutex mutex_;
    std::condition_variable changed_;
    std::set<BaseTimer*, ComesFirst>
        timers_;  ///< those that wait, not those that fire; each takes itself out when it dies
    int idleThreads_ = 0;
};
