#pragma once

#include "core/objects/BaseAutoreleaseInstance.h"
#include "core/threads/LightMutex.h"

/// An object that one thread replaces while others read it.
template <class T = BaseObject>
class LockedObjectSlot {
public:
    LockedObjectSlot(T* object = nullptr) : object_(object) {}

    /// Kept alive by the current pool, whatever is stored meanwhile.
    T* get() {
        LightMutex::ReadLock lock(lock_);
        return BaseObject::retainAutorelease(object_.get());
    }
    void set(T* object) {
        Retained<T> replaced(object);  // the old one dies after the lock
        LightMutex::WriteLock lock(lock_);
        std::swap(object_, replaced);
    }

private:
    LightMutex lock_;
    Retained<T> object_;
};
