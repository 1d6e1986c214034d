#include "core/threads/BaseThread.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <limits>

#include "core/logging/log.h"
#include "core/objects/SharedInstanceHolder.h"
#include "core/text/Format.h"
#include "core/threads/BaseThreadManager.h"
#include "core/threads/logExceptions.h"
#include "platform/clock.h"
#include "platform/process.h"

struct BaseThread::Control {
    std::mutex mutex;
    std::condition_variable changed;
    State state = Idle;
    std::thread::id threadId;
    std::atomic<bool> running = false;  ///< changes under the mutex
    std::deque<Call> calls;
    uint64_t callsPosted = 0;  ///< in total

    void setState(State newState) {
        {
            std::lock_guard lock(mutex);
            state = newState;
        }
        changed.notify_all();
    }
    uint64_t callsTaken() const { return callsPosted - calls.size(); }
};

namespace {

thread_local BaseThread* currentThread = nullptr;

/// A moment to wait for, by a clock that nobody sets and that stands still while the machine sleeps.
class Deadline {
public:
    explicit Deadline(double seconds)
        : end_(platform::monotonicSeconds() + (seconds > 0 ? std::min(seconds, longest) : 0)) {}
    double secondsLeft() const { return end_ - platform::monotonicSeconds(); }
    bool hasPassed() const { return secondsLeft() <= 0; }
    void wait(std::unique_lock<std::mutex>& lock, std::condition_variable& changed) const {
        changed.wait_for(lock, std::chrono::duration<double>(secondsLeft()));
    }

private:
    static constexpr double longest = 1e9;  // what clocks can still add up
    double end_;
};

}  // namespace

BaseThread::BaseThread(bool keepsSelfReference)
    : control_(std::make_shared<Control>()), keepsSelfReference_(keepsSelfReference) {
    BaseThreadManager::sharedInstance()->add(this);
}

BaseThread::~BaseThread() {
    if (thread_.joinable()) thread_.detach();  // it may be this one
    BaseThreadManager::sharedInstance()->remove(this);
    std::deque<Call> uncalled;  // released without the lock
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
    control_->running = true;
    takeOwnReference();
    control_->changed.wait(lock, [this] { return control_->state != Starting; });
    return true;
}

void BaseThread::threadEntryPoint(BaseThread* thread, std::shared_ptr<Control> control) {
    BaseAutoreleaseInstance pool;
    currentThread = thread;
    {
        std::lock_guard lock(control->mutex);  // which the starter holds until all is recorded
        if (control->state == Starting) control->state = Running;
    }
    control->changed.notify_all();

    BaseObject* object = thread->object_;
    const bool keepsObject = thread->keepsSelfReference_;
    BaseString* name = formatted("Thread method of object %p of class %s", object, object->getClass());
    logDebug("%S started", name);
    try {
        thread->threadMethod();
    } catch (const ThreadCancelException&) {
        logDebug("%S ended with a thread cancellation exception", name);
    } catch (...) {
        logCurrentException(name->utf8());
    }
    logDebug("%S finished", name);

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
    control_->setState(Idle);
    return true;
}

void BaseThread::signalStop() {
    updateAndNotify([this] { control_->running = false; });
}

bool BaseThread::isOwnThread() const {
    std::lock_guard lock(control_->mutex);
    return control_->state != Idle && control_->threadId == std::this_thread::get_id();
}

bool BaseThread::isStarted() const {
    std::lock_guard lock(control_->mutex);
    return control_->state != Idle;
}

bool BaseThread::isFinished() const {
    std::lock_guard lock(control_->mutex);
    return control_->state == Finished;
}

void BaseThread::waitForState(State state) const {
    std::unique_lock lock(control_->mutex);
    control_->changed.wait(lock, [this, state] { return control_->state == state; });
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
    if (left & BaseObject::heldByThread && (left & BaseObject::countMask) == 1) {
        { std::lock_guard lock(control->mutex); }  // a waiter is either before its test or asleep
        control->changed.notify_all();
    }
}

bool BaseThread::isHeldByOthers() const {
    return !keepsSelfReference_ || !object_ || object_->isUncounted() || object_->referenceCount() > 1;
}

// Posted calls

void BaseThread::runOnThread(Call call) {
    updateAndNotify([this, &call] {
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

void BaseThread::updateAndNotify(const Call& change) {
    underLock(change);
    control_->changed.notify_all();
}

void BaseThread::underLock(const Call& work) const {
    std::lock_guard lock(control_->mutex);
    work();
}

// Waiting

bool BaseThread::isRunning() {
    runQueuedFunctions();
    return control_->running && isHeldByOthers();
}

bool BaseThread::checkCancellation() const {
    if (control_->running) return true;
    if (isFinished()) return false;
    throw ThreadCancelException();
}

bool BaseThread::waitUntil(const Predicate& isDone, double seconds) {
    const Deadline deadline(seconds);
    const bool isOwn = getCurrentThread() == this;
    if (isOwn) runQueuedFunctions();
    std::unique_lock lock(control_->mutex);
    for (;;) {
        if (isOwn && !control_->running) {
            if (control_->state == Finished) return true;
            throw ThreadCancelException();
        }
        if (isOwn && !control_->calls.empty() && !deadline.hasPassed()) {
            lock.unlock();
            runQueuedFunctions();
            lock.lock();
            continue;
        }
        if (isDone()) return true;
        if (deadline.hasPassed()) return false;
        deadline.wait(lock, control_->changed);
    }
}

uint32_t BaseThread::waitForQueuedWork(double seconds) {
    const Deadline deadline(seconds);
    std::unique_lock lock(control_->mutex);
    while (control_->running && control_->calls.empty() && isHeldByOthers() && !deadline.hasPassed())
        deadline.wait(lock, control_->changed);
    if (!control_->running && control_->state != Finished) throw ThreadCancelException();
    return control_->running ? static_cast<uint32_t>(control_->calls.size()) : 0;
}

void BaseThread::serveCalls() {
    while (isRunning()) {
        std::unique_lock lock(control_->mutex);
        control_->changed.wait(lock,
                               [this] { return !control_->running || !control_->calls.empty() || !isHeldByOthers(); });
    }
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
