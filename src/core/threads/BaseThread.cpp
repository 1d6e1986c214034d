#include "core/threads/BaseThread.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <limits>
#include <list>

#include "core/logging/log.h"
#include "core/objects/SharedInstanceHolder.h"
#include "core/text/Format.h"
#include "core/threads/BaseThreadManager.h"
#include "core/threads/StartsAgain.h"
#include "core/threads/logExceptions.h"
#include "platform/clock.h"
#include "platform/process.h"

namespace {

thread_local BaseThread* currentThread = nullptr;

/// Lets threads sleep until something has happened since they last looked. Its lock is held for no longer than that, so
/// that `happened` may be called under any other.
class Happenings {
public:
    uint64_t count() {
        std::lock_guard lock(mutex_);
        return count_;
    }
    void happened() {
        {
            std::lock_guard lock(mutex_);
            ++count_;
        }
        changed_.notify_all();
    }
    void sleepSince(uint64_t seen, double seconds) {
        std::unique_lock lock(mutex_);
        changed_.wait_for(lock, std::chrono::duration<double>(seconds), [=, this] { return count_ != seen; });
    }

private:
    std::mutex mutex_;
    std::condition_variable changed_;
    uint64_t count_ = 0;
};

/// By a clock that nobody sets and that stands still while the machine sleeps.
double momentIn(double seconds) {
    constexpr double longest = 1e9;  // what clocks can still add up
    return platform::monotonicSeconds() + (seconds > 0 ? std::min(seconds, longest) : 0);
}

}  // namespace

struct BaseThread::Control {
    std::mutex mutex;                 // for all below
    std::atomic<State> state = Idle;  // read without the lock, too
    std::thread::id threadId;
    std::atomic<bool> running = false;     // read without the lock, too
    std::atomic<bool> wasStopped = false;  // and not started again
    std::list<Call> calls;                 // an empty one needs no memory, so that a thread's object can always end
    uint64_t callsPosted = 0;              // in total
    bool takesCalls = true;
    Happenings changes;

    uint64_t callsTaken() const { return callsPosted - calls.size(); }

    void refuseCalls() {
        std::list<Call> uncalled;  // released without the lock
        std::lock_guard lock(mutex);
        takesCalls = false;
        uncalled.swap(calls);
    }

    template <class Change>
    void update(Change change) {
        {
            std::lock_guard lock(mutex);
            change();
        }
        changes.happened();
    }
    void setState(State newState) {
        update([=, this] { state = newState; });
    }
    /// Until the test holds, which runs under the lock; false when the deadline passes first.
    template <class Test>
    bool waitUntil(Test isTrue, double deadline) {
        for (;;) {
            const uint64_t seen = changes.count();
            {
                std::lock_guard lock(mutex);
                if (isTrue()) return true;
            }
            const double left = deadline - platform::monotonicSeconds();
            if (left <= 0) return false;
            changes.sleepSince(seen, left);
        }
    }
};

BaseThread::BaseThread(bool keepsSelfReference)
    : control_(std::make_shared<Control>()), keepsSelfReference_(keepsSelfReference) {
    BaseThreadManager::sharedInstance()->add(this);
}

BaseThread::~BaseThread() {
    if (thread_.joinable()) thread_.detach();  // it may be this one
    BaseThreadManager::sharedInstance()->remove(this);
    std::list<Call> uncalled;  // released without the lock
    std::lock_guard lock(control_->mutex);
    uncalled.swap(control_->calls);
}

// Starting and stopping

bool BaseThread::startThread() {
    std::unique_lock lock(control_->mutex);
    if (control_->state != Idle) {
        lock.unlock();
        logError("thread '%p' is already running", dynamic_cast<BaseObject*>(this));
        return false;
    }
    platform::keepLibraryLoaded();
    object_ = dynamic_cast<BaseObject*>(this);
    thread_ = std::thread(threadEntryPoint, this, control_);
    control_->threadId = thread_.get_id();
    control_->state = Starting;
    control_->wasStopped = false;
    control_->running = true;
    takeOwnReference();
    lock.unlock();
    control_->waitUntil([this] { return control_->state != Starting; }, momentIn(forever));
    return true;
}

namespace {

BaseString* nameOfWork(BaseObject* object) {
    try {
        return formatted("Thread method of object %p of class %s", object, object->getClass());
    } catch (const std::bad_alloc&) {
        return "Thread method"_S;
    }
}

}  // namespace

void BaseThread::threadEntryPoint(BaseThread* thread, std::shared_ptr<Control> control) {
    BaseAutoreleaseInstance pool;
    currentThread = thread;
    // The starter holds the lock until all is recorded; somebody else may have asked for the end since.
    control->update([&] {
        if (control->state == Starting) control->state = Running;
    });

    BaseObject* object = thread->object_;
    const bool keepsObject = thread->keepsSelfReference_;
    BaseString* name = nameOfWork(object);
    logDebug("%S started", name);
    try {
        thread->threadMethod();
    } catch (const ThreadCancelException&) {
        logDebug("%S ended with a thread cancellation exception", name);
    } catch (...) {
        logCurrentException(name->utf8());
    }
    logDebug("%S finished", name);

    // From here on somebody else may destroy an object that the thread doesn't keep.
    control->setState(Finished);
    currentThread = nullptr;
    if (keepsObject) releaseOwnReference(object);
}

