#pragma once

#include <atomic>
#include <functional>

#include "core/objects/Retained.h"

/// One piece of work for a queue: a function, or a class that overrides `run`.
class BaseOperation : public Object<"BaseOperation"> {
public:
    explicit BaseOperation(std::function<void()> body = {}) : body_(std::move(body)) {}

    /// Does the work in a pool of its own, unless it was cancelled. What it throws is logged.
    void perform();
    /// Has no effect on work that has begun.
    void cancel() { isCancelled_ = true; }
    bool isCancelled() const { return isCancelled_; }
    bool isFinished() const { return isFinished_; }  ///< done, or passed over

    Retained<BaseObject> tag;  ///< tells operations apart; set it before the operation is queued

protected:
    virtual void run();

private:
    const std::function<void()> body_;
    std::atomic<bool> isCancelled_ = false, isFinished_ = false;
};
