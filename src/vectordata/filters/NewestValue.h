#pragma once

#include <utility>

#include "core/threads/LightMutex.h"

/// A value that is derived from the settings on whichever thread changed one, and read as a whole by the workers.
///
/// Where updates overlap, the result of the one that began last is kept: it has read the newest settings. No lock is
/// held while they are read.
template <class T>
class NewestValue {
public:
    template <class Derive>
    void update(Derive derive) {
        const uint64_t turn = ++turns_;
        T value = derive();
        LightMutex::WriteLock lock(lock_);
        if (turn < storedTurn_) return;
        storedTurn_ = turn;
        std::swap(value_, value);
    }

    T get() {
        LightMutex::ReadLock lock(lock_);
        return value_;
    }

private:
    std::atomic<uint64_t> turns_ = 0;
    LightMutex lock_;
    uint64_t storedTurn_ = 0;
    T value_{};
};