bool BaseThread::stopThread() {
    if (isOwnThread()) {
        if (!isFinished()) signalStop();
        return false;
    }
    std::lock_guard onlyOne(stopping_);
    if (!isStarted()) {
        logInfo("thread '%p' is not running", dynamic_cast<BaseObject*>(this));
        return false;
    }
    if (!isFinished()) control_->setState(StopRequested);
    signalStop();
    thread_.join();
    control_->wasStopped = true;
    control_->setState(Idle);
    const auto* startsAgain = dynamic_cast<StartsAgain*>(this);
    if (startsAgain && startsAgain->isOver()) control_->refuseCalls();
    return true;
}

void BaseThread::signalStop() {
    updateAndNotify([this] { control_->running = false; });
}

bool BaseThread::isOwnThread() const {
    std::lock_guard lock(control_->mutex);
    return control_->state != Idle && control_->threadId == std::this_thread::get_id();
}

bool BaseThread::isStarted() const { return control_->state != Idle; }

bool BaseThread::isFinished() const { return control_->state == Finished || control_->wasStopped; }

void BaseThread::waitForState(State state) const {
    control_->waitUntil([=, this] { return control_->state == state; }, momentIn(forever));
}

// Who holds the object

void BaseThread::takeOwnReference() {
    if (keepsSelfReference_ && !object_->isUncounted())
        object_->references_.fetch_add(BaseObject::heldByThread + 1, std::memory_order_relaxed);
}

void BaseThread::releaseOwnReference(BaseObject* object) {
    if (object->isUncounted()) return;
    constexpr int32_t own = BaseObject::heldByThread + 1;
    const int32_t left = object->references_.fetch_sub(own, std::memory_order_acq_rel) - own;
    if ((left & BaseObject::countMask) == 0) object->destroy();
}

void BaseThread::releaseObjectOfThread(BaseObject* object) {
    // Once our reference is gone the thread may destroy the object at any moment.
    const std::shared_ptr<Control> control = dynamic_cast<BaseThread*>(object)->control_;
    const int32_t left = object->dropReference();
    if ((left & BaseObject::countMask) == 0) return object->destroy();
    if (left & BaseObject::heldByThread && (left & BaseObject::countMask) == 1) control->changes.happened();
}

bool BaseThread::isHeldByOthers() const {
    return !keepsSelfReference_ || !object_ || object_->isUncounted() || object_->referenceCount() > 1;
}

// Posted calls

void BaseThread::runOnThread(Call call) {
    updateAndNotify([this, &call] {
        if (!control_->takesCalls) return;
        control_->calls.push_back(std::move(call));
        ++control_->callsPosted;
    });
}

uint32_t BaseThread::runQueuedFunctions() {
    std::unique_lock lock(control_->mutex);
    const uint64_t end = control_->callsPosted;
    uint32_t count = 0;
    // One at a time: a call that waits serves those behind it, and a cancellation leaves the rest queued.
    for (; control_->callsTaken() < end; ++count) {
        Call call = std::move(control_->calls.front());
        control_->calls.pop_front();
        lock.unlock();
        {
            BaseAutoreleaseInstance pool;
            const bool wasCancelled = !runLoggingExceptions("Posted function", call);
            call = nullptr;
            if (wasCancelled && currentThread == this) throw ThreadCancelException();
        }
        lock.lock();
    }
    return count;
}

void BaseThread::updateAndNotify(const Call& change) { control_->update(change); }

void BaseThread::underLock(const Call& work) const {
    std::lock_guard lock(control_->mutex);
    work();
}

// Waiting

bool BaseThread::isRunning() {
    runQueuedFunctions();
    if (control_->running && isHeldByOthers()) return true;
    runQueuedFunctions();  // what was posted just before the end was asked for
    return false;
}

bool BaseThread::checkCancellation() const {
    if (control_->running) return true;
    if (isFinished()) return false;
    throw ThreadCancelException();
}

bool BaseThread::waitUntil(const Predicate& isDone, double seconds) {
    const double deadline = momentIn(seconds);
    if (getCurrentThread() != this) return control_->waitUntil(isDone, deadline);
    for (;;) {
        runQueuedFunctions();
        bool isOver = false;
        const auto mustLook = [&] { return !control_->running || (isOver = isDone()) || !control_->calls.empty(); };
        control_->waitUntil(mustLook, deadline);
        if (!checkCancellation()) return true;
        if (isOver || platform::monotonicSeconds() >= deadline) return isOver;
    }
}

uint32_t BaseThread::waitForQueuedWork(double seconds) {
    const uint32_t calls = waitForCalls(seconds);
    return checkCancellation() ? calls : 0;
}

uint32_t BaseThread::waitForCalls(double seconds) {
    std::size_t calls = 0;
    const auto mustLook = [&] { return !control_->running || (calls = control_->calls.size()) || !isHeldByOthers(); };
    control_->waitUntil(mustLook, momentIn(seconds));
    return static_cast<uint32_t>(calls);
}

void BaseThread::serveCalls() {
    while (isRunning()) waitForCalls(forever);
}

void BaseThread::sleep(double seconds) {
    getCurrentThread()->waitUntil([] { return false; }, seconds);
}

// Threads without an object of their own

BaseThread* BaseThread::getCurrentThread() {
    class DummyThread final : public Object<"DummyThread">, public BaseThread {
    public:
        DummyThread() : BaseThread(false) {
            control_->running = true;  // so that waits work there too
        }

    private:
        void threadMethod() override {}
    };
    if (currentThread) return currentThread;
    return sharedInstance<DummyThread>();
}

BaseThread* BaseThread::getRenderingThread() {
    class RenderingThread final : public Object<"RenderingThread">, public BaseThread {
    public:
        RenderingThread() : BaseThread(false) {}

    private:
        void threadMethod() override {}
    };
    return sharedInstance<RenderingThread>();
}
