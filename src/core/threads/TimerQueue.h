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
    using Timers = std::set<BaseTimer*, ComesFirst>;

    /// Wakes an idle thread to wait for the timer that is next now; starts a new thread if all are busy.
    void haveNextAwaited();
    void serve();
    /// Returns the timer that is due, taken out of the set and kept alive by the current pool.
    Timers::node_type waitForDueTimer();
    /// Takes back a timer that was due. False when this thread isn't needed any more.
    bool takeBack(Timers::node_type timer, bool hasFired);

    std::mutex mutex_;
    std::condition_variable changed_;
    Timers timers_;  ///< those that wait, not those that fire; each takes itself out when it dies
    int idleThreads_ = 0;
};
