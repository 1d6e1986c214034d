#pragma once

#include "core/threads/BaseThread.h"

/// Runs one function on a thread of its own.
class BaseAsyncLambda final : public Object<"BaseAsyncLambda">, public BaseThread {
public:
    /// The result may be stopped or waited for. Unless the thread keeps it, it ends with its last holder.
    static BaseAsyncLambda* runAsync(Call work, bool keepsSelfReference = true);

    BaseAsyncLambda(Call work, bool keepsSelfReference);
    ~BaseAsyncLambda() override;

private:
    void threadMethod() override { work_(); }

    const Call work_;
};

/// Runs the function on a thread of its own. Objects that it uses are captured as `Retained`.
inline void runAsync(BaseThread::Call work) { BaseAsyncLambda::runAsync(std::move(work)); }
