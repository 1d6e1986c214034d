#pragma once

#include <mutex>

#include "core/objects/BaseAutoreleaseInstance.h"

/// Keeps a program-wide object that is made when it is first asked for, exactly once whatever threads ask.
///
/// A holder lives as long as the process and never gives its object up by itself: threads may still use it while the
/// library is unloaded.
class SharedInstanceHolder {
public:
    using Factory = BaseObject* (*)();

    /// The factory returns a new object whose one reference becomes the holder's. It may ask for other shared
    /// instances, never for its own.
    explicit SharedInstanceHolder(Factory factory);

    BaseObject* instance() {
        BaseObject* known = instance_.load(std::memory_order_acquire);
        return known ? known : getInstance();
    }
    /// The object if it was made already, else null.
    BaseObject* existingInstance() const { return instance_.load(std::memory_order_acquire); }
    BaseObject* getInstance();
    /// The next call of `instance` makes a new one. Threads that still use the old one need a reference of their own.
    void releaseInstance() { setInstance(nullptr); }
    void setInstance(BaseObject* object);

private:
    const Factory factory_;
    std::atomic<BaseObject*> instance_{nullptr};
    std::recursive_mutex creation_;  // recursive, so that a factory that asks for itself shows as an endless recursion
};

/// The holder of the one T, made by its default constructor.
template <class T>
SharedInstanceHolder& sharedInstanceHolder() {
    static SharedInstanceHolder& holder = *new SharedInstanceHolder([]() -> BaseObject* { return new T(); });
    return holder;
}

template <class T>
T* sharedInstance() {
    return static_cast<T*>(sharedInstanceHolder<T>().instance());
}

/// The switches and headers that this library was compiled with.
extern const char* const compileOptions;

/// Warns on the standard error output when the caller was compiled with other switches than the library.
void checkCompileOptions(const char* options);
