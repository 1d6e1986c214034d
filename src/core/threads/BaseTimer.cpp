#include "core/threads/BaseTimer.h"

#include <algorithm>
#include <cmath>

#include "core/containers/BaseDictionary.h"
#include "core/threads/BaseEventLoop.h"
#include "core/threads/TimerQueue.h"
#include "core/threads/logExceptions.h"
#include "core/values/BaseNumber.h"

namespace {

double wholeMilliseconds(double seconds) {
    constexpr double longest = 1e9;  // seconds
    return seconds > 0 ? std::floor(std::min(seconds, longest) * 1000) / 1000 : 0;
}

}  // namespace

void BaseTimer::startTimer(double interval, BaseObject* owner, std::function<void()> function, uint8_t id,
                           uint8_t flags) {
    if (!owner || !function) return;
    BaseAutoreleaseInstance pool;
    if (flags & AlsoNow) {
        BaseThread* thread = flags & OnOwnersThread ? BaseObject::parentThread(owner) : nullptr;
        const auto callIfOwned = [owner = Weak(owner), function] {
            if (owner.get()) function();
        };
        thread ? thread->runOnThread(callIfOwned) : callIfOwned();
    }
    auto* number = BaseNumber::numberWithInteger(id);
    auto* timer = make<BaseTimer>(interval, owner, std::move(function), number, flags);
    BaseObject::timers(owner)->setObjectForKey(timer, number);
    TimerQueue::shared().add(timer, wholeMilliseconds(interval));
}

bool BaseTimer::cancelTimer(BaseObject* owner, uint8_t id) {
    BaseAutoreleaseInstance pool;
    return cancelTimerWithNumber(owner, BaseNumber::numberWithInteger(id));
}

bool BaseTimer::cancelTimerWithNumber(BaseObject* owner, BaseNumber* id) {
    return owner && id && BaseObject::timers(owner)->removeObjectForKey(id);
}

void BaseTimer::cancelAllTimers(BaseObject* owner) {
    if (owner) BaseObject::timers(owner)->removeAllObjects();
}

uint32_t BaseTimer::timerCountForObject(BaseObject* owner) { return owner ? BaseObject::timers(owner)->count() : 0; }

BaseTimer::BaseTimer(double interval, BaseObject* owner, std::function<void()> function, BaseNumber* id, uint8_t flags)
    : owner_(BaseObject::weakReference(owner)),
      function_(std::move(function)),
      id_(id),
      flags_(flags),
      period_(flags & OneShot ? 0 : wholeMilliseconds(interval)) {}

BaseTimer::~BaseTimer() { TimerQueue::shared().remove(this); }

void BaseTimer::fire() {
    BaseObject* owner = owner_->getObject();
    if (!owner) return;
    BaseThread* thread = flags_ & OnOwnersThread ? BaseObject::parentThread(owner) : nullptr;
    if (!thread && !(flags_ & OnMainThread)) return call();

    if (!queuedCall_.expired()) return;
    auto queued = std::make_shared<Weak<BaseTimer>>(this);
    queuedCall_ = queued;
    BaseThread::Call callIfThere = [queued = std::move(queued)]() mutable {
        const auto timer = std::move(queued);  // gone after the call, however long the function itself is kept
        if (BaseTimer* alive = timer->get()) alive->call();
    };
    if (thread)
        thread->runOnThread(std::move(callIfThere));
    else
        BaseEventLoop::sharedInstance()->runOnMainThread(std::move(callIfThere));
}

void BaseTimer::call() {
    BaseObject* owner = owner_->getObject();
    if (!owner || BaseObject::timers(owner)->objectForKey(id_) != this) return;  // cancelled or replaced
    runLoggingExceptions("Timer", function_);
    if (!(flags_ & OneShot)) return;
    // Only this one: the function may have started a new timer with the same id. And without fail, since a timer that
    // throws is tried again.
    runLoggingExceptions("The end of a timer", [&] {
        BaseObject::timers(owner)->removeObjectsPassingTest(
            [this](BaseImmutableObject*, BaseObject* timer) { return timer == this; });
    });
}
