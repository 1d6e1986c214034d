#include "core/threads/TimerQueue.h"

#include <algorithm>
#include <chrono>
#include <thread>
#include <tuple>

#include "core/objects/BaseAutoreleaseInstance.h"
#include "core/threads/BaseTimer.h"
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
        BaseTimer* timer = waitForDueTimer();
        timer->fire();
        if (!takeBack(timer)) return;
    }
}

BaseTimer* TimerQueue::waitForDueTimer() {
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
        timers_.erase(timers_.begin());
        if (!BaseObject::retainIfAlive(next)) continue;  // it is dying, and waits for the lock to take itself out
        --idleThreads_;
        haveNextAwaited();
        return next;
    }
}

bool TimerQueue::takeBack(BaseTimer* timer) {
    constexpr int enoughIdleThreads = 2;
    std::lock_guard lock(mutex_);
    if (timer->period_ > 0) {
        timer->due_ = std::max(timer->due_ + timer->period_, platform::monotonicSeconds());
        timers_.insert(timer);
        changed_.notify_one();
    }
    if (idleThreads_ == enoughIdleThreads) return false;
    ++idleThreads_;
    return true;
}
