#pragma once

#include <functional>
#include <limits>
#include <memory>
#include <mutex>
#include <thread>

#include "core/objects/BaseObject.h"

/// A thread that belongs to an object, and the queue of calls that others post to it. Second base, after `BaseObject`,
/// of a class that overrides `threadMethod`.
///
/// The running thread keeps its object alive, unless the class says otherwise; once nobody else holds the object,
/// `isRunning` turns false, the thread ends and the object with it. A class whose thread doesn't keep it must call
/// `stopThread` in its destructor. Start the thread last in the constructor of a final class.
class BaseThread {
public:
    /// Thrown by waits and checks on a thread that is asked to stop. Whoever catches everything passes it on.
    struct ThreadCancelException {};

    enum State : uint8_t {
        Idle = 0,           ///< no thread: never started, or stopped
        Starting = 1,       ///< the system's thread exists
        Running = 2,        ///< in `threadMethod`
        StopRequested = 5,  ///< somebody waits for the end
        Finished = 6,       ///< `threadMethod` has ended by itself or by exception
    };

    static constexpr double forever = std::numeric_limits<double>::infinity();

    using Call = std::function<void()>;
    using Predicate = std::function<bool()>;

    explicit BaseThread(bool keepsSelfReference = true);
    BaseThread(const BaseThread&) = delete;
    BaseThread& operator=(const BaseThread&) = delete;

    /// Returns once the thread runs; false if it already did. A stopped thread may be started again.
    bool startThread();
    /// Asks the thread to stop and waits for its end. False if there is none, and on the thread itself, which is only
    /// asked.
    bool stopThread();
    virtual void signalStop();
    bool isStarted() const;  ///< until `stopThread`, even if the thread has ended by itself
    bool isFinished() const;
    void waitForState(State state) const;

    /// Posted calls run in order, each in a pool of its own, whenever the thread asks `isRunning`, waits or sleeps.
    /// They wait for a thread that isn't started. What they throw is logged.
    void runOnThread(Call call);
    /// Runs the calls posted so far, on this very thread. Returns how many.
    uint32_t runQueuedFunctions();
    /// Makes a change that the predicates of `waitUntil` read, under the lock that they run under, and wakes those
    /// waits.
    void updateAndNotify(const Call& change);

    /// For the thread itself: serves the posted calls, then tells whether to go on.
    bool isRunning();
    /// For long work between two steps: true while running, false after the end, else throws.
    bool checkCancellation() const;
    /// Waits until the predicate holds, which may read only what changes through `updateAndNotify`; false when the time
    /// is over. On the thread itself this serves posted calls, and throws when the thread is asked to stop.
    bool waitUntil(const Predicate& isDone, double seconds = forever);
    /// Waits for posted calls without running them. Returns their number: 0 when the time is over, and once nobody else
    /// holds the object.
    uint32_t waitForQueuedWork(double seconds = forever);

    /// Sleeps as `waitUntil` waits: serving posted calls, and until the thread is asked to stop.
    static void sleep(double seconds);
    /// Threads of the host, which have no object, share one.
    static BaseThread* getCurrentThread();
    /// Never started: the host's frame update runs what is posted to it.
    static BaseThread* getRenderingThread();

protected:
    virtual ~BaseThread();
    virtual void threadMethod() = 0;
    /// Runs posted calls until the thread is stopped or nobody else holds the object.
    void serveCalls();
    /// Runs work under the lock of `updateAndNotify`.
    void underLock(const Call& work) const;
    /// False when only the thread itself keeps the object. A wait that must end then has to test this in its predicate.
    bool isHeldByOthers() const;

private:
    friend class BaseObject;
    struct Control;

    static void threadEntryPoint(BaseThread* thread, std::shared_ptr<Control> control);
    bool isOwnThread() const;
    /// Also ends, with 0, when the thread is to end.
    uint32_t waitForCalls(double seconds);

    void takeOwnReference();
    static void releaseOwnReference(BaseObject* object);
    /// Drops a reference of an object that its own thread holds too, and wakes the thread if only the thread's own
    /// reference is left.
    static void releaseObjectOfThread(BaseObject* object);

    const std::shared_ptr<Control> control_;  ///< what both sides touch
    const bool keepsSelfReference_;
    BaseObject* object_ = nullptr;  ///< this, once started
    std::thread thread_;
    std::mutex stopping_;  ///< so that of two who stop the thread both return after its end
};
