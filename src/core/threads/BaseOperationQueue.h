#pragma once

#include <deque>

#include "core/containers/BaseArray.h"
#include "core/text/BaseString.h"
#include "core/threads/BaseOperation.h"
#include "core/threads/BaseThread.h"

namespace notification {
/// Work has come to an empty queue: its name is under "queue_name", and the queue is the sender.
inline constexpr BaseString* queueStarted = "kQueueOperationsStarted"_S;
/// The queue has done all its work. Data and sender are as for `queueStarted`.
inline constexpr BaseString* queueFinished = "kQueueAllOperationCompleted"_S;
}  // namespace notification

/// Runs operations one at a time, in order, on a thread of its own.
///
/// Tells on the main thread when work comes (`notification::queueStarted`) and when all is done
/// (`notification::queueFinished`), with its name as "queue_name". Once nobody holds the queue, what still waits is
/// cancelled; releasing it waits for nothing. Who needs the running operation gone calls `stopThread` first.
class BaseOperationQueue final : public Object<"BaseOperationQueue">, public BaseThread {
public:
    /// Without a thread, `runPendingOperations` does the work.
    explicit BaseOperationQueue(bool startNow = true);
    ~BaseOperationQueue() override;

    /// A cancelled operation is not added.
    void addOperation(BaseOperation* operation, bool atFront = false);
    void addFunction(Call function);
    void cancelAllOperations();
    /// The one that runs comes first.
    BaseTypedArray<BaseOperation>* operationsWithTag(BaseObject* tag);
    /// Returns when the last operation has begun; it may still be running.
    void waitUntilEmpty();
    /// Runs the waiting operations on the calling thread.
    void runPendingOperations();

    void setName(BaseString* name);
    /// A further notification, posted after each `notification::queueFinished`.
    void setCompletionNotificationName(BaseString* name);

private:
    void threadMethod() override;
    Retained<BaseOperation> takeNextOperation();  ///< which becomes the current one
    void finishCurrentOperation();
    void notify(BaseString* notification);

    // All under the thread's lock.
    std::deque<Retained<BaseOperation>> pending_;
    Retained<BaseOperation> current_;
    Retained<BaseString> name_;
    Retained<BaseString> completionNotificationName_;
};
