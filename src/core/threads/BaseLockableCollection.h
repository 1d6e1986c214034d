#pragma once

#include <mutex>

/// Second base of a class whose calls each take one lock, which callers may hold across several of them:
///
///     const auto lock = database->scopedLock();  // nobody sees what lies between BEGIN and COMMIT
class BaseLockableCollection {
public:
    using Lock = std::unique_lock<std::recursive_mutex>;

    /// A thread that holds the lock may take it again.
    [[nodiscard]] Lock scopedLock() const { return Lock(mutex_); }
    /// For those who must not wait: false, and nothing done, while another thread has the lock.
    template <class Work>
    bool tryUnderLock(const Work& work) const {
        const Lock lock(mutex_, std::try_to_lock);
        if (lock) work();
        return lock.owns_lock();
    }

protected:
    ~BaseLockableCollection() = default;

private:
    mutable std::recursive_mutex mutex_;
};
