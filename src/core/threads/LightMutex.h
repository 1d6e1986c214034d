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
        int32_t state = word_.load(std::memory_order_relaxed);
        if (state == heldByWriter || !word_.compare_exchange_weak(state, state + 1, std::memory_order_acquire))
            waitForReading();
    }
    void unlockReading() { word_.fetch_sub(1, std::memory_order_release); }
    void lockForWriting() {
        int32_t state = 0;
        if (!word_.compare_exchange_weak(state, heldByWriter, std::memory_order_acquire)) waitForWriting();
    }
    void unlockWriting() { word_.store(0, std::memory_order_release); }

    class ReadLock;
    class WriteLock;

private:
    static constexpr int32_t heldByWriter = -65536;  // otherwise the number of readers

    bool tryReading();
    bool tryWriting();
    void waitForReading();
    void waitForWriting();

    std::atomic<int32_t> word_{0};
};

/// Holds the read side for a scope. Can be let go and taken again, as a condition variable does.
class LightMutex::ReadLock {
public:
    explicit ReadLock(LightMutex& mutex) : mutex_(&mutex) { lock(); }
    ~ReadLock() {
        if (owns_) unlock();
    }
    ReadLock(const ReadLock&) = delete;
    ReadLock& operator=(const ReadLock&) = delete;
    void lock() {
        mutex_->lockForReading();
        owns_ = true;
    }
    void unlock() {
        owns_ = false;
        mutex_->unlockReading();
    }

private:
    LightMutex* mutex_;
    bool owns_ = false;
};

/// Holds the write side for a scope.
class LightMutex::WriteLock {
public:
    explicit WriteLock(LightMutex& mutex) : mutex_(&mutex) { lock(); }
    ~WriteLock() {
        if (owns_) unlock();
    }
    WriteLock(const WriteLock&) = delete;
    WriteLock& operator=(const WriteLock&) = delete;
    void lock() {
        mutex_->lockForWriting();
        owns_ = true;
    }
    void unlock() {
        owns_ = false;
        mutex_->unlockWriting();
    }

private:
    LightMutex* mutex_;
    bool owns_ = false;
};
