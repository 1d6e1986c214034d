#pragma once

#include <atomic>
#include <cstdint>

/// A read/write lock in one word, for data that is held only for moments.
///
/// Readers enter whenever no writer holds it, so a thread may nest read holds; neither side may be asked for by a
/// thread that holds the write side. A wait of a second is reported, then after 2, 4, 8 ... seconds; a writer that
/// has waited for 15 minutes ends the process.
class LightMutex {
public:
    void lockForReading() {
        if (!tryReading()) waitForReading();
    }
    void unlockReading() { word_.fetch_sub(1, std::memory_order_release); }
    void lockForWriting() {
        if (!tryWriting()) waitForWriting();
    }
    void unlockWriting() { word_.store(0, std::memory_order_release); }

    /// Holds one side for a scope. Can be let go and taken again, as a condition variable does.
    template <void (LightMutex::*lockSide)(), void (LightMutex::*unlockSide)()>
    class Hold {
    public:
        explicit Hold(LightMutex& mutex) : mutex_(&mutex) { lock(); }
        ~Hold() {
            if (owns_) unlock();
        }
        Hold(const Hold&) = delete;
        Hold& operator=(const Hold&) = delete;
        void lock() {
            (mutex_->*lockSide)();
            owns_ = true;
        }
        void unlock() {
            owns_ = false;
            (mutex_->*unlockSide)();
        }

    private:
        LightMutex* mutex_;
        bool owns_ = false;
    };
    using ReadLock = Hold<&LightMutex::lockForReading, &LightMutex::unlockReading>;
    using WriteLock = Hold<&LightMutex::lockForWriting, &LightMutex::unlockWriting>;

private:
    static constexpr int32_t heldByWriter = -65536;  // otherwise the number of readers

    bool tryReading() {
        int32_t state = word_.load(std::memory_order_relaxed);
        return state != heldByWriter && word_.compare_exchange_weak(state, state + 1, std::memory_order_acquire);
    }
    bool tryWriting() {
        int32_t state = 0;
        return word_.compare_exchange_weak(state, heldByWriter, std::memory_order_acquire);
    }
    void waitForReading();
    void waitForWriting();

    std::atomic<int32_t> word_{0};
};
