/*
 * Feeds operations one by one to the queue's thread, or in a batch to whoever calls
 * `runPendingOperations`. On the thread, each turn waits for work, moves the first operation from
 * `pending_` to `current_`, performs it and then reports if nothing is left. Fields are touched
 * under the thread's lock, while operations and notifications run outside it.
 */
#include "core/threads/BaseOperationQueue.h"

#include "core/containers/BaseDictionary.h"
#include "core/notifications/NotificationCenter.h"
#include "core/threads/logExceptions.h"

BaseOperationQueue::BaseOperationQueue(bool startNow) {
    if (startNow) startThread();
}

BaseOperationQueue::~BaseOperationQueue() {
    for (const auto& operation : pending_) {
        // Must come before `perform`, which then skips the work and only marks the operation as
        // finished.
        operation->cancel();
        operation->perform();  // so that it counts as finished
    }
}

void BaseOperationQueue::addOperation(BaseOperation* operation, bool atFront) {
    if (!operation || operation->isCancelled()) return;
    bool wasEmpty = false;
    underLock([&] { wasEmpty = pending_.empty(); });
    // Outside the lock, because `notify` takes it again to read the name and the mutex is not
    // recursive.
    if (wasEmpty) notify(notification::queueStarted);  // before the work, which may be done in no time
    updateAndNotify([&] { pending_.insert(atFront ? pending_.begin() : pending_.end(), operation); });
}

void BaseOperationQueue::addFunction(Call function) { addOperation(make<BaseOperation>(std::move(function))); }

void BaseOperationQueue::cancelAllOperations() {
    underLock([this] {
        if (current_) current_->cancel();
        // Cancelled operations stay in the queue; their turn still comes, and `perform` passes
        // over them. The running one only has its flag set, which its work may look at.
        for (const auto& operation : pending_) operation->cancel();
    });
}

BaseTypedArray<BaseOperation>* BaseOperationQueue::operationsWithTag(BaseObject* tag) {
    // Copies with references of their own, so that the comparison of tags can run without the lock
    // while the queue moves on.
    std::vector<Retained<BaseOperation>> operations;
    underLock([&] {
        if (current_) operations.push_back(current_);
        operations.insert(operations.end(), pending_.begin(), pending_.end());
    });
    auto* result = make<BaseTypedArray<BaseOperation>>();
    for (const auto& operation : operations)
        if (objectsAreEqual(operation->tag, tag)) result->addObject(operation);
    return result;
}

void BaseOperationQueue::waitUntilEmpty() {
    waitUntil([this] { return pending_.empty(); });
}

void BaseOperationQueue::runPendingOperations() {
    std::deque<Retained<BaseOperation>> operations;
    // Takes the whole batch, so that operations added by the running ones wait for the next call.
    // Announcing the change wakes those in `waitUntilEmpty`.
    updateAndNotify([&] { operations.swap(pending_); });
    for (auto& operation : operations) {
        operation->perform();
        operation = nullptr;
    }
}

void BaseOperationQueue::setName(BaseString* name) {
    Retained<BaseString> newName = name;
    // The swap leaves the old name in `newName`, which releases it after the lock is gone.
    underLock([&] { std::swap(name_, newName); });
}

void BaseOperationQueue::setCompletionNotificationName(BaseString* name) {
    Retained<BaseString> newName = name;
    underLock([&] { std::swap(completionNotificationName_, newName); });
}

void BaseOperationQueue::threadMethod() {
    runTurns("Operation queue", this, [this] {
        // Wakes for work, or when nobody but the thread holds the queue any more. In that case
        // there may be no operation to take, and the turn does nothing.
        waitUntil([this] { return !pending_.empty() || !isHeldByOthers(); });
        if (const auto operation = takeNextOperation()) {
            operation->perform();
            finishCurrentOperation();
        }
    });
}

Retained<BaseOperation> BaseOperationQueue::takeNextOperation() {
    Retained<BaseOperation> next;
    updateAndNotify([&] {
        if (pending_.empty()) return;
        // Under the same lock as the removal, so that `cancelAllOperations` finds the operation
        // either waiting or current.
        current_ = next = std::move(pending_.front());
        pending_.pop_front();
    });
    return next;
}

void BaseOperationQueue::finishCurrentOperation() {
    bool isEmpty = false;
    Retained<BaseString> further;
    underLock([&] {
        isEmpty = pending_.empty();
        further = completionNotificationName_;
    });
    if (isEmpty) notify(notification::queueFinished);
    if (isEmpty && further) notify(further);
    // Only after the notifications. The caller still holds the operation, so it isn't destroyed
    // under the lock.
    underLock([this] { current_ = nullptr; });
}

void BaseOperationQueue::notify(BaseString* notification) {
    BaseAutoreleaseInstance pool;
    Retained<BaseString> name;
    // The reference keeps the name alive if another thread calls `setName` meanwhile.
    underLock([&] { name = name_; });
    NotificationCenter::notifyOnMainThread(notification, Dict("queue_name"_S, name ? name.get() : ""_S), this);
}
