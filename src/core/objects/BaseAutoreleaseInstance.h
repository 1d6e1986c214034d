#pragma once

#include <memory>

#include "core/objects/BaseObject.h"
#include "core/objects/Retained.h"

/// The pool of a scope: what is handed to it lives until the scope ends, or until `drain`.
///
/// Pools stand on the stack of one thread, strictly nested; a long loop opens one per turn. A thread without a pool
/// gets one that drains when the thread ends.
class BaseAutoreleaseInstance {
public:
    BaseAutoreleaseInstance() : outer_(innermost_) { innermost_ = this; }
    ~BaseAutoreleaseInstance() {
        if (next_ != inlineSlots_) drain();
        innermost_ = outer_;
    }
    BaseAutoreleaseInstance(const BaseAutoreleaseInstance&) = delete;
    BaseAutoreleaseInstance& operator=(const BaseAutoreleaseInstance&) = delete;

    /// Releases everything, also what destructors hand to the pool meanwhile; the pool stays usable.
    void drain();
    void addObjectToPool(BaseObject* object) {
        if (next_ == end_) grow();
        *next_++ = object;
    }
    /// Forgets the object without releasing it.
    void removeObject(void* object);
    /// `return pool.keep(x);` hands x to the pool around this one.
    template <class T>
    T* keep(T* result) {
        if (result) outer()->addObjectToPool(retain(result));
        return result;
    }

    /// The pool that many levels out from the innermost.
    static BaseAutoreleaseInstance* poolAtLevel(unsigned level) {
        BaseAutoreleaseInstance* pool = innermost();
        while (level-- > 0) pool = pool->outer();
        return pool;
    }
    /// Forgets the memory in every pool of the thread.
    static void removeFromAllPools(void* object);

private:
    /// The pool around all others of a thread is no scope.
    struct ForThread {};
    explicit BaseAutoreleaseInstance(ForThread) : outer_(nullptr) {}

    static constexpr std::size_t inlineCapacity = 8;

    static BaseAutoreleaseInstance* innermost() { return innermost_ ? innermost_ : threadPool(); }
    BaseAutoreleaseInstance* outer() { return outer_ ? outer_ : threadPool(); }
    static BaseAutoreleaseInstance* threadPool();
    void grow();

    static constinit thread_local BaseAutoreleaseInstance* innermost_;

    BaseObject* inlineSlots_[inlineCapacity];
    std::unique_ptr<BaseObject*[]> overflow_;
    BaseObject** next_ = inlineSlots_;                  ///< where the next object goes
    BaseObject** end_ = inlineSlots_ + inlineCapacity;  ///< of the storage that `next_` points into
    BaseAutoreleaseInstance* outer_;
};

template <class T>
T* BaseObject::retainAutorelease(T* object) {
    if (object && !object->isUncounted()) BaseAutoreleaseInstance::poolAtLevel(0)->addObjectToPool(retain(object));
    return object;
}

template <class T>
T* BaseObject::retainAutoreleaseOuter(T* object) {
    if (object && !object->isUncounted()) BaseAutoreleaseInstance::poolAtLevel(1)->addObjectToPool(retain(object));
    return object;
}

/// A new object that lives until the current pool drains.
template <class T, class... A>
T* make(A&&... arguments) {
    return new (AUTORELEASE) T(std::forward<A>(arguments)...);
}

/// A new object that belongs to the holder alone.
template <class T, class... A>
Retained<T> makeRetained(A&&... arguments) {
    return Retained<T>::adopt(new T(std::forward<A>(arguments)...));
}
