#pragma once

#include <functional>
#include <memory>

#include "core/objects/WeakRefObject.h"
#include "core/values/BaseNumber.h"

/// Calls a function at a fixed interval, or once, until its owner dies.
///
/// The owner is alive during each call, so the function may use it as a plain pointer. Calls of one timer never
/// overlap: those that fall due while the last one still waits or runs are left out.
class BaseTimer final : public Object<"BaseTimer"> {
public:
    enum Flag : uint8_t {
        OnMainThread = 1,    ///< else on a thread for timers, so the function must be safe there
        OnOwnersThread = 2,  ///< the one that the owner belongs to, if there is any
        OneShot = 4,
        AlsoNow = 8,  ///< a first call before `startTimer` returns, on the calling thread
    };

    /// The interval is in seconds and cut to whole milliseconds; one below that fires only once. Replaces the owner's
    /// timer of the same id.
    static void startTimer(double interval, BaseObject* owner, std::function<void()> function, uint8_t id = 0,
                           uint8_t flags = 0);
    /// Doesn't wait for a call that runs. False if there was no such timer.
    static bool cancelTimer(BaseObject* owner, uint8_t id);
    static bool cancelTimerWithNumber(BaseObject* owner, BaseNumber* id);
    static void cancelAllTimers(BaseObject* owner);
    static uint32_t timerCountForObject(BaseObject* owner);

    BaseTimer(double interval, BaseObject* owner, std::function<void()> function, BaseNumber* id, uint8_t flags);
    ~BaseTimer() override;

private:
    friend class TimerQueue;

    /// Calls the function, or has it called where the flags say.
    void fire();
    void call();

    const Retained<WeakRefObject> owner_;
    const std::function<void()> function_;
    const Retained<BaseNumber> id_;
    const uint8_t flags_;
    std::weak_ptr<Weak<BaseTimer>> queuedCall_;  ///< there while the last call on another thread waits or runs

    // For the queue alone.
    const double period_;  ///< seconds; 0 for a single firing
    double due_ = 0;
};
