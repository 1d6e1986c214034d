#include "core/threads/TimerQueue.h"

#include <algorithm>
#include <chrono>
#include <thread>
#include <tuple>

#include "core/objects/BaseAutoreleaseInstance.h"
#include "core/threads/BaseTimer.h"
#include "core/threads/logExceptions.h"
#include "platform/clock.h"
#include "platform/process.h"

TimerQueue& TimerQueue::shared() {
    static auto* const shared = new TimerQueue;
    return *shared;
}

bool TimerQueue::ComesFirst::operator()(const BaseTimer* a, const BaseTimer* b) const {
    return std::tie(a->due_, a) < std::tie(b->due_, b);
}

void TimerQueue::add(BaseTimer* timer, double seconds) {
    timer->markWeaklyKnown();
    std::lock_guard lock(mutex_);
    timer->due_ = platform::monotonicSeconds() + seconds;
    timers_.insert(timer);
    haveNextAwaited();
}

void TimerQueue::remove(BaseTimer* timer) {
    std::lock_guard lock(mutex_);
    timers_.erase(timer);
}

void TimerQueue::haveNextAwaited() {
    if (idleThreads_ > 0) return changed_.notify_one();
    platform::keepLibraryLoaded();
    std::thread([this] { serve(); }).detach();
    ++idleThreads_;
}

void TimerQueue::serve() {
    for (;;) {
        BaseAutoreleaseInstance pool;
        Timers::node_type timer = waitForDueTimer();
        bool hasFired = false;
        runLoggingExceptions("Timer queue", [&] {
            timer.value()->fire();
            hasFired = true;
        });
        if (!takeBack(std::move(timer), hasFired)) return;
    }
}

TimerQueue::Timers::node_type TimerQueue::waitForDueTimer() {
    std::unique_lock lock(mutex_);
    for (;;) {
        if (timers_.empty()) {
            changed_.wait(lock);
            continue;
        }
        BaseTimer* next = *timers_.begin();
        const double seconds = next->due_ - platform::monotonicSeconds();
        if (seconds > 0) {
            changed_.wait_for(lock, std::chrono::duration<double>(seconds));
            continue;
        }
        Timers::node_type due = timers_.extract(timers_.begin());
        if (!BaseObject::retainIfAlive(next)) continue;  // it is dying, and waits for the lock to take itself out
        --idleThreads_;
        runLoggingExceptions("Timer queue", [this] { haveNextAwaited(); });  // else this thread does when it is back
        return due;
    }
}

bool TimerQueue::takeBack(Timers::node_type timer, bool hasFired) {
    constexpr int enoughIdleThreads = 2;
    constexpr double pauseWithoutMemory = 0.1;  // seconds
    std::lock_guard lock(mutex_);
    BaseTimer* const back = timer.value();
    const double pause = hasFired ? back->period_ : pauseWithoutMemory;
    if (pause > 0) {
        back->due_ = std::max(back->due_ + pause, platform::monotonicSeconds());
        timers_.insert(std::move(timer));
        changed_.notify_one();
    }
    if (idleThreads_ == enoughIdleThreads) return false;
    ++idleThreads_;
    return true;
}
