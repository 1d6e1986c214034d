/*
 * Collects work from other threads until the main thread calls `drain`. Functions go into an
 * operation queue without a thread of its own, notifications into a list under `mutex_`. On the
 * main thread functions run directly, and so do notifications in `NotifyMainThread` mode.
 */
#include "core/threads/BaseEventLoop.h"

#include "core/objects/SharedInstanceHolder.h"
#include "core/threads/logExceptions.h"
#include "core/threads/mainThread.h"

BaseEventLoop* BaseEventLoop::sharedInstance() { return ::sharedInstance<BaseEventLoop>(); }

BaseEventLoop::BaseEventLoop() : operationQueue_(makeRetained<BaseOperationQueue>(false)) {
    operationQueue_->setName("BaseEventLoop - operationQueue"_S);
}

void BaseEventLoop::postNotification(NotificationMessage* message, NotificationThread mode) {
    if (mode == NotifyMainThread && isMainThread()) return message->executeNotification();
    std::lock_guard lock(mutex_);
    pendingNotifications_.push_back(message);
}

void BaseEventLoop::runOnMainThread(BaseThread::Call work) {
    BaseAutoreleaseInstance pool;
    if (isMainThread()) return work();
    operationQueue_->addFunction(std::move(work));
}

void BaseEventLoop::drain() {
    BaseAutoreleaseInstance pool;
    operationQueue_->runPendingOperations();

    std::vector<Retained<NotificationMessage>> messages;
    {
        std::lock_guard lock(mutex_);
        // Empties the list in one step, so that handlers run without the lock and may post again
        // without a deadlock.
        messages.swap(pendingNotifications_);
    }
    for (auto& message : messages) {
        runLoggingExceptions("Notification", [&] { message->executeAfterWaiting(); });
        // Lets go of each message once it is handled, not after the whole batch.
        message = nullptr;
    }
}
