#pragma once

#include <mutex>
#include <vector>

#include "core/notifications/NotificationMessage.h"
#include "core/threads/BaseOperationQueue.h"

/// Work for the main thread. The host's frame update runs it by calling `drain`.
class BaseEventLoop final : public Object<"BaseEventLoop"> {
public:
    static BaseEventLoop* sharedInstance();
    BaseEventLoop();

    /// At once when called on the main thread with `NotifyMainThread`, else at the next drain.
    void postNotification(NotificationMessage* message, NotificationThread mode);
    /// At once on the main thread, else at the next drain.
    void runOnMainThread(BaseThread::Call work);
    BaseOperationQueue* getOperationQueue() const { return operationQueue_; }

    /// Runs the functions that wait, then the notifications. What they add waits for the next drain.
    void drain();

private:
    const Retained<BaseOperationQueue> operationQueue_;
    std::mutex mutex_;
    std::vector<Retained<NotificationMessage>> pendingNotifications_;
};
